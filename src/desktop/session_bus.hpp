#pragma once

#include "signing/confirmation.hpp"

// What the desktop does for the window over the session bus. Each call waits for it; make them beside the
// frames.
namespace vezuz_izev {

// An error holds the reason as the desktop gave it.
Result<> show_error_notification(std::string_view text);

// The chosen file; nothing when the person cancelled or no chooser could be opened. The chooser closes when
// it is no longer wanted, which is asked again and again, and with this process.
std::optional<std::filesystem::path> choose_file(FileChooserMode mode,
                                                 const std::function<bool()>& is_wanted);

}  // namespace vezuz_izev
