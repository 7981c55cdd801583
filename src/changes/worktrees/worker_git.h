// Git in working trees of workers. What goes wrong is told with the words of git.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "changes/worktrees/project_git.h"

namespace brask {

// What git wrote and how it ended, well or not.
Output try_git(const std::string& directory, std::vector<std::string> arguments,
               const GitOptions& options = {});

// What git wrote, without the end of its last line. Throws Failure when it doesn't succeed.
std::string git(const std::string& directory, std::vector<std::string> arguments,
                const GitOptions& options = {});

// The id of the commit that a revision means, and of its tree.
std::string commit_of(const std::string& directory, const std::string& revision);
std::string tree_of(const std::string& directory, const std::string& revision);

// Where git notes for a worker's branch at which commit of which branch it began. That goes with
// the branch.
std::string start_setting(const std::string& branch);

// The full name of the branch that a checkout is on; empty when there is none.
std::string current_ref(const std::string& directory);
// "main" for "refs/heads/main".
std::string branch_name(std::string_view ref);

// Whoever commits needs a name; most users have one.
std::vector<std::string> with_identity(const std::string& directory,
                                       std::vector<std::string> command);

bool has_commit(const std::string& project, const std::string& revision, const std::string& commit);
// Whether there is such a branch with commits that the target lacks. Also when git can't tell.
bool has_unmerged(const std::string& project, const std::string& branch, const std::string& target);

// Where a worker's branch began. Both are empty when nobody has noted it.
struct BranchStart {
  std::string commit;
  std::string ref;
};
BranchStart start_of(const std::string& directory, const std::string& branch);

// Removes a working tree with all that is in it, and a branch, unless that is checked out
// elsewhere. What is gone already doesn't matter. Throws Failure when any of it stays.
void remove_with_branch(const std::string& root, const std::string& path,
                        const std::string& branch);

// "git merge failed (exit status: 1): …"
std::string git_failure(const std::string& command, const Output& output);

}  // namespace brask
