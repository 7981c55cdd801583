// In which repositories the user works himself. Their settings name programs that git starts, and
// anybody may have written them, since a repository can be unpacked like all else. So git is held
// in a cage (run_git.cpp) until he does.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "base/git/linked_tree.h"

namespace brask {

// Whether he has begun to work there, or has said that he trusts it. Never fails.
bool is_trusted(const GitDirectories& git);
void begin_work(const GitDirectories& git);

// Whether he is to be asked before he does: git has neither committed nor checked out anything
// there on this disk, as in what was unpacked or copied. Never fails.
bool is_strange(const GitDirectories& git);
// What is strange of the repository around a directory: all of it, by its top, or one of its
// submodules, since git starts another git in each. Throws Failure when git can't tell which these
// are.
std::optional<std::filesystem::path> strange_part(const std::filesystem::path& directory);

// He trusts all of the repository around a directory, or we have made it. Gives false where ".git"
// leads to the repository of another working tree: he would be asked about one, and mean the other.
bool trust(const std::filesystem::path& directory);

// Where it is noted, for nobody else, and who knows where the user's keys lie, which strangers
// don't get to see. To be called once, while the process has one thread only. A process without
// such a place forgets it at its end.
using FindKeys = std::function<std::vector<std::filesystem::path>()>;
void keep_trust_in(const std::filesystem::path& directory, FindKeys find_keys);
std::vector<std::filesystem::path> users_keys();

}  // namespace brask
