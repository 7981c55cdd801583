#include "base/git/running_hook.h"

#include <algorithm>
#include <string_view>
#include <system_error>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/process/process_group.h"
#include "base/text/fill_in.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// "/bin/sh .git/hooks/pre-commit". Before a push only hooks count that are called with
// "--hook-type=": few others put anything aside then, and a push may take minutes.
bool names_hook(std::string_view word) {
  const std::string_view name = word.substr(word.rfind('/') + 1);
  return name == "pre-commit" || name == "pre-merge-commit" || word.starts_with("--hook-type=");
}

}  // namespace

std::optional<RunningHook> running_hook(const fs::path& inside) {
  const auto tree = git_around(inside);
  if (!tree) return std::nullopt;
  // Git names that to all that it starts.
  const auto all = processes_with("GIT_PREFIX");
  const auto hook = std::ranges::find_if(all, [&](const MarkedProcess& it) {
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
  if (hook == all.end()) return std::nullopt;
  // A commit of certain files has an index of its own.
  GitOptions options;
  for (const MarkedProcess& it : processes_with("GIT_INDEX_FILE")) {
    if (it.id == hook->id) options.index_file = tree->top / it.value;
  }
  // Who writes a file meanwhile makes it differ from the index.
  const std::string all_files = run_git(tree->top, {"ls-files", "-z"}, options).text;
  const std::string others =
      run_git(tree->top, plain_diff({kListChanged, "-z", "--no-renames"}), options).text;
  const auto names = split_changed(others);
  const std::set<std::string_view> differ(names.begin(), names.end());
  // When it began is known to some 20 ms, and a quick hook has put all aside by then.
  const auto began_ms = static_cast<std::uint64_t>(hook->started_at * 1000) - 20 - kClockTick;
  RunningHook found{.process = hook->id};
  for (const std::string_view it : split_records(all_files)) {
    const fs::path file = tree->top / it;
    if (change_time(file) >= began_ms && !differ.contains(it)) found.put_aside.insert(file);
  }
  return found.put_aside.empty() ? std::nullopt : std::optional(std::move(found));
}

std::string may_have_put_aside(const RunningHook& hook, const std::string& what) {
  return fill_in(
      "A hook of Git is running (process {}), and may have put {} aside. Try again when it has "
      "ended",
      std::to_string(hook.process), what);
}

}  // namespace brask
