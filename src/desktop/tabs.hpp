#pragma once

#include "desktop/history_card.hpp"
#include "drivers/drivers.hpp"

// What stands under each tab of the main window.
namespace vezuz_izev {

void token_tab(const TokenMonitorStatus& monitor, const std::vector<TokenCertificateEntry>& tokens);
void shared_tab();

// Reports the request whose cancel button was pressed.
std::optional<std::string> history_tab(const std::vector<HistoryCard>& history);

}  // namespace vezuz_izev
