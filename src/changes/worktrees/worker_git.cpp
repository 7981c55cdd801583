/*
 * Runs git in a given directory and turns what comes back into text, a yes or no, or a Failure.
 * try_git leaves the exit status to its caller, while git builds on it and throws when that isn't
 * success. Where a branch began is read from the repository's settings, under the name that
 * start_setting builds. Removing a working tree joins these: it may delete the branch before the
 * tree, and asks git again afterwards whether one is left.
 */
#include "changes/worktrees/worker_git.h"

#include "base/files/canonical_text.h"
#include "base/git/git_setting.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "changes/git/panel_git.h"

namespace brask {

namespace fs = std::filesystem;

Output try_git(const std::string& directory, std::vector<std::string> arguments,
               const GitOptions& options) {
  // Messages name the first argument, so the list must not be empty.
  const std::string command = arguments.front();
  return or_say(fill_in("Failed to invoke git {}", command),
                [&] { return run_git(directory, std::move(arguments), options); });
}

std::string git_failure(const std::string& command, const Output& output) {
  return fill_in("git {} failed ({}): {}", command, output.status.describe(),
                 git_complaint(output));
}

std::string git(const std::string& directory, std::vector<std::string> arguments,
                const GitOptions& options) {
  // Copied because the list is moved away before the failure needs the name.
  const std::string command = arguments.front();
  Output output = try_git(directory, std::move(arguments), options);
  if (!output.status.success()) throw Failure(git_failure(command, output));
  // Takes off all line ends at the end, not just one. For text of nothing else the search gives
  // npos, and npos + 1 is 0, so all of it goes.
  output.text.erase(output.text.find_last_not_of("\r\n") + 1);
  return std::move(output.text);
}

std::string commit_of(const std::string& directory, const std::string& revision) {
  // A tag is followed to its commit. The option before it keeps a revision that begins with a dash
  // from being read as an option.
  return git(directory, {"rev-parse", "--verify", "--end-of-options", revision + "^{commit}"});
}

std::string tree_of(const std::string& directory, const std::string& revision) {
  return git(directory, {"rev-parse", "--verify", "--end-of-options", revision + "^{tree}"});
}

std::string start_setting(const std::string& branch) { return "branch." + branch + ".braskStart"; }

std::string current_ref(const std::string& directory) {
  const auto branch = repository_around(directory).branch();
  return branch ? "refs/heads/" + *branch : "";
}

std::vector<std::string> with_identity(const std::string& directory,
                                       std::vector<std::string> command) {
  // The last pattern wants a character other than a space, so a blank name counts as missing.
  const std::string known = try_git(directory, {"config", "--name-only", "--get-regexp",
                                                R"(^user\.(name|email)$)", "[^ ]"})
                                .text;
  for (const auto& [name, ours] :
       {std::pair("user.name", "Brask Worker"), std::pair("user.email", "worker@brask.local")}) {
    if (known.find(name) != known.npos) continue;
    // Git takes "-c" only before its command: where just the name is known, "commit" becomes "-c
    // user.email=… commit".
    command.insert(command.begin(), {"-c", std::string(name) + "=" + ours});
  }
  return command;
}

bool has_commit(const std::string& project, const std::string& revision,
                const std::string& commit) {
  // A commit counts as its own ancestor. An error of git, as for an unknown revision, also gives
  // false.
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
  // A branch that is merged or missing isn't listed, which gives false.
  return !listed.status.success() || listed.text == ref + "\n";
}

BranchStart start_of(const std::string& directory, const std::string& branch) {
  const auto git = git_directories(canonical_text(directory));
  if (!git) return {};
  const std::string noted = git_setting(settings_directory(git->own) / "config",
                                        "branch \"" + branch + "\"", "braskStart")
                                .value_or("");
  // The note is the commit, a space and the full ref: "abc refs/heads/main" gives "abc" and
  // "refs/heads/main".
  std::string_view rest = noted;
  std::string commit(take_until(' ', rest));
  return {std::move(commit), std::string(rest)};
}

void remove_with_branch(const std::string& root, const std::string& path,
                        const std::string& branch) {
  const auto remove_branch = [&] { git(root, {"branch", "-D", "--", branch}, kChanges); };
  // It goes first where it can: whoever is killed in between leaves a working tree, and the next
  // one looks for these. Nobody would look for a branch alone.
  const fs::path top = canonical_text(path);
  const auto tree = is_missing(path) ? std::nullopt : git_directories(top);
  // An empty branch name never matches here, so callers pass one to keep the branch.
  if (tree && tree->top == top && !tree->is_first() && tree->branch() == branch &&
      !fs::exists(tree->own / "locked")) {
    attempt("changes", "The branch " + branch + " goes after its working tree", [&] {
      // Writes the commit's id into HEAD in place of the branch, without touching files, since git
      // deletes no branch that is checked out.
      git(path, {"update-ref", "--no-deref", "HEAD", "HEAD"}, kChanges);
      remove_branch();
    });
  }
  const auto reason = remove_worktree(root, path);
  // What git refuses to remove is there for somebody.
  if (reason && !is_missing(path)) {
    throw Failure(fill_in("The working tree {} stays: {}", path, *reason));
  }
  // The user may be at work on the branch. When it went before, another worker may have its name.
  const std::string ref = "refs/heads/" + branch;
  const Output found = try_git(root, {"for-each-ref", "--format=%(refname)%(worktreepath)", ref});
  // A path right after the name means that it is checked out somewhere, and no text that it is
  // gone; both end here. So does an empty branch name, which no listed ref equals.
  if (found.text != ref + "\n") return;
  or_say(fill_in("Worktree removed, but branch {} could not be deleted", branch), remove_branch);
}

}  // namespace brask
