// LogEntry: a line of git's logs, such as those of where a working tree has stood and of what was
// parked.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

// Lives as long as the line: "{before} {commit} {who} <{address}> {time} {zone}\t{what}".
struct LogEntry {
  explicit LogEntry(std::string_view line)
      : before(take_until(' ', line)), commit(take_until(' ', line)) {
    take_until('>', line);
    take_until(' ', line);
    time = take_until(' ', line);
    take_until('\t', line);
    what = line;
  }

  std::uint64_t seconds() const { return parse_number<std::uint64_t>(time).value_or(0); }

  std::string_view before, commit;  // nothing but zeros where there was none
  std::string_view time;            // empty in a damaged line
  std::string_view what;            // such as "commit (amend): {subject}"
};

}  // namespace brask
