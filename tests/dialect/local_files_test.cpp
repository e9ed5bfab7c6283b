#include "dialect/local_files.hpp"

#include <sys/stat.h>

#include "tests/support/home.hpp"
#include "tests/support/signing_setup.hpp"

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
  EXPECT_EQ(runtime.run(read_regular_file(file)), "<a/>");
  EXPECT_EQ(runtime.run(read_regular_file("/proc/self/pagemap")).value_or(""), "");
  for (const std::string& path : std::initializer_list<std::string>{pipe, huge, "/dev/zero", home, file + "x",
                                                                    file + '\0' + ".txt", ""})
    EXPECT_FALSE(runtime.run(read_regular_file(path))) << path;
}

}  // namespace
}  // namespace vezuz_izev
