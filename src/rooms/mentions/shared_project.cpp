/*
 * Shows a project to agents in rooms as a workspace that can only be read. A path that somebody
 * names goes through meant, which checks its names and finds it on the disk, and then through
 * entry, which asks the owner's rules before it authorizes the file. Reading, stat and listing all
 * rest on entry; glob and grep rest on walk, which rests on list. Refusals have the same text, and
 * errors of the system are passed on without the paths they may contain.
 */
#include "rooms/mentions/shared_project.h"

#include <fcntl.h>

#include <algorithm>
#include <array>

#include "agent/tools/builtin_tools.h"
#include "agent/workspace/glob_pattern.h"
#include "agent/workspace/local_workspace.h"
#include "base/async/cancel.h"
#include "base/files/alike_name.h"
#include "base/text/composed.h"
#include "base/text/escaped.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "rooms/mentions/mention_prompt.h"
#include "search/files/glob.h"
#include "search/text/matcher.h"
#include "search/text/regex_parser.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

// Holds for a whole walk and not for each directory in it.
constexpr std::size_t kMostEntries = 50'000;
constexpr std::size_t kLargestFile = 8 * 1024 * 1024;

// One text for all reasons, so that the agent can't learn from it whether a file is secret, a link
// or kept by a rule.
[[noreturn]] void deny() {
  throw WorkspaceError(WorkspaceError::Kind::invalid_path,
                       "access denied by Collab project isolation");
}

// The path without dots, empty for the project itself.
std::string relative(const std::string& path) {
  constexpr std::size_t kLongest = 4096;
  if (path.size() > kLongest || !is_utf8(path)) deny();
  std::string plain;
  // Runs once more after a slash at the end, so "src/" yields an empty name and is refused, as are
  // "/src", "a//b" and the empty path. "./src" becomes "src".
  for (std::size_t at = 0; at <= path.size();) {
    const std::size_t end = std::min(path.find('/', at), path.size());
    const std::string name = path.substr(at, end - at);
    at = end + 1;
    if (name == ".") continue;
    if (!is_shareable_name(name)) deny();
    plain += (plain.empty() ? "" : "/") + name;
  }
  return plain;
}

// What the system says about the files themselves is no secret; all else is.
auto in_project(auto work) {
  try {
    return work();
  } catch (const confined::Forbidden&) {
    deny();
  } catch (const std::system_error& error) {
    if (error.code().value() == ENOTDIR) deny();  // there may be a link on the way
    // Takes the message of the code alone, since what() of a file error may name paths of this
    // machine. The number goes along, as stat looks for ENOENT in it.
    throw WorkspaceError(WorkspaceError::Kind::io, error.code().message(), error.code().value());
  }
}

}  // namespace

// Judges one name, not a path. The leading dot rules out ".." as well as hidden files such as
// ".env".
bool is_shareable_name(std::string_view name) {
  return !name.empty() && name[0] != '.' && name.find_first_of(":\\/~") == name.npos &&
         is_utf8(name) && !has_control_character(name) && !is_named_like_secret(name);
}

SharedProject::SharedProject(std::string root, const PermissionRuleLists& rules)
    : root_(std::move(root)) {
  // Without rules `keeps_` stays empty, and entry then skips the question.
  if (root_.empty() || rules.empty()) return;
  // Rules name files of this machine in all the ways that the user knows.
  const RealPaths paths(std::make_shared<LocalWorkspacePort>(root_));
  std::vector<PermissionPort::FileTest> tests;
  // Asks for every reading tool and joins the answers: a file kept from one of them is kept from
  // all, or what may not be read could still be found by searching.
  for (const auto& tool : reading_tools()) {
    if (auto keeps = files_kept_by(rules, tool->name(), paths, true)) {
      tests.push_back(std::move(keeps));
    }
  }
  keeps_ = kept_by_any(std::move(tests));
}

// The path below the project of the file that somebody has named.
std::string SharedProject::meant(const std::string& path) const {
  // The names are checked before the disk is asked. The result has the spelling found there, so
  // the rules in entry judge the file by that and not by what was typed.
  const std::string below = relative(path);
  if (root_.empty() || below.empty()) return below;
  const std::filesystem::path root = root_;
  return named_on_disk(root / below).lexically_relative(root);
}

