#include "base/git/git_setting.h"

#include <algorithm>
#include <cstdlib>

#include "base/files/read_file.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

// What the value of a setting stands for. Behind "#" and ";" is a comment.
std::string without_git_quotes(std::string_view text) {
  std::string value;
  std::size_t size = 0;  // white space at the end counts only in quotes
  bool is_quoted = false;
  text = trim(text);
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '"') {
      is_quoted = !is_quoted;
    } else if (!is_quoted && (text[at] == '#' || text[at] == ';')) {
      break;
    } else {
      const bool is_escaped = text[at] == '\\' && at + 1 < text.size();
      if (is_escaped) ++at;
      value += is_escaped && text[at] == 'n' ? '\n' : text[at];
      if (is_quoted || is_escaped || !is_blank(text.substr(at, 1))) size = value.size();
    }
  }
  return value.substr(0, size);
}

}  // namespace

std::vector<std::string> git_settings(const std::filesystem::path& file, std::string_view section,
                                      std::string_view name) {
  constexpr std::size_t kLargest = 1 << 20;
  const std::string text = readable_file(file, kLargest).value_or("");
  const std::string_view exact = section.substr(std::min(section.find('"'), section.size()));
  std::vector<std::string> found;
  bool is_there = false;
  for (std::string_view line : split_lines(text)) {
    line = trim(line);
    if (line.starts_with('[')) {
      is_there = equal_ignoring_case(line, "[" + std::string(section) + "]") &&
                 line.find(exact) != line.npos;
    }
    const std::size_t equals = line.find('=');
    if (is_there && equals != line.npos &&
        equal_ignoring_case(trim(line.substr(0, equals)), name)) {
      found.push_back(without_git_quotes(line.substr(equals + 1)));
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
