// Settings of git, as git itself reads them, and texts as these have them.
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
  std::string name;   // "remote.origin.url": before the first and behind the last dot in lower case
  std::string value;  // "true" also where a name stands alone
};
// All of a file, but not what it includes. Nothing when nobody can read it, or git refuses it.
std::optional<std::vector<GitSetting>> settings_in(const std::filesystem::path& file);

// What a file says of one setting. Nothing when there is no such file.
std::vector<std::string> git_settings(const std::filesystem::path& file, std::string_view name);
// The last of it, which is what holds.
std::optional<std::string> git_setting(const std::filesystem::path& file, std::string_view name);

// All that holds for the working tree with that directory of its own: what the user and the system
// have set, with what they include there, and what the repository has.
std::vector<GitSetting> settings_that_hold(const std::filesystem::path& own);

// Where git looks for the user's own settings, those that hold last.
std::vector<std::filesystem::path> users_git_settings();

// Whether that is on their list of directories that git may open whoever has them.
bool is_listed_as_safe(std::string_view directory);

// A text in quotes, as git reads it in its settings, in "info/alternates" and for "fast-import".
std::string quoted_for_git(std::string_view text);

}  // namespace brask
