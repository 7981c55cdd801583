/*
 * Puts a repository in order after git or the machine stopped midway: linked trees half made,
 * locks that nobody holds, empty refs, and files that lost their text. remove_crash_remains goes
 * through refs, trees and locks in that order, while bring_back_texts only refills emptied files,
 * under a lock. Trees and locks are touched once is_abandoned has waited and looked twice for a
 * running git. A TreeInTheMaking keeps a record on disk while a tree is made, and a record left
 * over from a stopped process tells mend_tree whose files it may delete. keep_records_in has to
 * come first, since without a folder no record is written.
 */
#include "base/git/crash_remains.h"

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <system_error>
#include <vector>

#include "base/async/wait.h"
#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/files/change_time.h"
#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/own_place.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/apart_tree.h"
#include "base/git/git_index.h"
#include "base/git/linked_tree.h"
#include "base/git/parked.h"
#include "base/git/run_git.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Links are neither visited nor followed, because symlink_status tells of the link itself. So the
// walk can't leave the directory by a link further down.
void visit_files(const fs::path& directory, const std::function<void(const fs::path&)>& visit) {
  for (const fs::path& entry : entries_in(directory)) {
    std::error_code error;
    const fs::file_type type = fs::symlink_status(entry, error).type();
    if (type == fs::file_type::directory) visit_files(entry, visit);
    if (type == fs::file_type::regular) visit(entry);
  }
}

// Whether git runs in one of the working trees of a repository, whoever has started it.
bool is_git_at_work(const fs::path& shared) {
  // Goes by the working directory of each process named "git", so one in a subfolder of a tree or
  // in the shared directory counts too.
  std::vector<fs::path> places = linked_trees(shared);
  places.push_back(shared);
  if (const auto first = first_tree(shared)) places.push_back(*first);
  return std::ranges::any_of(entries_in("/proc"), [&](const fs::path& process) {
    if (trim(readable_file(process / "comm").value_or("")) != "git") return false;
    std::error_code error;
    const fs::path at = fs::read_symlink(process / "cwd", error);
    if (error) return error == std::errc::permission_denied;  // another user's
    return std::ranges::any_of(places, [&](const fs::path& it) { return is_within(at, it); });
  });
}

// Whether nobody is left who could go on with what is at a path.
bool is_abandoned(const fs::path& shared, const fs::path& path, Duration age) {
  // A change time of zero gives nothing to compare later, so such a path never counts as
  // abandoned.
  const std::uint64_t changed = change_time(path);
  if (changed == 0 || is_git_at_work(shared)) return false;
  // With an age of 10 s and a change 4 s ago this waits another 6 s. If the clock was set back,
  // the change seems to lie ahead, `seen` is negative, and the minimum keeps the wait at 10 s.
  const auto seen =
      std::chrono::milliseconds(unix_milliseconds() - static_cast<std::int64_t>(changed));
  sleep_for(std::min<Duration>(age, age - seen));  // somebody may have set the clock back
  return change_time(path) == changed && !is_git_at_work(shared);
}

// Git itself locks a new tree until it is done with that.
bool is_being_made(const fs::path& tree) {
  return trim(readable_file(tree / "locked").value_or("")) == "initializing";
}

// Until it knows the commit of a new tree git writes zeros, and the index when all files are there.
bool has_files(const fs::path& tree) {
  // A HEAD of zeros alone, or none, means no commit yet. "ref: refs/heads/x" has other characters
  // and passes, but only once the tree is no longer locked as initializing.
  return fs::exists(tree / "index") ||
         (!is_being_made(tree) &&
          readable_file(tree / "HEAD").value_or("").find_first_not_of("0\n") != std::string::npos);
}

fs::path& records() {
  // Never deleted, so that it can still be used while other static objects are destroyed.
  static auto& directory = *new fs::path;
  return directory;
}

