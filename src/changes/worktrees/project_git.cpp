/*
 * Starts git for the code that manages working trees, and turns its answers into text, ids, yes or
 * no, or failures. try_git() and project_git() hand back the output whatever the exit status, and
 * differ in how they report a git that can't be started; git() builds on the first and throws for
 * a bad status too. The functions below choose among them by whether a failed command is an answer
 * or an error. Some, such as current_ref() and start_of(), go through git_directories() instead,
 * and lock_repository() keeps a table of mutexes for the whole process.
 */
#include "changes/worktrees/project_git.h"

#include <unistd.h>

#include <algorithm>

#include "base/files/canonical_text.h"
#include "base/files/drive_answers.h"
#include "base/files/entries_in.h"
#include "base/git/brought_programs.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/trusted.h"
#include "base/json/json.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "changes/git/panel_git.h"
#include "changes/git/trust.h"
#include "workspaces/catalog/project.h"

namespace brask {

Failure worktree_failure(const char* code, const std::string& message) {
  return Failure(write_json({{"code", code}, {"message", message}}));
}

Output try_git(const std::string& directory, std::vector<std::string> arguments,
               const GitOptions& options) {
  // Copied before the vector is moved away, since the message needs it as well. The list must not
  // be empty, or front() is undefined.
  const std::string command = arguments.front();
  return or_say(fill_in("Failed to invoke git {}", command),
                [&] { return run_git(directory, std::move(arguments), options); });
}

Output project_git(const std::string& directory, std::vector<std::string> arguments,
                   const GitOptions& options) {
  try {
    return run_git(directory, std::move(arguments), options);
  } catch (const std::exception& error) {
    throw worktree_failure("git_failed", std::string("Failed to spawn git: ") + error.what());
  }
}

std::string git_failure(const std::string& command, const Output& output) {
  return fill_in("git {} failed ({}): {}", command, output.status.describe(),
                 git_complaint(output));
}

std::string git(const std::string& directory, std::vector<std::string> arguments,
                const GitOptions& options) {
  const std::string command = arguments.front();
  Output output = try_git(directory, std::move(arguments), options);
  if (!output.status.success()) throw Failure(git_failure(command, output));
  // Takes off all line ends, not just one: in "ab\r\n" the last other character is at 1, so
  // erasing starts at 2. Where there is no other, npos + 1 is 0 and the whole text goes.
  output.text.erase(output.text.find_last_not_of("\r\n") + 1);
  return std::move(output.text);
}

GitDirectories repository_around(const std::string& path) {
  const auto found = git_directories(canonical_text(path));
  if (!found) throw Failure("Not a git repository: " + path);
  return *found;
}

KeyedMutex<std::string>::Held lock_repository(const std::string& path) {
  // The key is the shared directory, so that linked trees of one repository meet at the same
  // mutex. The table is never destroyed, so a lock that is still held while the process exits
  // stays valid.
  static auto& repositories = *new KeyedMutex<std::string>;
  return repositories.lock(canonical_text(repository_around(path).shared));
}

std::string question_about_hooks(const std::string& project,
                                 std::initializer_list<const char*> names) {
  const auto strange = strange_part(project);
  if (!strange) return "";
  const std::filesystem::path hooks = PanelGit(project).own_hooks();
  // A hook that is missing or not executable fails access(). With hooks in ".husky/_", the file
  // "_/pre-commit" counts only when ".husky/pre-commit" exists too.
  const bool would_run = std::ranges::any_of(names, [&](const char* name) {
    const std::filesystem::path hook = hooks / name;
    // Husky has all of them in a folder "_", and each starts what the project has beside that.
    const bool is_idle = hooks.filename() == "_" && is_missing(hooks.parent_path() / name);
    return ::access(hook.c_str(), X_OK) == 0 && !is_idle && !is_of_lfs(hook);
  });
  return would_run ? question_about(*strange) : "";
}

// Tries the widest permission first and takes the first whose check finds nothing strange; the
// filters are what remains when both checks find something.
ItsPrograms programs_unasked(const std::string& project) {
  return !strange_part(project)                               ? ItsPrograms::all
         : !strange_part(project, ItsPrograms::all_but_hooks) ? ItsPrograms::all_but_hooks
                                                              : ItsPrograms::filters;
}

std::string reason_unasked(const std::string& project, std::string reason) {
  // The same check as the second one in programs_unasked(), so the reason gives way to the
  // question where that falls back to the filters. Otherwise the caller's text is passed on.
  const auto strange = strange_part(project, ItsPrograms::all_but_hooks);
  return strange ? question_about(*strange) : std::move(reason);
}

void require_drives(const std::vector<std::string>& paths) {
  try {
    require_answers(paths);
  } catch (const Failure& silent) {
    throw worktree_failure("invalid_path", silent.what());
  }
}

std::vector<std::string> places_of_trees(const std::string& root, bool with_locked) {
  std::vector<std::string> places;
  const auto git = git_around(root);
  if (!git) return places;
  for (const std::filesystem::path& own : entries_in(git->shared / "worktrees")) {
    const auto top = linked_top(own);
    // The file "locked" lies in git's own directory for the tree, not in the tree itself.
    if (top && (with_locked || is_missing(own / "locked"))) places.push_back(*top);
  }
  return places;
}

std::string project_root(const std::string& path) {
  // Has to come before is_missing(), which touches the drive itself and could hang on one that
  // doesn't answer.
  require_drives({path});
  if (is_missing(path)) throw worktree_failure("invalid_path", "Path does not exist: " + path);
  const Output top = project_git(path, {"rev-parse", "--show-toplevel"});
  // Without git's line feed. The name may end in white space itself.
  if (top.status.success()) return canonical_text(top.text.substr(0, top.text.rfind('\n')));
  const std::string complaint = git_complaint(top);
  // An ownership refusal gets a code of its own, so that the application can tell it from a path
  // outside of any repository. Both make rev-parse fail.
  if (is_ownership_refusal(complaint)) throw worktree_failure("repository_untrusted", complaint);
  throw worktree_failure("not_git_repository",
                         complaint.empty() ? "Not a git repository: " + path : complaint);
}

bool branch_exists(const std::string& root, const std::string& branch) {
  // With --verify the full name must match exactly; a mere pattern "fix" would also find
  // "refs/heads/old/fix". Any failure of git counts as no.
  return try_git(root, {"show-ref", "--verify", "--quiet", "refs/heads/" + branch})
      .status.success();
}

std::string commit_of(const std::string& directory, const std::string& revision) {
  // The suffix follows an annotated tag to its commit and refuses what leads to none.
  // --end-of-options keeps a revision that begins with "-" from being read as an option.
  return git(directory, {"rev-parse", "--verify", "--end-of-options", revision + "^{commit}"});
}

std::string tree_of(const std::string& directory, const std::string& revision) {
  return git(directory, {"rev-parse", "--verify", "--end-of-options", revision + "^{tree}"});
}

std::string start_setting(const std::string& branch) { return "branch." + branch + ".braskstart"; }

std::string current_ref(const std::string& directory) {
  const auto branch = repository_around(directory).branch();
  return branch ? "refs/heads/" + *branch : "";
}

std::vector<std::string> with_identity(const std::string& directory,
                                       std::vector<std::string> command) {
  // The last pattern wants a character other than a space in the value, so an empty user.name
  // counts as unset. Git exits with an error when nothing matches, which is why the status isn't
  // looked at.
  const std::string known = try_git(directory, {"config", "--name-only", "--get-regexp",
                                                R"(^user\.(name|email)$)", "[^ ]"})
                                .text;
  for (const auto& [name, ours] :
       {std::pair("user.name", "Brask Worker"), std::pair("user.email", "worker@brask.local")}) {
    if (known.find(name) != known.npos) continue;
    // These go to the front because git takes "-c" only before the command: {"commit"} becomes
    // {"-c", "user.name=…", "commit"} where just the name is unset.
    command.insert(command.begin(), {"-c", std::string(name) + "=" + ours});
  }
  return command;
}

bool has_commit(const std::string& project, const std::string& revision,
                const std::string& commit) {
  // The supposed ancestor goes first, the reverse of our own parameters. A commit counts as its
  // own ancestor; an unknown one gives false.
  return try_git(project, {"merge-base", "--is-ancestor", commit, revision}).status.success();
}

std::string branch_name(std::string_view ref) {
  constexpr std::string_view kBranches = "refs/heads/";
  if (ref.starts_with(kBranches)) ref.remove_prefix(kBranches.size());
  return std::string(ref);
}

bool has_unmerged(const std::string& project, const std::string& branch,
                  const std::string& target) {
  const std::string ref = "refs/heads/" + branch;  // git also lists those below such a name
  const Output listed =
      try_git(project, {"for-each-ref", "--format=%(refname)", "--no-merged=" + target, ref});
  // Compares the whole output: without a branch "fix", git may still list "refs/heads/fix/a",
  // which is not the one asked for. A merged branch and a missing one both leave the output empty.
  return !listed.status.success() || listed.text == ref + "\n";
}

BranchStart start_of(const std::string& directory, const std::string& branch) {
  const auto git = git_directories(canonical_text(directory));
  if (!git) return {};
  const std::string noted =
      git_setting(settings_directory(git->own) / "config", start_setting(branch)).value_or("");
  // The note is "{commit} {ref}", split at its first space. The view points into the noted text,
  // so both parts are copied before that goes away.
  std::string_view rest = noted;
  std::string commit(take_until(' ', rest));
  return {std::move(commit), std::string(rest)};
}

}  // namespace brask
