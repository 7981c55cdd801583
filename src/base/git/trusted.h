// In which repositories the user works himself. Their settings name programs that git starts, and
// anybody may have written them, since a repository can be unpacked like all else. So git runs in a
// cage (run_git.cpp) unless he asks for it, and he is asked once before he does that in a strange
// one.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "base/git/linked_tree.h"
#include "base/process/environment.h"

namespace brask {

// Whether git has neither committed nor checked out anything there on this disk, as in what was
// unpacked or copied, or a stranger may have written there since; and the user hasn't said yes to
// that. Never fails.
bool is_strange(const GitDirectories& git);
// The repository around a directory, and its submodules, since git starts another git in each.
// Throws Failure when git can't tell which these are.
std::vector<GitDirectories> parts_of(const std::filesystem::path& directory);
// The top of one that is strange.
std::optional<std::filesystem::path> strange_part(const std::filesystem::path& directory);

// For before a stranger's programs may write in there, though in a cage: they could make it look as
// if the user had worked there, and anything in it like a repository of his.
void leave_to_strangers(const std::vector<std::filesystem::path>& places);

// The user does, or we have made it. Never fails.
void begin_work(const GitDirectories& git);
// Whether that was so once, whatever has come there since.
bool has_begun_work(const GitDirectories& git);
// The same for all of the repository around a directory, at the user's yes. Gives false where
// ".git" leads to the repository of another working tree: he would be asked about one, and mean the
// other.
bool trust(const std::filesystem::path& directory);

// Who knows the user's keys, which strangers don't get to see.
struct KeysOfUser {
  std::function<std::vector<std::filesystem::path>()> places = [] {
    return std::vector<std::filesystem::path>();
  };
  std::function<Environment(Environment)> without = std::identity();
};
const KeysOfUser& keys_of_user();

// Where it is noted, for nobody else. To be called once, while the process has one thread only. A
// process without such a place forgets it at its end.
void keep_trust_in(const std::filesystem::path& directory, KeysOfUser keys);

}  // namespace brask
