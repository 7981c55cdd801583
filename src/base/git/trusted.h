// Which repositories git may open. Their settings name programs that git starts, and their other
// files say what it changes; and anybody may have written them, since a repository can be unpacked
// like all else.
#pragma once

#include <filesystem>

#include "base/git/linked_tree.h"

namespace brask {

// Whether one of these holds, at least once since it got there:
// - It has nothing but what "git clone" brings from a server that nobody trusts either.
// - Git has worked on this machine with the files that lie there, whoever has started it: the index
//   has the moments at which they got there, to the nanosecond, and nobody knows these before.
// - It is a working tree that git has linked to a trusted one.
// - The user says so, by "safe.directory" in his own settings.
// Never fails.
bool is_trusted(const GitDirectories& git);

// Where it is noted, for nobody else. To be called once, while the process has one thread only. A
// process without such a place finds out anew each time. The first daemon makes it, and hears that
// there was none yet.
bool keep_trust_in(const std::filesystem::path& directory, bool makes_it = true);
// Notes it of the repository around a directory, in which the user has worked before anybody did.
void trust(const std::filesystem::path& directory);

}  // namespace brask
