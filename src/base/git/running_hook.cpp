#include "base/git/running_hook.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <system_error>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/process/process_group.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// By the path in its command line, or as what a program is called that does the work of all hooks:
// "/bin/sh .git/hooks/pre-commit", "checks --hook-type=pre-commit".
bool names_hook(std::string_view word) {
  const std::string_view name = word.substr(word.find_last_of("/=") + 1);
  return name == "pre-commit" || name == "pre-merge-commit" || name == "pre-push";
}

}  // namespace

bool is_hook_running(const fs::path& inside) {
  const auto tree = git_around(inside);
  if (!tree) return false;
  // Git names that to all that it starts.
  return std::ranges::any_of(processes_with("GIT_PREFIX"), [&](const MarkedProcess& it) {
    const auto about = [](pid_t process) { return "/proc/" + std::to_string(process); };
    const std::string line = readable_file(about(it.id) + "/cmdline").value_or("");
    // What a hook leaves running has another parent.
    if (std::ranges::none_of(split_records(line), names_hook) ||
        readable_file(about(it.parent) + "/comm") != "git\n") {
      return false;
    }
    std::error_code gone;
    const auto there = git_directories(fs::read_symlink(about(it.parent) + "/cwd", gone));
    return there && there->top == tree->top;
  });
}

}  // namespace brask
