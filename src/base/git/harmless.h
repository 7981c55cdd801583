// Whether a repository can do harm, by what lies there: whoever has made it, git can open one that
// starts no program and leads nowhere.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/git/linked_tree.h"

namespace brask {

// Whether all that lies in the repository, with its submodules and linked working trees, is what
// git keeps there in ordinary life, and names neither a program nor another place. Its servers may
// be anywhere: who speaks with one looks at that himself.
bool is_harmless(const GitDirectories& git);

// Where a server is by its address, seen from a directory, if that is a folder of this machine: an
// empty path for all others. Nothing when git would start a program of that name to reach it.
std::optional<std::filesystem::path> place_of_server(std::string_view address,
                                                     const std::filesystem::path& from);

}  // namespace brask
