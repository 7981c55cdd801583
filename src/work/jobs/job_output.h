// What a job writes: the last lines of it, for those who look, and all of it in a file, up to a
// limit.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/descriptor.h"
#include "work/jobs/job_record.h"

namespace brask {

inline constexpr std::size_t kMostJobLines = 120;

// The last lines of both streams. Costs little however much comes.
class JobLines {
 public:
  enum Stream { output, errors };

  void add(Stream stream, std::string_view bytes);
  // What stands behind the last line feed of the stream is a line as well.
  void end(Stream stream);

  std::uint64_t count() const { return count_; }
  std::uint64_t bytes() const { return bytes_; }
  // The beginning of the last line that isn't blank.
  std::optional<std::string> last_filled() const;

  // The oldest first. Lines that aren't complete stand where they have begun.
  std::vector<std::string> last(std::size_t most) const;
  std::vector<std::string> last_complete(std::size_t most) const;

 private:
  void add_line(std::string line);

  struct Unfinished {
    void add(std::string_view part);

    std::string text;
    bool is_overwritten = false;  // by what comes next, unless the line ends here
    std::uint64_t lines_before = 0;
  };
  std::deque<std::string> lines_;  // as they came, but for what is too long
  std::array<Unfinished, 2> unfinished_;
  Stream latest_ = output;
  std::string last_filled_;
  std::uint64_t count_ = 0;
  std::uint64_t bytes_ = 0;
};

// The file with the first 64 MiB. A file that can't be written any more is given up.
class JobLog {
 public:
  explicit JobLog(Descriptor file) : file_(std::move(file)) {}

  void add(std::string_view bytes);
  // Adds the last lines when some are missing before them.
  void finish(const std::vector<std::string>& last_lines);

  bool is_whole() const { return file_ && !is_full_; }

 private:
  void write(std::string_view bytes);

  Descriptor file_;
  std::size_t left_ = 64 << 20;
  bool is_full_ = false;
};

// What people read of a line: what is left on a terminal where programs write over what they have
// written, without the colours and other signs.
std::string job_line_preview(std::string_view bytes);

// With the last lines, at most 120. They come from the log unless `lines` knows better.
DaemonBackgroundJobDetail job_detail(DaemonBackgroundJobView view,
                                     const std::optional<std::vector<std::string>>& lines,
                                     std::size_t most);

}  // namespace brask
