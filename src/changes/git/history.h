// The branches and the commits of a repository.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "changes/git/panel_git.h"
#include "changes/git/status.h"

namespace brask {

struct GitBranch {
  std::string name;
  bool current = false;
  bool remote = false;
  std::optional<std::string> upstream;
  GitDistance distance;
  std::optional<std::string> last_commit;
  std::optional<std::string> last_commit_date;
  std::optional<std::string> base_branch;
  std::optional<std::vector<std::string>> child_branches;
  std::string branch_type;
  Json unknown;

  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("current", it.current);
    f("remote", it.remote);
    f("upstream", it.upstream, null_when_absent);
    GitDistance::fields(f, it.distance);
    f("last_commit", it.last_commit, null_when_absent);
    f("last_commit_date", it.last_commit_date, null_when_absent);
    f("last_activity_at", it.last_commit_date, null_when_absent);
    f("base_branch", it.base_branch, null_when_absent);
    f("child_branches", it.child_branches, null_when_absent);
    f("branch_type", it.branch_type);
    // The application has room for more than git tells.
    for (const char* name :
         {"merged_branches", "has_conflicts", "can_merge", "is_stale", "merge_status", "stats",
          "created_at", "tags", "description", "linked_issues"}) {
      f(name, it.unknown);
    }
  }
};

struct GitCommit {
  std::string hash;
  std::string short_hash;
  std::string message;  // its first line
  std::string author;
  std::string author_email;
  std::string date;
  std::vector<std::string> parents;
  // Only when they are asked for; merges have none.
  std::optional<std::int32_t> additions;
  std::optional<std::int32_t> deletions;
  std::optional<std::int32_t> files_changed;

  static void fields(auto& f, auto& it) {
    f("hash", it.hash);
    f("short_hash", it.short_hash);
    f("message", it.message);
    f("author", it.author);
    f("author_email", it.author_email);
    f("date", it.date);
    f("parents", it.parents);
    f("additions", it.additions, null_when_absent);
    f("deletions", it.deletions, null_when_absent);
    f("files_changed", it.files_changed, null_when_absent);
  }
};

// All branches by their names, the remote ones last.
std::vector<GitBranch> list_branches(const PanelGit& git, bool with_remote);

// Takes the first of "develop", "main" and "master" for the branch that all others come from.
void relate_branches(std::vector<GitBranch>& branches);

struct CommitFilter {
  std::int64_t most = 50;
  std::int64_t skip = 0;
  bool count_changes = false;             // unless some of the files aren't on this machine
  std::optional<std::string> revision;    // HEAD otherwise
  std::vector<std::string> options = {};  // "--author=…" and the like
};
// The newest first.
std::vector<GitCommit> list_commits(const PanelGit& git, const CommitFilter& filter);

// What `git log` tells of commits: for each the fields of these formats, such as "%H", and
// behind them what else it prints. Empty in a repository without commits.
std::vector<std::vector<std::string>> read_log(const PanelGit& git, const char* failure,
                                               std::initializer_list<std::string_view> formats,
                                               std::vector<std::string> arguments,
                                               GitOptions options = {});

// The words of a text, which stand between white space.
std::vector<std::string> split_words(std::string_view text);

}  // namespace brask
