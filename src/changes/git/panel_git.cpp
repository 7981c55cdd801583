/*
 * Runs git commands in one directory and turns what they print into texts, names or failures for
 * the user. run() sets up a change differently from a look: it hands over the lock, allows an hour
 * and chooses which programs git may start. text() builds on it and takes a bad exit status to
 * refusal(), which decides between a question about trust and git's own complaint. A caller that
 * wants others kept out has to take the lock before its first change, since run() only passes on
 * what is held.
 */
#include "changes/git/panel_git.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "base/git/git_error.h"
#include "base/git/trusted.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/git/trust.h"
#include "search/workspace/git_head.h"

namespace brask {

namespace {

// The folder of those that git runs there.
std::string hooks_in(const std::string& directory) {
  const Output found =
      run_git(directory, {"rev-parse", "--path-format=absolute", "--git-path", "hooks"},
              {.runs = ItsPrograms::all});
  // Only the first line counts. When git fails there is no absolute path in it, and "/dev/null"
  // stands for a folder without hooks.
  const std::string_view path = std::string_view(found.text).substr(0, found.text.find('\n'));
  return path.starts_with('/') ? std::string(path) : "/dev/null";
}

}  // namespace

// A bad exit status is no exception here: it comes back in the Output, and the caller has to look
// at it.
Output PanelGit::run(std::vector<std::string> arguments, GitOptions options,
                     const GitTimeLimit& limit) const {
  // Half of a change would be worse than any wait. A hook that hangs ends all the same.
  constexpr auto kLongestChange = std::chrono::hours(1);
  options.to_its_end = options.changes;
  if (options.changes) options.locked = locked_;
  // The longer of the two holds, so the usual 25 seconds become an hour for a change, while a
  // limit of two hours stays. A look keeps its limit as given.
  options.time = options.changes ? std::max<Duration>(limit.time, kLongestChange) : limit.time;
  options.fills_tree = options.changes;
  try {
    if (options.changes) {
      // As in his shell. To stage files starts no hook that people have, so he is asked later.
      options.runs = arguments[0] == "add" ? ItsPrograms::all_but_hooks : ItsPrograms::all;
    }
    // Git prints most paths from the top of the working tree.
    const auto tree = options.paths.empty() ? std::nullopt : tree_around();
    // Only a run with paths moves to the top, because they are written from there. Where no
    // working tree is found it stays in the directory itself.
    return run_git(tree ? tree->top.native() : directory_, std::move(arguments), options);
  } catch (const TimedOut&) {
    throw Failure(limit.text);
  } catch (const std::exception& error) {
    throw Failure(std::string("Failed to execute git command: ") + error.what());
  }
}

std::optional<GitDirectories> PanelGit::tree_around() const { return git_around(directory_); }

std::string PanelGit::text(const char* failure, std::vector<std::string> arguments,
                           GitOptions options, const GitTimeLimit& limit) const {
  Output output = run(std::move(arguments), std::move(options), limit);
  if (!output.status.success()) throw refusal(failure, output);
  return std::move(output.text);
}

std::vector<std::string> PanelGit::names(std::vector<std::string> arguments,
                                         const std::vector<std::string>& paths) const {
  // The time is that of GitOptions and not the shorter one for looks, which run() would take by
  // default.
  const Output output = run(std::move(arguments), {.paths = paths}, {.time = GitOptions().time});
  const auto names = split_records(output.text);
  return {names.begin(), names.end()};
}

// The order matters: a refusal over ownership comes first, then programs that lack a yes, and only
// then git's complaint as it is. With a yes on record, a failed fetch shows its real reason
// instead of the same question again.
Failure PanelGit::refusal(const char* failure, const Output& output) const {
  const std::string complaint = git_complaint(output);
  const GitError error = classify_command_failure(directory_, complaint);
  if (error.kind == GitError::repository_untrusted) return Failure(question_about(error.about));
  const auto tree = nearest_repository(directory_);
  const bool needs_yes = complaint.find("from promisor remote") != complaint.npos ||
                         complaint.find("fatal: transport '") != complaint.npos;
  if (needs_yes && tree && !has_yes(*tree)) {
    return Failure(question_about(
        tree->top,
        "Git is to fetch missing files, to push to a folder, or to reach a server by a command. "
        "That may start programs"));
  }
  return Failure(complaint.empty() ? failure : failure + (": " + complaint));
}

// "HEAD~2" is cut to "HEAD" and comes back unchanged. "main~2" is tried as "refs/heads/main~2",
// which keeps its suffix, and comes back so if it leads to a commit.
std::string PanelGit::branch_first(const std::string& revision) const {
  // Some repositories have a branch of that name by accident, and nobody means it.
  if (revision.substr(0, revision.find_first_of("~^@")) == "HEAD") return revision;
  const std::string branch = "refs/heads/" + revision;
  const Output found =
      run({"rev-parse", "--verify", "--quiet", "--end-of-options", branch + "^{commit}"});
  return found.status.success() ? branch : revision;
}

std::string PanelGit::resolve_commit(const std::string& revision) const {
  check_operand(revision);
  // The "^{commit}" leads from an annotated tag to its commit, and makes git fail for a tree or a
  // file.
  const std::string output =
      text("Failed to resolve Git revision",
           {"rev-parse", "--verify", "--end-of-options", branch_first(revision) + "^{commit}"});
  return std::string(trim(output));
}

std::string PanelGit::current_branch() const {
  const std::string output =
      text("Failed to determine current branch", {"branch", "--show-current"});
  // Git succeeds and prints nothing when HEAD is detached.
  return is_blank(output) ? "HEAD" : std::string(trim(output));
}

bool PanelGit::is_bare() const {
  const std::string output =
      text("Failed to get Git repository info", {"rev-parse", "--is-bare-repository"});
  return trim(output) == "true";
}

std::optional<std::string> PanelGit::head() const { return search::resolve_git_head(directory_); }

bool PanelGit::has_reference(const std::string& name) const {
  return run({"show-ref", "--verify", "--quiet", name}).status.success();
}

std::string PanelGit::own_hooks() const {
  const auto tree = tree_around();
  const auto first = tree ? first_tree(tree->shared) : std::nullopt;
  return hooks_in(first ? first->native() : directory_);
}

bool PanelGit::has_noted(const char* file) const {
  const auto tree = tree_around();
  // With an error code, a file that can't be looked at counts as absent instead of throwing.
  std::error_code error;
  return tree && std::filesystem::exists(tree->own / file, error);
}

void PanelGit::check_branch_name(const std::string& name) const {
  constexpr const char* kInvalid = "Invalid Git branch name";
  check_operand(name);
  // To git that is another name for HEAD.
  if (name == "@") throw Failure(kInvalid);
  // Git wants a slash in the name it checks, so the full one is given. The output is of no use; a
  // bad status throws.
  text(kInvalid, {"check-ref-format", "refs/heads/" + name});
}

bool is_missing(const std::string& path) {
  std::error_code unknown;
  // The second test tells "not there" from "can't say". A link that leads nowhere counts as
  // missing, since exists() follows it.
  return !std::filesystem::exists(path, unknown) && !unknown;
}

void check_operand(std::string_view operand) {
  if (operand.empty() || operand.starts_with('-') || trim(operand) != operand ||
      has_control_character(operand)) {
    throw Failure("Invalid Git operand (options are not accepted)");
  }
}

}  // namespace brask