std::optional<fs::path> record_of(const fs::path& top) {
  for (const fs::path& record : entries_in(records())) {
    // The whole text has to match, so a record cut short by a crash names no tree.
    if (readable_file(record) == top.native()) return record;
  }
  return std::nullopt;
}

// The files of a new tree of ours that git has written so far.
void remove_new_files(const fs::path& shared, const fs::path& tree, const fs::path& top) {
  const Output listed =
      run_git(shared, {"--git-dir=" + tree.native(), "ls-tree", "-r", "-z", "--name-only", "HEAD"});
  std::error_code is_in_use;  // by something else
  for (const std::string_view name : split_records(listed.text)) {
    // fs::remove takes away a link itself and not what it leads to, so links that belong to the
    // commit go as well.
    fs::path place = own_place(top, fs::path(name).parent_path()) / fs::path(name).filename();
    // For "a/b/c.txt" the loop then tries "a/b" and "a", and ends at the first folder that still
    // holds something, or at the top.
    fs::remove(place, is_in_use);
    while ((place = place.parent_path()) != top && fs::remove(place, is_in_use)) continue;
  }
}

// An unfinished tree is either completed or taken back. If git had got as far as its files, only
// the "locked" file goes and a missing commondir is written again. Otherwise git's folder for the
// tree is removed, and what lies in the working tree only if a record shows that we were making
// it.
void mend_tree(const fs::path& shared, const fs::path& tree, Duration age) {
  const fs::path common = tree / "commondir", apart = shared / kApart / tree.filename();
  const fs::path mark(trim(readable_file(tree / "gitdir").value_or("")));
  if (mark.empty()) return;  // a folder of somebody else's, whatever names this place
  // A backup may have left it out.
  if (has_files(tree) && settings_directory(tree) == apart && !fs::exists(apart)) {
    return look_after_apart_tree(mark.parent_path());
  }
  // Reads the disk at each call, since git may go on between them.
  const auto is_whole = [&] {
    return has_files(tree) && !is_being_made(tree) && !readable_file(common).value_or("").empty();
  };
  // Git may have finished it before anybody looked whether it's at work.
  if (is_whole() || !is_abandoned(shared, tree, age) || is_whole()) return;
  const bool was_made = has_files(tree);
  const bool is_known = !readable_file(common).value_or("").empty();
  log_warning("git", "Git was stopped while it made " + tree.string());
  if (was_made && is_being_made(tree)) fs::remove(tree / "locked");
  if (was_made && is_known) return;
  if (was_made) {
    // A tree that is set apart has its own folder under kApart and must lead there again, or it
    // would use the settings of the shared repository. All others lead two folders up, from
    // worktrees/x to the repository.
    replace_file(common, fs::exists(apart) ? apart.lexically_relative(tree).native() + "\n"
                                           : std::string("../..\n"));
    return;
  }
  const auto record = record_of(mark.parent_path());
  // The .git file must lead back to this very folder. Otherwise another tree may have taken the
  // place since, and its files would be deleted.
  if (record && readable_file(mark) == "gitdir: " + tree.native() + "\n") {
    remove_new_files(shared, tree, mark.parent_path());
    fs::remove(mark);
    std::error_code is_in_use;
    // Without remove_all this fails on a folder that isn't empty, so files that git didn't write
    // there stay.
    fs::remove(mark.parent_path(), is_in_use);
  }
  fs::remove_all(tree);
  // Comes last, so that after another stop in between the record still allows the rest to be
  // removed.
  if (record) fs::remove(*record);
}

struct LostText {
  std::string id;
  std::uint32_t size = 0;
};

