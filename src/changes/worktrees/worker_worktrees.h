// Working trees for agents that work in the background. They lie in ".brask-worktrees" of the
// checkout that they were made from, each on a branch of its own, and git is told to take no notice
// of them there.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/watched.h"

namespace brask {

// What somebody hasn't noted of one is empty.
struct WorkerWorktree {
  std::string project;  // the user's checkout, or anywhere in that
  std::string id;       // the name of its directory
  std::string path;
  std::string branch;
  std::string session = {};  // of the worker
  std::string base_commit = {};
  std::string directory = {};  // where in it the place is that it was made for
  std::string missed = {};     // what a new one lacks, in words for its worker's report
};

// What somebody would like. A name that is taken gets a number.
struct WorkerWorktreeWish {
  std::string place;  // anywhere in the checkout
  std::string worker_id;
  std::optional<std::string> branch;    // any text that says what it is for
  std::optional<std::string> base_ref;  // HEAD otherwise
  // Where work was left that is to go on. When that is gone, there is a new one.
  std::optional<std::string> left_branch = {};
};

// What would be merged where. Nothing else ever is.
struct WorktreeReview {
  std::string source_commit;
  // "refs/heads/main": the branch that the project is on. One that lacks the commit where the
  // worker began would get more than his work with it, so then it is the branch on which he began.
  std::string target_ref;

  bool operator==(const WorktreeReview&) const = default;
};

struct MergeOutcome {
  enum class Kind {
    merged,
    conflict,      // nothing has changed
    blocked,       // the same; it may work later
    changed,       // the same; it isn't any more what was reviewed
    needs_review,  // a human has to look at the checkout
  };
  Kind kind{};
  std::string message;
  std::string commit = {};  // what the target is now
  std::vector<std::string> conflicting_files = {};
  // The commit where the worker began, if the user has removed that since: who brings the branch up
  // to date has to leave it out.
  std::string removed_start = {};
};

// What the history says of a merge.
struct MergeWords {
  std::string title;                     // what the worker was to do
  std::optional<std::string> note = {};  // the user's own message
};

// For any number of tasks.
class WorkerWorktrees {
 public:
  // Throws Failure, also when the base lacks the folder that the place is. `note` writes down what
  // has been made; when it can't, or this is cancelled before, nothing is left.
  using Note = std::function<void(const WorkerWorktree&)>;
  WorkerWorktree create(
      const WorkerWorktreeWish& wish, const Note& note = [](const auto&) {});
  // The user closes the application: what git is still making some seconds later is given up, and
  // create() fails. Returns at once.
  void close() { closing_.set(true); }
  // Makes sure that a noted working tree is one of its own, and no checkout of the user. Throws
  // Failure otherwise. Gives its top, the branch that it is on, and the top of the checkout.
  static WorkerWorktree verify(const WorkerWorktree& noted);

  // What others have done in a working tree by commands that weren't meant for it goes back there.
  // Gives sentences for the user on that. To be called before anybody works there, and before his
  // work is committed or merged; what the user has seen already stays committed. Never fails.
  std::string take_out_others(const WorkerWorktree& noted, bool was_seen = false) const;
  // Says how, for the session of a worker, his tree, and the commit since when. Set before the
  // daemon starts.
  std::function<std::string(const std::string& session, const std::filesystem::path& tree,
                            const std::string& from)>
      without_others = [](const auto&, const auto&, const auto&) { return ""; };

  // Commits all there is in a working tree, but for repositories that are no submodules, and goes
  // on with a rebase that somebody has left; no hook is asked, and no key. False when there is
  // nothing. Throws Failure, also for conflicts that nobody has resolved.
  bool commit_all(const std::string& worktree, const std::string& message);

  // Throws Failure when a merge would leave out anything that a commit could have. What an agent
  // has done on a branch of his own comes to the one that is noted. Where the working tree is gone,
  // its branch counts.
  WorktreeReview review(const WorkerWorktree& noted);
  // Merges exactly what was reviewed into the user's checkout, also when the working tree or the
  // branch is gone. The checkout changes only when it is merged; the user may be at work there, but
  // not on files that the merge writes. The daemon's own commits get the user's signature and his
  // message then. Where the project has hooks for merges to which he hasn't said yes, it is
  // `blocked`, and the message is the question for that (changes/git/trust.h).
  MergeOutcome merge(const WorkerWorktree& noted, const std::optional<WorktreeReview>& reviewed,
                     const MergeWords& words);
  // The branches of remotes, such as "origin/main", that have a worker's commits already, as far as
  // git has noted it; and other addresses to which he has pushed.
  std::vector<std::string> published(const WorkerWorktree& noted) const;
  // Gives all that the worker of a session has named to "git push". Set before the daemon starts.
  std::function<std::vector<std::string>(const std::string& session)> pushed_to = [](const auto&) {
    return std::vector<std::string>();
  };
  // Whether what was reviewed is there already, and no more has come since.
  static bool has_merged(const WorkerWorktree& noted, const WorktreeReview& reviewed);
  // Whether a worker has changed nothing, and has left nothing in his working tree.
  static bool is_untouched(const WorkerWorktree& noted, const WorktreeReview& review);

  // Removes a working tree with its branch, unless that is checked out elsewhere, whatever is in
  // it. What is gone already doesn't matter. Throws Failure when the tree or the branch stays, such
  // as a tree that somebody has locked; see remove_with_branch() for single files.
  void discard(const WorkerWorktree& noted);
  // Like discard(), when all of it is merged; throws Failure otherwise. Commits in its submodules
  // come to those of the project, on a branch of that name. What only the working tree has keeps
  // it, and comes back as a sentence for the user.
  std::string release(const WorkerWorktree& noted, const std::string& target_ref);
  // For work that was stopped: commits it and leaves it on its branch. Only where nothing was done
  // all goes. What no commit takes along keeps the working tree, and so does what git can't commit.
  // Gives a sentence for the user on where the work is, if there is any. Never fails.
  // Where the user `refuses` it, only commits stay.
  std::string set_aside(const WorkerWorktree& noted, const std::string& title,
                        bool refuses = false);
  // Like discard(), for one that was being made for that worker when a crash came: nobody has noted
  // it, or worked there.
  void forget_unused(const std::string& project, const std::string& worker_id);

 private:
  Watched<bool> closing_{false};
  KeyedMutex<std::filesystem::path> merging_;  // by the git directory of the checkout
};

struct WorktreeDifferences {
  std::vector<std::string> files;  // sorted
  std::string statistics;          // for people
};
// What a directory of a working tree has since the base, committed or not; without one, since it
// left the branch of the main checkout. Throws Failure when there is no such directory.
WorktreeDifferences worktree_differences(const std::string& worktree,
                                         const std::optional<std::string>& base);

// What merging a worker's branch would change now, committed or not, and a line on what no merge
// takes along.
WorktreeDifferences worker_differences(const WorkerWorktree& noted);

// "brask/fix-login-bug" for "Fix login bug!"; of the id when the text says nothing.
std::string worker_branch_name(std::string_view text, std::string_view worker_id);
// "wt-my-worker" for "My Worker".
std::string worker_worktree_id(std::string_view worker_id);

}  // namespace brask
