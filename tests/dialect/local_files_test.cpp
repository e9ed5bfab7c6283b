#include "dialect/local_files.hpp"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdarg>

#include "tests/support/home.hpp"
#include "tests/support/signing_setup.hpp"

// An office share that the file manager has opened. Old files are opened for writing only to append, or not
// at all, and none is replaced that somebody holds open: the server refuses. Some clients have removed it by
// then.
namespace {

enum class Share { none, refuses, removes_and_refuses };
Share share = Share::none;
int renames_while_a_colleague_reads = 0;  // on another machine

bool is_open_here(const std::filesystem::path& file) {
  std::error_code closed;  // the listing's own descriptor
  return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& entry) {
    return std::filesystem::read_symlink(entry, closed) == file;
  });
}

}  // namespace

extern "C" int open(const char* file, int access, ...) {
  va_list more;
  va_start(more, access);
  const mode_t mode = access & O_CREAT ? va_arg(more, mode_t) : 0;
  va_end(more);
  const int enough = O_CREAT | O_TRUNC | (share == Share::refuses ? O_APPEND : 0);
  if (share == Share::none || (access & O_ACCMODE) == O_RDONLY || (access & enough))
    return ::openat(AT_FDCWD, file, access, mode);
  errno = ENOTSUP;
  return -1;
}

extern "C" int rename(const char* from, const char* to) noexcept {
  const bool is_held = renames_while_a_colleague_reads > 0 || (share != Share::none && is_open_here(to));
  renames_while_a_colleague_reads -= is_held;
  if (!is_held) return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
  if (share == Share::removes_and_refuses) ::unlink(to);
  errno = EACCES;
  return -1;
}

namespace vezuz_izev {
namespace {

using LocalFiles = testing::HomeTest;

TEST_F(LocalFiles, are_chosen_by_the_person) {
  testing::SigningSetup setup;
  Runtime runtime;
  CancellationSignal leaving, staying;
  const auto choose = [&](CancellationSignal& cancellation) {
    return runtime.run(choose_local_file(*setup.service, FileChooserMode::xml_document, cancellation));
  };
  EXPECT_EQ(choose(staying).value(), std::nullopt);
  setup.user->choose_file("/home/kế toán/tờ khai.xml");
  EXPECT_EQ(choose(staying).value(), "/home/kế toán/tờ khai.xml");

  // The real window's queue, which nobody serves.
  const auto commands = std::make_shared<UiCommandQueue>();
  setup.service->ui = std::make_shared<UiHandle>(commands);
  commands->set_waker([&] { leaving.fire(); });
  EXPECT_EQ(choose(leaving).error().code, "request_cancelled");
  const auto asked = commands->take_all();
  EXPECT_EQ(std::get<ChooseFile>(asked.at(0)).mode, FileChooserMode::xml_document);
  EXPECT_TRUE(std::get<ChooseFile>(asked.at(0)).reply.abandoned());

  commands->close();
  EXPECT_EQ(choose(staying).error().code, "confirmation_unavailable");
}

TEST_F(LocalFiles, are_read_only_when_they_have_an_end) {
  const std::string file = home / "tờ khai.xml", pipe = home / "pipe", huge = home / "huge";
  write(file, "<a/>");
  write(huge, "");
  std::filesystem::resize_file(huge, LARGEST_LOCAL_FILE + 1);
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);

