// copy_local_changes: what somebody has at work in one checkout, in another one.
#pragma once

#include <string>

namespace brask {

// `to` is a new checkout of `commit`, which `from` has checked out as well. Gets what is staged,
// what isn't, and files that are new; of those that git ignores the ones that ".worktreeinclude"
// names, one pattern a line. Throws Failure when any of it can't be copied.
void copy_local_changes(const std::string& from, const std::string& to, const std::string& commit);

}  // namespace brask
