#pragma once

#include "signing/service.hpp"

namespace vezuz_izev {

// Waits for the person without a time limit; fails with `confirmation_unavailable` when the window is gone. A
// chooser that nobody waits for any more is not opened.
Task<Result<FileChoice>> choose_local_file(SigningService& service, FileChooserMode mode,
                                           CancellationSignal& cancellation);

// Far above any document, and below what would take the machine's memory.
inline constexpr std::size_t LARGEST_LOCAL_FILE = 256 << 20;

// The whole file, read on the blocking pool. Nothing when it cannot be read, is too large, or is no regular
// file: a pipe or a device may never end.
Task<std::optional<std::string>> read_regular_file(std::filesystem::path path);

}  // namespace vezuz_izev
