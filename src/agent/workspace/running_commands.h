// The commands that agents run on this machine, and have left running. The system itself remembers
// them: all that a command starts has in its environment whose it is. So they are found whichever
// window has begun them, and also after its end.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// What the application calls the command of such a call.
std::uint32_t command_id(std::string_view session_id, std::string_view turn_id,
                         std::string_view call_id);
// What the command has in its environment, and its value there.
inline constexpr const char* kCommandMark = "BRASK_COMMAND";
std::string command_mark(std::uint32_t id, const std::string& session_id);

struct RunningCommand {
  std::uint32_t id = 0;
  std::string session_id;
  // Of the process that has run for the longest.
  std::string line;
  std::string directory;
  std::int64_t started_at = 0;   // Unix time in seconds
  std::filesystem::path output;  // where it writes to

  // Asks all of it to end. What is still there after `kTidyUp` is killed behind the caller's back,
  // unless it was only interrupted.
  void end(bool only_interrupt) const;
};
// Waits until nothing runs that has this mark. A command that was stopped may still tidy up, for
// `kTidyUp` at most.
void await_end_of_command(const std::string& mark);

// The oldest first.
std::vector<RunningCommand> running_commands();
std::optional<RunningCommand> find_running_command(std::uint64_t id);

}  // namespace brask
