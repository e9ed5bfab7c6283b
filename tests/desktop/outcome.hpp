#pragma once

#include "signing/confirmation.hpp"

namespace vezuz_izev {

// How a dialog has ended, in words.
inline std::string outcome(OneShot<ConfirmationAnswer>::Receiver& receiver) {
  if (!receiver.settled().fired()) return "open";
  const auto answer = receiver.take();
  if (!answer) return "unanswered";
  std::string text = answer->approved ? "approved" : "refused";
  if (answer->selected_id) text += " " + *answer->selected_id;
  if (answer->pin) text += " " + std::string(answer->pin->view());
  if (answer->timestamp) text += *answer->timestamp ? " with timestamp" : " without timestamp";
  return text;
}

}  // namespace vezuz_izev
