// BroughtByGit: what a pull, merge or rebase has made of files between two moments. That is the
// doing of others, whoever called it.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/git/history_log.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/rewind/timeline.h"

namespace brask {

class BroughtByGit {
 public:
  // `now` tells whether a merge or the like that was under way has brought anything: what no commit
  // has concluded hasn't.
  BroughtByGit(const HistoryLog& log, const CheckpointSnapshot& from, const CheckpointSnapshot& to,
               const CheckpointSnapshot& now);

  // A command that calls git changes a file in three steps: from what it held to what the commit
  // had, from there to what has come, and on. Only the second is the doing of others. Adds the
  // first two on the way to `next`, if git has changed the file, and gives where they have led.
  FileThen add_steps(std::vector<FileStep>& steps, FileThen now, const FileThen& next, Doer by);

  // Whether the file has come with it, or gone.
  bool has_come_or_gone(const std::string& path) const { return has(path, false); }
  // Whether it was there before and after, and was changed.
  bool has_changed(const std::string& path) const { return has(path, true); }
  FilePaths changed() const;  // all of these
  // Those that it has given other names, by the new ones.
  const std::map<std::string, std::string>& renamed() const { return renamed_; }
  // Files that others have changed, and where whoever merged that has left nothing of it, or had to
  // settle a conflict.
  const FilePaths& settled() const { return settled_; }

 private:
  struct Change {
    FileThen before, after;

    bool is_of_one_file() const { return before.exists() && after.exists(); }
  };
  // By the old and the new names. Where a file has another one, it's there by either alone as well:
  // it may not have followed.
  using Changes = std::map<std::pair<std::string, std::string>, Change>;

  void add(const std::filesystem::path& workspace, const HistoryJump& jump);
  bool has(const std::string& path, bool is_of_one_file) const;

  std::vector<Changes> jumps_;
  std::map<std::string, std::string> renamed_;
  FilePaths settled_;
  // Files that git had in its index in the middle of a merge or the like, at both moments.
  FilePaths half_merged_before_, half_merged_after_;
  // Git's ids of all files in the commit at the end, where it was in the middle of that.
  std::map<std::string, std::string> committed_;
  Doer come_by_ = {};
};

// All files that it has changed between these moments. Throws GitError.
FilePaths brought_between(const CheckpointSnapshot& from, const CheckpointSnapshot& to);

}  // namespace brask
