#include "changes/worktrees/left_work.h"

#include <utility>

#include "base/git/status_entry.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "changes/git/panel_git.h"
#include "changes/worktrees/project_git.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

std::string tell_uncommitted(const std::string& directory) {
  const Output status =
      project_git(directory, {"status", "--porcelain", "-z", "--untracked-files=all"});
  std::size_t count = 0;
  for (std::string_view rest = status.text; !rest.empty(); ++count) take_status_entry(rest);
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

}  // namespace

std::string tell_left_work(const std::string& directory, const std::string& now) {
  if (is_missing(directory)) return "";
  const std::string files = tell_uncommitted(directory);
  const std::string commits = tell_loose_commits(directory, now);
  return files + (files.empty() || commits.empty() ? "" : ". ") + commits;
}

namespace {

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
    if (before.empty() || now_.empty() || before == now_) return;
    const std::string left = tell_left_work(before, now_);
    if (left.empty()) return;
    turn.extra_context.push_back(
        fill_in("This chat works in {} now, and no longer in {}. {}.", now_, before, left));
  }

 private:
  std::string now_;    // empty on another machine
  std::string known_;  // where the last turn has worked
};

}  // namespace

std::shared_ptr<KernelExtension> left_work() { return std::make_shared<LeftWork>(); }

}  // namespace brask
