// What is known of a workspace at the beginning or the end of an agent's turn. What its files held
// is in the user's last commit, and in a git repository of ours where it differed from that.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/history/session_entry.h"
#include "base/json/record.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/staged_files.h"

namespace brask {

using TurnCheckpointBoundary = CheckpointPort::Boundary;

// When the machine has started, by the clock as it stands: another time, once somebody puts that.
std::int64_t started_at_ms();
// It's as inexact, in milliseconds, while nobody does.
inline constexpr std::int64_t kStartInexact = 200;

enum class TurnWorkspaceCheckpointQuality {
  exact,
  tracked_only,  // some paths were left out
  unavailable,
};
constexpr auto words(TurnWorkspaceCheckpointQuality) {
  return std::array{"exact", "trackedOnly", "unavailable"};
}

// A file that isn't as the current commit has it.
struct CheckpointFileRecord {
  static constexpr std::uint32_t kPlain = 0100644, kProgram = 0100755, kLink = 0120000;

  std::string path;
  // Of its bytes on disk, which is not always what git would commit.
  std::optional<std::string> sha256;
  std::optional<std::string> blob_oid;
  std::uint64_t bytes = 0;
  std::uint32_t mode = 0;                         // as git has it
  std::optional<std::uint32_t> permissions = {};  // as the disk had them
  std::uint64_t changed_at_ms = 0;                // when it was last written, moved or replaced
  std::string identity = {};                      // see file_identity()
  bool untracked = false;
  bool deleted = false;
  // What was staged of it, as "100644 {id}"; none where the index had what the commit has.
  std::optional<std::string> staged = {};
  bool in_conflict = false;

  // What git's index had of it, as Index::of() tells it.
  std::string in_index() const { return in_conflict ? Index::kConflict : staged.value_or(""); }

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("sha256", it.sha256);
    f("blobOid", it.blob_oid);
    f("bytes", it.bytes);
    f("mode", it.mode);
    f("permissions", it.permissions);
    f("changedAtMs", it.changed_at_ms, omit_if(it.changed_at_ms == 0));
    f("identity", it.identity, omit_if(it.identity.empty()));
    f("untracked", it.untracked);
    f("deleted", it.deleted);
    f("staged", it.staged);
    f("inConflict", it.in_conflict, omit_if(!it.in_conflict));
  }
};

// A file or a directory that was left out.
struct CheckpointOmission {
  static constexpr const char* kLink = "symlink_not_captured";

  std::string path;
  std::string reason;

  bool is_link() const { return reason == kLink; }  // one has no files, as a folder may

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("reason", it.reason, required);
  }
};

// With which permissions files come back that somebody has removed.
struct FilePermissions {
  // As most files have them that can't be run, and that can; 0 when there are none.
  std::uint32_t plain = 0;
  std::uint32_t program = 0;
  std::map<std::string, std::uint32_t> others;  // of files that have them in another way

  std::optional<std::uint32_t> of(const std::string& path, bool is_program) const {
    if (const auto own = others.find(path); own != others.end()) return own->second;
    const std::uint32_t usual = is_program ? program : plain;
    return usual == 0 ? std::nullopt : std::optional(usual);
  }

  static void fields(auto& f, auto& it) {
    f("plain", it.plain);
    f("program", it.program);
    f("others", it.others, omit_if(it.others.empty()));
  }
};

// What a checkpoint has of single files and names. Where this is long it lies in a file of its own;
// see file_lists.h.
struct CheckpointLists {
  std::vector<CheckpointFileRecord> files = {};
  // Of all other files, if anybody has looked.
  std::optional<FilePermissions> permissions = {};
  // Where each branch and each tag stood, if anybody has looked.
  std::map<std::string, std::string> branches = {}, tags = {};

  static void fields(auto& f, auto& it) {
    f("files", it.files);
    f("permissions", it.permissions);
    f("branches", it.branches, omit_if(it.branches.empty()));
    f("tags", it.tags, omit_if(it.tags.empty()));
  }
};

struct CheckpointSnapshot : CheckpointLists {
  std::uint32_t schema_version = 1;
  std::string workspace_path;
  TurnWorkspaceCheckpointQuality quality = TurnWorkspaceCheckpointQuality::unavailable;
  std::optional<std::string> git_head;
  std::optional<std::string> git_branch;
  // What git had begun there and not ended, as "merge {commit}"; see git_then.h. Earlier versions
  // didn't note that.
  std::vector<std::string> under_way = {};
  std::optional<std::string> checkpoint_commit;
  std::optional<std::string> checkpoint_ref;
  // The repository of ours that has this commit. Earlier versions put one with all files into the
  // project.
  std::optional<std::string> store = {};
  std::optional<std::string> head_tree = {};  // of the user's commit
  std::optional<std::string> index_digest =
      {};  // the commit's tree, or the user's if all is in that
  // Where the workspace is only a part of this working tree, `files` tell what was staged there,
  // and no more.
  std::string tree = {};
  std::optional<std::vector<std::string>> parked = {};  // by "git stash"; see base/git/parked.h
  bool has_files_aside = false;                         // and all lists
  std::vector<CheckpointOmission> omissions;
  // What git is to ignore, so that nothing of it is kept. Empty when that is too much.
  std::vector<std::string> ignored;
  std::optional<std::string> unavailable_reason;
  std::uint64_t captured_at_ms = static_cast<std::uint64_t>(unix_milliseconds());
  // When the look at the files began. Earlier versions didn't note that.
  std::uint64_t looked_at_ms = 0;
  std::int64_t started_at_ms = brask::started_at_ms();
  std::string repository = {};  // the user's; the index of the session has it

