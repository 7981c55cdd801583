#include "changes/worktrees/left_work.h"

#include <filesystem>
#include <functional>
#include <set>
#include <system_error>
#include <utility>

#include "base/files/entries_in.h"
#include "base/git/ignored.h"
#include "base/git/linked_tree.h"
#include "base/git/status_entry.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/panel_git.h"
#include "changes/worktrees/project_git.h"
#include "models/engine_settings.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::string tell_uncommitted(const std::string& directory) {
  const Output status =
      project_git(directory, {"status", "--porcelain", "-z", "--untracked-files=all"});
  if (!status.status.success()) throw Failure(git_complaint(status));
  const std::size_t count = status_entries(status.text).size();
  if (count == 0) return "";
  return count == 1
             ? fill_in("1 changed file isn't committed, and isn't here: it is in {}", directory)
             : fill_in("{} changed files aren't committed, and aren't here: they are in {}", count,
                       directory);
}

std::string tell_loose_commits(const std::string& directory, const std::string& now) {
  const Output here = project_git(now, {"rev-parse", "--verify", "HEAD"});
  if (!here.status.success()) return "";
  const Output commits =
      project_git(directory, {"rev-list", "--abbrev-commit", "HEAD", "--not", "--branches",
                              "--tags", "--remotes", std::string(trim(here.text))});
  const auto ids = split_lines(commits.text);
  if (!commits.status.success() || ids.empty()) return "";
  return ids.size() == 1
             ? fill_in("1 commit is on no branch, and isn't here: it is {} in {}", ids[0],
                       directory)
             : fill_in("{} commits are on no branch, and aren't here: the last is {} in {}",
                       ids.size(), ids[0], directory);
}

// Of the project, at its top. Caches come by themselves.
std::string tell_ignored_folders(const std::string& directory) {
  const auto tree = linked_tree_around(directory);
  if (!tree) return "";
  std::set<std::string, std::less<>> lacking;
  std::error_code unknown;
  for (const fs::path& it : entries_in(tree->main)) {
    const std::string name = it.filename();
    const bool is_wanted = fs::is_directory(it, unknown) && !name.starts_with(".brask") &&
                           name != "__pycache__" && !fs::exists(it / "CACHEDIR.TAG", unknown);
    if (is_wanted && !fs::exists(tree->top / name, unknown)) lacking.insert(name);
  }
  const auto ignored = ignored_among(tree->main, lacking);
  if (!ignored || ignored->empty()) return "";
  return fill_in(
      "Git ignores some folders of the project, so they aren't in this working tree. "
      "They are in {}: {}.",
      to_utf8(tree->main.native()), to_utf8(joined(*ignored, ", ")));
}

class LeftWork final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-left-work"; }

  void on_mount(ExtensionMountCtx& session) override {
    const auto here = session.config.workdir.here();
    if (here) now_ = here->native();
  }

  Json state() const override { return {{"directory", known_}}; }
  void restore(const Json& state) override { known_ = state["directory"].text().value_or(""); }

  void before_turn(BeforeTurnCtx& turn) override {
    const std::string before = std::exchange(known_, now_);
    if (now_.empty() || before == now_) return;
    const std::string left = before.empty() ? "" : tell_left_work(before, now_);
    if (!left.empty()) {
      turn.extra_context.push_back(
          fill_in("This chat works in {} now, and no longer in {}. {}.", now_, before, left));
    }
    const std::string ignored = tell_ignored_folders(now_);
    if (!ignored.empty()) turn.extra_context.push_back(ignored);
  }

 private:
  std::string now_;    // empty on another machine
  std::string known_;  // where the last turn has worked
};

}  // namespace

std::string tell_left_work(const std::string& directory, const std::string& now) try {
  if (is_missing(directory) || !git_directories(directory)) return "";
  const std::string files = tell_uncommitted(directory);
  const std::string commits = tell_loose_commits(directory, now);
  return files + (files.empty() || commits.empty() ? "" : ". ") + commits;
} catch (const Failure& failure) {
  log_warning("changes", failure.what());
  return fill_in("Git can't tell whether there is work in {} that isn't here", directory);
}

std::shared_ptr<KernelExtension> left_work() { return std::make_shared<LeftWork>(); }

}  // namespace brask
