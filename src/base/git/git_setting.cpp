#include "base/git/git_setting.h"

#include <algorithm>
#include <cstdlib>

#include "base/files/read_file.h"
#include "base/text/ascii.h"
#include "base/text/byte_order_mark.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

// Takes the name of a section, which stands in brackets, off the front of a text.
std::string_view take_section(std::string_view& text) {
  std::size_t end = 1;
  for (bool is_quoted = false; end < text.size() && (is_quoted || text[end] != ']'); ++end) {
    if (text[end] == '"') is_quoted = !is_quoted;
    if (text[end] == '\\') ++end;
  }
  const std::string_view name = text.substr(1, end - 1);
  text.remove_prefix(std::min(end + 1, text.size()));
  return name;
}

// Takes the value of a setting off the front of a text, with the rest of its line. White space at
// the end counts only in quotes, and a line may go on behind a backslash.
std::string take_value(std::string_view& text) {
  std::string value;
  std::size_t size = 0;
  bool is_quoted = false, is_comment = false;
  while (!text.empty()) {
    char c = text.front();
    text.remove_prefix(1);
    if (c == '\n') break;
    is_comment |= !is_quoted && (c == '#' || c == ';');
    if (is_comment || (value.empty() && !is_quoted && is_blank({&c, 1}))) continue;
    if (c == '"') {
      is_quoted = !is_quoted;
      continue;
    }
    const bool is_escaped = c == '\\' && !text.empty();
    if (is_escaped) {
      c = text.front();
      text.remove_prefix(1);
      if (c == '\n') continue;
    }
    value += is_escaped && c == 'n' ? '\n' : c;
    if (is_quoted || is_escaped || !is_blank({&c, 1})) size = value.size();
  }
  return value.substr(0, size);
}

}  // namespace

std::vector<GitSetting> settings_in(const std::filesystem::path& file) {
  std::string text;
  const std::string all = readable_file(file, kLargestSettings).value_or("");
  for (std::size_t at = 0; at < all.size(); ++at) {
    if (all.compare(at, 2, "\r\n") != 0) text += all[at];
  }
  std::vector<GitSetting> found;
  std::string_view section;
  std::string_view rest = without_byte_order_mark(text);
  while (!(rest = trim_start(rest)).empty()) {
    if (rest.starts_with('[')) {
      section = take_section(rest);
      continue;
    }
    const std::size_t end = std::min(rest.find_first_of("=\n#;"), rest.size());
    const std::string_view key = trim(rest.substr(0, end));
    rest.remove_prefix(end);
    const bool has_value = rest.starts_with('=');
    if (has_value) rest.remove_prefix(1);
    std::string value = take_value(rest);
    if (key.empty()) continue;  // a comment
    found.push_back({std::string(section), std::string(key),
                     has_value ? std::optional(std::move(value)) : std::nullopt});
  }
  return found;
}

std::vector<std::string> git_settings(const std::filesystem::path& file, std::string_view section,
                                      std::string_view name) {
  const std::string_view exact = section.substr(std::min(section.find('"'), section.size()));
  std::vector<std::string> found;
  for (GitSetting& it : settings_in(file)) {
    const bool is_there =
        equal_ignoring_case(it.section, section) && it.section.find(exact) != std::string::npos;
    if (is_there && it.value && equal_ignoring_case(it.name, name)) {
      found.push_back(*std::move(it.value));
    }
  }
  return found;
}

std::optional<std::string> git_setting(const std::filesystem::path& file, std::string_view section,
                                       std::string_view name) {
  auto all = git_settings(file, section, name);
  return all.empty() ? std::nullopt : std::optional(std::move(all.back()));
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
    return std::ranges::any_of(git_settings(file, "safe", "directory"), [&](const auto& named) {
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
