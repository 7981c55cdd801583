/*
 * Judges shell lines for a machine that can only be asked through WorkspacePort: whether a line
 * stays in its directory, and whether it shows a file that is to be kept back. Both walk the
 * commands in order and carry a local directory along, so that a "cd" counts for the commands
 * behind it. A word's text decides where it can; else a small script goes to look_around, and what
 * it prints is read as file names. Files without a value means that nobody can tell, which is not
 * the same as an empty list.
 */
#include "agent/permission/lines_elsewhere.h"

#include <algorithm>

#include "agent/permission/programs.h"
#include "agent/workspace/written_path.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"

namespace brask {

namespace {

using std::filesystem::path;

// An optional that has a value, the empty path. Callers must tell it from std::nullopt, by which
// kept_file_shown says that no kept file is shown.
const std::optional<path> kNobodyKnows = path();

// Whether a word could be about anything outside of the directory, as far as its text tells.
bool may_lead_out(const ShellWord& word, const std::string& directory) {
  const std::string& text = word.text;
  // Errs on the side of leading out: "a/../b" counts too, though it stays inside.
  if (text.starts_with('~') || word.is_unknown || text.find("../") != text.npos || text == ".." ||
      text.ends_with("/..")) {
    return true;
  }
  // It can have a path right behind it.
  const bool is_option = text.starts_with('-') && text.find('=') == text.npos;
  // Only a slash that begins an absolute path counts. With "/w/app" as the directory,
  // "--out=/w/app/x" has one at 6, behind "="; it lies inside, so the search jumps to 12 and goes
  // on from 13. In "/w/apple" an "l" follows the directory's name, so that leads out.
  for (std::size_t at = text.find('/'); at != text.npos; at = text.find('/', at + 1)) {
    const bool begins = at == 0 || is_option ||
                        std::string_view("=:,{'\"").find(text[at - 1]) != std::string_view::npos;
    if (!begins) continue;
    const std::string_view place = std::string_view(text).substr(at);
    if (!place.starts_with(directory) ||
        (place.size() > directory.size() && place[directory.size()] != '/')) {
      return true;
    }
    at += directory.size();
    // In an option each slash counts as a beginning, so the next one within the same path would
    // wrongly seem to lead out.
    if (is_option) return false;
  }
  return false;
}

// "cd" is the only one that a line has. Nobody can tell where an option leads, such as "-" or "--".
std::optional<std::string> entered(const ShellCommand& command, const std::string& directory) {
  if (command.words.empty() || program_name(command.words[0].text) != "cd") return std::nullopt;
  // A bare "cd" goes home, which isn't known here. The empty text means "can't tell", while
  // std::nullopt means that the command is no "cd".
  if (command.words.size() != 2 || command.words[1].text.find_first_of("-+") == 0) return "";
  return (path(directory) / command.words[1].text).native();
}

}  // namespace

// Only the other machine knows where home is, so it resolves such a directory. Slashes at the end
// go, except for "/" itself, because may_lead_out expects one right behind the directory's name.
LinesElsewhere::LinesElsewhere(WorkspacePort& workspace, const std::string& workdir)
    : workspace_(workspace),
      directory_(begins_at_home(workdir)
                     ? workspace.real_paths({workdir})[0]
                     : (path(workspace.root().text) / workdir).lexically_normal().native()) {
  while (directory_.size() > 1 && directory_.ends_with('/')) directory_.pop_back();
}

bool LinesElsewhere::keeps_to_itself(const ShellLine& line) const {
  // Measured against the directory where the line starts, also after a "cd", so a line may move
  // about below it.
  const auto leads_out = [&](const ShellWord& word) { return may_lead_out(word, directory_); };
  std::string directory = directory_;
  // Below "/" lies everything, so no path could ever be found to lead out.
  if (directory == "/") return false;
  for (const ShellCommand& command : line.commands) {
    if (std::ranges::any_of(command.words, leads_out) ||
        std::ranges::any_of(command.inputs, leads_out) ||
        touched_by(command).value_or(Touched()).tells_keys) {
      return false;
    }
    if (const auto inner = entered(command, directory)) {
      if (inner->empty()) return false;
      directory = *inner;
    }
    const auto git = read_git_call(command, directory);
    const std::string check(git ? script_before_git(git->subcommand()) : "");
    if (check.empty()) continue;
    const std::string script = "cd -- " + shell_quote(git->directory.native()) + " &&" + check;
    if (!workspace_.look_around(script)) return false;
  }
  return true;
}

LinesElsewhere::Files LinesElsewhere::files_of(const ShellWord& word,
                                               const std::string& directory) const {
  if (word.is_unknown || word.text.find('{') != word.text.npos) return std::nullopt;
  if (word.text.find_first_of("*?[") == word.text.npos) return {{path(directory) / word.text}};
  std::string pattern;
  for (const char c : word.text) {
    const bool is_plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                          (c >= '0' && c <= '9') ||
                          std::string_view("*?[]/.-_").find(c) != std::string_view::npos;
    if (!is_plain) pattern += '\\';
    pattern += c;
  }
  const auto found =
      workspace_.look_around("cd -- " + shell_quote(directory) + " && printf '%s\\n' " + pattern);
  if (!found) return std::nullopt;
  std::vector<path> files;
  for (const std::string_view name : split_lines(*found)) {
    if (name.starts_with('-')) return std::nullopt;  // the command takes it for an option
    files.push_back(path(directory) / name);
  }
  return files;
}

// No more than anybody waits for.
LinesElsewhere::Files LinesElsewhere::files_below(const path& start, bool hidden) const {
  // A list of this length may have been cut off by "head", so it counts as unknown; 19,999 names
  // are known to be all.
  constexpr std::size_t kMost = 20'000;
  const auto found = workspace_.look_around("find -H " + shell_quote(start.native()) +
                                            (hidden ? "" : " -name '.?*' -prune -o") +
                                            " -type f -print | head -n " + std::to_string(kMost));
  if (!found) return std::nullopt;
  std::vector<path> files;
  for (const std::string_view name : split_lines(*found)) files.emplace_back(name);
  return files.size() < kMost ? Files(std::move(files)) : std::nullopt;
}

// By what git says to the same command when it's to give only the names of files. What isn't a
// commit would be shown as it is.
LinesElsewhere::Files LinesElsewhere::files_in_git(const GitCall& git) const {
  constexpr std::string_view kShow[] = {"diff", "log", "show"};
  if (!git.may_show_text()) return {std::vector<path>()};
  if (!git.only_reads() || !contains(kShow, git.subcommand())) return std::nullopt;
  std::string script =
      "cd -- " + shell_quote(git.directory.native()) + " && git rev-parse --show-toplevel";
  std::string arguments;
  bool is_behind_options = false;
  for (const ShellWord& word : std::span(git.command.words).subspan(2)) {
    arguments += " " + shell_quote(word.text);
    is_behind_options |= word.text == "--";
    if (is_behind_options || word.text.starts_with('-')) continue;
    // Checks both ends of a range: "main...topic" gives "main", then drops the three dots and
    // gives "topic". An end left out, as in "..topic", is skipped. The "&&" ends the script at the
    // first that is no commit.
    for (std::string_view rest = word.text; !rest.empty();) {
      const std::size_t dots = std::min(rest.find(".."), rest.size());
      if (dots > 0) {
        script += " && git rev-parse -q --verify " +
                  shell_quote(std::string(rest.substr(0, dots)) + "^{commit}") + " >/dev/null";
      }
      rest.remove_prefix(dots);
      rest.remove_prefix(std::min(rest.find_first_not_of('.'), rest.size()));
    }
  }
  // The empty format leaves out what "log" and "show" tell of a commit, and without renames the
  // old name is listed as well as the new one.
  script += " && git --no-pager -c core.quotePath=false " + std::string(git.subcommand()) +
            " --no-ext-diff --no-textconv --name-only --no-renames --format=" + arguments;
  const auto found = workspace_.look_around(script);
  if (!found) return std::nullopt;
  std::vector<path> files;
  path top;
  // The first line is the top of the working tree, from "rev-parse"; git names the files from
  // there and not from the current directory.
  for (const std::string_view name : split_lines(*found)) {
    if (top.empty()) {
      top = name;
    } else if (!name.empty()) {
      files.push_back(top / name);
    }
  }
  return files;
}

// A sure find returns at once. A doubt is only remembered in "shown", as a later command may still
// name a file for sure.
std::optional<path> LinesElsewhere::kept_file_shown(const ShellLine& line,
                                                    const KeptFiles& kept) const {
  std::optional<path> shown;
  std::string directory = directory_;
  // Whether one is found for sure.
  const auto look_at = [&](const Files& files) {
    if (!files) shown = kNobodyKnows;
    const auto found =
        files ? std::ranges::find_if(*files, kept.hold) : std::vector<path>::const_iterator();
    if (!files || found == files->end()) return false;
    shown = *found;
    return true;
  };
  for (const ShellCommand& command : line.commands) {
    if (const auto inner = entered(command, directory)) {
      if (inner->empty()) return kNobodyKnows;
      directory = *inner;
      continue;
    }
    if (const auto git = read_git_call(command, directory)) {
      // Without may_lie_below nothing can be ruled out, so git is asked.
      const bool matters = !kept.may_lie_below || kept.may_lie_below(directory);
      if (matters && look_at(files_in_git(*git))) return shown;
      continue;
    }
    const Touched touched = touched_by(command).value_or(Touched());
    if (command.gets_more && touched.shows_files) shown = kNobodyKnows;
    for (const ShownWord& it : words_shown(command, touched)) {
      const Files files = files_of(it.word, directory);
      if (look_at(files)) return shown;
      if (!files || !it.is_searched) continue;
      for (const path& file : *files) {
        if (kept.may_lie_below && !kept.may_lie_below(file)) continue;
        const Files below = files_below(file, touched.hidden);
        if (below && kept.note_real) std::ranges::for_each(*below, kept.note_real);
        if (look_at(below)) return shown;
      }
    }
  }
  return shown;
}

}  // namespace brask
