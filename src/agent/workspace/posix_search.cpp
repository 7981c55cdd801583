#include "agent/workspace/posix_search.h"

#include <algorithm>
#include <array>

#include "agent/workspace/glob_pattern.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"

namespace brask::posix_search {

namespace {

constexpr std::string_view kRgExcludeGlobs =
    "-g '!.git/' -g '!.svn/' -g '!.hg/' -g '!node_modules/' -g '!target/'";
constexpr std::string_view kNoMatchIsSuccess =
    R"(rc=$?; if [ "$rc" -eq 1 ]; then exit 0; fi; exit "$rc")";
constexpr std::string_view kPruned =
    R"(-type d \( -name .git -o -name .svn -o -name .hg -o -name node_modules -o -name target \) )"
    "-prune -o";
constexpr int kLedOut = 64;

std::string limited(const std::string& command, std::size_t limit) {
  return fill_in(R"((
exec 3>&1
search_rc=$(
    {
        { ( {} ); printf '%s' "$?" >&4; } | awk 'NR <= {}' >&3
    } 4>&1
) || exit $?
exit "${search_rc:-125}"
))",
                 command, limit);
}

struct Pattern {
  explicit Pattern(const std::string& pattern) : quoted(shell_quote(pattern)) {
    if (const auto refusal = validate_glob_pattern(pattern)) {
      throw WorkspaceError(WorkspaceError::Kind::invalid_path, *refusal);
    }
    const bool is_deep = pattern.starts_with("**/");
    suffix = shell_quote(pattern.substr(is_deep ? 3 : 0));
    const std::string filter =
        is_deep ? R"(\( -path './')" + quoted + " -o -path './'" + suffix + R"( \))"
                : "-path './'" + quoted;
    files = fill_in(
        "if command -v rg >/dev/null 2>&1; then rg --files --hidden -g {} {} .; {}; else find . {} "
        "-type f {} -print; fi",
        quoted, kRgExcludeGlobs, kNoMatchIsSuccess, kPruned, filter);
  }

  std::string quoted;
  std::string suffix;
  std::string files;  // the command that lists them
};

// The part of a path below the root.
std::string_view inside(std::string_view root, std::string_view path) {
  if (!is_utf8(path) || path.find_first_of("\\:") != path.npos || has_control_character(path) ||
      path.starts_with("//")) {
    throw glob_denied();
  }
  if (path == root || path == "/" + std::string(root)) return {};
  if (!path.starts_with('/')) return path;
  if (path.size() <= root.size() || !path.starts_with(root) || path[root.size()] != '/') {
    throw glob_denied();
  }
  return path.substr(root.size() + 1);
}

// Whether the search had no other trouble than folders and files that the user there can't read.
bool is_only_denied(std::string_view errors) {
  constexpr std::array<std::string_view, 3> kSearchers = {"rg: ", "find: ", "grep: "};
  return std::ranges::all_of(split_lines(errors), [&](std::string_view line) {
    const auto is_by = [&](std::string_view program) { return line.starts_with(program); };
    // Older versions of "rg" name the file only.
    return is_blank(line) || line.ends_with(": Permission denied (os error 13)") ||
           (std::ranges::any_of(kSearchers, is_by) && line.find("Permission denied") != line.npos);
  });
}

}  // namespace

std::string glob(const std::string& directory, const std::string& pattern, std::size_t limit) {
  const Pattern wanted(pattern);
  const std::string there = shell_quote(directory);
  return limited(fill_in("if [ -f {} ]; then find {} -type f -name {} -print; else cd {} || exit "
                         "$?; {}; fi",
                         there, there, wanted.suffix, there, wanted.files),
                 limit);
}

