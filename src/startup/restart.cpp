#include "startup/restart.hpp"

#include "async/process.hpp"

namespace vezuz_izev {

Result<> restart_program(const std::filesystem::path& program) {
  return leave_running({"/bin/sh", "-c", R"(sleep 1; exec "$1")", "signer-restart", program});
}

}  // namespace vezuz_izev
