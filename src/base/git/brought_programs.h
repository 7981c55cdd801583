// Which programs a repository brings along: its hooks, and what its settings have git start.
// Anybody may have written these, since a repository can be unpacked like all else.
#pragma once

#include <filesystem>
#include <vector>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"

namespace brask {

struct BroughtPrograms {
  bool any = false;
  // Repositories in folders that it names as servers: git starts hooks there.
  std::vector<std::filesystem::path> servers = {};
};

// What git would start that runs these of them. Settings that aren't known to be harmless count as
// well, what can't be read, and links by which git would write elsewhere.
BroughtPrograms programs_brought_by(const GitDirectories& git, ItsPrograms runs);

}  // namespace brask
