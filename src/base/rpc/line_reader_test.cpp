/*
 * Feeds a LineReader through a pipe, piece by piece, and compares the lines that come out. The
 * results must not depend on where the pieces are split.
 */
#include "base/rpc/line_reader.h"

#include <gtest/gtest.h>

#include "base/async/descriptor.h"
#include "base/async/task.h"

namespace brask {
namespace {

// What comes out for bytes that arrive in the given pieces, "<long>" for a line
// over the limit of eight bytes.
std::vector<std::string> lines_of(const std::vector<std::string>& pieces) {
  auto pipe = make_pipe();
  // The task owns the write end, since the reader meets its End only once that is closed.
  const auto writer = spawn([&, end = std::move(pipe.write)] {
    for (const auto& piece : pieces) {
      write_all(end.get(), piece);
      // Gives the reader time to take each piece by itself.
      sleep_for(std::chrono::milliseconds(1));
    }
  });
  LineReader reader(pipe.read.get(), 8);
  std::vector<std::string> lines;
  for (;;) {
    const auto line = wait_for(reader);
    if (std::holds_alternative<LineReader::End>(line)) return lines;
    const auto* text = std::get_if<std::string>(&line);
    lines.push_back(text ? *text : "<long>");
  }
}

TEST(LineReader, CutsLinesWhereverThePiecesEnd) {
  using Lines = std::vector<std::string>;
  struct Case {
    Lines pieces;
    Lines lines;
  };
  // Eight bytes still fit and nine don't, with the line feed not counted. A carriage return stays
  // in the line, and an empty line after a long one isn't swallowed.
  const std::vector<Case> cases = {
      {{"a\nbc\n"}, {"a", "bc"}},
      {{"a", "b", "\n", "c\r\n\n"}, {"ab", "c\r", ""}},
      {{"no feed at the end"}, {"<long>"}},
      {{"last"}, {"last"}},
      {{}, {}},
      {{"12345678\n"}, {"12345678"}},
      {{"123456789\nnext\n"}, {"<long>", "next"}},
      {{"1234567", "89", "and", " more\nnext"}, {"<long>", "next"}},
      {{"123456789123456789", "\n\n"}, {"<long>", ""}},
  };
  for (const auto& [pieces, lines] : cases) {
    EXPECT_EQ(lines_of(pieces), lines) << testing::PrintToString(pieces);
  }
}

}  // namespace
}  // namespace brask
