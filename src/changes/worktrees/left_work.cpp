/*
 * Tells the agent, before a turn, what a move to another directory has left behind. Mounting notes
 * where the chat works now, the restored state says where its last turn worked, and before_turn
 * compares the two and adds sentences to the turn when they differ. One sentence is about unsaved
 * work in the old directory, the other about ignored folders that a linked working tree lacks.
 */
#include "changes/worktrees/left_work.h"

#include <filesystem>
#include <functional>
#include <set>
#include <system_error>
#include <utility>

#include "base/files/entries_in.h"
#include "base/git/ignored.h"
#include "base/git/linked_tree.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "changes/git/panel_git.h"
#include "changes/git/unsaved_work.h"
#include "models/engine_settings.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Of the project, at its top. Caches come by themselves.
std::string tell_ignored_folders(const std::string& directory) {
  const auto tree = linked_tree_around(directory);
  if (!tree) return "";
  std::set<std::string, std::less<>> lacking;
  // With an error code these checks answer false instead of throwing, so a folder that can't be
  // read doesn't stop the turn.
  std::error_code unknown;
  for (const fs::path& it : entries_in(tree->main)) {
    const std::string name = it.filename();
    const bool is_wanted = fs::is_directory(it, unknown) && !name.starts_with(".brask") &&
                           name != "__pycache__" && !fs::exists(it / "CACHEDIR.TAG", unknown);
    // Only what the linked tree lacks is put to git: with "build" and "docs" in the main checkout
    // and "docs" here too, just "build" is asked about.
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

  // The directory of the last turn is saved, not the present one: after a move and a new mount,
  // the difference between them is what reveals the move.
  Json state() const override { return {{"directory", known_}}; }
  void restore(const Json& state) override { known_ = state["directory"].text().value_or(""); }

  void before_turn(BeforeTurnCtx& turn) override {
    // The new directory is remembered before anything is told, so the next turn finds both equal
    // and stays silent. On another machine this empties known_, and a later return counts as a
    // first turn: only ignored folders are told then.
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
  // Where both trees are at the same commit, the commits are here as well, so loose ones are
  // looked for only if the heads differ.
  const bool has_files = has_changes(directory),
             has_commits =
                 PanelGit(directory).head() != PanelGit(now).head() && has_loose_commits(directory);
  if (!has_files && !has_commits) return "";
  // There is no full stop at the end, since before_turn puts the sentence into a text that adds
  // one.
  return fill_in("{} aren't here: they are in {}",
                 !has_commits ? "Uncommitted changes"
                 : !has_files ? "Commits that are on no branch"
                              : "Uncommitted changes, and commits that are on no branch,",
                 directory);
} catch (const Failure& failure) {
  // The caller gets a sentence of doubt rather than an empty answer, which would mean that nothing
  // was left.
  log_warning("changes", failure.what());
  return fill_in("Git can't tell whether there is work in {} that isn't here", directory);
}

std::shared_ptr<KernelExtension> left_work() { return std::make_shared<LeftWork>(); }

}  // namespace brask
