#pragma once

#include <vector>

#include "desktop/icons.hpp"
#include "desktop/palette.hpp"
#include "drivers/records.hpp"
#include "foundation/time.hpp"
#include "remote/share_board.hpp"

namespace vezuz_izev {

struct CardLine {
  Icon icon;
  std::string text;
  Shade colour = palette::BODY;
  bool bold = false;
};

// What the card of a token tells under its name.
std::vector<CardLine> token_card_lines(const TokenCertificateEntry& token, UtcTime now);

// The same for a machine that signs with this one's tokens.
std::vector<CardLine> share_card_lines(const SharedMachineRow& machine, UtcTime now);

}  // namespace vezuz_izev