  Runtime runtime;
  EXPECT_EQ(read_regular_file(file), "<a/>");
  EXPECT_EQ(read_regular_file("/proc/self/pagemap").value_or(""), "");
  for (const std::string& path : std::initializer_list<std::string>{pipe, huge, "/dev/zero", home, file + "x",
                                                                    file + '\0' + ".txt", ""})
    EXPECT_FALSE(read_regular_file(path)) << path;
}

// "done", or why not.
std::string rewrite(const std::filesystem::path& file, std::string as_read, std::string content) {
  Runtime runtime;
  const auto outcome = runtime.run(rewrite_regular_file(file, std::move(as_read), std::move(content)));
  return outcome ? "done" : outcome.error().message;
}

constexpr uid_t NOBODY = 65534;

auto files_in(const std::filesystem::path& folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

TEST_F(LocalFiles, keep_mode_owner_and_links_when_they_are_rewritten) {
  const auto file = home / "hồ sơ" / (std::string(251, 'a') + ".xml"), link = home / "link.xml";
  write(file, "old");
  std::filesystem::create_symlink(file, link);
  const uid_t owner = ::getuid() == 0 ? NOBODY : ::getuid();
  ASSERT_EQ(::chown(file.c_str(), owner, static_cast<gid_t>(-1)) | ::chmod(file.c_str(), 0664), 0);

  EXPECT_EQ(rewrite(link, "odd", "new"), "the file was changed while it was being signed");
  EXPECT_EQ(read(file), "old");
  EXPECT_EQ(rewrite(link, "old", "new"), "done");
  EXPECT_EQ(read(file), "new");
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  struct stat status{};
  ASSERT_EQ(::stat(file.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0664);
  EXPECT_EQ(status.st_uid, owner);
  EXPECT_EQ(files_in(file.parent_path()), 1);

  EXPECT_EQ(rewrite(home / "moved away.xml", "old", "new"), "done");
  EXPECT_EQ(read(home / "moved away.xml"), "new");
  if (owner != NOBODY) GTEST_SKIP() << "only root can have given the file away before";
}

TEST_F(LocalFiles, are_never_lost_on_an_office_share) {
  const auto file = home / "tờ khai.xml";
  const auto rewrite_there = [&](Share kind, int refused_renames) {
    share = kind;
    renames_while_a_colleague_reads = refused_renames;
    write(file, "old");
    const std::string outcome = rewrite(file, "old", "new");
    share = Share::none;
    return outcome;
  };
  for (const Share kind : {Share::refuses, Share::removes_and_refuses}) {
    EXPECT_EQ(rewrite_there(kind, 0), "done");
    EXPECT_EQ(read(file), "new");
  }
  EXPECT_EQ(rewrite_there(Share::refuses, 1), "Permission denied");
  EXPECT_EQ(read(file), "old");
  EXPECT_EQ(rewrite_there(Share::removes_and_refuses, 1), "done");
  EXPECT_EQ(read(file), "new");
  EXPECT_EQ(files_in(home), 1);

  const std::string outcome = rewrite_there(Share::removes_and_refuses, 2);
  EXPECT_THAT(outcome,
              ::testing::ContainsRegex("; the signed document is .*/tờ khai-signed\\.[^./]+\\.xml$"));
  EXPECT_EQ(read(outcome.substr(outcome.find('/'))), "new");
}

// For a child process: an ordinary user, on a disk where no file grows beyond 1,000 bytes. It says the
// outcome.
void rewrite_on_small_disk(const std::filesystem::path& file, std::string content, sighandler_t when_full) {
  const rlimit small{1000, 1000}, no_core{0, 0};
  if (::setrlimit(RLIMIT_FSIZE, &small) != 0 || ::setrlimit(RLIMIT_CORE, &no_core) != 0) std::_Exit(1);
  if (::getuid() == 0 && (::setgid(NOBODY) != 0 || ::setuid(NOBODY) != 0)) std::_Exit(1);
  std::signal(SIGXFSZ, when_full);
  std::fputs(rewrite(file, "old text", std::move(content)).c_str(), stderr);
  std::_Exit(0);
}

TEST_F(LocalFiles, stay_whole_when_the_disk_is_full_or_the_writer_is_killed) {
  const auto file = home / "tờ khai.xml";
  const std::string too_much(2000, 'x');
  const auto ends = ::testing::ExitedWithCode(0);
  write(file, "old text");
  if (::getuid() == 0)
    ASSERT_EQ(::chown(home.c_str(), NOBODY, NOBODY) | ::chown(file.c_str(), NOBODY, NOBODY), 0);

  EXPECT_EXIT(rewrite_on_small_disk(file, too_much, SIG_IGN), ends, "File too large");
  EXPECT_EQ(files_in(home), 1);
  EXPECT_EXIT(rewrite_on_small_disk(file, too_much, SIG_DFL), ::testing::KilledBySignal(SIGXFSZ), "");
  ::chmod(file.c_str(), 0444);
  for (const Share kind : {Share::refuses, Share::none}) {
    share = kind;
    EXPECT_EXIT(rewrite_on_small_disk(file, "new", SIG_IGN), ends, "Permission denied");
  }
  EXPECT_EQ(read(file), "old text");

  // A folder that takes no new file.
  ::chmod(file.c_str(), 0644);
  ::chmod(home.c_str(), 0500);
  EXPECT_EXIT(rewrite_on_small_disk(file, too_much, SIG_IGN), ends, "File too large");
  EXPECT_EQ(read(file), "old text");
  for (const std::string content : {"new", "new and longer text"}) {
    write(file, "old text");
    EXPECT_EXIT(rewrite_on_small_disk(file, content, SIG_IGN), ends, "done");
    EXPECT_EQ(read(file), content);
  }
  ::chmod(home.c_str(), 0700);
}

}  // namespace
}  // namespace vezuz_izev
