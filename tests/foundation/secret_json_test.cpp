#include "foundation/secret_json.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

TEST(SecretJson, keeps_texts_out_of_its_values_until_they_are_asked_for) {
  const auto json =
      SecretJson::parse(SecretText::copy_of(R"( {"pass": "m\u1eadt \"kh\u1ea9u\"", "n": [1, "x"]} )"));
  ASSERT_TRUE(json);
  EXPECT_EQ(write_json(json->shape()), R"({"pass":"","n":[1,""]})");
  EXPECT_EQ(json->text(*json->shape().find("pass")).view(), "mật \"khẩu\"");
  EXPECT_EQ(json->source(*json->shape().find("n")), R"([1, "x"])");

  for (const char* faulty : {"", R"(["\q"])", R"(["open)", "[] []"})
    EXPECT_FALSE(SecretJson::parse(SecretText::copy_of(faulty))) << faulty;
}

}  // namespace
}  // namespace vezuz_izev
