// What the turns that go have done to the files of a workspace, and how to take it back. Both ways
// of going back ask here.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/review/review_store.h"
#include "changes/review/turn_steps.h"
#include "changes/rewind/checkpoint_files.h"
#include "changes/rewind/turn_cut.h"

namespace brask {

// What a file held that the user may still decide on.
struct KeptContent {
  std::filesystem::path blob;            // empty where there was no file
  std::optional<std::string> link = {};  // where it led, if it was a link
  bool is_executable = false;
};

struct RetiredWork {
  std::filesystem::path workspace;  // without links
  // What the workspace was like right before the first of the turns, at the boundaries that
  // followed, and now. Empty where there are no checkpoints.
  std::vector<CheckpointSnapshot> moments = {};
  // When tools ran that may change files without a word.
  struct Span {
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    // Whether what was done meanwhile to edited files is among the edits.
    bool is_watched = false;
  };
  std::vector<Span> unseen = {};
  // The edits of the turns by their files, in order; and those of other chats.
  std::map<std::string, std::vector<TurnStep>> edits = {};
  std::map<std::string, std::vector<TurnStep>> others = {};
  std::map<std::string, std::vector<KeptContent>> kept = {};
  // The first edits of files elsewhere, which only the user takes back.
  std::map<std::string, TurnStep> elsewhere = {};

  // Adds the checkpoints of the turns, in order.
  void add(const std::vector<TurnCheckpointRecord>& checkpoints);
  // Adds what a review has on record since the moment `since`.
  void add(const OpenReview& review, const std::string& session_id, const TurnCut& cut,
           std::uint64_t since);
  // All files that edits of the turns are about.
  std::vector<std::string> edited() const;
};

// Where in the workspace a recorded path leads. Nothing when it is elsewhere, or in git's own
// files: those are for the user to look after.
std::optional<std::filesystem::path> place_in(const std::filesystem::path& workspace,
                                              const std::filesystem::path& recorded);

// A file that the turns have changed.
struct RetiredFile {
  // What it was before: as the checkpoint of that moment has it, or as their first edit has found
  // it.
  std::optional<std::size_t> moment;
  const TurnStep* found = nullptr;
  // Whether somebody else has changed it as well.
  bool is_others_between = false;
  bool is_others_since = false;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  // Files that held the same before this one was there, at the moment `moved_at`: it may be one of
  // them.
  std::vector<std::string> moved_from = {};
  std::size_t moved_at = 0;
};

// By their paths from the top of the workspace. An edit counts, and so does what has changed
// between two moments while a tool ran that tells of no file. What another chat has on record is
// not theirs, unless the file was also changed beside those edits while such a tool ran; and
// neither is what was last changed while none ran.
std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work);

// Files that may have changed while those tools ran, or since, and of which there is no checkpoint.
FilePaths unseen_changes(const RetiredWork& work);

}  // namespace brask
