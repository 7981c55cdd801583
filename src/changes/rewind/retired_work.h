// What the turns that go have done to the files of a workspace, and how to take it back. Both ways
// of going back ask here.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/file_state.h"
#include "changes/review/review_store.h"
#include "changes/review/turn_steps.h"
#include "changes/rewind/checkpoint_files.h"
#include "changes/rewind/turn_cut.h"

namespace brask {

// What a file held before or after an edit that the user may still decide on.
struct KeptState {
  std::string digest = {};  // as digest_of() has it
  std::filesystem::path blob = {};
  std::optional<std::uint32_t> mode = {};

  // Nothing where that isn't kept.
  std::optional<FileState> load() const;
};
struct KeptEdit {
  KeptState before, after;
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
  // When somebody else may have written any file in a folder, or anywhere if that is empty.
  struct Beside {
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    std::string folder = {};
  };
  std::vector<Beside> beside = {};
  std::set<std::string> sessions_beside = {};  // chats whose tools these were
  // Turns of an agent that may not tell of all its tools. What has changed meanwhile, and is on
  // nobody's record, may be its doing.
  std::vector<Span> untold = {};
  // The edits of the turns by their files, in order; and those of other chats and the user.
  std::map<std::string, std::vector<TurnStep>> edits = {};
  std::map<std::string, std::vector<TurnStep>> others = {};
  std::map<std::string, std::vector<KeptEdit>> kept = {};
  // Files that came with commits which nobody has made here meanwhile, as by a pull.
  FilePaths brought = {};
  // Files in commits that were made here meanwhile.
  FilePaths committed = {};
  // The branch, as "refs/heads/main", of a rebase that the turns have left unfinished. The last
  // moment says where the branch stands, as if there were no rebase.
  std::optional<std::string> rebased = {};
  // The first edits of files elsewhere, which only the user takes back.
  std::map<std::string, TurnStep> elsewhere = {};

  // Somebody has put the clock back since: no time says who has changed a file that no edit names.
  bool clock_went_back = false;

  // Adds the checkpoints at the boundaries of the turns, in order, and those in between.
  void add(std::vector<TurnCheckpointRecord> checkpoints,
           const std::vector<TurnCheckpointRecord>& in_turns = {}, bool tells_all = true);
  // Adds what those chats have kept of the workspace between its first moment and now. So more of
  // what others have done meanwhile is told from what the turns have.
  void add_moments_of_others(const CheckpointStore& checkpoints);
  // Adds the moment of now, which is the last.
  void add_now(CheckpointSnapshot now);
  // Adds what a review has on record since the moment `since`.
  void add(const OpenReview& review, const std::string& session_id, const TurnCut& cut,
           std::uint64_t since);
  // All files that edits of the turns are about.
  std::vector<std::string> edited() const;
  // Gives the index back what it had of files that have gone back, where the turns have staged
  // something else. A merge or a rebase that they have begun, and nobody has concluded, is over.
  // Never throws.
  void unstage(const std::vector<std::string>& files) const;
  // The commit on which the branch stood before, if it stands on another now: no commit goes back.
  std::optional<std::string> former_head() const;
};

// A recorded path as one in the workspace, whatever links are there by now. Nothing when it is
// elsewhere, or in git's own files: those are for the user to look after.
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
  // Whether a command has, so that not all that the turns did to it is among the edits.
  bool is_changed_unseen = false;
  // Whether somebody else has written it since such a tool ran, and before anything was kept: he
  // may have written around what the tool had done.
  bool is_doubtful = false;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  // Files that held the same before this one was there, at the moment `moved_at`: it may be one of
  // them.
  std::vector<std::string> moved_from = {};
  std::size_t moved_at = 0;
};

// By their paths from the top of the workspace. An edit counts, and so does what has changed
// between two moments while a tool ran that tells of no file. What another chat or the user has on
// record is not theirs, unless the file was also changed beside those edits while such a tool ran;
// and neither is what was last changed while none ran: it is doubtful if one had run right before.
// Where somebody else's tool ran at that moment as well, nobody knows.
std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work);

// Files whose last text by somebody else such a tool has removed before anything could keep it. An
// older one may come back.
FilePaths lost_texts(const RetiredWork& work);

// Files that may have changed while those tools ran, or since, and of which there is no checkpoint.
FilePaths unseen_changes(const RetiredWork& work);

// The Sparks in the folder `all` that may have changed while those tools ran, by their own folders.
// They have a way back of their own.
FilePaths changed_sparks(const RetiredWork& work, const std::filesystem::path& all);

}  // namespace brask
