// For tests: a workspace in memory, and what else a tool needs to run.
#pragma once

#include <algorithm>
#include <cerrno>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/tool.h"

namespace brask {

// Searches and commands give what a test has put in, and keep what they were asked for.
class TestWorkspace final : public WorkspacePort {
 public:
  std::map<std::string, std::string> files;
  bool remote = false;
  std::function<void()> before_write = [] {};
  std::vector<std::string> found_paths;
  GrepResult found_lines;
  std::string asked;  // of the last search
  ExecRequest command;
  ExecResult result;

  const std::filesystem::path& root_path() const override { return root_; }
  bool is_remote() const override { return remote; }

  std::string read_file(const std::string& path) override {
    const auto file = files.find(path);
    if (file == files.end()) throw missing();
    return file->second;
  }
  void write_file(const std::string& path, std::string_view content) override {
    if (is_dir(path)) throw WorkspaceError(WorkspaceError::Kind::io, "Is a directory", EISDIR);
    files[path] = content;
  }
  bool write_file_if_unchanged(const std::string& path, std::string_view expected,
                               std::string_view content) override {
    before_write();
    return WorkspacePort::write_file_if_unchanged(path, expected, content);
  }
  bool atomic_write_file_if_unchanged(const std::string& path, std::string_view expected,
                                      std::string_view content) override {
    return write_file_if_unchanged(path, expected, content);
  }
  void remove_file(const std::string& path) override {
    if (files.erase(path) == 0) throw missing();
  }
  WorkspaceStat stat(const std::string& path) override {
    if (is_dir(path)) return {.exists = true, .is_dir = true};
    const auto file = files.find(path);
    if (file == files.end()) return {};
    return {.exists = true, .is_file = true, .size_bytes = file->second.size()};
  }
  std::vector<WorkspaceDirEntry> read_dir(const std::string& path) override {
    const std::string before = path == "." ? "" : path + "/";
    if (!before.empty() && !is_dir(path)) throw missing();
    std::map<std::string, WorkspaceDirEntry> entries;
    for (const auto& [file, content] : files) {
      if (!file.starts_with(before)) continue;
      std::string name = file.substr(before.size());
      name.resize(std::min(name.find('/'), name.size()));
      const bool is_dir = before + name != file;
      entries[name] = {name, before + name, is_dir, is_dir ? 0 : content.size()};
    }
    std::vector<WorkspaceDirEntry> list;
    for (const auto& [name, entry] : entries) list.push_back(entry);
    return list;
  }

  std::vector<std::string> glob(const std::string& pattern, const std::optional<std::string>& path,
                                std::size_t limit, BashPermissionPolicy) override {
    asked = pattern + " in " + path.value_or("all") + ", " + std::to_string(limit);
    return found_paths;
  }
  GrepResult grep(const std::string& pattern, const std::optional<std::string>& path,
                  std::size_t limit) override {
    asked = pattern + " in " + path.value_or("all") + ", " + std::to_string(limit);
    return found_lines;
  }
  ExecResult exec_command(const ExecRequest& request) override {
    command = request;
    return result;
  }

 private:
  static WorkspaceError missing() {
    return {WorkspaceError::Kind::io, "No such file or directory", ENOENT};
  }
  bool is_dir(const std::string& path) const {
    const auto inside = files.lower_bound(path + "/");
    return inside != files.end() && inside->first.starts_with(path + "/");
  }

  const std::filesystem::path root_ = "/workspace";
};

// Notes the changes of files: "path: before -> after", by the first digits of the hashes.
struct TestCheckpoints final : CheckpointPort {
  std::vector<std::string> mutations;

  std::optional<std::string> capture_boundary(const std::string&, const std::string&, std::uint64_t,
                                              Boundary) override {
    return std::nullopt;
  }
  void record_file_mutation(const std::string&, const std::string&, const std::string& path,
                            const std::optional<std::string>& before,
                            const std::optional<std::string>& after) override {
    mutations.push_back(path + ": " + before.value_or("none").substr(0, 6) + " -> " +
                        after.value_or("none").substr(0, 6));
    throw Failure("The disk is full");  // which is no concern of a tool
  }
};

// Runs tools, one after the other, in one workspace.
struct ToolBench {
  TestWorkspace workspace;
  TestCheckpoints checkpoints;
  UserInputPort* user_input = nullptr;
  CorvaleConfig config;

  ToolOutput run(const KernelTool& tool, const std::string& arguments) {
    return tool.execute(parse_json(arguments), {.session_id = "session",
                                                .session_directory = "/sessions/session",
                                                .turn_id = "turn",
                                                .call_id = "call",
                                                .config = config,
                                                .workspace = workspace,
                                                .checkpoints = &checkpoints,
                                                .user_input = user_input});
  }
};

}  // namespace brask
