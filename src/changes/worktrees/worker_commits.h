// What the daemon commits on the branches of workers. The user sees to that when he approves it:
// his signature, his words and the rules of his project count from then on. `programs` are those
// that git may start there (project_git.h).
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/git/run_git.h"
#include "changes/git/merge_preview.h"

namespace brask {

// Begins the message of each such commit.
inline constexpr const char* kOwnCommit = "brask(worker): ";

// Begins the sentence that says where stopped work is.
inline constexpr const char* kWorkLeft = "What was done ";

// Links to repositories that git knows as no submodules, and that the project doesn't have. An
// agent's own "git add" makes them, and what they link to exists nowhere else.
std::vector<std::string> empty_links(const std::string& worktree);

// Makes the daemon's own commits anew that `target` lacks, as the user's settings say: signed, and
// with a message that the "commit-msg" hook of the project has accepted. That is the user's note,
// if there is one. Commits that rest on them come along. Gives what takes the place of `source`.
// Throws Failure with the words of whoever refuses.
std::string sign_off(const std::string& project, const std::string& source,
                     const std::string& target, const std::optional<std::string>& note,
                     ItsPrograms programs);

// What came along with a worker's branch of commits that the user has removed since: the one where
// the worker began, or some before that, also if a rebase has made them anew.
struct Removed {
  std::string start;         // where he began; empty when the target has it
  std::string tree = {};     // the branch without his own work; empty when nothing came along
  std::string message = {};  // what he has said of that, the last first
};
Removed came_along(const std::string& project, const std::string& branch, const std::string& source,
                   const std::string& target);

// Makes one commit of that work, on another, so nothing that was removed comes back. Where there
// are conflicts nothing is made.
MergePreview move_work(const std::string& project, const std::string& source,
                       const Removed& removed, const std::string& onto);

// A merge commit of that tree, made beside the checkout: with the user's signature if he wants one,
// and not against the project's hooks.
std::string make_merge(const std::string& project, const std::string& tree,
                       const std::vector<std::string>& parents, const std::string& message,
                       ItsPrograms programs);

}  // namespace brask
