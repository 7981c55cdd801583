// The branches and the commits of a repository.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "changes/git/panel_git.h"

namespace brask {

// All branches as the git panel shows them, by their names, the remote ones last. With `related`
// the first of "develop", "main" and "master" counts as the one that all others come from.
JsonArray list_branches(const PanelGit& git, bool with_remote, bool related);

struct CommitFilter {
  std::int64_t most = 50;
  std::int64_t skip = 0;
  bool count_changes = false;             // unless some of the files aren't on this machine
  std::optional<std::string> revision;    // HEAD otherwise
  std::vector<std::string> options = {};  // "--author=…" and the like
};
// The newest first.
JsonArray list_commits(const PanelGit& git, const CommitFilter& filter);

// What `git log` tells of commits: for each the fields of these formats, such as "%H", and
// behind them what else it prints. Empty in a repository without commits.
std::vector<std::vector<std::string>> read_log(const PanelGit& git, const char* failure,
                                               std::initializer_list<std::string_view> formats,
                                               std::vector<std::string> arguments);

// As much of a commit's message as people read in a list. Some hold whole files.
std::string shown_of_message(std::string_view message, std::size_t characters);

// The words of a text, which stand between white space.
std::vector<std::string> split_words(std::string_view text);

}  // namespace brask
