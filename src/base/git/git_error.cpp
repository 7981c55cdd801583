/*
 * Turns what git wrote when it failed into a GitError, and builds the command by which a user
 * trusts a directory. classify_command_failure first asks is_ownership_refusal about the message.
 * If that says yes, it looks for the path, in the directory it was given before the words of git,
 * because a path can imitate those words.
 */
#include "base/git/git_error.h"

#include <algorithm>
#include <initializer_list>

#include "base/git/trusted.h"
#include "base/text/ascii.h"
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

// Whether it means itself to a shell, outside quotes.
bool is_plain(std::string_view character) {
  // Needs at least one byte, which manual_trust_command ensures by stopping at an empty rest. A
  // character of several bytes, such as é, is plain unless it is a blank or a control character.
  const char c = character[0];
  if (character.size() > 1) return !is_blank(character) && !has_control_character(character);
  return is_letter_or_digit(c) || std::string_view("+-./:=@_").find(c) != std::string_view::npos;
}

}  // namespace

GitError::GitError(Kind kind, const std::string& about)
    : Failure((kind == repository_untrusted ? "Repository ownership is not trusted: "
                                            : "Git command failed: ") +
              about),
      kind(kind),
      about(about) {}

bool is_ownership_refusal(std::string_view message) {
  return std::ranges::any_of(split_lines(message), [](std::string_view line) {
    // A server's complaint about its own repository comes behind these prefixes. To trust a
    // directory on this side wouldn't help against it.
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

GitError classify_command_failure(const std::string& directory, const std::string& message) {
  constexpr std::string_view kNamed = "dubious ownership in repository at '";
  if (!is_ownership_refusal(message)) return {GitError::command_failed, message};
  if (const auto strange = strange_part(directory)) {
    return {GitError::repository_untrusted, strange->native()};
  }
  // Git itself refuses what another user has, such as a server in a folder.
  const std::size_t at = message.find(kNamed);
  std::string named = at == message.npos ? directory : message.substr(at + kNamed.size());
  // Cuts at the quote that ends git's line: "/srv/x'\nTo add" becomes "/srv/x". Where there is no
  // such quote, find gives npos and min keeps the whole text.
  named.resize(std::min(named.find("'\n"), named.size()));
  return {GitError::repository_untrusted, named};
}

std::string manual_trust_command(std::string_view path) {
  bool plain = !path.empty(), special = false;
  for (std::string_view rest = path; !rest.empty();) {
    const auto character = first_characters(rest, 1);
    rest.remove_prefix(character.size());
    plain = plain && is_plain(character);
    // These characters keep a meaning inside double quotes, so a path with one of them goes to
    // shell_quote. A blank or an apostrophe doesn't need that.
    special = special || has_control_character(character) ||
              std::string_view("\"$`\\%!").find(character) != std::string_view::npos;
  }
  std::string command = "git config --global --add safe.directory ";
  if (plain) return command.append(path);
  if (!special) return command.append("\"").append(path).append("\"");
  return command + shell_quote(path);
}

}  // namespace brask
