#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <sstream>

namespace vezuz_izev::testing {

// A home directory of its own for every test; the environment is put back afterwards.
class HomeTest : public ::testing::Test {
 protected:
  HomeTest() {
    std::string name = std::filesystem::temp_directory_path() / "vezuz-izev-home.XXXXXX";
    home = mkdtemp(name.data());
    set("HOME", home);
    for (const char* variable :
         {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_STATE_HOME", "VEZUZ_IZEV_PKCS11_MODULE"})
      set(variable, std::nullopt);
  }

  ~HomeTest() override {
    std::filesystem::current_path(start_directory_);
    for (const auto& [name, value] : earlier_) apply(name, value);
    std::filesystem::remove_all(home);
  }

  void set(const std::string& name, std::optional<std::string> value) {
    const char* now = getenv(name.c_str());
    earlier_.emplace(name, now ? std::optional<std::string>(now) : std::nullopt);
    apply(name, value);
  }

  static void write(const std::filesystem::path& file, std::string_view content) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << content;
  }

  static std::string read(const std::filesystem::path& file) {
    std::ostringstream content;
    content << std::ifstream(file).rdbuf();
    return content.str();
  }

  std::filesystem::path home;

 private:
  static void apply(const std::string& name, const std::optional<std::string>& value) {
    if (value)
      setenv(name.c_str(), value->c_str(), 1);
    else
      unsetenv(name.c_str());
  }

  std::map<std::string, std::optional<std::string>> earlier_;
  std::filesystem::path start_directory_ = std::filesystem::current_path();
};

}  // namespace vezuz_izev::testing
