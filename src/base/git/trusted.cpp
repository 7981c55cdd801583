#include "base/git/trusted.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <set>
#include <string_view>
#include <system_error>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/files/change_time.h"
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
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path& notes() {
  static auto& directory = *new fs::path;
  return directory;
}

// What may name programs, or something that lies elsewhere.
std::string odd_settings(const fs::path& file) {
  constexpr std::string_view kHarmless =
      " autocrlf autosetuprebase autosetupremote autostash bare braskstart default email eol fetch "
      "ff "
      "filemode "
      "gh-resolved github-pr-owner-number gpgsign ignorecase logallrefupdates merge name "
      "objectformat precomposeunicode prune pushdefault rebase remote repositoryformatversion "
      "safecrlf signingkey symlinks tagopt url vscode-merge-base ";
  const auto text = readable_file(file, 1 << 20);
  std::error_code error;
  if (!text)
    return fs::exists(fs::symlink_status(file, error)) ? "What git may read all the same" : "";
  std::string odd;
  std::string_view section;
  for (std::string_view line : split_lines(*text)) {
    const std::string_view whole = line = trim(line);
    if (line.starts_with('[') && line.find(']') + 1 == line.size()) {
      section = line;
    } else if (!line.empty()) {
      const std::string name = " " + to_lower(trim(take_until('=', line))) + " ";
      const bool goes_on = line.ends_with('\\');
      if (goes_on || kHarmless.find(name) == kHarmless.npos)
        odd.append(section).append(whole) += '\n';
    }
  }
  return odd;
}

std::string hooks_in(const fs::path& repository) {
  std::string all;
  for (const fs::path& hook : entries_in(repository / "hooks")) {
    if (hook.extension() == ".sample") continue;
    all += hook.filename().native() + ' ' + std::to_string(change_time(hook)) + '\n';
  }
  return all;
}

// Another one at the same place has another name, and so has one that somebody has unpacked over
// it, if it can do more harm.
std::string name_of(const GitDirectories& git) {
  struct statx status = {};
  ::statx(AT_FDCWD, git.own.c_str(), 0, STATX_INO | STATX_BTIME, &status);
  return sha256_hex((git.own == git.top / ".git" ? "" : git.top.native()) + '\n' +
                    std::to_string(status.stx_ino) + ' ' + std::to_string(status.stx_btime.tv_sec) +
                    '\n' + hooks_in(git.shared) + odd_settings(git.shared / "config") +
                    odd_settings(git.own / "config.worktree"));
}

// Settings that came with an archive, over those of a repository that was there, are as old as in
// the archive, and younger than what git has written there.
bool are_unpacked(const fs::path& settings, const fs::path& index) {
  const auto brought = json_file_stamp(settings), known = json_file_stamp(index);
  constexpr std::int64_t kMoment = 2'000'000'000;
  return brought && known && brought->changed > known->changed &&
         std::abs(brought->changed - brought->modified) > kMoment;
}

