/*
 * Turns lists of allowed and forbidden paths into one normal form and compares them as text,
 * directory by directory. resolve_git_common_dir() finds out which repository a workspace belongs
 * to and whether case matters there; WriteScope takes that answer and normalizes its paths
 * accordingly. After that, two scopes can be intersected, or changed files checked against one. A
 * forbidden path wins over an allowed one throughout.
 */
#include "work/chief/ledger/write_scope.h"

#include <algorithm>

#include "base/failure.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/in_quotes.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/lower_case.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr std::string_view kRoot = ".";

// The slash has to follow right after the scope: "src/lib" covers "src/lib/a.cpp" but not
// "src/library". Both sides must be normalized already.
bool covers(std::string_view scope, std::string_view path) {
  return scope == kRoot || scope == path ||
         (path.size() > scope.size() && path.starts_with(scope) && path[scope.size()] == '/');
}

bool is_covered(const std::vector<std::string>& scopes, std::string_view path) {
  return std::ranges::any_of(scopes, [&](const std::string& it) { return covers(it, path); });
}

}  // namespace

std::string normalize_write_path(std::string_view path, bool ignores_case) {
  std::string text(trim(path));
  std::ranges::replace(text, '\\', '/');
  // Refuses absolute paths and drive letters such as "C:". Backslashes are slashes by now, so
  // "\src" is refused as well.
  if (text.empty() || text[0] == '/' || text.find('\0') != text.npos ||
      (text.size() > 1 && text[1] == ':')) {
    throw Failure("Expected a repository-relative write path, got " + in_quotes(path));
  }
  // These are views into `text`, which mustn't change until they are joined.
  std::vector<std::string_view> parts;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view part = take_until('/', rest);
    if (part.empty() || part == kRoot || (part == "**" && rest.empty())) continue;
    if (part == "..") {
      // Checked at each step, so "src/../lib" gives "lib", while "../src" throws even though it
      // goes down again.
      if (parts.empty()) throw Failure("Write path escapes the repository: " + in_quotes(path));
      parts.pop_back();
    } else if (part.find_first_of("*?[]") != part.npos) {
      throw Failure("Unsupported write scope pattern: " + in_quotes(path));
    } else {
      parts.push_back(part);
    }
  }
  std::string normal = parts.empty() ? std::string(kRoot) : joined(parts, "/");
  return ignores_case ? lower_case(normal) : normal;
}

WriteScope::WriteScope(const ScopeRepository& repository, const std::vector<std::string>& allowed,
                       const std::vector<std::string>& forbidden)
    : ignores_case_(repository.ignores_case) {
  const auto normalized = [&](const std::vector<std::string>& paths) {
    std::vector<std::string> all;
    for (const std::string& path : paths) {
      all.push_back(normalize_write_path(path, repository.ignores_case));
    }
    // Different spellings such as "src" and "src/" are equal by now; sorting puts them side by
    // side for unique().
    std::ranges::sort(all);
    all.erase(std::ranges::unique(all).begin(), all.end());
    return all;
  };
  allowed_ = normalized(allowed);
  forbidden_ = normalized(forbidden);
  // Must come before the check below, which holds for an empty list and would refuse each scope
  // that names no allowed paths.
  if (allowed_.empty()) allowed_.emplace_back(kRoot);
  const auto is_forbidden = [&](const std::string& path) { return is_covered(forbidden_, path); };
  // Throws only if each allowed path is covered as a whole. Allowed "src" with forbidden "src/gen"
  // passes, since the rest of "src" remains.
  if (std::ranges::all_of(allowed_, is_forbidden)) {
    throw Failure("Forbidden paths exclude the entire declared write scope");
  }
}

// Of two paths where one covers the other, the deeper one is shared: "src" and "src/lib" give
// "src/lib". A path forbidden only in part still counts. The same path can appear twice when one
// scope lists both a directory and something in it.
std::vector<std::string> WriteScope::intersections(const WriteScope& other) const {
  std::vector<std::string> shared;
  for (const std::string& mine : allowed_) {
    for (const std::string& theirs : other.allowed_) {
      const std::string* const both = covers(mine, theirs)   ? &theirs
                                      : covers(theirs, mine) ? &mine
                                                             : nullptr;
      if (both && !is_covered(forbidden_, *both) && !is_covered(other.forbidden_, *both)) {
        shared.push_back(*both);
      }
    }
  }
  return shared;
}

// The files are only lowered in case, not normalized, so they have to be relative to the root with
// forward slashes. They are returned as they were spelled.
std::vector<std::string> WriteScope::outside(const std::vector<std::string>& files) const {
  std::vector<std::string> found;
  std::ranges::copy_if(files, std::back_inserter(found), [&](const std::string& file) {
    const std::string path = ignores_case_ ? lower_case(file) : file;
    return !is_covered(allowed_, path) || is_covered(forbidden_, path);
  });
  return found;
}

ScopeRepository resolve_git_common_dir(const std::string& workspace) {
  const std::string path(trim(workspace));
  if (!path.starts_with('/')) throw Failure("Write scope requires an absolute Git workspace");
  const Output place = run_git(
      path, {"rev-parse", "--is-inside-work-tree", "--path-format=absolute", "--git-common-dir"});
  if (!place.status.success()) throw Failure("Cannot resolve Git repository for " + path);
  // Git answers with a line for each question, first "true" or "false", then the directory. Inside
  // the .git directory it succeeds with "false", so the exit status alone isn't enough.
  const auto end = place.text.find('\n');
  if (end == place.text.npos) throw Failure("Missing Git common directory");
  if (trim_end(place.text.substr(0, end)) != "true") {
    throw Failure("Write tasks require a valid Git worktree: " + path);
  }
  std::string common = place.text.substr(end + 1);
  // Cuts only the line end, since a directory's name may itself end in a space.
  common.erase(common.find_last_not_of("\r\n") + 1);
  ScopeRepository repository{.common_directory = shared_by_all(std::filesystem::canonical(common))};

  const Output policy = run_git(path, {"config", "--bool", "--get", "core.ignoreCase"});
  if (!policy.status.success() && policy.status.code != 1) {  // which says that it isn't set
    throw Failure("Cannot resolve Git case policy for " + path);
  }
  // When the setting is missing the text is empty, so case matters.
  repository.ignores_case = trim(policy.text) == "true";
  return repository;
}

}  // namespace brask
