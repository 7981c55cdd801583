// What the git panel shows of a repository and its working tree.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/json/json.h"
#include "changes/git/panel_git.h"

namespace brask {

// How far a branch is from its upstream, in commits.
struct GitDistance {
  std::int32_t ahead = 0;
  std::int32_t behind = 0;
};

// A quick look leaves out what takes git longer: changes and remotes.
Json repository_summary(const PanelGit& git, bool quick);

Json git_status(const PanelGit& git);

// How many files have changed that git knows. Nothing where there is no working tree.
std::optional<std::uint64_t> tracked_change_count(const PanelGit& git);

// Reads what `git status --porcelain=v1 --branch -z` prints. A file that has changed in the index
// and since stands in both lists.
Json read_status(std::string_view output);

// Reads "ahead 2, behind 1", or less.
GitDistance read_distance(std::string_view text);

}  // namespace brask
