#include "drivers/tax_code.hpp"

#include <gtest/gtest.h>

namespace vezuz_izev {
namespace {

TEST(ExtractTaxCode, finds_the_three_forms_behind_their_markers) {
  for (const auto& [subject, code] : std::initializer_list<std::pair<const char*, const char*>>{
           {"CN=A, UID=MST:0101234567, O=B", "0101234567"},
           {"mst=\u00A0 0101234567-001", "0101234567-001"},
           {"MST:0101234567001", "0101234567001"},
           {"MST:01012345670019", "0101234567001"},
           {"MST:010123456, TIN:0309876543", "0309876543"},
           {"MST:01012345678, MaSoThue=0309876543", "0309876543"},
           {"MST:0101234567-01, TIN:0309876543", "0309876543"},
           {"MST:x0101234567", ""},
           {"MST:12, MST:0101234567", ""},
           {"CN=0101234567, O=MST:", ""}}) {
    EXPECT_EQ(extract_tax_code(subject).value_or(""), code) << subject;
  }
}

}  // namespace
}  // namespace vezuz_izev