confined::Entry SharedProject::entry(const std::string& relative) const {
  if (root_.empty()) deny();
  // Rules come before the file is touched. The project itself, an empty path, isn't put to them.
  if (auto keeps = keeps_; keeps && !relative.empty() && keeps(relative)) deny();
  const std::filesystem::path root(root_);
  return confined::Entry::authorized(root, relative.empty() ? root : root / relative);
}

std::string SharedProject::read_file(const std::string& path) {
  const std::string below = meant(path);
  if (below.empty()) deny();
  return in_project([&] {
    const confined::Entry file = entry(below);
    // Looked at before it is opened, so pipes, devices and files that are too large are turned
    // away unopened.
    const struct stat found = file.metadata();
    // Another name of the file may be outside of the project.
    if (!S_ISREG(found.st_mode) || found.st_nlink != 1 ||
        static_cast<std::size_t>(found.st_size) > kLargestFile) {
      deny();
    }
    const Descriptor open = file.open_regular_file(O_RDONLY);
    std::string content;
    std::array<char, 64 * 1024> buffer;
    while (const std::size_t size = read_some(open.get(), buffer)) {
      content.append(buffer.data(), size);
      // Checked again while reading, as the file may have grown since its size was asked.
      if (content.size() > kLargestFile) deny();
    }
    return content;
  });
}

// What would change something is refused without a look at the arguments.
void SharedProject::write_file(const std::string&, std::string_view) { deny(); }
void SharedProject::remove_file(const std::string&) { deny(); }
ExecResult SharedProject::exec_command(const ExecRequest&) { deny(); }

WorkspaceStat SharedProject::stat(const std::string& path) {
  const std::string below = meant(path);
  try {
    return in_project([&] {
      const struct stat found = entry(below).metadata();
      const bool is_dir = S_ISDIR(found.st_mode);
      return WorkspaceStat{.exists = true,
                           .is_dir = is_dir,
                           .is_file = !is_dir,
                           .size_bytes = static_cast<std::uint64_t>(found.st_size)};
    });
  } catch (const WorkspaceError& error) {
    // A file that isn't there is an answer and not an error. A refused path still throws, so the
    // two can be told apart.
    if (error.system_error == ENOENT) return {};
    throw;
  }
}

std::vector<WorkspaceDirEntry> SharedProject::list(const std::string& below,
                                                   std::size_t& budget) const {
  std::vector<WorkspaceDirEntry> entries;
  for (const auto& [name, is_directory] : entry(below).list()) {
    if (budget == 0) break;
    // Each name costs, even one that is then left out, so a directory full of hidden files can't
    // keep a walk busy for long.
    --budget;
    if (!is_shareable_name(name)) continue;
    const std::string path = below.empty() ? name : below + "/" + name;
    try {
      // entry asks the owner's rules too, so what they keep drops out here without a word.
      const struct stat found = entry(path).metadata();
      // read_file would refuse a file with a second name, so it isn't listed either. Directories
      // usually have more than one link and are exempt.
      if (!S_ISDIR(found.st_mode) && found.st_nlink != 1) continue;
      entries.push_back(
          {name, path, S_ISDIR(found.st_mode) != 0, static_cast<std::uint64_t>(found.st_size)});
    } catch (const std::exception&) {
      // A link, or gone by now.
    }
  }
  // The disk gives names in no particular order. When the budget runs out, chance decides which
  // are here, as the sorting comes after.
  std::ranges::sort(entries, {}, &WorkspaceDirEntry::name);
  return entries;
}

std::vector<WorkspaceDirEntry> SharedProject::read_dir(const std::string& path) {
  std::size_t budget = kMostEntries;
  // An empty path means the project here, although meant would refuse it.
  const std::string below = path.empty() ? "" : meant(path);
  return in_project([&] { return list(below, budget); });
}

// Nobody decides by these: every path is judged when it is used.
std::vector<std::string> SharedProject::real_paths(const std::vector<std::string>& paths) {
  std::vector<std::string> real;
  for (const std::string& path : paths) real.push_back(std::filesystem::path(root_) / path);
  return real;
}