bool has_worked(const GitDirectories& git) {
  static auto& known = *new ReadOnce<bool>(1000);
  const std::string tree = git.own.native() + '\n' + git.top.native();
  return known.get(tree, json_file_stamp(git.own / "index"), [&] {
    bool is_known = false;
    visit_index(git.own, [&](const IndexedFile& it) {
      const std::string file = git.top.native() + '/' + it.name;
      struct stat status;
      std::error_code error;
      // Whoever has got a copy of another repository here knows the moments of its files.
      is_known =
          it.changed.nanoseconds != 0 && ::lstat(file.c_str(), &status) == 0 &&
          IndexedFile::Moment{static_cast<std::uint32_t>(status.st_ctim.tv_sec),
                              static_cast<std::uint32_t>(status.st_ctim.tv_nsec)} == it.changed &&
          is_within(fs::canonical(fs::path(file).parent_path(), error), git.top) && !error;
      return !is_known;
    });
    return is_known;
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
  const std::string head = readable_file(repository / "HEAD", 1 << 10).value_or("");
  if (!head.starts_with("ref: refs/") || !fs::is_directory(repository / "objects", error) ||
      !fs::is_directory(repository / "refs", error)) {
    return false;  // git would go on looking for one, further up
  }
  for (const char* leading_elsewhere :
       {"commondir", "modules", "objects/info/alternates", "objects/info/http-alternates"}) {
    if (fs::exists(fs::symlink_status(repository / leading_elsewhere, error))) return false;
  }
  // What each working tree has for itself.
  std::vector<fs::path> trees = entries_in(repository / "worktrees");
  for (const fs::path& own : trees) {
    const auto top = linked_top(own);
    const auto named =
        top && fs::exists(*top / ".git", error) ? named_directories(*top) : std::nullopt;
    if (!top || settings_directory(own) != repository || (named && named->own != own)) return false;
  }
  trees.push_back(repository);
  for (const fs::path& own : trees) {
    for (const char* under_way :
         {"config.worktree", "MERGE_RR", "rebase-apply", "rebase-merge", "sequencer"}) {
      if (fs::exists(fs::symlink_status(own / under_way, error))) return false;
    }
    // Git believes the names in an index that it reads, though it makes none such as "../.bashrc".
    if (!visit_index(own, [](const IndexedFile& it) { return !leads_out(it.name); })) return false;
  }
  if (!entries_in(repository / kApart).empty()) return false;
  for (fs::recursive_directory_iterator at(repository, error), end; !error && at != end;
       at.increment(error)) {
    const bool is_folder = at->is_directory(error);
    if (at->is_symlink(error) || !(is_folder || at->is_regular_file(error))) return false;
  }
  return !error && hooks_in(repository).empty() && odd_settings(repository / "config").empty();
}

bool is_named_by_the_user(const fs::path& place) {
  return std::ranges::any_of(users_git_settings(), [&](const fs::path& file) {
    return std::ranges::any_of(git_settings(file, "safe", "directory"), [&](const auto& named) {
      return named == "*" || directory_without_slashes(named) == place.native();
    });
  });
}

GitDirectories without_links(const GitDirectories& git) {
  return {fs::canonical(git.top), fs::canonical(git.own), fs::canonical(git.shared)};
}

// Of trusted repositories, and what their working trees share: git also works in that folder alone.
auto& known = *new Guarded<std::set<std::string>>;

// Notes for good what somebody finds out once.
bool is_noted(const GitDirectories& git, const auto& find_out) {
  const std::string name = name_of(git);
  if (known.lock()->contains(name)) return true;
  std::error_code error;
  const bool was_noted = !notes().empty() && fs::exists(notes() / name, error);
  if (!was_noted && !find_out()) return false;
  known.lock()->insert({name, git.shared});
  if (!was_noted && !notes().empty()) {
    attempt("git", "Somebody may be asked again whether he trusts " + git.top.native(),
            [&] { create_file(notes() / name, "", kOwnerOnly); });
  }
  return true;
}

// Git has submodules inside of the repository around them, and links working trees to it.
bool is_part_of_trusted(const GitDirectories& git) {
  const auto around = named_directories(git.top.parent_path());
  std::error_code error;
  if (around && is_within(git.own, fs::canonical(around->shared, error) / "modules")) {
    return first_tree(git.own) == git.top && is_trusted(*around);
  }
  if (git.own.parent_path() != git.shared / "worktrees" || linked_top(git.own) != git.top) {
    return false;
  }
  const auto first = first_tree(git.shared);
  const auto found = first ? named_directories(*first) : std::nullopt;
  return found && found->is_first() && is_trusted(*found);
}

}  // namespace

bool is_trusted(const GitDirectories& named) try {
  const GitDirectories git = without_links(named);
  if (git.own == git.top && known.lock()->contains(git.own)) return true;
  return is_noted(git, [&] {
    static auto& looked_at = *new ReadOnce<bool>(1000);
    const bool is_usual =
        git.own == git.shared && (git.own == git.top / ".git" || git.own == git.top);
    return (has_worked(git) && !are_unpacked(git.shared / "config", git.own / "index")) ||
           (is_usual && looked_at.get(git.own, json_file_stamp(git.own),
                                      [&] { return is_as_cloned(git.own); })) ||
           is_part_of_trusted(git) || is_named_by_the_user(git.top);
  });
} catch (const std::exception&) {
  return false;  // it can't be read, and so git can do nothing there either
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

void trust(const fs::path& directory) {
  attempt("git", "Somebody may be asked whether he trusts " + directory.native(), [&] {
    const auto git = named_directories(fs::canonical(directory));
    if (git) is_noted(without_links(*git), [] { return true; });
  });
}

}  // namespace brask
