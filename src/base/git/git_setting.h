// Reads settings of git without running it, and writes texts as these have them.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

// What a file of settings says last of a member of a section, such as "url" of "remote \"origin\"".
// Nothing when there is no such file, or it isn't of a sensible size.
std::optional<std::string> git_setting(const std::filesystem::path& file, std::string_view section,
                                       std::string_view name);

// A text in quotes, as git reads it in its settings, in "info/alternates" and for "fast-import".
std::string quoted_for_git(std::string_view text);
// What such a text, or the value of a setting, stands for. Behind "#" and ";" is a comment.
std::string without_git_quotes(std::string_view text);

}  // namespace brask
