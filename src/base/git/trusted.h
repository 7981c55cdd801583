// Whose programs git may run outside of a cage. It runs in one (run_git.cpp) unless the user
// himself asks for something. Where that would start what the repository brings along, he is asked
// once.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/process/environment.h"

namespace brask {

// Whether git would start programs that the repository brings along (brought_programs.h), and the
// user hasn't said yes to it.
bool is_strange(const GitDirectories& git, ItsPrograms runs = ItsPrograms::all);
// His yes is for all trees of a repository, and for what it brings along later.
bool has_yes(const GitDirectories& git);
// The repository around a directory, and its submodules, since git starts another git in each.
// Throws Failure when git can't tell which these are.
std::vector<GitDirectories> parts_of(const std::filesystem::path& directory);
// The top of one that is strange.
std::optional<std::filesystem::path> strange_part(const std::filesystem::path& directory,
                                                  ItsPrograms runs = ItsPrograms::all);

// Notes his yes to the repository around a directory, and to its submodules. Gives false where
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
KeysOfUser& keys_of_user();

// Where it is noted, for nobody else. To be called once, while the process has one thread only.
void keep_trust_in(const std::filesystem::path& directory, KeysOfUser keys);

}  // namespace brask
