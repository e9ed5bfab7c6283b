#pragma once

#include "desktop/pin_editor.hpp"
#include "signing/confirmation.hpp"

// One approval: what its dialog says, and what the person does with it. Drawing it is the form's task.
namespace vezuz_izev {

enum class ApprovalControl { pin, details, timestamp, refuse, accept };

struct PendingDialog {
  ConfirmationRequest request;  // its texts are displayable
  OneShot<ConfirmationAnswer>::Sender reply;
  PinEditor pin;
  std::optional<std::string> selected_choice;
  bool timestamp = false;
  bool details_open = false;
  bool details_just_opened = false;                 // and are still to be scrolled into sight
  ApprovalControl focus = ApprovalControl::accept;  // typed characters reach the PIN wherever it is

  int scrolled_pages = 0;  // of the details, by the keyboard, since they were last drawn

  // What the form measured when it was last drawn, in pixels.
  float details_height = 0;
  float other_height = 0;
};

PendingDialog make_pending_dialog(Confirm command);

struct ApprovalHeading {
  std::string_view title;
  std::string_view subtitle;
};
ApprovalHeading approval_heading(const ConfirmationRequest& request);

struct DetailRow {
  std::string_view label;
  std::string text;
  std::string whole_path;  // of an executable whose path is shown shortened
};
std::vector<DetailRow> request_details(const ConfirmationRequest& request);

std::string_view choice_label(const PendingDialog& dialog);  // of the closed list

std::string_view timestamp_note(bool configured, bool checked);

bool pin_length_is_valid(const PendingDialog& dialog);
std::string_view pin_label(ConfirmationKind kind);
std::string_view pin_note(ConfirmationKind kind);

void toggle_details(PendingDialog& dialog);

bool can_accept(const PendingDialog& dialog);
std::string_view accept_label(const ConfirmationRequest& request);

enum class Decision { none, refuse, approve };

enum class DialogKey { enter, escape, space, next_control, previous_control, up, down, page_up, page_down };
Decision press_key(PendingDialog& dialog, DialogKey key);

// Takes the PIN and the choice out of the dialog, or wipes them.
ConfirmationAnswer make_answer(PendingDialog& dialog, bool approved);

}  // namespace vezuz_izev
