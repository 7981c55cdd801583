/*
 * Carries out the reading tools directly on the file system and works out which path a call is
 * about. Each run first goes through direct_tool_target, which resolves links, refuses what leaves
 * the root and settles aliases; only the resolved target reaches the function that does the work.
 * Glob and Grep share one walk, which calls back for each regular file until a limit is reached.
 * Faults are thrown as Failure, and results are JSON.
 */
#include "agent/tools/direct_tools.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <map>
#include <optional>

#include "agent/tools/tool_arguments.h"
#include "agent/workspace/glob_pattern.h"
#include "base/async/cancel.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Counts the files that a walk looks at, not those that match, so a search without matches ends as
// well.
constexpr std::size_t kMostFiles = 5000;

// The path without links. Of a new file only the directory that it is to stand in has to exist.
fs::path resolve(const fs::path& root, const std::string& written, bool may_be_missing) {
  const Failure unresolved("Cannot resolve tool path in the workspace");
  // An absolute `written` replaces the root here, as "/" does in "Ls", so the check below has to
  // hold for any place.
  fs::path place = root / written;
  fs::path missing;
  // Climbs from the end until something exists, and collects the missing names on the way. With
  // the root /w and "new/file", "file" and then "new" are put aside, /w is found, and the result
  // is /w/new/file.
  for (;;) {
    std::error_code error;
    const fs::path real = fs::canonical(place, error);
    if (!error) {
      // Compares the place with its links resolved, so a link inside the workspace that leads out
      // is refused too.
      if (!is_within(real, root)) throw Failure("Tool path is outside the workspace");
      if (missing.empty()) return real;
      // For "src/a.cpp/x" the climb ends at a file, below which nothing can be created.
      if (!fs::is_directory(real, error)) throw Failure("Tool path parent is not a directory");
      return real / missing;
    }
    const fs::path name = place.filename();
    // A link that leads nowhere is there all the same.
    const bool is_there = fs::symlink_status(place, error).type() != fs::file_type::not_found;
    // Only plain names may be put aside. A ".." below a missing directory can't be resolved, and
    // appended later it could lead out again, as in "new/../../x". An empty name comes from a
    // trailing slash or from the top of the file system, where climbing would never end.
    if (!may_be_missing || is_there || name.empty() || name == "." || name == "..") {
      throw unresolved;
    }
    missing = missing.empty() ? name : name / missing;
    place = place.parent_path();
  }
}

struct PathRules {
  std::vector<std::string_view> names;
  bool required = false;
  bool directory = false;
};
// Tells under which arguments a tool takes its path. Several names are aliases for one path, not
// several paths. Tools that aren't listed get empty rules, and so the root as their target.
const PathRules& path_rules(const std::string& tool) {
  static const PathRules kFile{.names = {"file_path", "path"}, .required = true};
  static const PathRules kShell{.names = {"workdir", "cwd"}, .directory = true};
  static const std::map<std::string, PathRules> kRules = {{"Read", kFile},
                                                          {"Edit", kFile},
                                                          {"Write", kFile},
                                                          {"Delete", kFile},
                                                          {"FileStats", kFile},
                                                          {"GetFileDiff", kFile},
                                                          {"Ls", {.names = {"path", "directory"}}},
                                                          {"Glob", {.names = {"path"}}},
                                                          {"Grep", {.names = {"path"}}},
                                                          {"bash", kShell},
                                                          {"ExecCommand", kShell}};
  static const PathRules kNone;
  const auto found = kRules.find(tool);
  return found == kRules.end() ? kNone : found->second;
}

// Checks for blanks but gives the text untrimmed, since a file name may begin or end with a space.
std::string filled(const Json& value) {
  const auto text = value.text();
  if (!text || is_blank(*text)) throw Failure("Expected a nonempty string");
  return std::string(*text);
}

// What the first line of a file to be written says.
std::string path_in_payload(const Json& payload) {
  const std::string_view text = payload.text().value_or("");
  // Without a line break `find` gives npos, and the whole text is the line. "+++ src/a.cpp" gives
  // "src/a.cpp".
  const std::string_view line = text.substr(0, text.find('\n'));
  if (!line.starts_with("+++ ") || is_blank(line.substr(4))) {
    throw Failure("Write payload must start with a target path");
  }
  return std::string(trim(line.substr(4)));
}

// "**" stands for anything, with the slash behind it; "*" and "?" for nothing with a slash.
std::string expression_of(std::string_view glob) {
  std::string expression = RE2::QuoteMeta(glob);
  RE2::GlobalReplace(&expression, R"(\\\*\\\*(\\/)?)", ".*");
  RE2::GlobalReplace(&expression, R"(\\\*)", "[^/]*");
  RE2::GlobalReplace(&expression, R"(\\\?)", "[^/]");
  // Lets the dot match line breaks too, which file names may contain.
  return "(?s)" + expression;
}

