#pragma once

#include "desktop/approval.hpp"

namespace vezuz_izev {

// Draws the dialog over the dimmed window and reports which button was pressed.
Decision draw_approval_dialog(PendingDialog& dialog);

}  // namespace vezuz_izev
