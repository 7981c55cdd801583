// Finding programs.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

using Directories = std::vector<std::filesystem::path>;

// Our PATH, or nothing.
std::string own_search_path();

// The entries between the colons, without empty ones.
Directories split_search_path(std::string_view path);
std::string join_search_path(const Directories& directories);

// Without those that come again, or that are no directories now.
Directories existing_once(const Directories& directories);

// A regular file that somebody may execute.
bool is_program(const std::filesystem::path& file);

// A name is looked for in the directories, in their order. One with a slash is a
// path, and found if it is a program.
std::optional<std::filesystem::path> find_program(std::string_view name,
                                                  const Directories& directories);

// Where users install their tools, whatever our own PATH says: the usual package
// directories, Node installations, and what a login shell finds. The shell is
// asked once, and for a few seconds at the most.
Directories tool_directories();

// The PATH for the tools we run: ours and then tool_directories(), found out once.
const std::string& tool_search_path();

}  // namespace brask
