#pragma once

#include "desktop/approval.hpp"

namespace vezuz_izev {

// What an approval is about. Who asks, the token and what is granted have fixed places; the caller's own text
// has a box that scrolls. Its controls have numbers below 100.
void details_card(PendingDialog& dialog, bool with_grant);

// What is granted, for a place beside the card.
void grant_notes(const ConfirmationRequest& request);

}  // namespace vezuz_izev
