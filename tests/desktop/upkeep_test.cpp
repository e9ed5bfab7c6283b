#include "tests/desktop/frames.hpp"

namespace vezuz_izev {
namespace {

TEST_F(Frames, offer_an_update_behind_every_approval_and_again_from_the_footer) {
  const std::string error = "Không thể mở bộ cài: invalid staged update metadata: unexpected installer path";
  app.update_ready = {.version = "2026.09.01.1", .asset_name = "other.deb"};
  app.show_update_dialog = true;
  rest();
  EXPECT_TRUE(shows("CÓ BẢN MỚI 2026.09.01.1"));

  auto approval = ask({});
  EXPECT_FALSE(shows("CÓ BẢN MỚI"));
  rest();
  press(Key::escape);
  draw();
  ASSERT_EQ(top_layer(), Layer::update);

  rest();
  press(Key::next_control);
  press(Key::enter);
  draw_until([&] { return app.update_error.has_value(); });
  EXPECT_TRUE(shows(error));
  EXPECT_FALSE(app.quitting);

  press(Key::escape);
  rest();
  EXPECT_FALSE(shows("CÓ BẢN MỚI"));
  EXPECT_TRUE(shows("CẬP NHẬT 2026.09.01.1"));
  click(palette::ACTION_GREEN);
  draw();
  EXPECT_TRUE(shows("CÓ BẢN MỚI"));
  EXPECT_FALSE(shows(error));
}

TEST_F(Frames, name_who_holds_a_port_and_end_for_a_restart_at_the_button) {
  app.port_conflicts = {{.port = 1, .pid = 5'000'000, .command = "other-signer"},  // above every real number
                        {.port = 2, .pid = 0, .command = "neighbour"}};
  rest();
  EXPECT_TRUE(shows("Chương trình của người dùng neighbour — cổng 2"));
  EXPECT_TRUE(shows("other-signer (PID 5000000) — cổng 1"));
  click(palette::ACTION_RED);
  draw_until([&] { return app.quitting; });
  EXPECT_EQ(app.program_to_restart, std::filesystem::read_symlink("/proc/self/exe"));
}

}  // namespace
}  // namespace vezuz_izev
