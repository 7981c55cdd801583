#include "base/git/trusted.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <system_error>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/files/replace_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/git/harmless.h"
#include "base/log/attempt.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

// Whether git has worked there with the files that lie there now: its index has the number on the
// disk of one, and the moment at which it got there.
bool has_worked(const GitDirectories& git) {
  static auto& known = *new ReadOnce<bool>(1000);
  const std::string tree = git.own.native() + '\n' + git.top.native();
  return known.get(tree, json_file_stamp(git.own / "index"), [&] {
    bool is_known = false;
    visit_index(git.own, [&](const IndexedFile& it) {
      const Facts file = look_at(git.top / it.name);
      is_known = S_ISREG(file.stx_mode) && file.stx_nlink == 1 &&
                 static_cast<std::uint32_t>(file.stx_ino) == it.inode &&
                 moment_of(file.stx_ctime) == it.changed;
      return !is_known;
    });
    return is_known;
  });
}

fs::path note_of_safe(const fs::path& directory) {
  return notes() / sha256_hex("safe " + directory.native());
}

// To git that list is about owners alone: with "*" on it, it still says nothing of what he unpacks.
bool is_named_by_the_user(const fs::path& place) {
  const bool is_his_own = look_at(place).stx_uid == ::geteuid();
  return std::ranges::any_of(users_git_settings(), [&](const fs::path& file) {
    return std::ranges::any_of(git_settings(file, "safe", "directory"), [&](const auto& named) {
      if (named == "*") return !is_his_own;
      return directory_without_slashes(named) == place.native() && !fs::exists(note_of_safe(place));
    });
  });
}

GitDirectories without_links(const GitDirectories& git) {
  return {fs::canonical(git.top), fs::canonical(git.own), fs::canonical(git.shared)};
}

// Another one at the same place has another, but not one that is renamed. On a disk that doesn't
// know when it was made it has one by its place.
std::string name_of(const GitDirectories& git) {
  const Facts status = look_at(git.own);
  const bool is_there = git.own == git.top || git.own.parent_path() == git.top;
  const bool has_birth = (status.stx_mask & STATX_BTIME) != 0;
  return sha256_hex((is_there ? "" : git.top.native()) + '\n' + std::to_string(status.stx_ino) +
                    ' ' + std::to_string(status.stx_btime.tv_sec) + ' ' +
                    (has_birth ? std::to_string(status.stx_btime.tv_nsec) : git.own.native()));
}

auto& known = *new Guarded<std::set<std::string>>;

void note(const GitDirectories& git) {
  // Git also works in the folder that all working trees share.
  for (const std::string& name : {name_of(git), name_of({git.shared, git.shared, git.shared})}) {
    known.lock()->insert(name);
    if (notes().empty()) continue;
    attempt("git", "Somebody may be asked again whether he trusts " + git.top.native(), [&] {
      // Each checkpoint asks for it, and a new file waits for the disk.
      if (!fs::exists(notes() / name)) create_file(notes() / name, "", kOwnerOnly);
    });
  }
}

bool is_noted(const GitDirectories& git) {
  const std::string name = name_of(git);
  return known.lock()->contains(name) || (!notes().empty() && fs::exists(notes() / name));
}

// The repository that has linked this working tree, or has it as a submodule. What is said of that
// one holds for both.
std::optional<GitDirectories> leading(const GitDirectories& git) {
  const auto linked = linked_top(git.own);
  if (linked && git.own.parent_path() == git.shared / "worktrees") {
    // Git notes the new place of one that was moved by hand only some time later.
    const fs::path named = fs::weakly_canonical(*linked);
    if (named != git.top && (fs::exists(named) || !has_worked(git))) return std::nullopt;
    const auto first = first_tree(git.shared);
    const auto found = first ? named_directories(*first) : std::nullopt;
    return found && found->is_first() ? without_links(*found)
                                      : GitDirectories{git.shared, git.shared, git.shared};
  }
  const auto around = named_directories(git.top.parent_path());
  const auto has = [&](const fs::path& directory) {
    return is_within(git.own, fs::weakly_canonical(directory) / "modules");
  };
  const bool is_part = around && (has(around->shared) || has(around->own));
  return is_part && first_tree(git.own) == git.top ? std::optional(without_links(*around))
                                                   : std::nullopt;
}