std::string grep(const std::string& directory, const std::string& pattern, std::size_t limit) {
  const std::string there = shell_quote(directory), wanted = shell_quote(pattern);
  const std::string script =
      shell_quote(R"(grep -IHnE -e "$@"; )" + std::string(kNoMatchIsSuccess));
  const std::string files =
      "-type f -size -8388609c -exec sh -c " + script + " grep " + wanted + " {} +";
  // Logs are often larger, and whoever looks for an error there has to know that nobody has; also
  // when the search had trouble with a folder that can't be read.
  const std::string larger =
      " -type f -size +8388608c -exec grep -lIe '' {} + 2>/dev/null | sed 's/$/:" +
      std::string(kLarger) + ":/'";
  return limited(
      "at=" + there + "; if [ -f \"$at\" ]; then find \"$at\" " + files +
          "; else cd \"$at\" || exit $?; at=.; (if command -v rg >/dev/null 2>&1; then " +
          "rg --hidden " + std::string(kRgExcludeGlobs) +
          " --max-filesize 8388608 -n -H --no-heading --color=never -e " + wanted + " .; " +
          std::string(kNoMatchIsSuccess) + "; else sh -c " + script + " grep " + wanted +
          " /dev/null || exit $?; find . " + std::string(kPruned) + " " + files +
          "; fi); fi; rc=$?; find \"$at\" " + std::string(kPruned) + larger + "; exit \"$rc\"",
      limit);
}

std::pair<std::string, std::string> confined_glob(const std::string& root, const std::string& path,
                                                  const std::string& pattern, std::size_t limit) {
  constexpr std::string_view kStillInside =
      R"(cur=$(pwd -P) || exit 64; case "$cur/" in "$root_prefix"*) ;; *) exit 64 ;; esac; )";
  const Pattern wanted(pattern);
  if (!root.starts_with('/') || !is_utf8(root) || root.find('\\') != root.npos ||
      trim(root) != root) {
    throw glob_denied();
  }
  const std::string top(without_slashes_at_end(root));

  std::vector<std::string> names;
  for (std::string_view rest = inside(top, path); !rest.empty();) {
    const std::string_view name = take_until('/', rest);
    if (name == "..") throw glob_denied();
    if (!name.empty() && name != ".") names.emplace_back(name);
  }
  std::string shown = top;
  for (const std::string& name : names) shown += "/" + name;
  if (shown.empty()) shown = "/";
  if (trim_end(shown) != shown) throw glob_denied();

  std::string command = "cd " + shell_quote(top.empty() ? "/" : top) +
                        R"( || exit $?; root_real=$(pwd -P) || exit $?; case "$root_real" in /) )"
                        R"(root_prefix=/ ;; *) root_prefix="$root_real/" ;; esac; )";
  for (std::size_t i = 0; i + 1 < names.size(); ++i) {
    command += "p='./'" + shell_quote(names[i]) +
               R"(; [ ! -L "$p" ] && [ -d "$p" ] && cd -P -- "$p" || exit 64; )" +
               std::string(kStillInside);
  }
  if (names.empty()) {
    command += wanted.files;
  } else {
    command += "last='./'" + shell_quote(names.back()) +
               R"(; [ ! -L "$last" ] && [ -e "$last" ] || exit 64; if [ -f "$last" ]; then )"
               R"(find "$last" -type f -name )" +
               wanted.suffix + R"( -exec printf '%s\n' )" + shell_quote(shown) +
               R"( \; ; elif [ -d "$last" ]; then cd -P -- "$last" || exit 64; )" +
               std::string(kStillInside) + wanted.files + "; else exit 64; fi";
  }
  return {shown, limited(command, limit)};
}

std::string checked_output(std::string_view label, const std::string& target,
                           const Printed& printed) {
  const std::string_view errors = trim(printed.errors);
  if (errors.empty() ? printed.exit_code == 0 : is_only_denied(errors)) return printed.text;
  throw WorkspaceError(
      WorkspaceError::Kind::remote,
      fill_in("SSH {} at {} failed (exit {}): {}", label, target, printed.exit_code,
              errors.empty() ? std::string_view("no stderr") : first_characters(errors, 2048)));
}

std::string checked_confined_output(const std::string& target, const Printed& printed) {
  if (printed.exit_code == kLedOut && is_blank(printed.errors)) throw glob_denied();
  return checked_output("glob", target, printed);
}

std::string result_path(std::string_view root, std::string_view directory,
                        std::string_view printed) {
  std::string path(printed);
  if (!printed.starts_with('/')) {
    if (printed.starts_with("./")) printed.remove_prefix(2);
    path = std::string(without_slashes_at_end(directory)) + "/" + std::string(printed);
  }
  const std::string top = std::string(without_slashes_at_end(root)) + "/";
  return path.starts_with(top) ? path.substr(top.size()) : path;
}

}  // namespace brask::posix_search
