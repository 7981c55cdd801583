#include "base/files/watch.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <map>
#include <set>
#include <unordered_map>
#include <utility>

#include "base/async/descriptor.h"
#include "base/async/fair_guarded.h"
#include "base/async/task.h"
#include "base/files/directory_tree.h"
#include "base/files/inotify_events.h"

namespace brask {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr std::size_t kMostPaths = 1000;

// A caller may have to wait that long for the one before it.
constexpr milliseconds kTurn(2);
// Bounds what a busy writer costs. The kernel has room for 16,384 events meanwhile.
constexpr milliseconds kPause(10);
constexpr seconds kRetry(30);

// IN_MOVE_SELF is for the roots, since nobody hears what happens above them.
constexpr std::uint32_t kHeard = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_MODIFY |
                                 IN_CLOSE_WRITE | IN_ATTRIB | IN_MOVE_SELF | IN_ONLYDIR |
                                 IN_DONT_FOLLOW | IN_EXCL_UNLINK;

// Which directory is at a path; zeros for none.
using Identity = std::pair<dev_t, ino_t>;
Identity identity_of(const std::string& path) {
  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) return {};
  return {status.st_dev, status.st_ino};
}

// Whether others may write there without this machine hearing of it.
bool is_shared(const std::string& directory) {
  constexpr std::array<std::uint32_t, 11> kShared = {
      AFS_FS_MAGIC,     AFS_SUPER_MAGIC,  CEPH_SUPER_MAGIC, CIFS_SUPER_MAGIC,
      CODA_SUPER_MAGIC, FUSE_SUPER_MAGIC, NFS_SUPER_MAGIC,  OCFS2_SUPER_MAGIC,
      SMB2_SUPER_MAGIC, SMB_SUPER_MAGIC,  V9FS_MAGIC};
  struct statfs status;
  return ::statfs(directory.c_str(), &status) == 0 &&
         std::ranges::count(kShared, static_cast<std::uint32_t>(status.f_type)) > 0;
}

// Whether we can't get at anything in a directory. The one above it tells when that changes.
bool is_closed(const std::string& directory) {
  return ::faccessat(AT_FDCWD, directory.c_str(), X_OK, AT_EACCESS) != 0 && errno == EACCES;
}

// The paths of the directories that are watched, by the kernel's number of each watch.
class Watches {
 public:
  // The latest word counts: the directory of a known number may have moved, and another one
  // may have come to a known path.
  void add(int number, const std::string& path) {
    remove(number);
    const auto [at, is_new] = numbers_.try_emplace(path, number);
    if (!is_new) paths_.erase(std::exchange(at->second, number));
    paths_[number] = &at->first;
  }

  void remove(int number) {
    const auto found = paths_.find(number);
    if (found == paths_.end()) return;
    numbers_.erase(*found->second);
    paths_.erase(found);
  }

  // Forgets a directory and those below it. The kernel still has the watches: they are told
  // apart when one of them speaks up, or get their new path when they are found again.
  void forget(const std::string& path) {
    if (const auto it = numbers_.find(path); it != numbers_.end()) remove(it->second);
    const auto [first, last] = all_below(numbers_, path);
    for (auto it = first; it != last; ++it) paths_.erase(it->second);
    numbers_.erase(first, last);
  }

  const std::string* path_of(int number) const {
    const auto found = paths_.find(number);
    return found == paths_.end() ? nullptr : found->second;
  }

  bool has(const std::string& path) const { return numbers_.contains(path); }

 private:
  std::map<std::string, int> numbers_;
  std::unordered_map<int, const std::string*> paths_;
};

// What those are told who don't wait for the tree.
struct Signs {
  Watched<bool>& changed;             // take() has something new
  Watched<bool> unfinished;           // there are new directories to be watched
  std::atomic<bool> complete = true;  // all of them can be
};

// All that is watched, and what has changed there.
//
// Two rules make up for all that can happen between an event and its reading. A directory is
// watched before it is listed. And what is new is told when all of it is watched, and by every
// take() until then; so it doesn't matter what was missed before.
struct Tree {
  struct Root {
    std::string path;
    Identity identity;
  };

