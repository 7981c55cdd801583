// Finding programs in a list of directories, such as PATH, and telling what their files are.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

using Directories = std::vector<std::filesystem::path>;

// Our PATH, as only_whole_places() has it, or nothing.
std::string own_search_path();

// The entries between the colons, without "./node_modules/.bin" and the like: what lies there comes
// from the project in which we start a program.
Directories split_search_path(std::string_view path);
std::string join_search_path(const Directories& directories);
std::string only_whole_places(std::string_view path);

// Appends those that aren't there yet.
void add_new(Directories& directories, const Directories& more);

// Without those that come again, or that are no directories now.
Directories existing_once(const Directories& directories);

// A regular file that somebody may execute.
bool is_program(const std::filesystem::path& file);

// Something that a shell could read. Nothing else is ever given to one: it would take the bytes of
// a program for commands.
bool is_text_file(const std::filesystem::path& file);

// Whether the program can run here: it is for our system and processor, or a script.
bool is_program_for_us(const std::filesystem::path& file);

// A name is looked for in the directories, in their order. One with a slash is a
// path, and found if it is a program.
std::optional<std::filesystem::path> find_program(std::string_view name,
                                                  const Directories& directories);

}  // namespace brask
