#include "changes/worktrees/worker_git.h"

#include "base/text/fill_in.h"

namespace brask {

Output try_git(const std::string& directory, std::vector<std::string> arguments,
               const GitOptions& options) {
  const std::string command = arguments.front();
  try {
    return run_git(directory, std::move(arguments), options);
  } catch (const std::exception& error) {
    throw Failure(fill_in("Failed to invoke git {}: {}", command, error.what()));
  }
}

std::string git_failure(const std::string& command, const Output& output) {
  return fill_in("git {} failed ({}): {}", command, output.status.describe(),
                 git_complaint(output));
}

std::string git(const std::string& directory, std::vector<std::string> arguments, bool changes) {
  const std::string command = arguments.front();
  Output output = try_git(directory, std::move(arguments), {.changes = changes});
  if (!output.status.success()) throw Failure(git_failure(command, output));
  output.text.erase(output.text.find_last_not_of("\r\n") + 1);
  return std::move(output.text);
}

std::string git_for(const std::string& failure, const std::string& directory,
                    std::vector<std::string> arguments, bool changes) {
  try {
    return git(directory, std::move(arguments), changes);
  } catch (const Failure& error) {
    throw Failure(failure + ": " + error.what());
  }
}

std::string commit_of(const std::string& directory, const std::string& revision) {
  return git(directory, {"rev-parse", "--verify", "--end-of-options", revision + "^{commit}"});
}

std::string start_setting(const std::string& branch) { return "branch." + branch + ".braskStart"; }

std::string common_directory(const std::string& root) {
  return git(root, {"rev-parse", "--path-format=absolute", "--git-common-dir"});
}

}  // namespace brask
