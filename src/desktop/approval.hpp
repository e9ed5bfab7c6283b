#pragma once

#include "desktop/dialog.hpp"
#include "desktop/line_editor.hpp"
#include "signing/confirmation.hpp"

// One approval: what its dialog says, and what the person does with it. Drawing it is the form's task.
namespace vezuz_izev {

inline constexpr std::size_t LONGEST_PIN = 16;

struct PendingDialog {
  ConfirmationRequest request;  // its texts are displayable
  OneShot<ConfirmationAnswer>::Sender reply;
  std::size_t place_in_line = 0;    // of a stranger, how often its website has asked; 0 for all others
  bool is_let_in = false;           // the person may see it
  bool has_called = false;          // them to the window, for the first time
  bool is_begun = false;            // they have touched it
  LineEditor pin{LONGEST_PIN + 1};  // with one too many it is no PIN, but some other text
  bool takes_pin = false;           // else what is typed is no PIN
  bool pin_was_cut = false;         // its first characters may have been typed elsewhere, or it was none
  std::optional<std::string> selected_choice;
  bool timestamp = false;
  bool details_open = false;
  std::optional<std::string> choice_before_list;  // while the list of choices is open

  ScrollFit content_fit;
  float too_low_window = 0;  // the height, in pixels, at which the form was found not to fit in one column
};

PendingDialog make_pending_dialog(Confirm command);

struct ApprovalHeading {
  std::string_view title;
  std::string_view subtitle;
};
ApprovalHeading approval_heading(const ConfirmationRequest& request);

// Who asks, and for which token.
struct DetailRow {
  enum class Kind { words, origin, origins, path };
  std::string_view label;
  std::string text;
  Kind kind = Kind::words;
};
std::vector<DetailRow> request_details(const ConfirmationRequest& request);

std::string_view choice_label(const PendingDialog& dialog);  // of the closed list

std::string_view timestamp_note(bool configured, bool checked);

bool pin_length_is_valid(const PendingDialog& dialog);
std::string_view pin_label(ConfirmationKind kind);
std::string_view pin_note(ConfirmationKind kind);

std::string pin_owner(const ConfirmationRequest& request);  // whose PIN it wants
void ask_for_pin_again(PendingDialog& dialog);

bool can_accept(const PendingDialog& dialog);
std::string_view accept_label(const ConfirmationRequest& request);

void move_choice(PendingDialog& dialog, int steps);

enum class Decision { none, refuse, approve };

// Takes the PIN and the choice out of the dialog, or wipes them.
ConfirmationAnswer make_answer(PendingDialog& dialog, bool approved);

}  // namespace vezuz_izev
