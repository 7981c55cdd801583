// What is on record of the turns that go, and of what others did to the workspace meanwhile. Both
// ways of going back collect it here; `pasts_of` (timeline.h) draws the conclusions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "changes/checkpoints/checkpoint_store.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/review_store.h"
#include "changes/rewind/turn_cut.h"
#include "changes/undo/file_state.h"
#include "changes/undo/staged.h"
#include "changes/undo/turn_steps.h"

namespace brask {

// Whose doing something is, and why nobody knows that where it's unclear.
struct Doer {
  Whose whose = Whose::others;
  const char* why = "";
};

// To be filled in this order: the checkpoints, the reviews, the moments of others, the moment of
// now. A "moment" is one of which there is a checkpoint.
struct RetiredWork {
  std::filesystem::path workspace;  // without links
  // What the workspace was like right before the first of the turns, at the boundaries that
  // followed, and now. Empty where there are no checkpoints.
  std::vector<CheckpointSnapshot> moments = {};
  // The first where the workspace is only a part of a repository: it knows just what was staged.
  std::vector<CheckpointSnapshot> staged = {};
  // When tools of the turns ran that may change files without a word, such as commands. Below they
  // are called unseen.
  std::vector<ToolSpan> unseen = {};
  std::vector<AtWork> beside = {};             // of others, by folders in the workspace
  std::set<std::string> sessions_beside = {};  // chats whose tools these were
  // Turns of an agent that may not tell of all its tools. What has changed meanwhile, and is on
  // nobody's record, may be its doing.
  std::vector<ToolSpan> untold = {};
  // The edits of the turns by their files, in order; and those of other chats and the user. What
  // has moved a file is among those at the new place.
  std::map<std::string, std::vector<TurnStep>> edits = {};
  std::map<std::string, std::vector<TurnStep>> others = {};
  // Files with the texts that edits on record have found or left, by the digests of these.
  std::map<std::string, std::filesystem::path> texts = {};
  // The first edits of files outside the workspace, by their places. Only the user takes these
  // back.
  std::map<std::string, TurnStep> elsewhere = {};

  bool has_users_steps = false;  // among those

  // Files that pulls, merges and rebases have changed since the first moment.
  FilePaths came = {};

  // What held_at() has asked git for. Moments with the same commit and the same rules for files
  // have one answer.
  using Digests = std::map<std::string, std::optional<std::string>>;
  mutable std::map<std::string, Digests> committed = {};
  mutable std::map<std::size_t, std::string> committed_at = {};  // its names there, by moments

  // Adds the checkpoints at the boundaries of the turns, in order, and those in between.
  // `tells_all` is false for agents of other programs: they may run tools and not tell of them.
  void add(std::vector<TurnCheckpointRecord> checkpoints,
           const std::vector<TurnCheckpointRecord>& in_turns = {}, bool tells_all = true);
  // Adds what those chats have kept of the workspace between its first moment and now. So more of
  // what others have done meanwhile is told from what the turns have.
  void add_moments_of_others(const CheckpointStore& checkpoints);
  // Adds the moment of now, which is the last.
  void add_now(CheckpointSnapshot now);
  // Adds what a review has on record since that time, of the session and of all others.
  void add(const OpenReview& review, const std::string& session_id, const TurnCut& cut,
           std::uint64_t since);
  // Adds that somebody else was at work in a folder, or in one around it.
  void add_beside(const std::filesystem::path& folder, std::uint64_t begin, std::uint64_t end);
  // The same of a background job, after all moments. It may only wait, as a server does, so it
  // counts in folders where files have changed while no tool of the turns ran. Where there are
  // none, one that has ended by itself may have written all that has changed meanwhile.
  void add_job_beside(const std::filesystem::path& folder, std::uint64_t begin, std::uint64_t end,
                      bool has_ended);
  // Whose doing it is what has become of a file between these times, and nobody has on record. That
  // of edited files may be there.
  Doer whose(const std::string& path, std::uint64_t begin, std::uint64_t end,
             bool is_on_record = false) const;
  // Whether an unseen tool ran between these times, or may have.
  bool ran_unseen(std::uint64_t begin, std::uint64_t end) const;
  // Whether a tool of somebody else may have written the file.
  bool ran_beside(const std::string& path, std::uint64_t begin, std::uint64_t end) const;
  // Whether somebody else has the file on record.
  bool is_on_others_record(const std::string& path, std::uint64_t begin, std::uint64_t end) const;

  // What the records have of a file when it had that digest; nothing when they lack that text, or
  // only know another file with it and a checkpoint has its own. A large file isn't read.
  std::optional<FileState> find_kept(const std::string& path, const std::string& digest,
                                     bool is_in_checkpoint) const;
  // What the file held at that moment, as digest_of() has it. Nothing when no checkpoint tells.
  // `file` is what the moment has of it, if its commit has something else.
  std::optional<std::string> held_at(std::size_t moment, const std::string& path,
                                     const CheckpointFileRecord* file) const;
};

// What a map has of a file; nothing where it doesn't know the file.
template <class Noted>
const std::vector<Noted>& of_file(const std::map<std::string, std::vector<Noted>>& all,
                                  const std::string& path) {
  static const std::vector<Noted> kNothing;
  const auto found = all.find(path);
  return found == all.end() ? kNothing : found->second;
}

}  // namespace brask
