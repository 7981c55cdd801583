// For tests: a workspace, and what else a tool needs to run.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/seen_files.h"
#include "agent/tool.h"
#include "agent/workspace/local_workspace.h"
#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"

namespace brask {

// A new directory. What searches and commands are asked for can be looked up, and what they
// give can be set.
class TestWorkspace final : TemporaryDirectory, public LocalWorkspacePort {
 public:
  // Reaches the tools through root() and nowhere else; the files stay in the local directory
  // whatever it says.
  bool remote = false;
  // Runs inside both conditional writes, ahead of the comparison with the expected content, so a
  // test can change the file between a tool's reading and its writing. The callback may use
  // write_file(), which doesn't come back here.
  std::function<void()> before_write = [] {};  // when it depends on the old content
  std::optional<GrepResult> found_lines;
  // Counts each read_file(), a test's own calls too, so compare it before the test reads for
  // itself.
  int loaded = 0;     // whole files
  std::string asked;  // of the last search
  ExecRequest command;
  // While this is empty, commands really run. Once it is set, no process is started and each
  // request gets this answer; `command` holds the latest request either way.
  std::optional<ExecResult> result;
  // What another machine answers.
  std::function<std::optional<std::string>(const std::string& script)> look = [](const auto&) {
    return std::nullopt;
  };

  // path() comes from TemporaryDirectory, which is the first base and so exists before the port is
  // built on it.
  TestWorkspace() : LocalWorkspacePort(path()) {}

  void add(const std::map<std::string, std::string>& files) {
    for (const auto& [path, content] : files) write_file(path, content);
  }

  WorkingDirectory root() const override { return {root_path().native(), remote}; }
  std::string read_file(const std::string& path) override {
    ++loaded;
    return LocalWorkspacePort::read_file(path);
  }
  bool write_file_if_unchanged(const std::string& path, std::string_view expected,
                               std::string_view content) override {
    before_write();
    return LocalWorkspacePort::write_file_if_unchanged(path, expected, content);
  }
  bool atomic_write_file_if_unchanged(const std::string& path, std::string_view expected,
                                      std::string_view content) override {
    before_write();
    return LocalWorkspacePort::atomic_write_file_if_unchanged(path, expected, content);
  }

  GlobResult glob(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit, BashPermissionPolicy policy) override {
    // For `*.h` in `src` with a limit of 50 this is "*.h in src, 50"; without a path it is "*.h in
    // all, 50".
    asked = pattern + " in " + path.value_or("all") + ", " + std::to_string(limit);
    return LocalWorkspacePort::glob(pattern, path, limit, policy);
  }
  GrepResult grep(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit) override {
    asked = pattern + " in " + path.value_or("all") + ", " + std::to_string(limit);
    return found_lines ? *found_lines : LocalWorkspacePort::grep(pattern, path, limit);
  }
  ExecResult exec_command(const ExecRequest& request) override {
    command = request;
    return result ? *result : LocalWorkspacePort::exec_command(request);
  }
  std::optional<std::string> look_around(const std::string& script) override {
    return look(script);
  }
};

// Runs tools, one after the other, in one workspace.
struct ToolBench {
  TestWorkspace workspace;
  std::vector<std::string> mutations;  // "path: before -> after"
  UserInputPort* user_input = nullptr;
  PermissionPort* permissions = nullptr;
  bool unasked = false;
  EngineSettings config;

  // The session is the same for each call, so what one tool has read or written counts for the
  // next.
  ToolOutput run(const KernelTool& tool, const std::string& arguments) {
    return tool.execute(
        parse_json(arguments),
        {.session_id = "session",
         .session_directory = workspace.root_path() / "session",
         .turn_id = "turn",
         .call_id = "call",
         .config = config,
         .workspace = workspace,
         .changed_file =
             [&](const FileMutation& it) {
               // SeenFiles is made anew for each change and finds what earlier calls have left in
               // the session directory, which lies inside the workspace itself.
               SeenFiles(workspace.root_path() / "session", workspace.root()).changed(it);
               mutations.push_back(it.path + ": " + show(it.before) + " -> " + show(it.after));
             },
         .user_input = user_input,
         .permissions = permissions,
         .unasked = unasked});
  }

 private:
  static std::string show(const FileState& state) {
    // An empty file gives an empty text, so creating one reads "f: none -> ", while a file without
    // content to show gives "unreadable".
    return !state.exists ? "none" : state.content.value_or("unreadable");
  }
};

}  // namespace brask
