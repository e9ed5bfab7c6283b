#pragma once

#include <set>

#include "desktop/dialog.hpp"
#include "desktop/line_editor.hpp"
#include "remote/remote.hpp"

namespace vezuz_izev {

// What the person at a machine without a token asks another one for, and the link that comes of it.
struct PairingForm {
  static constexpr std::size_t LONGEST_NUMBER = 32;

  PairingForm();  // with every site ticked

  LineEditor duration_text{LONGEST_NUMBER, "60"};  // minutes
  LineEditor max_signatures_text{LONGEST_NUMBER, "20"};
  std::set<std::string> selected_origins;
  bool request_running = false;  // its link has not come back yet
  std::optional<std::string> link;
  std::optional<std::string> error;

  ScrollFit sites_fit, link_fit;
};

// Upper bounds are the share's to check.
Result<ShareRequestInput> read_pairing_form(const PairingForm& form);

enum class PairingAction { none, submit, copy_link, close };
PairingAction draw_pairing_form(PairingForm& form);

}  // namespace vezuz_izev
