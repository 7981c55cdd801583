// PanelGit: git in one repository, for the git panel of the application.
//
// Failures have texts for the user: what couldn't be done, and git's own words. When git refuses
// a repository because it belongs to somebody else, the text is "git_repository_untrusted: PATH"
// whatever was asked; the application then offers to trust it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/failure.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/git/tree_lock.h"

namespace brask {

// For whoever only looks. What changes a repository, or speaks with a server, goes on until git
// ends, also when the daemon does; only after an hour it is ended.
struct GitTimeLimit {
  Duration time = std::chrono::seconds(25);
  const char* text = "Git operation timed out and was terminated. Check the repository state.";
};

class PanelGit {
 public:
  explicit PanelGit(std::string directory) : directory_(std::move(directory)) {}

  const std::string& directory() const { return directory_; }
  // Nothing in a repository without a working tree. Runs no git.
  std::optional<GitDirectories> tree_around() const;

  // Until this is gone, and the last git that changes something has ended. Throws as
  // lock_for_git().
  void keep_others_out(bool replaces_files) {
    locked_.reset();  // it would wait for itself
    locked_ = lock_for_git(directory_, replaces_files);
  }
  void let_others_in() { locked_.reset(); }

  // However git ends. Paths are those that git prints, from the top of the working tree, or
  // absolute.
  Output run(std::vector<std::string> arguments, GitOptions options = {},
             const GitTimeLimit& limit = {}) const;

  // What git wrote when all went well. `failure` says what couldn't be done.
  std::string text(const char* failure, std::vector<std::string> arguments, GitOptions options = {},
                   const GitTimeLimit& limit = {}) const;

  // The files that a command with "-z" names; none when it goes wrong. For whoever is about to
  // change something, so there is time.
  std::vector<std::string> names(std::vector<std::string> arguments,
                                 const std::vector<std::string>& paths = {}) const;

  // For a run that went wrong.
  Failure refusal(const char* failure, const Output& output) const;

  // Git takes a tag where a branch has the same name; the user means the branch, which he sees in
  // lists. A revision like that comes back with the full name of the branch, others as they are.
  std::string branch_first(const std::string& revision) const;
  // The id of the commit that a revision means.
  std::string resolve_commit(const std::string& revision) const;
  // "HEAD" when none is checked out.
  std::string current_branch() const;
  bool is_bare() const;
  // The id of the commit that is checked out. Nothing before the first.
  std::optional<std::string> head() const;
  // By its full name, such as "refs/heads/main".
  bool has_reference(const std::string& name) const;
  // The folder of the project's hooks. Its settings may name one of the working tree, and in a new
  // one that is whatever the branch brings, which may be a stranger's.
  std::string own_hooks() const;
  // Whether git has such a file for the working tree, as "BISECT_LOG" while it looks for a fault,
  // and "info/sparse-checkout" where it may leave out some of the files.
  bool has_noted(const char* file) const;
  // Throws when git would never give a branch that name.
  void check_branch_name(const std::string& name) const;

 private:
  std::string directory_;
  LockedFiles locked_;
};

// Whether there is nothing at all; one that can't be looked at may be there.
bool is_missing(const std::string& path);

// Throws when git could take a text from outside for an option.
void check_operand(std::string_view operand);

}  // namespace brask