// The files in a working tree that have lost what git has written there, but for whole blocks of
// the disk, and what that was. Git notes in its index when that was and how much, and these
// still have the same times. Stopped before that, it leaves the index `locked`, and files that were
// made anew since.
std::map<std::string, LostText> emptied_files(const GitDirectories& tree, const Facts& locked) {
  const auto is_made_since = [&](const Facts& file) {
    return locked.stx_btime.tv_sec != 0 && moment_of(file.stx_btime) >= moment_of(locked.stx_btime);
  };
  std::map<std::string, LostText> texts;
  visit_index(tree.own, [&](const IndexedFile& it) {
    const Facts file = it.is_regular() ? look_at(tree.top / it.name) : Facts();
    // The index has room for only 32 bits of the inode number, so the file's is cut to the same
    // width.
    const bool is_as_noted = moment_of(file.stx_ctime) == it.changed &&
                             moment_of(file.stx_mtime) == it.written &&
                             static_cast<std::uint32_t>(file.stx_ino) == it.inode;
    constexpr std::uint64_t kBlock = 512;
    // Of 1300 bytes, 0, 512 or 1024 may be left after a power cut. A file of 700 was changed by
    // somebody and is left alone.
    const bool is_cut = file.stx_size < it.size && file.stx_size % kBlock == 0;
    if (is_cut && (is_as_noted || (file.stx_size == 0 && is_made_since(file)))) {
      texts[it.name] = {to_hex(it.id), it.size};
    }
    return true;
  });
  return texts;
}

void fill_emptied_files(const GitDirectories& tree) {
  const Facts lock = look_at(tree.own / "index.lock");
  // While git holds the lock, a new empty file may be one that it's just writing. Empty facts then
  // have emptied_files go by the noted times alone.
  const bool is_held = lock.stx_btime.tv_sec != 0 && is_git_at_work(tree.shared);
  const auto emptied = emptied_files(tree, is_held ? Facts() : lock);
  for (auto file = emptied.begin(); file != emptied.end();) {
    constexpr std::size_t kAtOnce = 64 << 20;
    std::string ids;
    std::size_t size = 0;
    auto last = file;
    // The size is checked before a file is added, so each round takes at least one, and a file
    // above 64 MiB still gets its turn.
    for (; last != emptied.end() && size < kAtOnce; ++last) {
      ids.append(last->second.id) += '\n';
      size += last->second.size;
    }
    // Git ends at a damaged object, and is asked again for those behind it.
    const Output told = run_git(tree.top, {"cat-file", "--batch"}, {.input = ids});
    auto texts = split_objects(told.text);
    // Keeps the loop going. If the third of five objects is damaged, git tells two, and the next
    // round begins with the third and may tell nothing: this empty entry has it reported and
    // passed over, and the fourth comes next.
    if (texts.empty()) texts.emplace_back();
    for (auto text = texts.begin(); text != texts.end() && file != last; ++file, ++text) {
      const auto& [name, lost] = *file;
      const std::string place = (tree.top / name).string();
      attempt("git", "A power cut has emptied " + place, [&] {
        // Nobody has asked for the programs that the repository names, such as those of Git LFS.
        if (!*text || (*text)->size() != lost.size) {
          throw Failure("Only \"git checkout\" brings it back");
        }
        replace_file(own_place(tree.top, name), **text);
        log_warning("git", "A power cut had emptied " + place);
      });
    }
  }
}

void remove_locks(const fs::path& shared, Duration age) {
  std::vector<fs::path> locks = {shared / "index.lock", shared / "packed-refs.lock",
                                 shared / "refs/stash.lock"};
  for (const char* ours : {"refs/brask", "refs/heads/brask", "refs/heads/brask-work"}) {
    visit_files(own_place(shared, ours), [&](const fs::path& file) {
      if (file.extension() == ".lock") locks.push_back(file);
    });
  }
  // Of the linked trees only those set apart are looked at here, as their folders in "worktrees"
  // have the same names.
  for (const fs::path& apart : entries_in(own_place(shared, kApart))) {
    locks.push_back(apart / "refs/stash.lock");
    for (const char* name : {"index.lock", "HEAD.lock"}) {
      locks.push_back(own_place(shared, "worktrees" / apart.filename()) / name);
    }
  }
  for (const fs::path& lock : locks) {
    own_place(shared, lock.lexically_relative(shared));
    if (!is_abandoned(shared, lock, age)) continue;
    log_warning("git", "Nobody holds " + lock.string() + " any more");
    if (lock.filename() == "index.lock") {
      const fs::path own = lock.parent_path();
      const auto top = own == shared ? first_tree(shared) : linked_top(own);
      const auto tree = top ? git_directories(*top) : std::nullopt;
      std::error_code error;
      // Has to happen before the lock is removed, because its time of birth tells which empty
      // files git had made since.
      if (tree && fs::equivalent(tree->own, own, error)) fill_emptied_files(*tree);
    }
    fs::remove(lock);
  }
}

}  // namespace