// The regular files below a directory, without following links, until `look` has seen enough.
void walk(const fs::path& directory, const std::function<bool(const fs::path&)>& look) {
  // A stack of directories in place of recursion. The order is that of the file system, so which
  // files come before a limit isn't fixed.
  std::vector<fs::path> left = {directory};
  for (std::size_t seen = 0; !left.empty();) {
    throw_if_cancelled();
    const fs::path next = std::move(left.back());
    left.pop_back();
    // Fresh for each directory: one that can't be opened is passed over, and the walk goes on with
    // the rest.
    std::error_code error;
    for (fs::directory_iterator entry(next, error), end; !error && entry != end;
         entry.increment(error)) {
      std::error_code none;
      // Asks about the entry itself. A link is therefore neither directory nor regular file here,
      // which keeps the walk from leaving the workspace or going round in circles.
      const fs::file_type type = entry->symlink_status(none).type();
      const fs::path name = entry->path().filename();
      if (type == fs::file_type::directory) {
        const bool is_built = name == "dist" || name == "build";
        // Holds for directories met on the way only; a search that starts in "build" does look
        // there.
        if (!is_built && !skip_search_dir(name.native())) left.push_back(entry->path());
      } else if (type == fs::file_type::regular) {
        if (!look(entry->path()) || ++seen == kMostFiles) return;
      }
    }
  }
}

std::string shown(const fs::path& path) { return to_utf8(path.native()); }
std::string shown_below(const fs::path& root, const fs::path& path) {
  return shown(path.lexically_relative(root));
}

std::string pattern_in(const Json& input) {
  auto pattern = trimmed_text(input["pattern"]);
  if (!pattern) throw Failure("Missing 'pattern' parameter");
  return *std::move(pattern);
}

std::size_t limit_in(const Json& input, MemberNames names, std::size_t usual, std::size_t most) {
  // Zero counts as one and too much as `most`: for Glob, 0 gives 1, 5000 gives 1000, and no number
  // gives 200.
  return std::clamp<std::uint64_t>(first_natural(input, names).value_or(usual), 1, most);
}

Json list(const fs::path& directory) {
  JsonArray entries;
  std::error_code error;
  // The map sorts by name, as a directory iterator promises no order.
  std::map<std::string, bool> found;
  for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code none;
    // A link to a directory is listed with `is_dir` false.
    found[shown(entry->path().filename())] =
        entry->symlink_status(none).type() == fs::file_type::directory;
  }
  // Catches a failure to open as well as one halfway, so a partial list is never returned.
  if (error) throw Failure(fill_in("Failed to list '{}': {}", shown(directory), error.message()));
  for (const auto& [name, is_directory] : found) {
    entries.push_back({{"name", name}, {"is_dir", is_directory}});
  }
  return {{"path", shown(directory)}, {"entries", std::move(entries)}};
}

Json read(const fs::path& file, const Json& input) {
  constexpr std::uintmax_t kLargest = 64 << 20;
  const auto failed = [&](std::string_view why) {
    return Failure(fill_in("Failed to read '{}': {}", shown(file), why));
  };
  std::error_code error;
  if (!fs::is_regular_file(file, error)) throw failed("not a regular file");
  // Where the size can't be had, file_size gives the largest number there is, and the file is
  // refused here too.
  if (fs::file_size(file, error) > kLargest) throw failed("the file is too large");
  std::string text;
  try {
    text = read_file(file).value_or("");
  } catch (const std::system_error& fault) {
    throw failed(fault.code().message());
  }
  if (!is_utf8(text)) throw failed("stream did not contain valid UTF-8");
  const auto lines = split_lines(text);
  // `offset` counts from 1, and 0 is taken as 1. Of three lines, offset 2 and limit 9 give `first`
  // 1 and `count` 2. An offset past the end is cut to the number of lines, which keeps the
  // subtraction below from wrapping round and gives empty content.
  const std::size_t first = std::min<std::uint64_t>(
      std::max<std::uint64_t>(input["offset"].natural().value_or(1), 1) - 1, lines.size());
  const std::size_t count = std::min<std::uint64_t>(input["limit"].natural().value_or(lines.size()),
                                                    lines.size() - first);
  std::string content;
  for (std::size_t at = first; at < first + count; ++at) {
    content += (at == first ? "" : "\n") + std::string(lines[at]);
  }
  return {{"file_path", shown(file)}, {"content", content}, {"total_lines", lines.size()}};
}

