#include "base/git/git_setting.h"

#include <algorithm>
#include <cstdlib>
#include <system_error>

#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/git/run_git.h"
#include "base/text/ascii.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

using Settings = std::vector<GitSetting>;

// As "config" lists them.
std::optional<Settings> listed(std::vector<std::string> which) {
  which.insert(which.end(), {"--list", "-z"});
  const Output all = ask_for_settings(std::move(which));
  if (!all.status.success()) return std::nullopt;
  Settings found;
  for (const std::string_view it : split_records(all.text)) {
    const std::size_t end = it.find('\n');
    found.emplace_back(std::string(it.substr(0, end)),
                       end == it.npos ? "true" : std::string(it.substr(end + 1)));
  }
  return found;
}

// What git says, or none where there is no git that they would matter to. It may be installed any
// moment, so nobody keeps that.
std::optional<Settings> if_there_is_git(const auto& ask) try {
  return ask();
} catch (const std::system_error& error) {
  if (error.code() != std::errc::no_such_file_or_directory) throw;
  return Settings();
}

}  // namespace

std::optional<Settings> settings_in(const std::filesystem::path& file) {
  static auto& known = *new ReadOnce<std::optional<Settings>>(1000);
  return if_there_is_git([&] {
    std::error_code error;
    // A submodule's has several names.
    const std::filesystem::path place = std::filesystem::weakly_canonical(file, error);
    return known.get(place, json_file_stamp(file), [&] {
      // Git itself would wait for ever for what is no file.
      return readable_file(file, kLargestSettings)
                 ? listed({"config", "--file", std::filesystem::absolute(file)})
                 : std::nullopt;
    });
  });
}

std::vector<std::string> git_settings(const std::filesystem::path& file, std::string_view name) {
  // Most lack it, and to start git takes a thousand times as long as to see that. Before any letter
  // there may be a backslash.
  std::string text = to_lower(readable_file(file, kLargestSettings).value_or(""));
  std::erase(text, '\\');
  std::vector<std::string> found;
  if (text.find(name.substr(name.rfind('.') + 1)) == text.npos) return found;
  for (GitSetting& it : settings_in(file).value_or(Settings())) {
    if (it.name == name) found.push_back(std::move(it.value));
  }
  return found;
}

std::optional<std::string> git_setting(const std::filesystem::path& file, std::string_view name) {
  auto all = git_settings(file, name);
  return all.empty() ? std::nullopt : std::optional(std::move(all.back()));
}

Settings settings_that_hold(const std::filesystem::path& own) {
  return if_there_is_git([&] {
           return listed({"--git-dir=" + own.native(), "config"});
         })
      .value_or(Settings());
}

std::vector<std::filesystem::path> users_git_settings() {
  const auto value_of = [](const char* name) {
    const char* value = std::getenv(name);
    return std::filesystem::path(value ? value : "");
  };
  const auto home = value_of("HOME"), all = value_of("XDG_CONFIG_HOME");
  return {(all.empty() ? home / ".config" : all) / "git/config", home / ".gitconfig",
          value_of("GIT_CONFIG_GLOBAL")};
}

bool is_listed_as_safe(std::string_view directory) {
  return std::ranges::any_of(users_git_settings(), [&](const std::filesystem::path& file) {
    return std::ranges::any_of(git_settings(file, "safe.directory"), [&](const auto& named) {
      return directory_without_slashes(named) == directory;
    });
  });
}

std::string quoted_for_git(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    if (c == '\n') {
      quoted += "\\n";
    } else {
      quoted += c;
    }
  }
  return quoted + '"';
}

}  // namespace brask
