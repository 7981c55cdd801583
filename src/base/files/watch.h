// WatchTree: hears what changes in directories and everywhere below them, so that nobody has
// to look at all of it again.
//
//   WatchTree tree({"/home/me/project"});
//   for (;;) {
//     wait_any(tree.changed(), jobs);
//     look_at(tree.take());
//   }
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/watched.h"

namespace brask {

struct TreeChanges {
  bool all = false;                // anything may have changed, and `paths` is empty
  std::vector<std::string> paths;  // none below another: a directory stands for all in it

  bool empty() const { return !all && paths.empty(); }
};

// For any number of tasks. What has come, gone, or been written to or given other rights counts
// as a change; what was only read doesn't. Links aren't followed.
//
// A file that is written to under another name (a hard link) is told by that name only, and
// writing to mapped memory is heard no sooner than when the file is closed.
class WatchTree {
 public:
  // True for a path that isn't to be heard of, nor is anything below it. Called on several
  // threads, one at a time.
  using LeavesOut = std::function<bool(std::string_view path, bool is_directory)>;

  // The roots are absolute paths without links, and may lie in one another.
  explicit WatchTree(std::vector<std::string> roots, LeavesOut leaves_out = nullptr);
  ~WatchTree();

  // What has changed since the last call, with everything that happened before this one. At
  // first that is `all`, as long as there are directories to get to know. What can't be
  // watched is told every time, and tried again now and then. Takes microseconds when there is
  // little to tell, and a few milliseconds at most.
  TreeChanges take();

  // To be called when something else is to be left out than before.
  void look_again();

  // The source of the moment when take() has something new.
  auto changed() const { return changed_.until(true); }

  // Whether everything can be watched. If not, changed() doesn't tell all.
  bool is_complete() const;

 private:
  struct Impl;
  Watched<bool> changed_;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace brask
