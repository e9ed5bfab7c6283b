#pragma once

#include "viri-token/card_facts.hpp"

namespace vezuz_izev {

// The two keys that a secure channel starts from, by default those of a token as delivered. An authority may
// hand out tokens with keys of its own.
struct StartKeys {
  card_facts::Octets<16> encryption = card_facts::START_KEY;
  card_facts::Octets<16> authentication = card_facts::START_KEY;
};

}  // namespace vezuz_izev
