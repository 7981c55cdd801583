/*
 * Works out, from the files alone, which working tree a path is in, which directory that tree has
 * for itself and which one the whole repository shares. named_directories climbs to the nearest
 * ".git" and believes what it says; git_directories passes that result on only if
 * is_of_another_tree and is_another_users both find nothing against it. What a repository notes
 * about its trees is believed only when the tree names the repository too, which tree_at checks
 * for first_tree and linked_trees. Nothing is kept between calls, so each answer reflects the disk
 * at that time.
 */
#include "base/git/linked_tree.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/git_index.h"
#include "base/git/git_setting.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What git writes there is one path, and only the end of its line doesn't belong to it. Git itself
// reads no further than to a zero byte.
std::optional<std::string> path_in(const fs::path& file) {
  auto text = readable_file(file, PATH_MAX);  // what is longer names nothing
  if (!text) return std::nullopt;
  // In a file of nothing but line ends the search gives npos, and npos + 1 is 0, so the text
  // becomes empty.
  text->resize(text->find_last_not_of("\r\n") + 1);
  text->resize(std::min(text->size(), text->find('\0')));
  return text;
}

// Anybody may have written where a repository has a tree: that has to name the repository as well.
std::optional<GitDirectories> tree_at(const fs::path& noted, const fs::path& shared) {
  std::error_code error;
  const fs::path top = fs::canonical(noted, error);
  auto there = error ? std::nullopt : named_directories(top);
  // named_directories also climbs to parent folders, so `top` is compared to be sure that the
  // ".git" is right there and not further up.
  return there && there->top == top && there->is_of(shared) ? std::move(there) : std::nullopt;
}

// Whether git itself refuses it, since it belongs to somebody else.
bool is_another_users(const GitDirectories& git) {
  const auto is_his = [](const fs::path& place) { return look_at(place).stx_uid == ::geteuid(); };
  return !(is_his(git.top) && is_his(git.own)) && !is_listed_as_safe("*") &&
         !is_listed_as_safe(git.top.native());
}

}  // namespace

bool GitDirectories::is_of(const fs::path& repository) const {
  std::error_code error;
  return fs::equivalent(shared, repository, error);
}

bool GitDirectories::is_apart() const { return !is_first() && settings_directory(own) != shared; }

std::optional<std::string> GitDirectories::branch() const {
  constexpr std::string_view kBranch = "ref: refs/heads/";
  const auto head = path_in(own / "HEAD");
  return head && head->starts_with(kBranch) ? std::optional(head->substr(kBranch.size()))
                                            : std::nullopt;
}

std::map<std::string_view, std::string> GitDirectories::under_way() const {
  constexpr std::pair<const char*, std::string_view> kNotes[] = {
      {"MERGE_HEAD", "merge"},
      {"CHERRY_PICK_HEAD", "cherry-pick"},
      {"REVERT_HEAD", "revert"},
      {"rebase-merge", "rebase"},
      {"rebase-apply/rebasing", "rebase"},
      {"rebase-apply/applying", "am"}};
  std::map<std::string_view, std::string> commands;
  std::error_code error;
  for (const auto& [note, command] : kNotes) {
    // A note that can't be read as a path still counts as a command under way, with an empty text.
    // The keys point to literals, so they outlive this call.
    if (fs::exists(own / note, error)) commands[command] = path_in(own / note).value_or("");
  }
  return commands;
}

std::optional<fs::path> first_tree(const fs::path& shared) {
  if (shared.filename() == ".git") return shared.parent_path();
  for (const char* settings : {"config.worktree", "config"}) {
    // The path counts from `shared`: for /w/.git/modules/sub, "../../../sub" gives /w/sub. An
    // absolute one replaces `shared` altogether.
    const auto named = git_setting(shared / settings, "core.worktree");
    // In a copy of the repository they name the tree of the other one.
    const auto there = named ? tree_at(shared / *named, shared) : std::nullopt;
    if (there && there->is_first()) return there->top;
  }
  return std::nullopt;
}

fs::path settings_directory(const fs::path& own) {
  // Without a "commondir" this is `own` itself. With "../.." in /r/.git/worktrees/x it is /r/.git.
  const fs::path common = own / path_in(own / "commondir").value_or("");
  const std::string normal = common.lexically_normal();
  const fs::path plain = directory_without_slashes(normal);
  // Behind a link ".." leads elsewhere.
  std::error_code error;
  const fs::path real = fs::canonical(common, error);
  return error || fs::equivalent(real, plain, error) ? plain : real;
}

fs::path shared_by_all(const fs::path& common) {
  const fs::path trees = common.parent_path();
  // /r/.git/brask-apart/x gives /r/.git. A common directory named ".git" is left as it is, since
  // that is a repository which merely lies in a folder of this name.
  const bool is_apart = trees.filename() == kApart && common.filename() != ".git";
  return is_apart ? trees.parent_path() : common;
}

std::optional<GitDirectories> git_directories(const fs::path& directory) {
  auto found = named_directories(directory);
  const bool is_open = found && !is_of_another_tree(*found) && !is_another_users(*found);
  return is_open ? std::move(found) : std::nullopt;
}

std::optional<GitDirectories> git_around(const fs::path& inside) {
  std::error_code error;
  const fs::path place = fs::weakly_canonical(inside, error);
  return error ? std::nullopt : git_directories(place);
}

