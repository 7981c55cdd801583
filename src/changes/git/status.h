// What the git panel shows of a repository and its working tree.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "changes/git/panel_git.h"

namespace brask {

struct GitRepository {
  std::string path;
  std::string name;
  std::string current_branch;  // or "HEAD"
  bool is_bare = false;
  bool has_changes = false;
  std::vector<std::string> remotes;

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("name", it.name);
    f("current_branch", it.current_branch);
    f("is_bare", it.is_bare);
    f("has_changes", it.has_changes);
    f("remotes", it.remotes);
  }
};

struct GitFileStatus {
  std::string path;
  std::string status;  // both letters of git, as far as there are any
  std::optional<std::string> index_status;
  std::optional<std::string> workdir_status;

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("status", it.status);
    f("index_status", it.index_status, null_when_absent);
    f("workdir_status", it.workdir_status, null_when_absent);
  }
};

// How far a branch is from its upstream, in commits.
struct GitDistance {
  std::int32_t ahead = 0;
  std::int32_t behind = 0;

  static void fields(auto& f, auto& it) {
    f("ahead", it.ahead);
    f("behind", it.behind);
  }
};

// A file that has changed in the index and since stands in both lists.
struct GitStatus {
  std::vector<GitFileStatus> staged;
  std::vector<GitFileStatus> unstaged;
  std::vector<std::string> untracked;
  std::vector<std::string> conflicts;
  std::string current_branch = "HEAD";
  GitDistance distance;

  static void fields(auto& f, auto& it) {
    f("staged", it.staged);
    f("unstaged", it.unstaged);
    f("untracked", it.untracked);
    f("conflicts", it.conflicts);
    f("current_branch", it.current_branch);
    GitDistance::fields(f, it.distance);
  }
};

// A quick look leaves out what takes git longer: changes and remotes.
GitRepository repository_summary(const PanelGit& git, bool quick);

GitStatus git_status(const PanelGit& git);

// How many files have changed that git knows. Nothing where there is no working tree.
std::optional<std::uint64_t> tracked_change_count(const PanelGit& git);

// Reads what `git status --porcelain=v1 --branch -z` prints.
GitStatus read_status(std::string_view output);

// Reads "ahead 2, behind 1", or less.
GitDistance read_distance(std::string_view text);

}  // namespace brask
