/*
 * Tells what the turns have left in git, and takes back what they have staged. changed_names
 * compares the branches and tags of two checkpoints and suggests a git command for what differs;
 * taken_from_stash finds stash entries that went while an unseen tool of the turns ran. Both rely
 * on RetiredWork to decide whether a time falls into such a run. tidy_index works on the index of
 * each repository concerned and reports the files where the owner is unclear.
 */
#include "changes/rewind/left_in_git.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <set>
#include <span>
#include <system_error>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/git_error.h"
#include "base/git/linked_tree.h"
#include "base/git/log_entry.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/undo/file_state.h"
#include "changes/undo/staged.h"
#include "changes/worktrees/add_worktree.h"

namespace brask {

namespace fs = std::filesystem;

Reasons changed_names(const CheckpointSnapshot& then, const CheckpointSnapshot& now,
                      const RetiredWork& work) {
  Reasons changed;
  const auto git = git_around(work.workspace);
  if (!git || now.branches.empty() || work.unseen.empty()) return changed;
  const bool is_plain = work.came.empty();
  const auto has_moved = [&](const std::string& branch) {
    // Git writes the log of a branch when the branch moves, so its change time stands for the last
    // move. Tags have no such log by default, and are therefore reported without this test.
    const std::uint64_t moved = change_time(git->shared / "logs/refs/heads" / branch);
    return work.ran_unseen(moved, moved);
  };
  const auto has_grown = [&](const std::string& before, const std::string& after) {
    return run_git(work.workspace, {"merge-base", "--is-ancestor", before, after}).status.success();
  };
  using Names = std::map<std::string, std::string>;
  const auto compare = [&](const std::string& kind, const Names& before, const Names& after) {
    if (before.empty()) return;  // nobody has looked
    const bool is_tag = kind == "tag";
    const auto tell = [&](const std::string& name, const char* what, const std::string& command,
                          const char* effect = "takes that back") {
      changed.emplace(fill_in("git {}: {}", kind, name),
                      fill_in("It was {}. \"git {}\" {}", what, command, effect));
    };
    const auto old = std::views::values(before);
    std::set<std::string> renamed;  // what new names stand for
    for (const auto& [name, id] : after) {
      if (before.contains(name)) continue;
      // The commit lets the second loop tell a renaming from a deletion: if "topic" at a1 is gone
      // and a new "work" stands at a1, "topic" isn't reported, unless it was the current branch
      // then.
      renamed.insert(id);
      // It may have commits of the user's as well.
      const bool is_told = std::ranges::count(old, id) == 0 && (is_tag || has_moved(name));
      if (is_told) tell(name, "made meanwhile", "log " + name, "tells what it has");
    }
    for (const auto& [name, id] : before) {
      const auto here = after.find(name);
      if (here == after.end()) {
        // That of a worker goes when his work has come.
        const bool is_done = is_own_branch(name) && has_grown(id, "HEAD");
        const bool is_told = !is_done && (!renamed.contains(id) || name == then.git_branch);
        if (is_told) tell(name, "deleted or renamed", fill_in("{} {} {}", kind, name, id));
      } else if (here->second != id && (is_tag || has_moved(name))) {
        const bool is_current = !is_tag && name == now.git_branch;
        // The old commit is still in the history of a current branch that has only gained commits,
        // so that isn't reported as a move.
        if (is_current && has_grown(id, here->second)) continue;
        // Where its files haven't gone back, they have to come from that commit.
        const char* const reset = then.checkpoint_commit && is_plain ? "reset " : "reset --keep ";
        // For another branch this reads "branch -f topic a1", for the current one "reset a1" or
        // "reset --keep a1". A plain reset leaves the files alone; --keep updates them as well,
        // but stops if one of these has local changes.
        tell(name, "moved", (is_current ? reset : fill_in("{} -f {} ", kind, name)) + id);
      }
    }
  };
  // Who commits next does so on the branch on which a command has left the project.
  const auto has_switched = [&] {
    const std::string log = readable_file(git->own / "logs/HEAD").value_or("");
    std::uint64_t at_ms = 0;
    for (const std::string_view line : split_lines(log)) {
      const LogEntry entry(line);
      // The last checkout in the log wins. Its time has whole seconds, so one at second 5 is
      // looked for from 5000 to 5999 ms.
      if (entry.what.starts_with("checkout: ")) at_ms = entry.seconds() * 1000;
    }
    return work.ran_unseen(at_ms, at_ms + 999);
  };
  const std::string branch = then.git_branch.value_or("");
  if (branch != now.git_branch && now.branches.contains(branch) && has_switched()) {
    changed.emplace("git HEAD",
                    fill_in("The project was on the branch '{}' then. \"git switch {}\" takes it "
                            "back there",
                            branch, branch));
  }
  compare("branch", then.branches, now.branches);
  compare("tag", then.tags, now.tags);
  // This looks up what compare() has entered, so it has to come after the branches: a current
  // branch that is reported already gets no second note.
  if (!is_plain && !changed.contains("git branch: " + now.git_branch.value_or(""))) {
    changed.emplace(
        "git history",
        fill_in("It has got more than commits that were made here, as by a pull. What has "
                "come with that stays: \"git diff {} HEAD\" shows it",
                then.git_head.value_or("")));
  }
  return changed;
}

Parked taken_from_stash(const CheckpointSnapshot& then, const RetiredWork& work) {
  // `known` starts with what is parked now, as that hasn't been taken, and grows with the entries
  // seen below. So an entry is judged once, at the first moment that has it.
  Parked taken, known = parked_in(then.workspace_path);
  // Git tells only when the stash has changed last.
  const std::uint64_t last_change = parked_at(then.workspace_path);
  // A command may have ended right before the first one, or have begun right after the next.
  const auto ran_between = [&](const CheckpointSnapshot& one, const CheckpointSnapshot& next) {
    return work.ran_unseen(one.captured_at_ms + 1, next.whole_until() - kClockTick);
  };
  const auto moments = work.moments.empty() ? std::span(&then, 1) : std::span(work.moments);
  for (auto first = moments.begin(); first != moments.end(); ++first) {
    // What commands of the turns have parked themselves is nothing of his.
    const bool is_theirs = first != moments.begin() && ran_between(*std::prev(first), *first);
    for (std::string& entry : without_parked(first->parked.value_or(Parked()), known)) {
      known.push_back(entry);
      // A checkpoint without a record of the stash proves nothing, so the search passes over it to
      // the first that has one and lacks the entry.
      const auto next = std::find_if(first + 1, moments.end(), [&](const CheckpointSnapshot& it) {
        return it.parked && !without_parked({entry}, *it.parked).empty();
      });
      // If the stash changed again after that checkpoint, its last change says nothing about this
      // entry, and the span between the two neighbouring checkpoints is asked about instead. Say
      // the entry is missing in a checkpoint that was whole at 500: a last change at 450 is taken
      // as the moment itself, one at 900 isn't.
      const bool has_changed_since = next != moments.end() && next->whole_until() < last_change;
      const bool is_taken = has_changed_since ? ran_between(*std::prev(next), *next)
                                              : work.ran_unseen(last_change, last_change);
      if (is_taken && !is_theirs) taken.push_back(std::move(entry));
    }
  }
  return taken;
}

void tidy_index(const RetiredWork& work, const std::map<fs::path, FileState>& stood,
                std::map<std::string, std::string>& left, const fs::path& undo) try {
  const auto& moments = work.moments.empty() ? work.staged : work.moments;
  std::map<fs::path, EditsOfFiles> trees;
  // This adds an entry without edits, so that the index of the first moment is gone through even
  // if `stood` has no file there.
  if (!moments.empty()) trees[moments.front().index_of()];
  for (const auto& [place, then] : stood) {
    const fs::path top = top_of(place), path = place.lexically_relative(top);
    // Paths count from the top of their own repository, so files of a nested one are handled with
    // its index. The edit leads from what is there now to what `stood` has.
    if (!top.empty()) trees[top][path] = {{path, look(place), then}};
  }
  std::set<std::string> unclear;
  for (auto& [top, edits] : trees) {
    const Index index(top);
    Staged before = staged_before(
        index, moments,
        [&](const fs::path& place, std::uint64_t begin, std::uint64_t end) {
          const std::string path = place.lexically_relative(work.workspace);
          const Whose whose = work.whose(path, begin, end).whose;
          const auto is_claim = [&](const TurnStep& it) {
            return it.is_claim() && begin <= it.end();
          };
          const bool is_claimed = std::ranges::any_of(of_file(work.others, path), is_claim);
          // What the index had would take back for everybody what has come.
          const bool is_unsure = is_claimed || work.came.contains(path);
          // Only an answer that names the turns is lowered to unclear, for a file that somebody
          // else has claimed or that is in `came`; other answers pass as they are.
          return is_unsure && whose == Whose::turns ? Whose::unclear : whose;
        },
        edits, unclear);
    unclear.merge(unstage(index, edits, std::move(before), undo));
  }
  if (unclear.empty()) return;
  left.emplace("git index",
               "What is staged of these files may still be the agent's: " + joined(unclear, ", "));
} catch (const GitError& error) {
  if (!is_ownership_refusal(error.about)) throw;  // where git may not work nothing is staged by us
} catch (const std::system_error& error) {
  if (error.code() != std::errc::no_such_file_or_directory) throw;  // there is no git
}

}  // namespace brask
