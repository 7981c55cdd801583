// ShellIntegration: what a shell says about itself between the lines of its output: titles,
// directories, and the commands that it runs.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

// Reads the operating system commands (OSC 0, 2, 7 and 633) of a terminal's output, which itself
// is left as it is. Used by one thread.
class ShellIntegration {
 public:
  // As the application hears of it. Each word of the shell's own protocol also comes as one without
  // a type.
  struct Event {
    std::string_view type;
    Json payload;
  };

  // What the next piece of output completes. It may end anywhere but within a character.
  std::vector<Event> feed(std::string_view output);

 private:
  void dispatch(std::string_view payload, std::vector<Event>& events);
  void dispatch_shell(std::string_view words, std::vector<Event>& events);

  std::string payload_;
  std::string next_command_;
  std::optional<std::string> running_;  // the id of a command
  bool inside_ = false;
  bool escape_ = false;
};

}  // namespace brask