// Whether the user has told git to take hooks from a folder of each project, and there is one.
bool brings_hooks(const fs::path& top) {
  return std::ranges::any_of(users_git_settings(), [&](const fs::path& file) {
    const auto named = git_setting(file, "core", "hookspath");
    return named && !named->starts_with('~') && is_within(fs::weakly_canonical(top / *named), top);
  });
}

// Whether ".git" leads to a repository that has another working tree.
bool is_of_another_tree(const GitDirectories& git) {
  if (git.own == git.top || leading(git)) return false;
  return git.own != git.shared || first_tree(git.own).value_or(git.top) != git.top;
}

bool is_open(const GitDirectories& git) {
  const bool is_there = git.own == git.top || git.own == git.top / ".git";
  // What git checks out may get into any other folder in there.
  const bool is_apart = !is_within(git.own, git.top) && !is_of_another_tree(git) && has_worked(git);
  return (is_there || is_apart) && is_harmless(git) && !brings_hooks(git.top);
}

}  // namespace

bool is_trusted(const GitDirectories& named, Trusted how) try {
  const GitDirectories git = without_links(named);
  if (is_noted(git)) return true;
  const auto first = leading(git);
  const bool is_for_good =
      is_named_by_the_user(git.top) ||
      (first ? is_trusted(*first, Trusted::for_good) : has_worked(git) && is_open(git));
  if (is_for_good) note(git);
  return is_for_good || (how == Trusted::now && (first ? is_trusted(*first) : is_open(git)));
} catch (const std::exception&) {
  return false;  // it can't be read, and so git can do nothing there either
}

std::optional<fs::path> strange_part(const GitDirectories& git) {
  if (!is_trusted(git)) {
    std::error_code error;
    const auto first = fs::exists(git.own, error) ? leading(without_links(git)) : std::nullopt;
    return first ? strange_part(*first) : git.top;
  }
  for (const std::string& name : submodules_in(git.own)) {
    std::error_code error;
    const fs::path named = git.top.native() + '/' + name;
    const fs::path place = fs::canonical(named, error);  // git goes behind no link
    const auto inner = place == named ? named_directories(place) : std::nullopt;
    const bool is_there = inner && inner->top == place && fs::exists(inner->own, error);
    if (auto strange = is_there ? strange_part(*inner) : std::nullopt) return strange;
  }
  return std::nullopt;
}

std::optional<fs::path> strange_server(const std::string& address, const fs::path& from) {
  const auto server = place_of_server(address, from);
  if (!server || server->empty()) return std::nullopt;
  for (const fs::path& place : {*server, fs::path(server->native() + ".git")}) {
    std::error_code error;
    const auto found = fs::exists(place, error) ? nearest_repository(place) : std::nullopt;
    auto strange = found && is_within(found->top, place) ? strange_part(*found) : std::nullopt;
    if (strange) return strange;
  }
  return std::nullopt;
}

bool keep_trust_in(const fs::path& directory, bool makes_it) {
  std::error_code error;
  const bool is_new = !fs::exists(directory, error);
  if (is_new && !makes_it) return false;
  attempt("git", "Nobody notes which repositories are trusted", [&] {
    make_private_directory(directory);
    notes() = directory;
  });
  return is_new;
}

void note_safe_directory(const fs::path& directory) {
  if (!notes().empty()) create_file(note_of_safe(directory), "", kOwnerOnly);
}

bool trust(const fs::path& directory) {
  bool is_opened = true;
  attempt("git", "Somebody may be asked whether he trusts " + directory.native(), [&] {
    const auto around = nearest_repository(fs::canonical(directory));
    const auto strange = around ? strange_part(*around) : std::nullopt;
    const auto meant = strange ? nearest_repository(*strange) : around;
    if (!meant) return;
    const GitDirectories git = without_links(*meant);
    is_opened = !is_of_another_tree(git);
    if (is_opened) note(git);
  });
  return is_opened;
}

}  // namespace brask
