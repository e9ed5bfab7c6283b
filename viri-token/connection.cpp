#include "viri-token/connection.hpp"

#include <algorithm>

#include "viri-token/card_facts.hpp"

namespace vezuz_izev {

TokenResult<CardTransaction> begin_card_transaction(CardConnection& connection) {
  const auto begun = connection.begin_transaction();
  if (!begun) return pass_on(begun);
  return CardTransaction(connection);
}

TokenResult<> disconnect_card_session(CardConnection& connection) {
  return connection.disconnect();
}

bool is_same_card(const CardInPort& before, const CardInPort& now) {
  const bool is_other_kind = !before.atr.empty() && !now.atr.empty() && before.atr != now.atr;
  return before.port == now.port && before.insertions_and_removals == now.insertions_and_removals &&
         !is_other_kind;
}

bool is_epass2003_atr(ByteView atr) {
  using namespace card_facts;
  return atr.size() >= ATR_FAMILY_OFFSET + ATR_FAMILY.size() &&
         std::ranges::equal(atr.first(ATR_BEGINNING.size()), ATR_BEGINNING) &&
         std::ranges::equal(atr.subspan(ATR_FAMILY_OFFSET, ATR_FAMILY.size()), ATR_FAMILY);
}

}  // namespace vezuz_izev
