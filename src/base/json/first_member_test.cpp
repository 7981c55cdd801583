/*
 * Checks how a member is found under several names: mistyped or blank values are passed over, but
 * a null that is there ends the search of first_member.
 */
#include "base/json/first_member.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(FirstMember, PassesOverWhatItCannotUse) {
  const Json value = parse_json(R"({
    "blank": " \t", "padded": " x\n", "text": "7", "word": "true", "no": false,
    "less": -1, "real": 5.0, "many": 7, "null": null})");
  EXPECT_EQ(first_text(value, {"missing", "null", "many", "blank", "padded", "text"}), "x");
  EXPECT_EQ(first_text(value, {"blank", "many"}), std::nullopt);
  EXPECT_EQ(first_boolean(value, {"word", "many", "no"}), false);
  // -1 is of kind integer, 5.0 is real and "7" a text, so only 7 counts.
  EXPECT_EQ(first_natural(value, {"less", "real", "text", "many"}), 7u);
  EXPECT_EQ(first_text(JsonArray{"x"}, {"0", ""}), std::nullopt);
  EXPECT_EQ(first_member(value, {"missing", "null", "many"}), Json());
  EXPECT_EQ(first_member(value, {"missing", "many", "null"}), 7);
}

}  // namespace
}  // namespace brask