  // Which tree has the files that aren't among those of the snapshot.
  const std::optional<std::string>& committed() const {
    return store ? head_tree : checkpoint_commit;
  }
  // The working tree whose index it knows; empty when there is none.
  const std::string& index_of() const { return checkpoint_commit ? workspace_path : tree; }
  // All that was written until then is in here. What was saved while the files were looked at may
  // not be.
  std::uint64_t whole_until() const { return looked_at_ms > 0 ? looked_at_ms : captured_at_ms; }

  static void fields(auto& f, auto& it) {
    f("schemaVersion", it.schema_version, required);
    f("workspacePath", it.workspace_path, required);
    f("quality", it.quality, required);
    f("gitHead", it.git_head);
    f("gitBranch", it.git_branch);
    f("underWay", it.under_way, omit_if(it.under_way.empty()));
    f("checkpointCommit", it.checkpoint_commit);
    f("checkpointRef", it.checkpoint_ref);
    f("store", it.store, omit_if(!it.store));
    f("headTree", it.head_tree, omit_if(!it.head_tree));
    f("indexDigest", it.index_digest);
    CheckpointLists::fields(f, it);
    f("treePath", it.tree, omit_if(it.tree.empty()));
    f("parked", it.parked, omit_if(!it.parked));
    f("filesAside", it.has_files_aside, omit_if(!it.has_files_aside));
    f("omissions", it.omissions);
    f("ignored", it.ignored, omit_if(it.ignored.empty()));
    f("unavailableReason", it.unavailable_reason);
    f("capturedAtMs", it.captured_at_ms, required);
    f("lookedAtMs", it.looked_at_ms, omit_if(it.looked_at_ms == 0));
    f("startedAtMs", it.started_at_ms);
  }
};

// Which moment of which session a checkpoint is of.
struct CheckpointMoment {
  std::string session_id;
  std::string turn_id;
  std::uint32_t turn_index = 0;  // as the turn is stored, from 0
  TurnCheckpointBoundary boundary{};
  std::string workspace_id;
};

struct TurnCheckpointRecord : CheckpointMoment {
  std::string checkpoint_id;
  // These two are those of the snapshot.
  std::uint64_t captured_at_ms = 0;
  std::string workspace_path;
  CheckpointSnapshot snapshot;
  // Whether the review has noted since when tools of the turn ran. Earlier versions didn't.
  bool notes_tools = false;
  std::uint64_t unchanged_until_ms = 0;  // when all was seen to be like that once more
  std::uint32_t schema_version = 1;

  static TurnCheckpointRecord of(std::string id, const CheckpointMoment& moment,
                                 CheckpointSnapshot snapshot) {
    return {moment,
            std::move(id),
            snapshot.captured_at_ms,
            snapshot.workspace_path,
            std::move(snapshot),
            true};
  }

  static void fields(auto& f, auto& it) {
    f("schemaVersion", it.schema_version, required);
    f("checkpointId", it.checkpoint_id, required);
    f("sessionId", it.session_id, required);
    f("turnId", it.turn_id, required);
    f("turnIndex", it.turn_index, required);
    f("boundary", it.boundary, required);
    f("capturedAtMs", it.captured_at_ms, required);
    f("workspaceId", it.workspace_id, required);
    f("workspacePath", it.workspace_path, required);
    // For whoever doesn't look into the snapshot.
    f("quality", it.snapshot.quality, required);
    f("gitHead", it.snapshot.git_head);
    f("checkpointCommit", it.snapshot.checkpoint_commit);
    f("checkpointRef", it.snapshot.checkpoint_ref);
    f("snapshot", it.snapshot);
    f("notesTools", it.notes_tools, omit_if(!it.notes_tools));
    f("unchangedUntilMs", it.unchanged_until_ms, omit_if(it.unchanged_until_ms == 0));
  }
};

// All checkpoints of a session, in the order of their moments.
struct CheckpointIndex {
  static constexpr std::uint32_t kVersion = 1;

  std::uint32_t schema_version = kVersion;
  std::string session_id;
  std::vector<TurnCheckpointRecord> checkpoints;
  // Those that hold references for the session, ours and the user's. They outlive working trees.
  std::vector<std::string> repositories;

  static void fields(auto& f, auto& it) {
    f("schemaVersion", it.schema_version, required);
    f("sessionId", it.session_id, required);
    f("checkpoints", it.checkpoints);
    f("repositories", it.repositories, omit_if(it.repositories.empty()));
  }
};

}  // namespace brask
