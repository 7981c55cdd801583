// Reads settings of git without running it, and writes texts as these have them.
#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// Larger ones aren't read.
inline constexpr std::size_t kLargestSettings = 1 << 20;

struct GitSetting {
  std::string section, name;         // as they are written: "remote \"origin\"", "url"
  std::optional<std::string> value;  // a name alone is a yes
};
// All of a file, as they stand there. Nothing when there is no such file.
std::vector<GitSetting> settings_in(const std::filesystem::path& file);

// All that a file of settings says of a member of a section, such as "url" of "remote \"origin\"".
// Nothing when there is no such file.
std::vector<std::string> git_settings(const std::filesystem::path& file, std::string_view section,
                                      std::string_view name);
// The last of it, which is what holds.
std::optional<std::string> git_setting(const std::filesystem::path& file, std::string_view section,
                                       std::string_view name);

// Where git looks for the user's own settings, those that hold last.
std::vector<std::filesystem::path> users_git_settings();

// Whether that is on their list of directories that git may open whoever has them.
bool is_listed_as_safe(std::string_view directory);

// A text in quotes, as git reads it in its settings, in "info/alternates" and for "fast-import".
std::string quoted_for_git(std::string_view text);

}  // namespace brask
