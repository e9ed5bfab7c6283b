#pragma once

#include "signing/service.hpp"

namespace vezuz_izev {

// Waits for the person without a time limit; fails with `confirmation_unavailable` when the window is gone. A
// chooser that nobody waits for any more is not opened.
Task<Result<FileChoice>> choose_local_file(SigningService& service, FileChooserMode mode,
                                           CancellationSignal& cancellation);

// Far above any document, and below what would take the machine's memory.
inline constexpr std::size_t LARGEST_LOCAL_FILE = 256 << 20;

// The whole file; for a blocking call. Fails, in the system's words, when it cannot be read, is too large, or
// is no regular file: a pipe or a device may never end.
Result<std::string> read_regular_file(const std::filesystem::path& path);

// Gives a person's document a new content, unless it no longer holds `as_read`. The new one reaches the disk
// beside it and then takes its name, so a full disk or a crash leaves the old one whole. Mode and owner stay,
// and a symbolic link stays a link. It is written in place only where no such successor can be made. Where a
// share has removed the old one and lets nothing take its name, the failure tells where the new one is.
Task<Result<>> rewrite_regular_file(std::filesystem::path path, std::string as_read, std::string content);

}  // namespace vezuz_izev