TreeInTheMaking::TreeInTheMaking(const fs::path& top) {
  // record_ stays empty then, and the destructor has nothing to remove.
  if (records().empty()) return;
  record_ = records() / new_hex_id();
  replace_file(record_, fs::weakly_canonical(top).native(), {kOwnerOnly});
}

// Also runs when making the tree fails with an exception. Only a process that is stopped outright
// leaves its record behind.
TreeInTheMaking::~TreeInTheMaking() {
  std::error_code ignored;
  if (!record_.empty()) fs::remove(record_, ignored);
}

void TreeInTheMaking::keep_records_in(const fs::path& directory) {
  attempt("git", "Nobody notes which working trees are unfinished", [&] {
    make_private_directory(directory);
    records() = directory;
  });
}

void remove_empty_files(const fs::path& directory) {
  visit_files(directory, [](const fs::path& file) {
    // Git creates locks and temporary files empty and fills them later, so emptiness says nothing
    // about these.
    const bool is_being_written =
        file.extension() == ".lock" || file.filename().native().starts_with("tmp_");
    std::error_code error;
    if (!is_being_written && fs::file_size(file, error) == 0 && !error && fs::remove(file, error)) {
      log_warning("git", "A power cut has left nothing of " + file.string());
    }
  });
}

void bring_back_texts(const fs::path& inside) {
  std::error_code error;
  const fs::path place = fs::canonical(inside, error);
  const auto git = error ? std::nullopt : git_directories(place);
  if (!git) return;
  std::vector<fs::path> trees = linked_trees(git->shared);
  if (const auto first = first_tree(git->shared)) trees.push_back(*first);
  for (const fs::path& top : trees) {
    const auto tree = git_directories(top);
    // A path may by now belong to a repository around it, whose files would be taken for those of
    // this tree.
    if (!tree || tree->top != top) continue;
    attempt("git", "Files may be empty in " + top.string(), [&] {
      // A first look without the lock spares trees that lost nothing. fill_emptied_files looks
      // again under the lock, since files may have changed in between.
      if (emptied_files(*tree, look_at(tree->own / "index.lock")).empty()) return;
      const LockedFiles alone = lock_for_git(top, true);
      fill_emptied_files(*tree);
    });
  }
}

// Trees come before locks, because refilling files runs git in a tree, and git needs its commondir
// to find the objects. An exception that gets here ends the remaining steps and is only logged.
void remove_crash_remains(const fs::path& inside, Duration age) try {
  std::error_code error;
  const fs::path place = fs::canonical(inside, error);
  const auto git = error ? std::nullopt : git_directories(place);
  if (!git) return;
  const fs::path shared = fs::canonical(git->shared);
  remove_empty_files(own_place(shared, "refs/brask"));
  for (const fs::path& tree : entries_in(own_place(shared, "worktrees"))) {
    if (fs::is_directory(fs::symlink_status(tree))) mend_tree(shared, tree, age);
  }
  remove_locks(shared, age);
  find_newest_parked(shared);
} catch (const std::exception& failure) {
  log_warning("git", "Git may refuse " + inside.string() + ": " + failure.what());
}

}  // namespace brask
