// Which programs a repository brings along: its hooks, and what its settings have git start.
// Anybody may have written these, since a repository can be unpacked like all else.
#pragma once

#include <filesystem>
#include <vector>

#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"

namespace brask {

// Whether git would start any that runs these of them. Settings that aren't known to be harmless
// count as well, what can't be read, and links by which git would write elsewhere.
bool brings_programs(const GitDirectories& git, ItsPrograms runs);

// Whether the user's own settings have git start something that lies in the tree, such as a file
// monitor, or look there for hooks. Git is asked what they are where `known` is empty; that is for
// the other parts of the same repository, unless he has settings for some repositories only.
bool user_names_any(const GitDirectories& git, ItsPrograms runs, std::vector<GitSetting>& known);

// Whether a hook is one that Git LFS writes into each repository. It starts nothing but Git LFS.
bool is_of_lfs(const std::filesystem::path& hook);

}  // namespace brask
