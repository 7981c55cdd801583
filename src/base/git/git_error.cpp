#include "base/git/git_error.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "base/git/linked_tree.h"
#include "base/git/trusted.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

bool has_phrase(std::string_view text, std::initializer_list<std::string_view> phrases) {
  const std::string lower = to_lower(text);
  return std::ranges::any_of(
      phrases, [&](std::string_view phrase) { return lower.find(phrase) != lower.npos; });
}

std::optional<std::string> quoted_path_in_line(std::string_view line) {
  for (const char quote : {'\'', '"'}) {
    const std::size_t first = line.find(quote), last = line.rfind(quote);
    if (first == last) continue;
    if (auto path = normalize_reported_path(line.substr(first + 1, last - first - 1))) return path;
  }
  return std::nullopt;
}

std::string_view without(char around, std::string_view text) {
  while (text.starts_with(around)) text.remove_prefix(1);
  while (text.ends_with(around)) text.remove_suffix(1);
  return text;
}

// Whether it means itself to a shell, outside quotes.
bool is_plain(std::string_view character) {
  const char c = character[0];
  if (character.size() > 1) return !is_blank(character) && !has_control_character(character);
  return is_letter_or_digit(c) || std::string_view("+-./:=@_").find(c) != std::string_view::npos;
}

}  // namespace

GitError::GitError(Kind kind, const std::string& about, std::string detail)
    : Failure((kind == repository_untrusted ? "Repository ownership is not trusted: "
                                            : "Git command failed: ") +
              about),
      kind(kind),
      about(about),
      detail(std::move(detail)) {}

std::string why_untrusted(const std::filesystem::path& directory) {
  const auto git = nearest_repository(directory);
  if (!git || is_trusted(*git)) return "";
  return fill_in("Git refuses '{}' until it is trusted in the Git panel",
                 to_utf8(git->top.native()));
}

bool is_ownership_refusal(std::string_view message) {
  return std::ranges::any_of(split_lines(message), [](std::string_view line) {
    const bool is_servers = line.starts_with("remote:") || line.starts_with("fatal: remote error:");
    return !is_servers &&
           has_phrase(line, {"dubious ownership", "is owned by someone else",
                             "not owned by current user", "owned by a different user"});
  });
}

bool is_missing_repository_message(std::string_view message) {
  return has_phrase(
      message, {"not a git repository", "could not find repository", "repository does not exist"});
}

GitError classify_command_failure(std::string_view repository, const std::string& message) {
  if (!is_ownership_refusal(message)) return {GitError::command_failed, message};
  auto path = reported_repository_path(message);
  if (!path) path = normalize_reported_path(repository);
  return {GitError::repository_untrusted, path.value_or(""), message};
}

std::optional<std::string> reported_repository_path(std::string_view message) {
  if (!is_ownership_refusal(message)) return std::nullopt;
  const auto lines = split_lines(message);
  // The line of the refusal itself knows best.
  for (const bool any_line : {false, true}) {
    for (const auto line : lines) {
      if (!any_line && !is_ownership_refusal(line)) continue;
      if (auto path = quoted_path_in_line(line)) return path;
    }
  }
  return std::nullopt;
}

std::optional<std::string> normalize_reported_path(std::string_view path) {
  std::string text(trim(without('"', without('\'', trim(path)))));
  const bool has_drive = text.size() > 2 && is_letter(text[0]) && text[1] == ':' &&
                         (text[2] == '/' || text[2] == '\\');
  if (text.starts_with('\\') || has_drive) std::ranges::replace(text, '\\', '/');

  // Windows' way to write long paths.
  if (equal_ignoring_case(text.substr(0, 8), "//?/UNC/")) {
    text.replace(0, 8, "//");
  } else if (text.starts_with("//?/")) {
    text.erase(0, 4);
  }
  while (text.size() > 1 && text.ends_with('/') && !text.ends_with(":/")) text.pop_back();
  if (text.empty()) return std::nullopt;
  return text;
}

std::string manual_trust_command(std::string_view path) {
  bool plain = !path.empty(), special = false;
  for (std::string_view rest = path; !rest.empty();) {
    const auto character = first_characters(rest, 1);
    rest.remove_prefix(character.size());
    plain = plain && is_plain(character);
    special = special || has_control_character(character) ||
              std::string_view("\"$`\\%!").find(character) != std::string_view::npos;
  }
  std::string command = "git config --global --add safe.directory ";
  if (plain) return command.append(path);
  if (!special) return command.append("\"").append(path).append("\"");
  return command + shell_quote(path);
}

}  // namespace brask
