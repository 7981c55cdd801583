/*
 * Turns the bytes a job writes into lines that people can read, and keeps the raw bytes in a file
 * up to a limit. JobLines cuts what comes at its line feeds, holds the open line of either stream
 * apart until its feed comes, and makes lines readable only when somebody asks. JobLog copies
 * bytes until its room is used up, and finish() adds the tail. job_detail joins the two: it takes
 * the lines handed to it or reads the file backwards, and corrects the view where the file has got
 * further.
 */
#include "work/jobs/job_output.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>

#include "base/files/read_at.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"

namespace brask {

namespace {

// A character takes at most four bytes in UTF-8, so what is kept of a long line still has 4,000
// characters to show.
constexpr std::size_t kLongestLine = 16'000;  // in bytes
constexpr std::size_t kLongestShown = 4'000;  // in characters
constexpr std::size_t kLongestSummary = 240;
constexpr std::string_view kFull =
    "\n[Brask: raw job log size limit reached; intervening output omitted. Final tail follows at "
    "exit.]\n";

std::string without_terminal_signs(std::string_view text) {
  std::string plain;
  while (!text.empty()) {
    plain += take_until('\x1B', text);
    if (!text.starts_with('[')) continue;
    // ESC [ … up to a letter or another sign of the second half of ASCII.
    const auto end =
        std::ranges::find_if(text.substr(1), [](char c) { return c >= 0x40 && c < 0x7F; });
    // The closing letter goes too, hence + 1: of "[31mred" four signs go and "red" stays. When the
    // text ends before that letter, min keeps the removal within it.
    text.remove_prefix(std::min<std::size_t>(end - text.begin() + 1, text.size()));
  }
  return plain;
}

std::string summary(std::string_view line) {
  return std::string(first_characters(trim(line), kLongestSummary));
}

std::string moment_of(const timespec& time) {
  const auto since = std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
  return to_rfc3339(Moment(since), "+00:00");
}

bool is_before(const std::optional<std::string>& text, const std::string& other) {
  const auto moment = text ? from_rfc3339(*text) : std::nullopt;
  // A time that is missing or can't be read counts as earlier, so the log's time replaces it.
  return !moment || moment < from_rfc3339(other);
}

// Programs that show how far they are return to the beginning of the line, and write over it.
std::string_view without_overwritten(std::string_view line) {
  while (line.ends_with('\r')) line.remove_suffix(1);
  // Without a \r, rfind gives npos, and npos + 1 wraps to 0: the whole line stays.
  return line.substr(line.rfind('\r') + 1);
}

// The line from `first` up to `end`, or the beginning of a long one.
std::string read_line(const Descriptor& file, std::size_t first, std::size_t end) {
  const std::size_t size = std::min(end - first, kLongestLine);
  std::string last = read_at(file.get(), end - size, size);
  // The end is read first because a \r in it hides all that stands before. A line of 20,000 bytes
  // without one there is read again from its beginning.
  const bool is_whole = size == end - first || without_overwritten(last).size() < last.size();
  return job_line_preview(is_whole ? std::move(last) : read_at(file.get(), first, size));
}

// Looks at no more of the file than it needs.
std::vector<std::string> last_lines(const Descriptor& file, std::size_t size, std::size_t most) {
  constexpr std::size_t kBlock = 16'384;
  std::vector<std::string> lines;
  std::size_t end = size;  // of the line that is looked for
  // A feed at the very end closes the last line and opens no other: "a\nb\n" has two lines, not
  // three.
  if (size > 0 && read_at(file.get(), size - 1, 1) == "\n") --end;
  std::size_t begin = end;  // of what was looked through
  while (lines.size() < most && size > 0) {
    const std::size_t from = begin > kBlock ? begin - kBlock : 0;
    const std::string block = read_at(file.get(), from, begin - from);
    if (block.size() < begin - from) break;  // somebody has cut the file
    std::size_t at = block.size();
    while (lines.size() < most) {
      // At 0 the block is used up, and at - 1 would wrap and search all of it again.
      const std::size_t feed = at == 0 ? block.npos : block.rfind('\n', at - 1);
      if (feed == block.npos) break;
      const std::size_t first = from + feed + 1;
      lines.push_back(read_line(file, first, end));
      end = from + feed;
      at = feed;
    }
    begin = from;
    if (begin > 0) continue;
    // The first line of the file has no feed before it, so the search above can't find it.
    if (lines.size() < most) {
      lines.push_back(read_line(file, 0, end));
    }
    break;
  }
  std::ranges::reverse(lines);
  return lines;
}

}  // namespace

std::string job_line_preview(std::string_view bytes) {
  const std::string text = to_utf8(without_overwritten(bytes));
  // The cut comes before the signs are removed, so colours count towards the 4,000 characters, and
  // a sequence split by the cut disappears as well.
  return without_terminal_signs(first_characters(text, kLongestShown));
}

void JobLines::add_line(std::string line) {
  // Counts also the lines that later fall out of lines_; last() relies on that to place unfinished
  // ones.
  ++count_;
  if (lines_.size() == kMostJobLines) lines_.pop_front();
  lines_.push_back(std::move(line));
}

void JobLines::Unfinished::add(std::string_view part) {
  if (part.empty()) return;
  // A \r at the end of a piece erases nothing yet, as "\r\n" merely ends the line. Only another
  // sign after it writes over the text.
  if (is_overwritten && part.front() != '\r') text.clear();
  is_overwritten = part.ends_with('\r');
  const std::string_view left = without_overwritten(part);
  // When what is left begins further on than the piece, a \r stood between, and the earlier text
  // is gone.
  if (left.data() != part.data()) text.clear();
  // The text never grows beyond kLongestLine, so the difference can't wrap; what comes after that
  // is dropped.
  text += left.substr(0, kLongestLine - text.size());
}

void JobLines::add(Stream stream, std::string_view bytes) {
  Unfinished& unfinished = unfinished_[stream];
  bytes_ += bytes.size();
  latest_ = stream;
  const auto note_filled = [&](std::string_view line) {
    const bool is_filled = !is_blank(to_utf8(without_overwritten(line)));
    if (is_filled) last_filled_ = without_overwritten(line).substr(0, kLongestLine);
    return is_filled;
  };
  if (const std::size_t first = bytes.find('\n'); first != bytes.npos) {
    unfinished.add(bytes.substr(0, first));
    bytes.remove_prefix(first + 1);
    note_filled(unfinished.text);
    add_line(std::exchange(unfinished, {}).text);

    // Of the other lines in these bytes only the last ones will ever be read.
    const std::size_t last = bytes.rfind('\n') + 1;
    std::string_view whole = bytes.substr(0, last);
    bytes.remove_prefix(last);
    // Goes backwards from the last complete line and stops at the first that isn't blank, even if
    // that one is too old to be kept.
    for (std::string_view rest = whole; !rest.empty();) {
      rest.remove_suffix(1);
      const std::size_t begin = rest.rfind('\n') + 1;
      if (note_filled(rest.substr(begin))) break;
      rest = rest.substr(0, begin);
    }
    std::uint64_t skipped = static_cast<std::uint64_t>(std::ranges::count(whole, '\n'));
    std::size_t from = whole.size();
    for (std::size_t kept = 0; kept < kMostJobLines && from > 0; ++kept, --skipped) {
      from = from == 1 ? 0 : whole.rfind('\n', from - 2) + 1;
    }
    count_ += skipped;
    whole.remove_prefix(from);
    while (!whole.empty()) {
      const std::size_t end = whole.find('\n');
      // The same two cuts as in Unfinished::add, so that a line looks the same in one piece or in
      // many.
      add_line(std::string(without_overwritten(whole.substr(0, end)).substr(0, kLongestLine)));
      whole.remove_prefix(end + 1);
    }
  }
  unfinished.add(bytes);
  unfinished.lines_before = count_;
}

void JobLines::end(Stream stream) {
  if (unfinished_[stream].text.empty()) return;
  add(stream, "\n");
  --bytes_;  // nobody has written that one
}

std::optional<std::string> JobLines::last_filled() const {
  const std::string line = summary(job_line_preview(last_filled_));
  return line.empty() ? std::nullopt : std::optional(line);
}

std::vector<std::string> JobLines::last_complete(std::size_t most) const {
  std::vector<std::string> shown;
  for (std::size_t at = lines_.size() - std::min(most, lines_.size()); at < lines_.size(); ++at) {
    shown.push_back(job_line_preview(lines_[at]));
  }
  return shown;
}

std::vector<std::string> JobLines::last(std::size_t most) const {
  std::vector<std::string> shown = last_complete(most);
  // The stream that wrote last comes second, so with equal places its line stands nearest to the
  // end.
  for (const Stream stream : {latest_ == output ? errors : output, latest_}) {
    const Unfinished& it = unfinished_[stream];
    const std::uint64_t since = count_ - it.lines_before;
    if (it.text.empty() || since >= most) continue;
    // Counted from the end: with two complete lines since then, the unfinished line goes before
    // the last two.
    const std::size_t place = shown.size() - std::min<std::size_t>(since, shown.size());
    shown.insert(shown.begin() + static_cast<std::ptrdiff_t>(place), job_line_preview(it.text));
  }
  if (shown.size() > most)
    shown.erase(shown.begin(), shown.end() - static_cast<std::ptrdiff_t>(most));
  return shown;
}

void JobLog::write(std::string_view bytes) {
  if (!file_) return;
  const bool is_written =
      attempt("jobs", "Background job log write failed", [&] { write_all(file_.get(), bytes); });
  // From here on write() does nothing and is_whole() is false, while the job itself runs on.
  if (!is_written) file_.close();
}

void JobLog::add(std::string_view bytes) {
  const std::string_view fits = bytes.substr(0, left_);
  left_ -= fits.size();
  if (!fits.empty()) write(fits);
  // Exactly 64 MiB are not too much: only a byte beyond them brings the notice, and the exchange
  // lets it be written once.
  if (fits.size() < bytes.size() && !std::exchange(is_full_, true)) write(kFull);
}

void JobLog::finish(const std::vector<std::string>& last_lines) {
  std::string text;
  for (const std::string& line : last_lines) text += line + "\n";
  if (is_full_) write(text);
  file_.close();
}

DaemonBackgroundJobDetail job_detail(DaemonBackgroundJobView view,
                                     const std::optional<std::vector<std::string>>& lines,
                                     std::size_t most) {
  DaemonBackgroundJobDetail detail;
  // O_NONBLOCK keeps the call from waiting if a pipe lies at that path; only a regular file is
  // read below.
  const Descriptor log(::open(view.log_path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  struct stat about {};
  std::size_t size = 0;
  if (log && ::fstat(log.get(), &about) == 0 && S_ISREG(about.st_mode)) {
    size = static_cast<std::size_t>(about.st_size);
    detail.log_bytes = size;
    detail.log_modified_at = moment_of(about.st_mtim);
  }
  // A cut log can't be compared with the count, since it lacks bytes and has the notice in it.
  const bool log_knows_more = !view.log_truncated && size > view.output_bytes;
  if (!lines || (!view.log_truncated && lines->empty()) || log_knows_more) {
    detail.tail_lines = last_lines(log, size, std::min(most, kMostJobLines));
  }
  if (detail.tail_lines.empty() && lines) detail.tail_lines = *lines;
  if (log_knows_more) {
    view.output_bytes = size;
    // log_modified_at is there: the size exceeds output_bytes only if fstat has succeeded, which
    // sets both.
    if (is_before(view.last_output_at, *detail.log_modified_at)) {
      view.last_output_at = detail.log_modified_at;
    }
    if (view.is_running() && is_before(view.updated_at, *detail.log_modified_at)) {
      view.updated_at = *detail.log_modified_at;
    }
  }
  // If all lines are blank, the view keeps the last line it came with.
  const auto filled = std::find_if(detail.tail_lines.rbegin(), detail.tail_lines.rend(),
                                   [](const std::string& line) { return !is_blank(line); });
  if (filled != detail.tail_lines.rend()) view.last_output_line = summary(*filled);
  detail.view = std::move(view);
  return detail;
}

}  // namespace brask
