#include "startup/pkcs11_registration.hpp"

#include "tests/support/home.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;

class Pkcs11Registration : public testing::HomeTest {
 protected:
  const fs::path library = home / ".local/share/vezuz_izev/pkcs11/libradazez_usb_token_pkcs11.so";
  const fs::path modules = home / ".config/pkcs11/modules";
  const fs::path entry = modules / "vezuz-izev.module";

  std::string entry_for(const fs::path& module) {
    return "module: " + module.native() + "\nmanaged: yes\ncritical: no\n";
  }
};

TEST_F(Pkcs11Registration, does_nothing_without_a_module) {
  set("VEZUZ_IZEV_PKCS11_MODULE", home);  // a directory
  EXPECT_TRUE(register_pkcs11_module());
  EXPECT_FALSE(fs::exists(modules));
}

TEST_F(Pkcs11Registration, writes_the_entry_only_when_it_changes) {
  write(library, "ELF");
  write(entry, entry_for(library) + "\n");
  ASSERT_TRUE(register_pkcs11_module());
  EXPECT_EQ(read(entry), entry_for(library));

  const auto before = fs::last_write_time(entry) - std::chrono::hours(1);
  fs::last_write_time(entry, before);
  ASSERT_TRUE(register_pkcs11_module());
  EXPECT_EQ(fs::last_write_time(entry), before);
  EXPECT_EQ(std::distance(fs::directory_iterator(modules), {}), 1) << "a temporary file stayed";
}

TEST_F(Pkcs11Registration, names_the_target_of_a_link) {
  write(library, "ELF");
  write(home / "elsewhere/module.so", "ELF");
  fs::create_symlink(home / "elsewhere/module.so", home / "link.so");
  set("VEZUZ_IZEV_PKCS11_MODULE", home / "link.so");
  ASSERT_TRUE(register_pkcs11_module());
  EXPECT_EQ(read(entry), entry_for(home / "elsewhere/module.so"));
}

TEST_F(Pkcs11Registration, refuses_paths_that_p11_kit_would_misread) {
  const auto sly = home / "a\ncritical: yes/module.so";
  write(sly, "ELF");
  fs::create_symlink(sly, home / "link.so");
  set("VEZUZ_IZEV_PKCS11_MODULE", home / "link.so");
  EXPECT_EQ(register_pkcs11_module().error().code, "invalid_path");

  fs::current_path(home);
  write(home / "data/vezuz_izev/pkcs11/libradazez_usb_token_pkcs11.so", "ELF");
  set("VEZUZ_IZEV_PKCS11_MODULE", std::nullopt);
  set("XDG_DATA_HOME", "data");
  EXPECT_EQ(register_pkcs11_module().error().code, "invalid_path");
  EXPECT_FALSE(fs::exists(entry));
}

TEST_F(Pkcs11Registration, says_which_file_could_not_be_written) {
  write(library, "ELF");
  write(home / ".config/pkcs11", "a file where a directory belongs");
  const auto outcome = register_pkcs11_module();
  ASSERT_FALSE(outcome);
  EXPECT_TRUE(outcome.error().message.contains(modules.native())) << outcome.error().message;
}

}  // namespace
}  // namespace vezuz_izev
