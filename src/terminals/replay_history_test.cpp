#include "terminals/replay_history.h"

#include <gmock/gmock.h>

#include "base/json/text_of.h"

namespace brask {
namespace {

// "80x24:text 100x30:more"
std::string pieces(const ReplayHistory& history) {
  std::string all;
  for (const Json& piece : history.page(0, 4).events) {
    all += write_json(piece["cols"]) + "x" + write_json(piece["rows"]) + ":" +
           text_or(piece["data"]) + " ";
  }
  return all;
}

TEST(ReplayHistory, KeepsOutputWithTheSizeItWasWrittenAt) {
  ReplayHistory history;
  history.record_resize(80, 24);
  history.record_output(80, 24, "ab");
  history.record_output(80, 24, "");
  history.record_output(80, 24, "cd");
  history.record_resize(80, 24);
  EXPECT_EQ(pieces(history), "80x24:abcd ");
  history.record_resize(90, 24);
  history.record_resize(100, 30);
  EXPECT_EQ(pieces(history), "80x24:abcd 100x30: ");
  history.record_output(100, 30, "ef");
  EXPECT_EQ(pieces(history), "80x24:abcd 100x30:ef ");

  history.clear();
  history.record_output(80, 24, "gh");
  const auto old = history.page(4, 100);
  EXPECT_TRUE(old.truncated);
  EXPECT_EQ(old.data, "gh");
  EXPECT_EQ(old.next_offset, 8u);
  for (const auto& [after, truncated] : {std::pair(6u, false), {8u, false}, {9u, true}}) {
    EXPECT_EQ(history.page(after, 100).truncated, truncated) << after;
  }
}

TEST(ReplayHistory, GivesPagesOfWholeCharacters) {
  ReplayHistory history;
  std::string all;
  for (std::uint16_t cols = 1; cols < 6; ++cols) {
    for (const char* text : {"a", "é", "€", "😀", "plain"}) {
      history.record_output(cols, 1, text);
      all += text;
    }
  }
  for (std::size_t budget = 1; budget < 12; ++budget) {
    std::string read;
    for (std::uint64_t offset = 0; offset < all.size();) {
      const auto page = history.page(offset, budget);
      ASSERT_FALSE(page.data.empty());
      ASSERT_LE(page.data.size(), std::max<std::size_t>(budget, 4));
      // A lead byte begins it, and the next page.
      ASSERT_NE(page.data[0] & 0xC0, 0x80);
      read += page.data;
      offset = page.next_offset;
    }
    EXPECT_EQ(read, all) << budget;
  }
}

TEST(ReplayHistory, ForgetsTheOldestFirst) {
  constexpr std::size_t kMost = ReplayHistory::kMostBytes;
  ReplayHistory history;
  history.record_output(80, 24, "old");
  const std::string line = "0123456789€";
  std::string all;
  // In small pieces, as a program that never ends.
  for (int lines = 0; lines < 700'000; ++lines) history.record_output(90, 24, line);
  for (int lines = 0; lines < 700'000; ++lines) all += line;
  const auto page = history.page(0, kMost);
  EXPECT_TRUE(page.truncated);
  EXPECT_EQ(page.cursor, all.size() + 3);
  EXPECT_GT(page.data.size(), kMost - 3);
  EXPECT_LE(page.data.size(), kMost);
  EXPECT_TRUE(all.ends_with(page.data));
  EXPECT_EQ(page.history_size, page.data.size());

  for (std::uint16_t cols = 0; cols < 3000; ++cols) history.record_output(cols, 1, "x");
  EXPECT_EQ(history.page(0, 4).events.size(), ReplayHistory::kMostPieces);
  EXPECT_EQ(history.page(0, 4).history_size, ReplayHistory::kMostPieces);
}

}  // namespace
}  // namespace brask
