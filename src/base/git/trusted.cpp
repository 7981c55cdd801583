#include "base/git/trusted.h"

#include <sys/stat.h>

#include <algorithm>
#include <set>
#include <string_view>
#include <system_error>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/files/replace_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

// Whoever unpacks another repository at the same place replaces one of these.
std::string name_of(const GitDirectories& git) {
  std::string all = git.top.native() + '\n' + git.own.native();
  for (const fs::path& place : {git.shared / "config", git.shared / "hooks"}) {
    const auto stamp = json_file_stamp(place).value_or(JsonFileStamp());
    all += '\n' + std::to_string(stamp.inode) + ' ' + std::to_string(stamp.changed);
  }
  return sha256_hex(all);
}

bool has_worked(const GitDirectories& git) {
  static auto& known = *new ReadOnce<bool>(1000);
  const std::string tree = git.own.native() + '\n' + git.top.native();
  return known.get(tree, json_file_stamp(git.own / "index"), [&] {
    bool is_known = false;
    visit_index(git.own, [&](const IndexedFile& it) {
      const fs::path name = fs::path(it.name).lexically_normal(), file = git.top / name;
      struct stat status;
      std::error_code error;
      is_known =
          it.changed_nanoseconds != 0 && ::lstat(file.c_str(), &status) == 0 &&
          static_cast<std::uint32_t>(status.st_ctim.tv_sec) == it.changed_seconds &&
          static_cast<std::uint32_t>(status.st_ctim.tv_nsec) == it.changed_nanoseconds &&
          // Whoever has got a copy of another repository here knows the moments of its files.
          is_within(fs::canonical(file.parent_path(), error), git.top) && !error;
      return !is_known;
    });
    return is_known;
  });
}

// Whether they name no programs, and nothing that lies elsewhere.
bool are_harmless(const fs::path& settings) {
  constexpr std::string_view kHarmless =
      " autocrlf bare default email eol fetch ff filemode gh-resolved github-pr-owner-number "
      "ignorecase logallrefupdates merge name objectformat precomposeunicode prune rebase remote "
      "repositoryformatversion symlinks tagopt url vscode-merge-base ";
  const std::string text = to_lower(readable_file(settings, 1 << 20).value_or("="));
  return std::ranges::all_of(split_lines(text), [&](std::string_view line) {
    const bool is_set = line.find('=') != line.npos;
    const std::string name = " " + std::string(trim(take_until('=', line))) + " ";
    return !is_set || kHarmless.find(name) != kHarmless.npos;
  });
}

bool leads_out(std::string_view name) {
  while (!name.empty()) {
    const std::string_view part = take_until('/', name);
    if (part.empty() || part == "." || part == ".." || to_lower(part) == ".git") return true;
  }
  return false;
}

// Whether all in it is such as "git clone" brings from a server that nobody trusts either.
bool is_as_cloned(const fs::path& repository) {
  std::error_code error;
  for (const char* leading_elsewhere :
       {"brask-apart", "commondir", "config.worktree", "modules", "objects/info/alternates",
        "objects/info/http-alternates", "rebase-apply", "rebase-merge", "worktrees"}) {
    if (fs::exists(fs::symlink_status(repository / leading_elsewhere, error))) return false;
  }
  for (const fs::path& hook : entries_in(repository / "hooks")) {
    if (hook.extension() != ".sample") return false;
  }
  for (fs::recursive_directory_iterator at(repository, error), end; !error && at != end;
       at.increment(error)) {
    const bool is_folder = at->is_directory(error);
    if (at->is_symlink(error) || !(is_folder || at->is_regular_file(error))) return false;
    const bool has_objects = at.depth() == 1 && at->path().filename().native().size() == 2;
    if (is_folder && has_objects) at.disable_recursion_pending();
  }
  bool stays_inside = !error && are_harmless(repository / "config");
  // Git believes the names in an index that it reads, though it makes none such as "../.bashrc".
  visit_index(repository, [&](const IndexedFile& it) {
    stays_inside = stays_inside && !leads_out(it.name);
    return stays_inside;
  });
  return stays_inside;
}

bool is_named_by_the_user(const fs::path& place) {
  return std::ranges::any_of(users_git_settings(), [&](const fs::path& file) {
    return std::ranges::count(git_settings(file, "safe", "directory"), place.native()) > 0;
  });
}

// Notes for good what somebody finds out once.
bool is_noted(const GitDirectories& git, const auto& find_out) {
  static auto& known = *new Guarded<std::set<std::string>>;
  const std::string name = name_of(git);
  if (known.lock()->contains(name)) return true;
  std::error_code error;
  const bool was_noted = !notes().empty() && fs::exists(notes() / name, error);
  if (!was_noted && !find_out()) return false;
  known.lock()->insert(name);
  if (!was_noted && !notes().empty()) {
    attempt("git", "Somebody may be asked again whether he trusts " + git.top.native(),
            [&] { create_file(notes() / name, "", kOwnerOnly); });
  }
  return true;
}

// What git links it has no index for a moment, and none with files where a commit has none.
bool is_linked_to_trusted(const GitDirectories& git) {
  if (git.own.parent_path() != git.shared / "worktrees" || linked_top(git.own) != git.top) {
    return false;
  }
  const auto first = first_tree(git.shared);
  const auto found = first ? named_directories(*first) : std::nullopt;
  return found && found->is_first() && is_trusted(*found);
}

}  // namespace

bool is_trusted(const GitDirectories& named) {
  std::error_code error;
  const GitDirectories git{fs::canonical(named.top, error), fs::canonical(named.own, error),
                           fs::canonical(named.shared, error)};
  if (error) return false;
  const auto find_out = [&] {
    return has_worked(git) ||
           ((git.own == git.top / ".git" || git.own == git.top) && is_as_cloned(git.own)) ||
           is_linked_to_trusted(git) || is_named_by_the_user(git.top);
  };
  return is_noted(git, find_out);
}

void keep_trust_in(const fs::path& directory) {
  attempt("git", "Nobody notes which repositories are trusted", [&] {
    make_private_directory(directory);
    notes() = directory;
  });
}

}  // namespace brask