Json find_files(const fs::path& root, const fs::path& start, const Json& input) {
  std::string pattern = pattern_in(input);
  // Before the expression is built, which knows only forward slashes. The result shows the pattern
  // in this form.
  std::ranges::replace(pattern, '\\', '/');
  const std::size_t most = limit_in(input, {"max_results", "maxResults"}, 200, 1000);
  const RE2 glob(expression_of(pattern));
  std::vector<std::string> found;
  const auto look = [&](const fs::path& file) {
    const bool by_name =
        pattern.find('/') == pattern.npos && RE2::FullMatch(shown(file.filename()), glob);
    if (by_name || RE2::FullMatch(shown_below(start, file), glob)) {
      // Matched from where the search starts, but told from the root, so that the path can be
      // passed to another tool.
      found.push_back(shown_below(root, file));
    }
    return found.size() < most;
  };
  std::error_code error;
  if (fs::is_directory(start, error)) {
    walk(start, look);
  } else if (!fs::is_regular_file(start, error)) {
    throw Failure(fill_in("Glob search root is not a directory or file: '{}'", shown(start)));
  } else if (RE2::FullMatch(shown(start.filename()), glob)) {
    // A search may start at a single file, which has no path below itself, so just its name is
    // compared.
    found.push_back(shown_below(root, start));
  }
  // Sorts what was found before the limit; it doesn't choose the first by name.
  std::ranges::sort(found);
  return {{"pattern", pattern}, {"matches", JsonArray(found.begin(), found.end())}};
}

Json find_text(const fs::path& root, const fs::path& start, const Json& input) {
  constexpr std::uintmax_t kLargest = 1 << 20;
  const std::string pattern = pattern_in(input);
  const std::size_t most = limit_in(input, {"max_matches", "maxMatches"}, 100, 500);
  JsonArray matches;
  const auto look = [&](const fs::path& file) {
    // A file that gives no text here counts as empty, so it doesn't end the search.
    const std::string text = readable_file(file, kLargest).value_or("");
    // Binary files are skipped; true tells the walk to go on.
    if (text.find('\0') != text.npos || !is_utf8(text)) return true;
    std::size_t number = 0;
    for (const std::string_view line : split_lines(text)) {
      ++number;
      // Plain text, not an expression, and capitals matter. The pattern was trimmed, so " two "
      // looks for "two".
      if (line.find(pattern) == line.npos) continue;
      matches.push_back({{"path", shown_below(root, file)},
                         {"line", number},
                         {"content", first_characters(line, 250)}});
      if (matches.size() == most) return false;
    }
    return true;
  };
  std::error_code error;
  if (fs::is_directory(start, error)) {
    walk(start, look);
  } else if (fs::is_regular_file(start, error)) {
    // The result of `look` matters only to a walk. A start that is neither directory nor file
    // gives no matches, where find_files throws.
    look(start);
  }
  return {{"pattern", pattern}, {"matches", std::move(matches)}};
}

Json stats(const fs::path& path) {
  std::error_code error;
  const fs::file_status status = fs::status(path, error);
  if (error) throw Failure(fill_in("Failed to stat '{}': {}", shown(path), error.message()));
  const bool is_file = fs::is_regular_file(status);
  // `exists` can be fixed, because a missing path has already thrown. Only regular files have a
  // size here; all else gets 0.
  return {{"path", shown(path)},
          {"exists", true},
          {"is_file", is_file},
          {"is_dir", fs::is_directory(status)},
          {"size_bytes", is_file ? fs::file_size(path, error) : 0}};
}

}  // namespace

// Resolves every path that the arguments name and gives the one they agree on, or the root if
// there is none. Null counts as not given, while a blank or a number is refused.
fs::path direct_tool_target(const std::string& tool, const Json& input, const fs::path& root) {
  if (const auto pattern = input["pattern"].text(); tool == "Glob" && pattern) {
    if (const auto fault = validate_glob_pattern(*pattern)) throw Failure(*fault);
  }
  const PathRules& rules = path_rules(tool);
  std::optional<fs::path> target;
  const auto take = [&](const std::string& written) {
    // Only "Write" may name something that doesn't exist yet.
    const fs::path path = resolve(root, written, tool == "Write");
    // Compares resolved paths, so "src/a.cpp" and "./src/a.cpp" agree.
    if (target && *target != path) throw Failure("Conflicting tool path aliases");
    std::error_code error;
    if (rules.directory && !fs::is_directory(path, error)) {
      throw Failure("Command working directory must be a directory");
    }
    target = path;
  };
  for (const std::string_view name : rules.names) {
    if (!input[name].is_null()) take(filled(input[name]));
  }
  // The path in the payload is one more alias, and has to agree with any given beside it.
  if (tool == "Write" && !input["payload"].is_null()) take(path_in_payload(input["payload"]));
  if (const JsonArray* paths = input["paths"].array(); tool == "read_files" && paths) {
    // Called for its refusals only: the paths may differ, and none becomes the target.
    for (const Json& path : *paths) resolve(root, filled(path), false);
  }
  if (!target && rules.required) throw Failure("Missing 'file_path' parameter");
  return target.value_or(root);
}

Json run_direct_tool(const std::string& tool, const Json& input, const fs::path& root) {
  // Comes before the choice of tool, so an unsupported tool with a bad path is refused for the
  // path.
  const fs::path target = direct_tool_target(tool, input, root);
  if (tool == "Ls") return list(target);
  if (tool == "Read") return read(target, input);
  if (tool == "Glob") return find_files(root, target, input);
  if (tool == "Grep") return find_text(root, target, input);
  if (tool == "FileStats") return stats(target);
  throw Failure(fill_in("Tool '{}' is not supported in direct RPC fallback execution", tool));
}

}  // namespace brask