// Returns false when the budget is used up, so files may be missing. If `visit` has had enough and
// returns false, the walk ends early but returns true.
bool SharedProject::walk(const std::string& start,
                         const std::function<bool(const std::string&)>& visit) const {
  return in_project([&] {
    if (!S_ISDIR(entry(start).metadata().st_mode)) {
      // A single file is shown to `visit` as it is; there is nothing to stop afterwards.
      visit(start);
      return true;
    }
    std::size_t budget = kMostEntries;
    std::vector<std::string> directories{start};
    while (!directories.empty() && budget > 0) {
      // Takes the directory found last. The files of a directory are visited before anything in
      // those below it.
      const std::string directory = std::move(directories.back());
      directories.pop_back();
      for (const WorkspaceDirEntry& it : list(directory, budget)) {
        throw_if_cancelled();
        if (it.is_dir) {
          if (!skip_search_dir(it.name)) directories.push_back(it.path);
        } else if (!visit(it.path)) {
          return true;
        }
      }
    }
    return budget > 0;
  });
}

GlobResult SharedProject::glob(const std::string& pattern, const std::optional<std::string>& path,
                               std::size_t limit, BashPermissionPolicy) {
  constexpr std::size_t kMost = 5000;
  const std::string start = path ? meant(*path) : "";
  // Brackets and braces are plain characters here.
  const search::Glob wanted(escaped(composed(relative(std::string(trim(pattern)))), "[]{}"));
  limit = std::clamp<std::size_t>(limit, 1, kMost);
  GlobResult found;
  found.has_given_up = !walk(start, [&](const std::string& file) {
    // Patterns count from where the search starts: in "src" the file "src/a/b.cc" is matched as
    // "a/b.cc". If the start is that file itself, its last name "b.cc" is matched.
    std::string_view name = file;
    if (file == start) {
      name.remove_prefix(file.rfind('/') + 1);
    } else if (!start.empty()) {
      name.remove_prefix(start.size() + 1);
    }
    // Compared in composed form on both sides, but the path is kept as it is on the disk, so that
    // it can be used to read the file.
    if (wanted.matches(composed(name))) found.paths.push_back(file);
    return found.paths.size() < limit;
  });
  std::ranges::sort(found.paths);
  return found;
}

GrepResult SharedProject::grep(const std::string& pattern, const std::optional<std::string>& path,
                               std::size_t limit) {
  constexpr std::size_t kMost = 2000, kLongest = 2048;
  if (pattern.empty() || pattern.size() > kLongest) deny();
  const std::string start = path ? meant(*path) : "";
  limit = std::clamp<std::size_t>(limit, 1, kMost);
  std::optional<search::Matcher> matcher;
  try {
    matcher.emplace(composed(pattern));
  } catch (const search::BadPattern&) {
    // A pattern that can't be parsed gets the same refusal as a forbidden path.
    deny();
  }
  GrepResult result;
  result.has_given_up = !walk(start, [&](const std::string& file) {
    std::string text;
    try {
      // Goes through all checks of read_file again. A file that it refuses is passed over and the
      // search goes on.
      text = read_file(file);
    } catch (const WorkspaceError&) {
      return true;
    }
    // Content with a zero byte or broken UTF-8 isn't taken for text.
    if (text.find('\0') != text.npos || !is_utf8(text)) return true;
    replace_all(text, "\r\n", "\n");  // "$" stands before either
    text = composed(text);
    std::uint64_t line = 1;
    std::size_t counted = 0;
    for (std::size_t from = 0; const auto found = matcher->next_line(text, from);) {
      line += static_cast<std::uint64_t>(
          std::count(text.begin() + static_cast<std::ptrdiff_t>(counted),
                     text.begin() + static_cast<std::ptrdiff_t>(found->start), '\n'));
      counted = found->start;
      std::string_view shown(text.data() + found->start, found->end - found->start);
      if (shown.ends_with('\n')) shown.remove_suffix(1);
      result.matches.push_back({file, line, GrepMatch::preview(shown)});
      if (result.matches.size() >= limit) return false;
      from = found->end;
      // Past the last line break a pattern that fits the empty string could find one more line
      // that isn't there.
      if (from >= text.size()) break;
    }
    return true;
  });
  return result;
}

}  // namespace brask
