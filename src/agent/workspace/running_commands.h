// The commands that agents run on this machine, and have left running. The system itself remembers
// them: all that a command starts has in its environment whose it is. So they are found whichever
// window has begun them, and also after its end.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// What the application calls the command of such a call.
std::uint32_t command_id(std::string_view session_id, std::string_view turn_id,
                         std::string_view call_id);
// What the command has in its environment, and its value there.
inline constexpr const char* kCommandMark = "BRASK_COMMAND";
std::string command_mark(const std::string& session_id, const std::string& turn_id,
                         std::string_view call_id);

struct RunningCommand {
  std::string mark;
  std::uint32_t id = 0;
  std::string data;  // stands for the data directory of the daemon that has begun it
  std::string session_id;
  std::string turn_id;
  // Of the process that has run for the longest, as line_run_by() has it.
  std::string line;
  std::string directory;
  std::int64_t started_at = 0;   // Unix time in seconds
  std::filesystem::path output;  // where it writes to

  // Asks all of it to end. What is still there after `kTidyUp` is killed behind the caller's back,
  // unless it was only interrupted.
  void end(bool only_interrupt) const;

  // Whether a daemon with the same data has begun it.
  bool is_ours() const;

  // Whose it is. Nothing for what is no mark.
  static std::optional<RunningCommand> of(std::string_view mark);
};
// What a shell was given to run, out of how it was started in a directory. Others stay as they are.
std::string_view line_run_by(std::string_view shell);

// Waits until nothing runs that has this mark. A command that was stopped may still tidy up, for
// `kTidyUp` at most.
void await_end_of_command(const std::string& mark);

// The oldest first. Those of daemons with other data are none of ours, here and below.
std::vector<RunningCommand> running_commands();
std::optional<RunningCommand> find_running_command(std::uint64_t id);

// These turns of the session go, or all without any: ends what their commands have left running,
// and waits until it has ended. A program that leads a session of its own stays, such as a terminal
// multiplexer or a database: it was made to outlive who started it, and others may use it by now.
// Says since when anything of that has run, in Unix seconds; nothing when there was none.
std::optional<std::int64_t> end_left_running(const std::string& session_id,
                                             const std::set<std::string, std::less<>>& turns = {});

}  // namespace brask