std::optional<GitDirectories> named_directories(const fs::path& directory) {
  constexpr std::string_view kNamed = "gitdir: ";
  fs::path top = directory;
  std::error_code error;
  while (!fs::exists(top / ".git", error)) {
    // The parent of the root is the root, so without this the loop would not end.
    if (!top.has_relative_path()) return std::nullopt;
    top = top.parent_path();
  }
  fs::path own = top / ".git";
  if (!fs::is_directory(own, error)) {
    const auto link = path_in(own);
    // A ".git" that can't be read or names no directory still ends the search, so that a
    // repository further up isn't taken for this one.
    if (!link || !link->starts_with(kNamed)) return GitDirectories{top, own, own};  // none
    own = top / link->substr(kNamed.size());
    // A tree that somebody has linked from one that is set apart is known by a link.
    if (own.parent_path().parent_path().parent_path().filename() == kApart)
      own = fs::weakly_canonical(own, error);
  }
  return GitDirectories{top, own, shared_by_all(settings_directory(own))};
}

bool is_of_another_tree(const GitDirectories& named) try {
  // The comparisons below are of plain paths, so links have to be resolved first. canonical throws
  // if one of the three is missing, and the handler at the end then answers true.
  const GitDirectories git{fs::canonical(named.top), fs::canonical(named.own),
                           fs::canonical(named.shared)};
  const bool is_first = git.own == git.shared;
  const auto leads_away = [&](const fs::path& tree) {
    const fs::path all = settings_directory(git.own) / "config";
    std::vector<fs::path> read = {git.own / "config.worktree"};
    // For a linked tree the common settings are looked at only if they mention
    // extensions.worktreeconfig; its own config.worktree is looked at in either case.
    if (is_first || git_setting(all, "extensions.worktreeconfig")) read.push_back(all);
    return std::ranges::any_of(read, [&](const fs::path& settings) {
      if (!fs::exists(settings)) return false;
      const auto named = git_setting(settings, "core.worktree");
      // A file above the size limit counts as leading away, whatever it says.
      return fs::file_size(settings) > kLargestSettings ||
             (named && fs::weakly_canonical(git.own / *named) != tree);
    });
  };
  if (is_first) {
    const fs::path tree = first_tree(git.own).value_or(git.top);
    const bool has_none =
        !is_within(git.own, git.top) && git_setting(git.own / "config", "core.bare") == "true";
    // When /a/.git points to /b/.git, first_tree gives /b, which isn't /a, so the answer is true.
    // A directory that is its own top, as nearest_repository reports it, passes this part.
    return (git.own != git.top && (tree != git.top || has_none)) || leads_away(tree);
  }
  const auto linked = linked_top(git.own);
  // A linked tree has to be noted under "worktrees" of the repository it names, with settings
  // inside that repository. The noted top may differ only when it no longer exists, as after the
  // tree was moved.
  return !linked || git.own.parent_path() != git.shared / "worktrees" || leads_away(git.top) ||
         !is_within(fs::weakly_canonical(settings_directory(git.own)), git.shared) ||
         (git.own != git.top && fs::weakly_canonical(*linked) != git.top && fs::exists(*linked));
} catch (const fs::filesystem_error&) {
  return true;  // it can't be read, and so git can do nothing there either
}

std::optional<GitDirectories> nearest_repository(const fs::path& directory) {
  std::error_code gone, error;
  for (fs::path at = fs::canonical(directory, gone); !gone; at = at.parent_path()) {
    const auto has = [&](const char* name) {
      return fs::exists(fs::symlink_status(at / name, error));
    };
    // Git passes over a link ".git" that leads nowhere.
    if (fs::exists(at / ".git", error)) return named_directories(at);
    // This finds a repository without a working tree, and also a start inside one: from
    // /r/.git/refs the climb stops at /r/.git. The "commondir" is for the directory of a linked
    // tree, which has no "objects".
    if (has("HEAD") && (has("objects") || has("commondir"))) {
      return GitDirectories{at, at, shared_by_all(settings_directory(at))};
    }
    if (!at.has_relative_path()) break;
  }
  return std::nullopt;
}

std::optional<fs::path> linked_top(const fs::path& own, const char* note) {
  const auto mark = path_in(own / note);  // the file ".git" there
  // The note names the file, so "/t/.git" gives /t. A relative one counts from `own`.
  return mark ? std::optional((own / *mark).lexically_normal().parent_path()) : std::nullopt;
}

std::vector<fs::path> linked_trees(const fs::path& shared) {
  std::vector<fs::path> tops;
  for (const fs::path& own : entries_in(shared / "worktrees")) {
    const auto noted = linked_top(own);
    const auto there = noted ? tree_at(*noted, shared) : std::nullopt;
    // Notes of trees that are gone, or that belong to another repository, are passed over
    // silently.
    if (there && !there->is_first()) tops.push_back(there->top);
  }
  return tops;
}

std::optional<LinkedTree> linked_tree_around(const fs::path& directory) {
  const auto found = git_directories(directory);
  if (!found || found->is_first()) return std::nullopt;
  const auto first = first_tree(found->shared);
  return first ? std::optional(LinkedTree{found->top, *first}) : std::nullopt;
}

}  // namespace brask
