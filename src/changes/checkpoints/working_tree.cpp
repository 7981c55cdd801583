/*
 * Finds out from git and from the disk what a working tree holds beside its current commit. The
 * status comes from one call of git, after which untracked directories are listed and, within the
 * limits, taken apart into their files. The ignored paths that it gives can be passed on, to pick
 * the files worth keeping or to be left out when change times are compared. The functions at the
 * end go through git's index and look at the files on disk that it names.
 */
#include "changes/checkpoints/working_tree.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <map>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/made_again.h"
#include "base/git/git_index.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/on_disk.h"
#include "search/files/repository_files.h"
#include "search/files/walk_files.h"

namespace brask {

namespace {

using Change = WorkingTreeStatus::Change;

constexpr std::size_t kLongestList = 16 << 20;  // bytes
constexpr std::uintmax_t kLarge = 5 << 20;      // as well

// What follows the nth space.
std::string_view after_spaces(std::string_view record, int count) {
  // When no space is left, find() gives npos, and min() then removes just the whole record: the
  // result is empty, not out of range.
  for (; count > 0; --count)
    record.remove_prefix(std::min(record.find(' '), record.size() - 1) + 1);
  return record;
}

Change untracked(std::string_view path) {
  const bool is_directory = path.ends_with('/');
  if (is_directory) path.remove_suffix(1);
  return {.path = std::string(path), .untracked = true, .is_directory = is_directory};
}

// "1 .D N... 100644 100644 000000 {id} {id} {path}", and so on.
std::optional<Change> parse_change(std::string_view record) {
  if (record.starts_with("? ")) return untracked(record.substr(2));
  // The path comes after 8 fields in an ordinary record and after 10 in one of a conflict. It may
  // have spaces itself, so they are counted from the front.
  const int fields = record.starts_with("1 ") ? 8 : record.starts_with("u ") ? 10 : 0;
  if (fields == 0) return std::nullopt;
  const bool in_conflict = fields == 10;  // git doesn't tell then whether there is a file
  Change change{.path = std::string(after_spaces(record, fields)),
                .deleted = record[2] == 'D' || record[3] == 'D' || in_conflict,
                .in_conflict = in_conflict};
  if (fields == 8 && record[2] != '.') {
    const std::string_view id = after_spaces(record, 7);
    // The fifth field is the mode in the index, 7 characters with its space, and the eighth is the
    // id there. Together they make "100644 {id}".
    change.staged = std::string(after_spaces(record, 4).substr(0, 7)).append(id, 0, id.find(' '));
  }
  return change;
}

// What is in untracked directories, by their paths with a slash at the end. One is missing that has
// more than fits in any checkpoint.
std::map<std::string, std::vector<Change>> look_into(const std::filesystem::path& directory,
                                                     const std::vector<std::string>& directories,
                                                     GitOptions options) {
  std::map<std::string, std::vector<Change>> folders;
  // Each folder has its entry from the start, so that an empty one can be told from one that
  // couldn't be listed.
  for (const std::string& path : directories) folders[path + "/"];
  options.paths = directories;
  options.output = kLongestList;
  std::string text;
  try {
    text = git_bytes(directory, {"ls-files", "-z", "--others", "--exclude-standard"}, options);
  } catch (const Failure&) {
    // A folder that fails alone is left out. Of 8 folders with one that is too large, three
    // halvings single that one out, and the other 7 are still listed.
    if (directories.size() < 2) return {};
    // With half the time for each half, all calls of one level together take no longer than the
    // first one might.
    options.time /= 2;  // or one slow folder would take all of it again and again
    const auto middle = directories.begin() + directories.size() / 2;
    auto halves = look_into(directory, {directories.begin(), middle}, options);
    halves.merge(look_into(directory, {middle, directories.end()}, options));
    return halves;
  }
  for (const std::string_view path : split_records(text)) {
    // The folder of a path is the last one that sorts before it: with "a/" and "b/", the path
    // "a/x" lies between them and belongs to "a/".
    const auto folder = folders.upper_bound(std::string(path));
    if (folder != folders.begin()) std::prev(folder)->second.push_back(untracked(path));
  }
  return folders;
}

}  // namespace

WorkingTreeStatus working_tree_status(const std::filesystem::path& directory,
                                      std::size_t most_untracked, std::uintmax_t most_bytes,
                                      const GitOptions& options) {
  WorkingTreeStatus status;
  std::vector<std::string> directories;
  std::map<std::string, Change> changes;
  std::size_t untracked_files = 0;
  // A file that is gone from the index but not from the disk is told twice.
  const auto add = [&](Change change) {
    const auto [at, is_new] = changes.try_emplace(change.path, change);
    if (is_new) return;
    at->second.untracked |= change.untracked;
    at->second.deleted |= change.deleted;
    at->second.is_directory |= change.is_directory;
    if (change.staged) at->second.staged = change.staged;
  };
  // With -unormal git names an untracked directory once, with a slash at the end, and not its
  // files. The slash is how parse_change knows it.
  const std::string text = git_bytes(directory,
                                     {"status", "--porcelain=v2", "-z", "--branch", "--no-renames",
                                      "-unormal", "--ignored=matching"},
                                     options);
  for (std::string_view record : split_records(text)) {
    constexpr std::string_view kHead = "# branch.oid ";
    if (record.starts_with(kHead)) {
      const std::string_view id = record.substr(kHead.size());
      // Before the first commit git says "(initial)", and `head` stays empty.
      if (id != "(initial)") status.head = id;
    } else if (record.starts_with("! ")) {
      record.remove_prefix(2);
      if (record.ends_with('/')) record.remove_suffix(1);
      status.ignored.emplace_back(record);
    } else if (auto change = parse_change(record)) {
      if (change->is_directory) {
        directories.push_back(change->path);
        continue;
      }
      if (change->untracked) ++untracked_files;
      // Git doesn't tell of a directory that has taken the place of a file.
      if (change->deleted && is_folder(directory / change->path)) {
        // The path is also added as deleted below. If the directory isn't taken apart later, both
        // are joined in one entry.
        directories.push_back(change->path);
      }
      add(*std::move(change));
    }
  }
  // If the single files alone are too many, no directory is looked into, and all of them are
  // reported as a whole.
  if (!directories.empty() && untracked_files <= most_untracked) {
    auto folders = look_into(directory, directories, options);
    std::vector<std::pair<const std::string, std::vector<Change>>*> by_size;
    for (auto& it : folders) by_size.push_back(&it);
    std::ranges::stable_sort(by_size, {}, [](const auto* it) { return it->second.size(); });
    // A large one leaves the others their room. Of a few files each is judged by itself.
    constexpr std::size_t kFew = 1000;
    std::uintmax_t bytes = 0;
    for (auto* it : by_size) {
      untracked_files += it->second.size();
      // The folders come by their number of files, so those after the first that doesn't fit
      // wouldn't fit either. With room for 5000, 10 single files and folders of 20, 300 and 9000,
      // the first two are taken apart and the last stays a directory.
      if (untracked_files > most_untracked) break;
      for (const Change& file : it->second) {
        std::error_code gone;
        // For a file that is gone this gives the largest number there is, which is above kLarge
        // and so adds nothing.
        const std::uintmax_t size = std::filesystem::file_size(directory / file.path, gone);
        if (size <= kLarge) bytes += size;
      }
      // Bytes count only once there are more than kFew files in all, single ones included.
      if (untracked_files > kFew && bytes > most_bytes) break;
      // What is taken apart leaves the list, whose names have no slash at the end. The paths that
      // remain are added as directories after this.
      std::erase(directories, it->first.substr(0, it->first.size() - 1));
      for (Change& file : it->second) add(std::move(file));
    }
  }
  for (std::string& path : directories) {
    add({.path = std::move(path), .untracked = true, .is_directory = true});
  }
  for (auto& [path, change] : changes) status.changes.push_back(std::move(change));
  return status;
}

DearIgnored dear_among_ignored(const std::filesystem::path& directory,
                               const std::vector<std::string>& places, std::size_t most) {
  namespace fs = std::filesystem;
  using Files = std::vector<std::pair<std::uintmax_t, std::string>>;  // by their sizes
  // What lies there one by one goes by the ends of its names, and each folder by its own, with "/".
  std::map<std::string, Files> kinds;
  std::error_code error;
  std::size_t seen_in_all = 0;  // hundreds of folders may have some files each
  const auto look_into = [&](const fs::path& folder, Files& files) {
    std::size_t seen = 0;  // a folder may have nothing but folders
    fs::recursive_directory_iterator it(folder, fs::directory_options::skip_permission_denied,
                                        error);
    for (const fs::recursive_directory_iterator end; !error && it != end; it.increment(error)) {
      std::error_code gone;
      const fs::file_type type = it->symlink_status(gone).type();
      // What is in another repository that one looks after.
      if (type == fs::file_type::directory &&
          (is_made_again(it->path()) || is_there(it->path() / ".git"))) {
        // The folder is passed by, but the walk goes on with its neighbours.
        it.disable_recursion_pending();
      }
      if (type == fs::file_type::regular) {
        files.emplace_back(it->file_size(gone), it->path().lexically_relative(directory));
      }
      if (files.size() > most || ++seen > 4 * most || ++seen_in_all > 20 * most) {
        // One more than `most` can't fit later, so the folder ends up in `rest` as a whole. With
        // `most` at 100, that happens at 101 files, after 400 entries in one folder, or after 2000
        // in all folders together.
        return files.resize(most + 1);
      }
    }
  };
  for (const std::string& place : places) {
    if (place.starts_with(".brask") || search::is_workspace_internal_path(place)) continue;  // ours
    const fs::path path = directory / place;
    const fs::file_type type = fs::symlink_status(path, error).type();
    if (type == fs::file_type::regular) {
      // To std::filesystem ".env" is a name without an extension, so it is a kind of its own,
      // while "a.log" goes with all of ".log".
      kinds[path.has_extension() ? path.extension() : path.filename()].emplace_back(
          fs::file_size(path, error), place);
    } else if (type == fs::file_type::directory && !is_made_again(path) &&
               !is_there(path / ".git")) {
      look_into(path, kinds[place + "/"]);
    }
  }
  std::vector<std::pair<const std::string, Files>*> by_count;
  for (auto& it : kinds) by_count.push_back(&it);
  std::ranges::stable_sort(by_count, {}, [](const auto* it) { return it->second.size(); });
  DearIgnored dear;
  Files all;
  for (auto* const it : by_count) {
    auto& [name, files] = *it;
    // A kind is taken as a whole or not at all, the smallest first. With room for 100, 3 files of
    // one kind and 90 of another get in, and a folder of 500 is only named in `rest`.
    if (all.size() + files.size() <= most) {
      std::ranges::move(files, std::back_inserter(all));
    } else if (name.ends_with('/')) {
      dear.rest.push_back(name.substr(0, name.size() - 1));
    } else {
      for (auto& [size, path] : files) {
        if (size > 0) dear.rest.push_back(std::move(path));  // not the stamps of a build
      }
    }
  }
  // The pairs begin with the size, so this puts small files first, and those of the same size by
  // their paths.
  std::ranges::sort(all);
  for (auto& [size, path] : all) dear.files.push_back(std::move(path));
  return dear;
}

bool is_unchanged_since(std::uint64_t moment, const std::filesystem::path& directory,
                        const std::vector<std::string>& ignored) {
  const auto git = git_directories(directory);
  if (!git) return false;
  // What other working trees have there for themselves says nothing of this one, and no object
  // does.
  std::set<std::string> passed_over = {directory / ".git", git->shared / "objects",
                                       git->shared / "worktrees"};
  for (const std::string& path : ignored) passed_over.insert(directory / path);
  std::atomic<bool> is_unchanged = true;
  const auto look_at = [&](const std::string& path) {
    // A change at that very moment counts as later, as nobody can tell which of them came first.
    if (change_time(std::filesystem::path(path)) >= moment) is_unchanged = false;
    return is_unchanged.load();
  };
  const search::WalkOptions all{.respect_ignore = false,
                                .links = true,
                                .leaves_out =
                                    [&](const search::WalkedFile& file, bool is_directory) {
                                      // All the work is done in this test: a path that isn't
                                      // passed over is looked at before it is left out. Only
                                      // folders are entered, and after the first change nothing is
                                      // any more, so that the walk soon ends.
                                      return passed_over.contains(file.path) ||
                                             !look_at(file.path) || !is_directory;
                                    },
                                .must_read_all = true};
  // These have nothing to do, since files are looked at and left out before any visitor would get
  // them.
  const std::vector<search::FileVisitor> visitors(search::useful_visitors(),
                                                  [](const auto&) { return true; });
  try {
    // The first walk passes over ".git", so git's own folders are walked by themselves. The set
    // keeps a folder from being walked twice when two of these are the same.
    for (const auto& top : std::set{directory, git->own.lexically_normal(), git->shared}) {
      if (!look_at(top)) return false;
      search::walk_files(top, visitors, all);
    }
  } catch (const std::system_error&) {
    return false;  // git may know more of a folder that we can't read
  }
  return is_unchanged;
}

bool is_new_to_git(const GitDirectories& git) {
  bool is_known = false, is_any = false;
  visit_index(git.own, [&](const IndexedFile& it) {
    const Facts now = look_at(git.top / it.name);
    // A copy can't take the change time along, so a single file whose time is the one in the index
    // shows that git has seen the files here.
    is_known = it.changed == moment_of(now.stx_ctime);
    // The index has only 32 bits for a size, so that of the disk is cut likewise: 5368709120 bytes
    // become 1073741824.
    is_any |= S_ISREG(now.stx_mode) && it.size == static_cast<std::uint32_t>(now.stx_size);
    return !is_known;
  });
  // Without a file of the noted size there is no sign of a copy, and the answer is false, as it is
  // for an empty index.
  return is_any && !is_known;
}

std::set<std::string> untold_files(const GitDirectories& git, bool with_filtered) {
  std::set<std::string> untold;
  visit_index(git.own, [&](const IndexedFile& it) {
    // Only marked files cost a look at the disk. The others get empty facts, whose mode of 0 keeps
    // them out below.
    const Facts now = it.is_marked ? look_at(git.top / it.name) : Facts();
    const bool is_same = it.size == static_cast<std::uint32_t>(now.stx_size) &&
                         it.written == moment_of(now.stx_mtime);
    if (now.stx_mode != 0 && !is_same) untold.insert(it.name);
    return true;
  });
  if (!with_filtered) return untold;
  constexpr std::string_view kFilter = "filter.", kClean = ".clean";
  std::vector<std::string> list = {"ls-files", "-z", "--"};
  // git config ends with 1 when no name matches. That is no failure here, so run_git is used,
  // which leaves the status to its caller.
  const Output filters = run_git(
      git.top, {"config", "--name-only", "--get-regexp", R"(^filter\.[[:alnum:]_-]+\.clean$)"});
  for (std::string_view name : split_lines(filters.text)) {
    // "filter.nb.clean" has 15 characters; without the 7 in front and the 6 at the end "nb" is
    // left. The pattern allows only letters, digits, "_" and "-", so the name needs no quoting in
    // the list.
    name = name.substr(kFilter.size(), name.size() - kFilter.size() - kClean.size());
    // That one keeps all elsewhere, and there may be many large ones.
    if (name != "lfs") list.push_back(":(attr:filter=" + std::string(name) + ")");
  }
  // No filter was added. Without a path ls-files would list every file in the index.
  if (list.back() == "--") return untold;
  const std::string files = git_bytes(git.top, std::move(list));
  for (const std::string_view name : split_records(files)) untold.emplace(name);
  return untold;
}

// Notes the most frequent permissions once for plain files and once for programs, and by name only
// the files that differ. Of 200 files with 0644, 3 with 0600 and 5 with 0755, just the 3 are
// named.
FilePermissions permissions_of_files(const GitDirectories& git) {
  constexpr std::size_t kMost = 1000;
  // Files with the same permissions, first those that can't be run.
  std::map<std::uint32_t, std::vector<std::string>> groups[2];
  FilePermissions permissions;
  visit_index(git.own, [&](const IndexedFile& it) {
    const std::uint32_t mode = look_at(git.top / it.name).stx_mode;
    if (!S_ISREG(mode)) return true;
    groups[(mode & S_IXUSR) != 0][mode & 07777].push_back(it.name);
    // Of one that git is to overlook it doesn't tell later whether that could be run.
    if (it.is_marked && is_utf8(it.name)) permissions.others.emplace(it.name, mode & 07777);
    return true;
  });
  for (const bool can_run : {false, true}) {
    const auto& group = groups[can_run];
    if (group.empty()) continue;
    // Of groups with equally many files the first wins, which is the one with the lowest mode.
    const std::uint32_t usual =
        std::ranges::max_element(group, {}, [](const auto& it) { return it.second.size(); })->first;
    (can_run ? permissions.program : permissions.plain) = usual;
    // First those that fewer may read.
    for (const auto& [mode, paths] : group) {
      if (mode == usual) continue;
      for (const std::string& path : paths) {
        // Marked files, added during the visit, count towards this limit too.
        if (permissions.others.size() >= kMost) return permissions;
        if (is_utf8(path)) permissions.others.emplace(path, mode);
      }
    }
  }
  return permissions;
}

}  // namespace brask