  Tree(Signs& signs, std::vector<std::string> paths, WatchTree::LeavesOut leaves_out)
      : signs(signs), leaves_out(std::move(leaves_out)) {
    for (std::string& path : paths) roots.push_back({std::move(path), {}});
    start_anew();
  }

  // False when there are still new directories to be watched.
  bool look() {
    for (Root& root : roots) {
      const Identity now = identity_of(root.path);
      if (std::exchange(root.identity, now) == now) continue;
      forget(root.path);
      look_into(root.path);
    }
    read_events();
    const bool finished = watch_new(after(kTurn));
    if (signs.unfinished.get() == finished) signs.unfinished.set(!finished);
    if ((all || !paths.empty()) && !signs.changed.get()) signs.changed.set(true);
    if (finished) signs.complete = unwatched.empty();
    return finished;
  }

  TreeChanges take() {
    look();
    for (const auto& [top, directories] : unseen) tell(top);
    for (const std::string& directory : unwatched) tell(directory);
    signs.changed.set(false);

    // A directory that was told may have become a link, behind which others lie.
    for (auto it = paths.begin(); it != paths.end(); ++it) {
      const auto [first, last] = all_below(paths, *it);
      paths.erase(first, last);
    }
    const std::set<std::string> told = std::exchange(paths, {});
    return {std::exchange(all, false), {told.begin(), told.end()}};
  }

  // No more than what is there now: somebody may write all the time.
  void read_events() {
    int queued = 0;
    if (inotify) ::ioctl(inotify.get(), FIONREAD, &queued);
    while (queued > 0) {
      const ssize_t size =
          take_inotify_events(inotify.get(), [&](const inotify_event& event) { hear(event); });
      if (size <= 0) return;
      queued -= static_cast<int>(size);
    }
  }

  void hear(const inotify_event& event) {
    if (event.mask & IN_Q_OVERFLOW) return start_anew();
    if (event.mask & IN_IGNORED) return watches.remove(event.wd);
    const std::string* directory = watches.path_of(event.wd);
    if (!directory) {
      // It has moved away, which was told. If it is still of interest, it will be found again.
      ::inotify_rm_watch(inotify.get(), event.wd);
      return;
    }
    if (event.len == 0) {
      // About the directory itself, as the one above it tells too, if there is one.
      if (event.mask & IN_UNMOUNT) look_into(*directory);
      if (event.mask & IN_ATTRIB && is_root(*directory)) tell(*directory);
      return;
    }
    const bool is_directory = event.mask & IN_ISDIR;
    if (all && !is_directory) return;
    const std::string path = path_in(*directory, event.name);
    if (leaves_out && leaves_out(path, is_directory)) return;
    if (is_directory && event.mask & (IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO)) {
      forget(path);
    }
    // Whatever the event says, something else may be there by now.
    if (is_directory && !watches.has(path)) {
      look_into(path);
    } else {
      tell(path);
    }
  }

  void look_into(const std::string& directory) { unseen[directory] = {directory}; }

  void forget(const std::string& directory) {
    watches.forget(directory);
    unwatched.erase(directory);
    const auto [first, last] = all_below(unwatched, directory);
    unwatched.erase(first, last);
    // Who looks for directories from here on may not come to them.
    for (const Root& root : roots) {
      if (is_below(directory, root.path)) look_into(root.path);
    }
  }

