// Which repositories git may open. Their settings name programs that git starts, and their other
// files say what it changes; and anybody may have written them, since a repository can be unpacked
// like all else.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/git/linked_tree.h"

namespace brask {

// Whether git may open it, since the user has said so, or since git has worked on this machine with
// the files that lie there, whoever has started it: the index has the moments at which they got
// there, to the nanosecond, and nobody knows these before. That holds for good. So what has come
// from elsewhere is asked about once, also a copy of the user's own, and a ".git" that somebody
// sends back to him. Linked trees and submodules are judged as all others: somebody may have
// unpacked them into a trusted repository. Weaker signs of such work are enough as long as git
// would start nothing that lies there, and a new one, without anything in it, is trusted as long as
// it is new. Never fails.
bool is_trusted(const GitDirectories& git);

// For when somebody begins to work in a repository at the user's word, and doesn't only look: a new
// one is his from then on, whatever is set up there. Never fails.
void begin_work(const GitDirectories& git);

// What git may not open of the repository around a directory: all of it, by its top, or one of its
// submodules, since git starts another git in each to see what has changed there. Throws Failure
// when git can't tell which these are.
std::optional<std::filesystem::path> strange_part(const std::filesystem::path& directory);

// What people hear of the repository around a directory if git may not open that. Else empty.
std::string why_untrusted(const std::filesystem::path& directory);

// The place of a server for somebody who is about to push there, by its address, as git finds it
// from a directory: unless it's surely on another machine, a repository that git may open, or one
// without a working tree that starts nothing.
std::optional<std::filesystem::path> strange_server(std::string_view address,
                                                    const std::filesystem::path& from);

// Where it is noted, for nobody else. To be called once, while the process has one thread only. A
// process without such a place finds out anew each time.
void keep_trust_in(const std::filesystem::path& directory);
// Notes it of the repository around a directory, or of its strange part: the user says so, or we
// have made it. Its linked trees and submodules that lie there now are trusted with it. Does
// nothing, and gives false, where ".git" leads to a repository that has another working tree: the
// user would be asked about one, and mean the other.
bool trust(const std::filesystem::path& directory);

}  // namespace brask
