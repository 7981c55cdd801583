// BetweenMoments: what git finds between the checkpoints of the work that goes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/rewind/retired_work.h"

namespace brask {

// How a file at one moment differs from what it was at another.
struct MomentChange {
  std::string before, after;  // git's ids of the texts; empty where there is no file
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
};
// By the paths of the files.
using Differences = std::map<std::string, MomentChange, std::less<>>;

// Moments are named by their places in `RetiredWork::moments`, which stays as it is meanwhile.
class BetweenMoments {
 public:
  explicit BetweenMoments(const RetiredWork& work);

  std::size_t last() const { return work_.moments.size() - 1; }
  std::uint64_t time(std::size_t moment) const { return work_.moments[moment].captured_at_ms; }
  // Since when others may have written what the checkpoint of that moment doesn't have.
  std::uint64_t begin(std::size_t moment) const { return work_.moments[moment].whole_until(); }

  // Whether the checkpoint of that moment has left out anything.
  bool has_gaps(std::size_t moment) const { return !told_[moment].left_out.empty(); }

  // Whether the checkpoint of that moment says nothing of the file.
  bool leaves_out(std::size_t moment, const std::string& path) const;

  // What has changed from `at` to `next`, of files that neither checkpoint has left out. If there
  // are moments in between, only files that the one after `at` has left out. Throws GitError.
  const Differences& differences(std::size_t at, std::size_t next);

  // Files that were at the first place at that moment and at the second by the next, with the same
  // text. Where several places have it, the name of the file tells.
  std::vector<FileMove> moves(std::size_t at);

  // What the checkpoint of that moment has of a file that wasn't as committed; else null.
  const CheckpointFileRecord* record(std::size_t moment, const std::string& path) const;

  // When the file became what it was at that moment. Nothing when nobody knows it any more.
  std::optional<std::uint64_t> changed_at(const std::string& path, std::size_t moment) const;

 private:
  const RetiredWork& work_;
  std::optional<CheckpointTrees> trees_;  // of all moments
  struct Told {
    // Folders as well, with "/" at the end: the checkpoint may have some of their files all the
    // same.
    FilePaths left_out;
    std::map<std::string_view, const CheckpointFileRecord*> files;
  };
  std::vector<Told> told_;  // by moment
  std::map<std::pair<std::size_t, std::size_t>, Differences> differences_;
};

}  // namespace brask
