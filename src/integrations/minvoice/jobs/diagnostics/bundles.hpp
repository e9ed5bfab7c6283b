#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/result.hpp"

// What a failed job leaves for whoever is asked to help: a folder under the user's state directory, for that
// user only, with a redacted manifest and the archive as it came. The newest three are kept, 128 MiB at most.
namespace vezuz_izev::minvoice {

struct MinvoiceDiagnosticsRequest {
  std::string stage;  // this and the error's code are words of our own, and are kept as they are
  ServiceError error;
  std::vector<std::string> requested_ids;
  std::shared_ptr<const std::string> response_zip;  // none: no archive came
};

// The new folder, or nothing when it cannot be written. Blocks; safe from any thread.
std::optional<std::filesystem::path> write_minvoice_diagnostics(const MinvoiceDiagnosticsRequest& request);

}  // namespace vezuz_izev::minvoice
