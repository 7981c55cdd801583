// Git in a project whose working trees we manage.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/failure.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"

namespace brask {

// A failure whose text is JSON: the code is for the application, the message for people.
Failure worktree_failure(const char* code, const std::string& message);

// For commands that change the repository; and for those that write what git itself doesn't wait
// for, such as files of a working tree and settings, or so much that one wait for all is quicker.
inline const GitOptions kChanges{.changes = true},
    kWritesFiles{.changes = true, .fills_tree = true};

// What git wrote and how it ended, well or not.
Output try_git(const std::string& directory, std::vector<std::string> arguments,
               const GitOptions& options = {});

// The same for commands of chats: a failure is one of worktree_failure().
Output project_git(const std::string& directory, std::vector<std::string> arguments,
                   const GitOptions& options = {});

// What git wrote, without the end of its last line. Throws Failure when it doesn't succeed.
std::string git(const std::string& directory, std::vector<std::string> arguments,
                const GitOptions& options = {});

// The id of the commit that a revision means, and of its tree.
std::string commit_of(const std::string& directory, const std::string& revision);
std::string tree_of(const std::string& directory, const std::string& revision);

// "git merge failed (exit status: 1): …"
std::string git_failure(const std::string& command, const Output& output);

// Whoever commits needs a name; most users have one.
std::vector<std::string> with_identity(const std::string& directory,
                                       std::vector<std::string> command);

// Where git keeps what belongs to the working tree that a path is in. Asks no git; throws Failure
// outside of any.
GitDirectories repository_around(const std::string& path);

// Whoever names branches of the repository around a path, or removes working trees there, waits
// here for others who do. To be held for moments: never while hooks of the user's may run.
KeyedMutex<std::string>::Held lock_repository(const std::string& path);

// The text by which the application asks whether the user trusts a project, where one of these
// hooks waits for that and would do something of its own. Else empty.
std::string question_about_hooks(const std::string& project,
                                 std::initializer_list<const char*> names);

// What git may start in a project when we work there ourselves, and nobody is there to be asked:
// before the user's yes (base/git/trusted.h) no hooks, and only in a cage what its settings name.
ItsPrograms programs_unasked(const std::string& project);
// Why that has failed: some filters and signatures don't work in a cage. Then the text is that by
// which the application asks for the yes.
std::string reason_unasked(const std::string& project, std::string reason);

// Throws a worktree_failure() when a drive there doesn't answer: git would wait for as long as that
// lasts.
void require_drives(const std::vector<std::string>& paths);

// Where git looks for the linked working trees of a repository before it adds another one. To list
// them it passes over those that somebody has locked.
std::vector<std::string> places_of_trees(const std::string& root, bool with_locked);

// The top of the working tree that a path is in.
std::string project_root(const std::string& path);

bool branch_exists(const std::string& root, const std::string& branch);

// Where git notes for a worker's branch at which commit of which branch it began. That goes with
// the branch.
std::string start_setting(const std::string& branch);

// The full name of the branch that a checkout is on; empty when there is none.
std::string current_ref(const std::string& directory);
// "main" for "refs/heads/main".
std::string branch_name(std::string_view ref);

bool has_commit(const std::string& project, const std::string& revision, const std::string& commit);
// Whether there is such a branch with commits that the target lacks. Also when git can't tell.
bool has_unmerged(const std::string& project, const std::string& branch, const std::string& target);

// Where a worker's branch began. Both are empty when nobody has noted it.
struct BranchStart {
  std::string commit;
  std::string ref;
};
BranchStart start_of(const std::string& directory, const std::string& branch);

}  // namespace brask
