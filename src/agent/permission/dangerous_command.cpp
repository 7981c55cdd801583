/*
 * Matches a command line against a short list of destructive forms and returns a fixed reason
 * text, or nothing. Each command meant by the line goes first to a check that hands git calls to
 * rules of their own and tests the rest by program name, options and paths. Only if none of them
 * matches is the raw text searched for Windows deletions. The views returned point to string
 * literals, so they outlive the text passed in.
 */
#include "agent/permission/dangerous_command.h"

#include "agent/permission/git_call.h"
#include "agent/permission/programs.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

using Words = std::span<const ShellWord>;

bool any(Words words, auto condition) {
  return std::ranges::any_of(
      words, [&](const ShellWord& word) { return condition(std::string_view(word.text)); });
}

std::optional<std::string_view> danger_of(const GitCall& git) {
  const Words words = git.command.words;
  const auto has = [&](std::string_view option) {
    return any(words, [&](std::string_view word) { return word.starts_with(option); });
  };
  if (git.subcommand() == "reset" && has("--hard")) return "hard-resetting Git working tree";
  const std::vector<ShellWord> options = git.options();
  if (git.subcommand() == "clean" && !git.only_reads() && has_option(options, "f", {"force"}) &&
      has_option(options, "dxX", {})) {
    return "force-cleaning untracked/ignored files";
  }
  // The prefix test also takes in "--force-with-lease".
  if (git.subcommand() == "push" && (has("--force") || has_option(words, "f", {}))) {
    return "force-pushing Git history";
  }
  // In "git push origin +main" the plus forces that one ref without any option.
  const auto changes_history = [](std::string_view word) { return word.starts_with('+'); };
  // ":old" has an empty source and so deletes "old" on the remote, while ":" alone pushes matching
  // branches.
  const auto deletes = [](std::string_view word) { return word.starts_with(':') && word != ":"; };
  if (git.subcommand() == "push" && any(words, changes_history)) return "force-pushing Git history";
  // "--mirror" and "--prune" belong here because they remove remote refs that have no local
  // counterpart.
  if (git.subcommand() == "push" &&
      (any(words, deletes) || has_option(words, "d", {"delete", "mirror", "prune"}))) {
    return "deleting branches or tags of a remote";
  }
  return std::nullopt;
}

// Compares the path as written, with nothing expanded: "~/a" and "../a" match by their beginning,
// but "/usr" doesn't, since "/" must be the whole word.
bool is_precious(std::string_view path) {
  constexpr std::string_view kPlaces[] = {"/", "~", "/*", "..", ".git", "$HOME", "${HOME}"};
  constexpr std::string_view kBeginnings[] = {"~/", "../", "$HOME/", "${HOME}/"};
  return contains(kPlaces, path) || path.ends_with("/.git") ||
         std::ranges::any_of(kBeginnings, [&](auto begin) { return path.starts_with(begin); });
}

std::optional<std::string_view> danger_of(const ShellCommand& command) {
  constexpr std::string_view kSystemCommands[] = {"mkfs", "reboot", "shutdown", "diskpart"};
  if (command.words.empty()) return std::nullopt;
  if (const auto git = read_git_call(command, {})) return danger_of(*git);
  const std::string name = program_name(command);
  const Words words = Words(command.words).subspan(1);
  if (name == "rm" && has_option(words, "rR", {"recursive"}) && has_option(words, "f", {"force"}) &&
      any(words, is_precious)) {
    return "recursive force-delete targeting root, home, parent, or .git";
  }
  // Only the capital letter is asked for, as "chmod -r" takes away read permission. The mode and
  // an absolute path must both be there.
  const bool opens_all = name == "chmod" && has_option(words, "R", {"recursive"}) &&
                         any(words, [](auto word) { return word == "777"; }) &&
                         any(words, [](auto word) { return word.starts_with('/'); });
  if (opens_all || contains(kSystemCommands, name) || name.starts_with("mkfs.") ||
      (name == "dd" && any(words, [](auto word) { return word.starts_with("if="); }))) {
    return "system-level or disk-destructive shell command";
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string_view> classify_dangerous_command(std::string_view text) {
  for (const ShellCommand& command : commands_meant_by(text)) {
    if (const auto danger = danger_of(command)) return danger;
  }
  // Windows has other shells.
  const std::string line = to_lower(text);
  const auto has = [&](std::string_view part) { return line.find(part) != line.npos; };
  // These are plain substrings in any order, lower-case because the text was lowered: "Remove-Item
  // ..\a -Recurse -Force" matches by its three words and "..".
  if (((has("remove-item") && has("-recurse") && has("-force")) ||
       ((has("rmdir") || has("rd ")) && has("/s"))) &&
      (has("c:\\") || has("..") || has(".git") || has("$home") || has("%userprofile%"))) {
    return "recursive Windows delete targeting system, parent, home, or .git";
  }
  return std::nullopt;
}

}  // namespace brask
