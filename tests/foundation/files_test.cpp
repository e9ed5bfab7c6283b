#include "foundation/files.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "tests/support/home.hpp"

namespace {
enum class Disk { usual, with_a_quicker_program, of_single_names };  // the last as on an exFAT stick
Disk disk = Disk::usual;
}  // namespace

extern "C" int link(const char* from, const char* to) noexcept {
  if (disk == Disk::with_a_quicker_program) ::close(::creat(to, 0600));
  if (disk != Disk::of_single_names) return ::linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
  errno = EPERM;
  return -1;
}

namespace vezuz_izev {
namespace {

using Files = testing::HomeTest;

TEST_F(Files, are_created_whole_and_private_and_never_replace_another) {
  const auto create = [&](Disk kind, std::string_view content) {
    disk = kind;
    const auto created = create_private_file(home / "key", content);
    disk = Disk::usual;
    return created ? std::error_code() : created.error().reason;
  };
  for (const Disk kind : {Disk::usual, Disk::of_single_names}) {
    EXPECT_EQ(create(kind, "first"), std::error_code());
    EXPECT_EQ(create(kind, "second"), std::errc::file_exists);
    EXPECT_EQ(read(home / "key"), "first");
    EXPECT_EQ(std::filesystem::status(home / "key").permissions(), std::filesystem::perms(0600));
    std::filesystem::remove(home / "key");
  }
  EXPECT_EQ(create(Disk::with_a_quicker_program, "ours"), std::errc::file_exists);
  EXPECT_EQ(read(home / "key"), "");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(home), {}), 1);
}

}  // namespace
}  // namespace vezuz_izev
