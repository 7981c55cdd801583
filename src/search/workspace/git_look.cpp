/*
 * Runs git for the index in the folder `root`, with the options that all its questions share,
 * either once for a whole answer or as a command that the caller keeps running.
 */
#include "search/workspace/git_look.h"

#include <system_error>
#include <utility>

#include "base/git/run_git.h"

namespace brask::search {

namespace {

std::vector<std::string> in(const std::filesystem::path& root, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), {"-C", root.string()});
  return arguments;
}

}  // namespace

Output git_look(const std::filesystem::path& root, std::vector<std::string> arguments,
                std::vector<std::string> paths) {
  const GitOptions options{.paths = std::move(paths), .shell_path = false};
  // Keeps is_directory() from throwing; a folder that can't be examined counts as gone.
  std::error_code error;
  const bool is_there = std::filesystem::is_directory(root, error);
  // Git starts without a folder here and gets the path by "-C", so the complaint about it is git's
  // own.
  return is_there ? run_git(root, std::move(arguments), options)
                  : run_git("", in(root, std::move(arguments)), options);
}

Command git_look_command(const std::filesystem::path& root, std::vector<std::string> arguments) {
  return git_command(root, std::move(arguments), {.shell_path = false});
}

Failure git_fault(const std::string& message) {
  return Failure("unsupported index format: " + message);
}

}  // namespace brask::search
