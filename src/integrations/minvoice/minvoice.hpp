#pragma once

#include "foundation/time.hpp"
#include "integrations/minvoice/hub/hub.hpp"
#include "signing/service.hpp"

// D-Erazado's e-invoice pages. They call a SignalR hub on this machine and name documents; the agent fetches
// those from the service, signs them with one PIN and sends them back. Three rooms:
//
//   hub/     the transport; it knows no invoice
//   jobs/    what a page can ask for, and the bundles that a failure leaves behind
//   client/  the service's API
namespace vezuz_izev {

enum class MinvoiceFlavor {
  com_vn,  // the older pages, which only have an account's password reset signed
  net,
};

constexpr std::uint16_t minvoice_port(MinvoiceFlavor flavor) {
  return flavor == MinvoiceFlavor::com_vn ? 19898 : 16080;
}

// One listener. Its connection tokens mean nothing to any other.
ListenerRules minvoice_rules(std::shared_ptr<SigningService> service, MinvoiceFlavor flavor,
                             minvoice::HubTimes times = {}, SteadyClock clock = steady_time);

}  // namespace vezuz_izev