  // After this nothing is known, and all of it is told.
  void start_anew() {
    if (!inotify) inotify = Descriptor(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    watches = {};
    unseen.clear();
    for (const Root& root : roots) look_into(root.path);
  }

  void try_again() {
    if (!inotify) start_anew();
    for (const std::string& directory : unwatched) look_into(directory);
    retry_at = after(kRetry);
  }

  // False when time has run out.
  bool watch_new(Deadline deadline) {
    while (!unseen.empty()) {
      const auto now = unseen.begin();
      auto& [top, directories] = *now;
      while (!directories.empty()) {
        if (Clock::now() >= deadline) return false;
        const std::string directory = std::move(directories.back());
        directories.pop_back();
        if (!watch(directory, directories)) unwatched.insert(directory);
      }
      tell(top);
      unseen.erase(now);
    }
    return true;
  }

  // Adds the directories in it to `found`. False when it is there, but can't be watched.
  bool watch(const std::string& directory, std::vector<std::string>& found) {
    // What is known of it may be from a time when nobody could hear that it moved.
    forget(directory);
    if (is_shared(directory)) return false;
    const int number = ::inotify_add_watch(inotify.get(), directory.c_str(), kHeard);
    if (number >= 0) {
      watches.add(number, directory);
      if (list_directory(directory, [&](std::string_view name, bool is_directory) {
            if (!is_directory) return;
            std::string path = path_in(directory, name);
            if (!leaves_out || !leaves_out(path, true)) found.push_back(std::move(path));
          })) {
        return true;
      }
    }
    return (errno == ENOENT || errno == ENOTDIR || is_closed(directory)) && !is_root(directory);
  }

  bool is_root(const std::string& path) const {
    return std::ranges::find(roots, path, &Root::path) != roots.end();
  }

  void tell(const std::string& path) {
    if (all) return;
    if (is_root(path)) return tell_all();
    paths.insert(path);
    if (paths.size() > kMostPaths) sum_up();
  }

  void tell_all() {
    paths.clear();
    all = true;
  }

  // Tells directories instead of what is in them, the deepest first. So much may change where
  // nobody cares, as in what a compiler leaves, that it must not be `all`.
  void sum_up() {
    const auto depth = [](const std::string& path) { return std::ranges::count(path, '/'); };
    while (paths.size() > kMostPaths / 2) {
      const auto deepest = depth(*std::ranges::max_element(paths, {}, depth));
      for (const std::string& path : std::exchange(paths, {})) {
        const bool stays = depth(path) < deepest;
        std::string told = stays ? path : path.substr(0, path.rfind('/'));
        if (is_root(told)) return tell_all();
        paths.insert(std::move(told));
      }
    }
  }

  Signs& signs;
  const WatchTree::LeavesOut leaves_out;
  Descriptor inotify;
  std::vector<Root> roots;
  Watches watches;
  bool all = false;  // as in TreeChanges, to be told by the next take()
  std::set<std::string> paths;
  // What is new, each with the directories in it that are still to be watched.
  std::map<std::string, std::vector<std::string>> unseen;
  std::set<std::string> unwatched;  // they can't be
  Deadline retry_at = after(kRetry);
};

}  // namespace

struct WatchTree::Impl {
  Impl(Watched<bool>& changed, std::vector<std::string> paths, LeavesOut leaves_out)
      : signs{.changed = changed}, tree(signs, std::move(paths), std::move(leaves_out)) {
    // It serves whoever comes, and not only the task that it was made in.
    const CancelShield shield;
    reader = spawn([this] { keep_up(); });
  }

  // Empties the kernel's queue before it is full, and watches what is new.
  void keep_up() {
    for (;;) {
      Deadline retry = kNever;
      int inotify = -1;
      {
        const auto now = tree.lock();
        if (!now->unwatched.empty() && Clock::now() >= now->retry_at) now->try_again();
        if (!now->look()) continue;
        if (!now->unwatched.empty()) retry = now->retry_at;
        inotify = now->inotify.get();
      }
      sleep_for(kPause);
      wait_any(ready::to_read(inotify), signs.unfinished.until(true), at(retry));
    }
  }

  Signs signs;
  FairGuarded<Tree> tree;
  Task<> reader;
};

WatchTree::WatchTree(std::vector<std::string> roots, LeavesOut leaves_out)
    : impl_(std::make_unique<Impl>(changed_, std::move(roots), std::move(leaves_out))) {}

WatchTree::~WatchTree() = default;

TreeChanges WatchTree::take() { return impl_->tree.lock()->take(); }

void WatchTree::look_again() { impl_->tree.lock()->start_anew(); }

bool WatchTree::is_complete() const { return impl_->signs.complete; }

}  // namespace brask
