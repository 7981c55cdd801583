// WatchFiles: tells what may have changed in a working tree, so that nobody has to look at
// all of it.
#pragma once

#include <chrono>
#include <filesystem>
#include <memory>

#include "base/files/watch.h"
#include "search/workspace/git_workspace.h"

namespace brask::search {

// Of files and folders. A folder stands for all that is in it.
using FileChanges = TreeChanges;

// For any number of tasks.
class WatchFiles {
 public:
  // Leaves out the storage root, and of git's own files all but those that tell what is
  // tracked and ignored, and at which commit the tree is; when one of these changes, that is
  // `all`. Folders that git ignores are left out too, unless `with_ignored`: there are often
  // more of them than of all others, and the system has only so many watches.
  WatchFiles(const GitWorkspace& workspace, const std::filesystem::path& storage_root,
             bool with_ignored = false);
  ~WatchFiles();

  // What has changed since the last call, with everything that was written before this one.
  // At first it is `all`, for some seconds in a very large tree. Whatever can't be watched is
  // told every time. With rules it's `all`, and what git ignores is read anew: some changes of that
  // can't be heard. Throws Cancelled only, and nothing is lost then.
  FileChanges take(bool with_rules = false);

  // Waits until take() has something new, or for the moment.
  void wait(std::chrono::steady_clock::time_point until);

  // Whether a folder of the working tree isn't left out, nor one around it.
  bool hears_of(const std::filesystem::path& folder) const;

  // Whether everything can be watched. If not, somebody has to look at it from time to time.
  bool is_complete() const;

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace brask::search
