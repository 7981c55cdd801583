// WorkspacePort: the only way of an agent to the files and commands of a workspace,
// wherever it lies.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "base/json/record.h"
#include "models/shell_settings.h"
#include "models/working_directory.h"

namespace brask {

// What can go wrong with a workspace. The text goes to the model.
struct WorkspaceError : Failure {
  enum class Kind { io, invalid_path, invalid_pattern, remote };

  WorkspaceError(Kind kind, const std::string& detail, int system_error = 0)
      : Failure(prefix(kind) + detail), kind(kind), detail(detail), system_error(system_error) {}

  const Kind kind;
  const std::string detail;  // the text without its beginning
  const int system_error;    // errno, where one was the reason

 private:
  static std::string prefix(Kind kind);
};

// A path where nothing is has none of the three, and no size.
struct WorkspaceStat {
  bool exists = false;
  bool is_dir = false;
  bool is_file = false;
  std::uint64_t size_bytes = 0;
  // No model asks for these.
  std::optional<std::uint32_t> mode = {};  // its permissions, if they are known
  std::uint64_t changed_at_ms = 0;  // when it was last written, moved or replaced, if that's known

  static void fields(auto& f, auto& it) {
    f("exists", it.exists);
    f("isDir", it.is_dir);
    f("isFile", it.is_file);
    f("sizeBytes", it.size_bytes);
  }
};

struct WorkspaceDirEntry {
  std::string name;
  std::string path;
  bool is_dir = false;
  std::uint64_t size_bytes = 0;

  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("path", it.path);
    f("isDir", it.is_dir);
    f("sizeBytes", it.size_bytes);
  }
};

struct GlobResult {
  std::vector<std::string> paths;
  bool has_given_up = false;  // there were too many files to look at all of them
};

struct GrepMatch {
  std::string path;  // from the root of the workspace, where it lies in it
  std::uint64_t line_number = 0;
  std::string line_text;

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("lineNumber", it.line_number);
    f("lineText", it.line_text);
  }

  // A line as it is shown: long ones are cut.
  static std::string preview(std::string_view line);
};

struct GrepResult {
  std::vector<GrepMatch> matches;
  bool line_truncated = false;  // a line was too long to show it whole
  bool has_given_up = false;    // there were too many files to look at all of them
  // Texts and documents that weren't searched, since they are too large or no UTF-8, in their
  // order.
  std::vector<std::string> passed_over;
};

// Lines by number, from 1, both ends included.
struct LineWindow {
  std::uint64_t first = 1;
  std::uint64_t last = 0;
};

struct WorkspaceLineRead {
  std::optional<std::uint64_t> total_lines;  // when the end of the text was seen
  std::string content;                       // with their line ends
  bool truncated = false;                    // there was more than the budget allows

  // `budget` counts characters.
  static WorkspaceLineRead from_text(std::string_view text, LineWindow window, std::size_t budget);
};

struct ExecRequest {
  std::string command;
  std::string workdir;                               // from the root of the workspace
  std::optional<std::filesystem::path> output_path;  // gets all that the command writes
  std::optional<std::string> shell;
  // All of it: nothing of ours is inherited. On another machine it's added to what is there.
  std::map<std::string, std::string> env;
  // Whether the shell first reads the user's profile, which may add to the environment. Otherwise
  // nobody was asked about the command, which then gets only so much memory. Another machine reads
  // the profile in any case; but then only whole places in its PATH count.
  bool login = true;
  std::uint64_t timeout_secs = 0;
  std::size_t max_output_chars = 0;  // 0: all of it
  // Takes out of the output what nobody is to read, before it's kept or cut. False when there is no
  // such thing. May be missing.
  std::function<bool(std::string& output)> hide = nullptr;
};

// What the model reads of a command or another call that the user has stopped.
inline constexpr std::string_view kInterrupted = "[interrupted by the user before this finished]";

struct ExecResult {
  std::string output;
  double elapsed_secs = 0;
  std::uint64_t output_chars = 0;
  int exit_code = 0;  // -1 after a signal, -9 after the time limit
  bool timed_out = false;
  bool cancelled = false;
};

// All operations may run at once, and throw WorkspaceError. Waits and long searches
// end with Cancelled when their task is cancelled; exec_command instead ends the command
// with all it started and says so in its result, since what it wrote until then counts.
class WorkspacePort {
 public:
  virtual ~WorkspacePort() = default;

  virtual WorkingDirectory root() const = 0;
  bool is_remote() const { return root().is_remote; }

  virtual std::string read_file(const std::string& path) = 0;
  virtual void write_file(const std::string& path, std::string_view content) = 0;
  // False, and nothing written, when the file is gone or has other content.
  virtual bool write_file_if_unchanged(const std::string& path, std::string_view expected,
                                       std::string_view content);
  // The same, also against writers outside of this program. Not every workspace can.
  virtual bool atomic_write_file_if_unchanged(const std::string& path, std::string_view expected,
                                              std::string_view content);
  virtual void remove_file(const std::string& path) = 0;
  virtual WorkspaceStat stat(const std::string& path) = 0;
  virtual std::vector<WorkspaceDirEntry> read_dir(const std::string& path) = 0;

  // Where the paths lead at the end of all links, in their order. Nothing needs to be there yet.
  // "~" at the beginning is the user's home.
  virtual std::vector<std::string> real_paths(const std::vector<std::string>& paths) = 0;

  // Reads no more of a large file than it has to.
  virtual WorkspaceLineRead read_lines(const std::string& path, LineWindow window,
                                       std::size_t budget);

  // The files whose paths match. Unless everything is allowed, `path` has to lie in the
  // workspace.
  virtual GlobResult glob(const std::string& pattern, const std::optional<std::string>& path,
                          std::size_t limit, BashPermissionPolicy policy) = 0;
  virtual GrepResult grep(const std::string& pattern, const std::optional<std::string>& path,
                          std::size_t limit) = 0;

  virtual ExecResult exec_command(const ExecRequest& request) = 0;

  // What a script of ours prints on another machine, where it only looks around. Nothing when it
  // fails, and on this machine.
  virtual std::optional<std::string> look_around(const std::string& /*script*/) {
    return std::nullopt;
  }
};

}  // namespace brask
