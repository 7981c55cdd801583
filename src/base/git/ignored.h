// Which files git is to ignore.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>

namespace brask {

// Those of the paths from the top of a working tree that git is to ignore, whether it has the files
// or not. It's asked once for all. Nothing when it can't tell, as when one of them is behind a
// link. A tree that is in no repository goes by the rules of the one that is named.
std::optional<std::set<std::string, std::less<>>> ignored_among(
    const std::string& tree, const std::set<std::string, std::less<>>& paths,
    const std::string& repository = {});

// The ignore file that the user has for all repositories, or for the one with these settings.
std::filesystem::path users_ignore_file(const std::filesystem::path& settings = {});

}  // namespace brask
