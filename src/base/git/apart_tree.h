// Linked working trees that are set apart: each has a stash and settings of its own. Git shares
// both between all working trees of a repository, so a "git stash pop" in one takes what somebody
// has parked in another, and a name that is set there signs the commits of all.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>

namespace brask {

// Whether a repository, by what all its trees share, has no programs that could change what we
// write there before we do, or the user trusts them.
bool may_set_apart(const std::filesystem::path& shared);

// Sets a linked working tree apart, by its top, whatever runs git there from now on; all else, such
// as branches, stays shared. Its settings begin as those of the repository. One that is apart
// already is looked after. Throws std::system_error and Failure; the tree is as it was then.
void set_apart(const std::filesystem::path& top);

// Git doesn't know what trees that are set apart have had beside its own files: for after somebody
// has removed some of a repository, by a directory inside. What is parked there gets into the stash
// of the project, unless git had the tree by the name `unwanted`. Never fails.
void forget_apart_trees(const std::filesystem::path& inside, const std::string& unwanted = "");

// How much is parked in the stash of a working tree that is set apart.
std::size_t count_parked(const std::filesystem::path& top);

// For before and after somebody works in a directory. A tree that we have set apart gets its files
// back, if an earlier version has taken them away (files_back.h), and what has changed in the
// settings of the repository. Few commands reach the stash of the others even from there, such as
// "git stash clear" when git has packed it: it comes back. Does nothing in any other tree. Never
// fails.
void look_after_apart_tree(const std::filesystem::path& inside);

// Has git ignore links to folders there that it ignores in the project, such as "node_modules". An
// agent makes them to have what these hold, and a rule like "node_modules/" is for folders only:
// wherever such a link came with a commit, git would put it in the place of the folder itself.
// set_apart() does the same. Takes a look at all files, does nothing in any other tree, and never
// fails.
void hide_links_to_ignored(const std::filesystem::path& inside);

}  // namespace brask
