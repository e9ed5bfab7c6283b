#include "startup/pkcs11_registration.hpp"

#include <fmt/format.h>

#include <cstdlib>

#include "foundation/files.hpp"
#include "foundation/user_directories.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view MODULE_LIBRARY = "libradazez_usb_token_pkcs11.so";
constexpr std::string_view MODULE_FILE = "vezuz-izev.module";

std::unexpected<ServiceError> invalid_path(const fs::path& path) {
  return failure("invalid_path", fmt::format("đường dẫn PKCS#11 không hợp lệ: {}", path.native()));
}

std::unexpected<ServiceError> access_failed(const fs::path& path, std::error_code reason) {
  return failure("access_failed", fmt::format("không thể truy cập {}: {}", path.native(), reason.message()));
}

// A line break in the path would add lines of its own to p11-kit's file.
bool can_be_registered(const fs::path& path) {
  return path.is_absolute() && path.native().find_first_of("\r\n") == std::string::npos;
}

std::optional<fs::path> locate_module(const fs::path& executable) {
  if (const char* chosen = std::getenv("VEZUZ_IZEV_PKCS11_MODULE"))
    if (fs::path(chosen).is_absolute() && is_file(chosen)) return chosen;

  if (const auto data = user_data_directory())
    if (auto installed = *data / "vezuz_izev/pkcs11" / MODULE_LIBRARY; is_file(installed)) return installed;
  if (auto beside = executable.parent_path() / MODULE_LIBRARY; is_file(beside)) return beside;
  return {};
}

}  // namespace

Result<> register_pkcs11_module() {
  std::error_code error;
  const auto executable = fs::read_symlink("/proc/self/exe", error);
  if (error) return access_failed("current executable", error);

  const auto found = locate_module(executable);
  if (!found) return {};

  const auto configuration = user_config_directory();
  if (!configuration) return failure("config_dir_unknown", "không xác định được thư mục cấu hình của user");

  if (!can_be_registered(*found)) return invalid_path(*found);
  const auto module = fs::canonical(*found, error);
  if (error) return access_failed(*found, error);
  if (!is_file(module) || !can_be_registered(module)) return invalid_path(module);

  const auto directory = *configuration / "pkcs11/modules";
  fs::create_directories(directory, error);
  if (error) return access_failed(directory, error);

  const auto target = directory / MODULE_FILE;
  const auto content = fmt::format("module: {}\nmanaged: yes\ncritical: no\n", module.native());
  if (read_file(target) == content) return {};
  if (auto written = replace_private_file(target, content); !written)
    return access_failed(written.error().path, written.error().reason);
  return {};
}

}  // namespace vezuz_izev
