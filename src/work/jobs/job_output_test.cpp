/*
 * Checks that the last lines of a job don't depend on how its output was cut into pieces or on
 * whether they come from memory or from the log. The JobLines tests feed one text in several sizes
 * and expect equal answers. The tests of JobLog and job_detail work on real files in a temporary
 * directory, and cover the size limit, a log that isn't there and lines longer than a block.
 */
#include "work/jobs/job_output.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::ElementsAre;

TEST(JobLines, AreTheSameInWhateverPiecesTheyCome) {
  std::string text = std::string(20'000, 'x') + "\n\x1B[31mred\x1B[0m\r\n\n";
  for (int line = 1; line <= 300; ++line) text += "line " + std::to_string(line) + "\n";
  text += "   \n\nunfinished";
  // With size 1 each feed comes alone and lines grow in Unfinished; with the whole text all but
  // the first line take the path that skips old ones.
  for (const std::size_t size : {1UL, 7UL, 4'096UL, text.size()}) {
    JobLines lines;
    for (std::size_t at = 0; at < text.size(); at += size) {
      lines.add(JobLines::output, std::string_view(text).substr(at, size));
    }
    // Three lines before the loop, 300 from it and two blank ones make 305. The unfinished one
    // counts only after end().
    EXPECT_EQ(lines.count(), 305U) << size;
    EXPECT_EQ(lines.bytes(), text.size());
    EXPECT_EQ(lines.last_filled(), "line 300");
    EXPECT_THAT(lines.last(4), ElementsAre("line 300", "   ", "", "unfinished"));
    EXPECT_EQ(lines.last_complete(1000).size(), kMostJobLines);
    lines.end(JobLines::output);
    EXPECT_EQ(lines.last_filled(), "unfinished");
    EXPECT_EQ(lines.count(), 306U);
  }
}

TEST(JobLines, ShowsAnUnfinishedLineWhereItHasBegun) {
  JobLines lines;
  lines.add(JobLines::errors, "warn");
  lines.add(JobLines::output, "a\nb\nmore");
  EXPECT_THAT(lines.last(9), ElementsAre("warn", "a", "b", "more"));
  EXPECT_THAT(lines.last(2), ElementsAre("b", "more"));
  // Completes "warn" as the third line. "more" had two lines before it, so it now stands one place
  // before the end.
  lines.add(JobLines::errors, "ing\n");
  EXPECT_THAT(lines.last(9), ElementsAre("a", "b", "more", "warning"));
}

// In whatever pieces it comes.
TEST(JobLines, ShowsWhatIsLeftOfALineThatIsWrittenOver) {
  // The 200 feeds push "Copied 3" out of the 120 kept lines, yet last_filled() still has to know
  // it.
  const std::string text = "\rCopying 1 of 900 files" + std::string(20'000, '.') +
                           "\rCopying 2\r\nCopied 3\r" + std::string(200, '\n') +
                           "\rCopying 4 of 900\rNo space left on device";
  for (const std::size_t size : {1UL, 1'000UL, text.size()}) {
    JobLines lines;
    for (std::size_t at = 0; at < text.size(); at += size) {
      lines.add(JobLines::output, std::string_view(text).substr(at, size));
    }
    EXPECT_EQ(lines.last_filled(), "Copied 3") << size;
    EXPECT_THAT(lines.last(2), ElementsAre("", "No space left on device")) << size;
    lines.end(JobLines::output);
    EXPECT_EQ(lines.last_filled(), "No space left on device") << size;
  }
  const TemporaryDirectory files;
  // The same text from a file goes through read_line instead of Unfinished, and has to end alike.
  replace_file(files / "log", text);
  const DaemonBackgroundJobView job{.log_path = files / "log"};
  EXPECT_EQ(job_detail(job, std::nullopt, 1).tail_lines,
            std::vector<std::string>{"No space left on device"});
}

TEST(JobLog, KeepsTheBeginningAndTheLastLinesOfWhatIsTooLong) {
  const TemporaryDirectory files;
  const auto path = files / "log";
  const auto log_of = [&](std::size_t size) {
    JobLog log(Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600)));
    const std::string piece(1 << 20, 'x');
    for (std::size_t left = size; left > 0; left -= std::min(left, piece.size())) {
      log.add(std::string_view(piece).substr(0, left));
    }
    log.finish({"the", "end"});
    return read_file(path).value();
  };
  constexpr std::size_t kLimit = 64 << 20;
  // A log that just fills the limit gets neither the notice nor the last lines.
  EXPECT_EQ(log_of(kLimit).size(), kLimit);
  // Five more pieces come after the limit, but the notice stands there once.
  EXPECT_EQ(log_of(kLimit + 5'000'001).substr(kLimit),
            "\n[Brask: raw job log size limit reached; intervening output omitted. Final tail "
            "follows at exit.]\nthe\nend\n");
}

TEST(JobDetail, ReadsTheEndOfALog) {
  const TemporaryDirectory files;
  DaemonBackgroundJobView job{.log_path = files / "log"};
  EXPECT_EQ(job_detail(job, std::nullopt, 5).log_bytes, std::nullopt);
  std::string text = "first\n" + std::string(50'000, 'x') + "\n\nlast\n";
  // The second round runs without the last feed, which must not change the lines.
  for (const bool has_end : {true, false}) {
    replace_file(files / "log", text);
    const auto detail = job_detail(job, std::nullopt, 3);
    ASSERT_EQ(detail.tail_lines.size(), 3U);
    // The long line spans several blocks of the backward search, and is cut only when shown.
    EXPECT_EQ(detail.tail_lines[0].size(), 4'000U);
    EXPECT_EQ(detail.tail_lines[2], "last") << has_end;
    EXPECT_EQ(detail.view.last_output_line, "last");
    EXPECT_EQ(detail.view.output_bytes, text.size());
    EXPECT_EQ(job_detail(job, std::nullopt, 9).tail_lines.at(0), "first");
    text.pop_back();
  }
}

}  // namespace
}  // namespace brask
