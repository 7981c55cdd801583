/*
 * Compares parsed TOML with the JSON it should equal, and checks that faults are reported with
 * their line.
 */
#include "base/toml/toml.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

TEST(Toml, IsReadAsJson) {
  // The header inside the text in triple quotes must stay text and start no table.
  EXPECT_EQ(parse_toml("a.b = [1, 2.5, 'x', true]\nwhen = 2024-05-06\nmost = inf\n"
                       "[[list]]\nn = 1\n[[list]]\nmore = {q = \"\"\"\n[no.table]\"\"\"}\n"),
            parse_json(R"({"a": {"b": [1, 2.5, "x", true]}, "when": "2024-05-06", "most": "inf",
                           "list": [{"n": 1}, {"more": {"q": "[no.table]"}}]})"));
  EXPECT_EQ(parse_toml(""), JsonObject());
  // In each of these the first line is fine and the second is at fault.
  for (const char* broken : {"a = 1\na = 2", "ok = 1\n[a", "ok = 1\nx = \"", "b = {}\n[b.c]"}) {
    EXPECT_THAT(failure_of([&] { parse_toml(broken); }), testing::HasSubstr(" at line 2"))
        << broken;
  }
  EXPECT_EQ(failure_of([] { parse_toml("[a]\n[b]\n[ a ]\n"); }),
            "duplicate table definition at line 3");
  // Very deep nesting has to end in a Failure, not in an exhausted stack.
  EXPECT_NE(failure_of([] { parse_toml("a = " + std::string(100'000, '[')); }), "");
}

}  // namespace
}  // namespace brask
