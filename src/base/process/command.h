// Command: a program to start, and how.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/process/environment.h"

namespace brask {

class Cage;

// In characters.
struct TerminalSize {
  std::uint16_t columns = 80;
  std::uint16_t rows = 24;
};

// The program gets our environment with these changes, none of our open files, and
// every signal as the system first sets it.
struct Command {
  std::string program;  // a path, or a name that is looked up along the child's PATH
  std::vector<std::string> arguments = {};
  std::string directory = {};  // empty: ours
  Environment environment = {};
  bool inherit_environment = true;  // otherwise it gets nothing of ours
  // Whether it is killed also when we are, before we could end it. That takes a little longer.
  bool never_outlives_us = false;

  // What isn't piped is /dev/null, but for the errors, which go where ours go.
  bool pipe_input = false;
  bool pipe_output = false;
  bool pipe_errors = false;
  // What it reads; before all that comes through the pipe, if there is one.
  std::string input = {};
  // Instead of pipes: an open file of ours that gets output and errors in the order written.
  int write_to = -1;
  int write_errors_to = -1;  // for the errors alone
  // Instead of all that: a terminal of its own, which is input, output and errors in one.
  std::optional<TerminalSize> terminal = std::nullopt;

  // Where the program runs, if it is to look around and do nothing else.
  std::shared_ptr<const Cage> cage = nullptr;
};

}  // namespace brask
