#pragma once

#include "desktop/history_card.hpp"
#include "drivers/drivers.hpp"
#include "remote/share_board.hpp"

// What stands under each tab of the main window.
namespace vezuz_izev {

void token_tab(const TokenMonitorStatus& monitor, const std::vector<TokenCertificateEntry>& tokens);

// Reports the key of the share whose disconnect button was pressed.
std::optional<std::string> shared_tab(const std::vector<SharedMachineRow>& machines);

// Reports the request whose cancel button was pressed.
std::optional<std::string> history_tab(const std::vector<HistoryCard>& history);

}  // namespace vezuz_izev
