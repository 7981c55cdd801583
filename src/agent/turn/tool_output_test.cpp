/*
 * Checks that a text at the limit stays as it is, and that a longer one is cut, with the whole
 * kept in a file that the cut text names.
 */
#include "agent/turn/tool_output.h"

#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/text/utf8.h"

namespace brask {
namespace {

TEST(BoundToolOutput, KeepsTheWholeTextWhereTheModelFindsIt) {
  const TemporaryDirectory session;
  ToolOutput output{.text = std::string(5000, 'x')};
  // 5000 characters with a limit of 5000 still fit.
  EXPECT_FALSE(bound_tool_output(output, 5000, session.path()));
  const auto cut = bound_tool_output(output, 100, session.path());
  ASSERT_TRUE(cut);
  EXPECT_EQ(cut->original_characters, 5000u);
  EXPECT_EQ(cut->kept_characters, count_characters(output.text));
  EXPECT_NE(output.text.find(*output.full_output_path), std::string::npos);
  EXPECT_EQ(read_file(*output.full_output_path), std::string(5000, 'x'));
}

}  // namespace
}  // namespace brask
