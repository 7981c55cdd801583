// Which repositories git may open. Their settings name programs that git starts, and their other
// files say what it changes; and anybody may have written them, since a repository can be unpacked
// like all else.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/git/linked_tree.h"

namespace brask {

// Whether git may open it. That holds for good
// - when the user has said so,
// - when it is harmless (harmless.h), and git has worked with the files that lie there: so nobody
//   unpacks it any more, and what comes later, such as a hook, comes from whoever works there.
// What is harmless alone may be opened as long as it is so. A working tree that git has linked to a
// repository, and a submodule, are trusted with that one. Never fails.
enum class Trusted { now, for_good };
bool is_trusted(const GitDirectories& git, Trusted how = Trusted::now);

// The top of the repository that the user is to be asked about, before git may open this one with
// all its submodules: git starts another git in each to see what has changed there.
std::optional<std::filesystem::path> strange_part(const GitDirectories& git);
// The same for a server by its address, as git finds it from a directory: on this machine git works
// in its repository as well.
std::optional<std::filesystem::path> strange_server(const std::string& address,
                                                    const std::filesystem::path& from);

// Where it is noted, for nobody else. To be called once, while the process has one thread only. A
// process without such a place finds out anew each time. The first daemon makes it, and hears that
// there was none yet.
bool keep_trust_in(const std::filesystem::path& directory, bool makes_it = true);
// Notes it of the repository around a directory, or of its strange part: the user says so, or has
// worked there before. Does nothing, and gives false, where ".git" leads to a repository that has
// another working tree: the user would be asked about one, and mean the other.
bool trust(const std::filesystem::path& directory);

// Notes that git itself is to open what lies there now, whoever owns it. It says nothing of what
// lies there later, though the directory stands among the user's safe ones from now on.
void note_safe_directory(const std::filesystem::path& directory);

}  // namespace brask
