#pragma once

#include <array>
#include <filesystem>

#include "net/server.hpp"
#include "signing/service.hpp"

// The customs e-payment plug-in, for the authorities' portals, the maker's and this machine: a certificate,
// CMS and enveloped XML signatures for a list of items, and a file that the person chooses. Only a local
// token signs; but the e-payment portal's own XML requests get a software key's signature, and no dialog.
namespace vezuz_izev {

// Its pages try one after the other.
inline constexpr std::array<std::uint16_t, 4> EPAYMENT247_PORTS{4000, 4001, 4002, 4003};

// What its listeners serve, over TLS. The software keys are kept in a folder beside the state file, which is
// made with the first of them.
ListenerRules epayment247_rules(std::shared_ptr<SigningService> service,
                                const std::filesystem::path& state_path);

}  // namespace vezuz_izev
