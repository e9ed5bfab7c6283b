#pragma once

#include <vector>

#include "desktop/icons.hpp"
#include "desktop/palette.hpp"
#include "signing/store.hpp"

namespace vezuz_izev {

struct OutcomeLabel {
  std::optional<Icon> sign;
  std::string_view text;
  Shade colour;
};
OutcomeLabel outcome_label(const SigningRequestRecord& record);

struct HistoryLine {
  std::string text;
  std::string whole_text;  // where `text` is shortened
};

// A request of the past as the history shows it. Texts are displayable.
struct HistoryCard {
  std::string id;
  bool pkcs11 = false;
  std::string requester;  // the website, or the application behind a PKCS#11 request
  OutcomeLabel outcome;
  bool can_cancel = false;
  std::vector<HistoryLine> lines;
  std::vector<std::string> technical_details;  // behind a fold
  std::string whole_digest;
  std::optional<std::string> error_line;
};
HistoryCard history_card(const SigningRequestRecord& record);

}  // namespace vezuz_izev
