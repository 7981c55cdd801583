// StderrTail: the last that an agent's program has said to people, without its secrets.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "base/async/guarded.h"

namespace brask {

// The line, or what stands for it when it is too long or may hold a credential.
std::string safe_stderr_line(std::string_view line);

// For any thread.
class StderrTail {
 public:
  // A longer line isn't read.
  static constexpr std::size_t kLongestLine = 4096;
  static constexpr std::string_view kTooLong = "[oversized stderr line omitted]";

  // Also writes the line into our own log, under the agent's name.
  void add(const std::string& client_id, std::string_view line);

  // The last eight lines; empty when there were none.
  std::string text() const;

 private:
  Guarded<std::deque<std::string>> lines_;
};

}  // namespace brask
