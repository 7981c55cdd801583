// ReviewStore: the edits that agents have made in every workspace and that the user may still
// take back, on disk.
//
//   OpenReview review = reviews.open(reviews.scope_of(call.params()));
//   review.forget(id);
//   review.save();
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/living_processes.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/review/review_files.h"
#include "changes/review/review_records.h"
#include "changes/undo/undo.h"
#include "changes/undo/user_writes.h"
#include "sessions/store/session_store.h"
#include "settings/project_move.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/remote_host.h"

namespace brask {

// The workspace whose edits are meant. Where it has no id, its path stands in.
struct ReviewScope {
  std::string workspace_id;
  std::string workspace_path;                     // may be unknown
  bool is_remote = false;                         // on another machine
  std::optional<std::string> connection_id = {};  // to that machine, when it's known
  // The name of the directory that has its records, which follows from the id unless that isn't
  // known.
  std::string directory_name = {};
  std::string key() const;
};

class OpenReview;

// For any number of tasks and processes.
class ReviewStore {
 public:
  // Without `others` nothing is put back on other machines, and without `checkpoints` nobody knows
  // what was staged before an edit. All have to outlive it.
  explicit ReviewStore(SessionStore& sessions, const RemoteHosts* others = nullptr,
                       const CheckpointStore* checkpoints = nullptr)
      : directory_(sessions.workspaces().roots().user_root / "snapshots"),
        sessions_(sessions),
        others_(others),
        checkpoints_(checkpoints),
        user_writes_(sessions.workspaces().roots()),
        undos_(sessions.workspaces().roots(), others),
        processes_(sessions.workspaces().roots().user_root / "reviewing") {}

  // The workspace that a request names, by its id or its path, else that of the session.
  ReviewScope scope_of(const Json& request);
  // Whether the id is named or the path, the answer is the same: where the session's edits are, if
  // it has any.
  ReviewScope scope_of(const SessionScope& named, const std::string& session_id = {});
  // Every scope where edits in a workspace of this machine may stand: by its id, and by its path.
  std::vector<ReviewScope> scopes_of(const std::optional<std::string>& workspace_id,
                                     const std::string& workspace_path) const;

  // Of all workspaces around some files that have records, by the directories of these.
  std::map<std::filesystem::path, ReviewScope> scopes_around(
      const std::set<std::filesystem::path>& files) const;

  // While somebody holds the records of some workspaces, nobody else reads or changes them. Others
  // don't wait: a machine that takes long to answer holds up nobody but those who work on it.
  class Hold {
    friend class ReviewStore;
    std::vector<KeyedMutex<std::string>::Held> turns_;
    std::vector<FileLock> locks_;
  };
  [[nodiscard]] Hold hold(const std::vector<ReviewScope>& scopes);

  // The newest records of a workspace; empty ones when there are none. What can't be read is set
  // aside whole. Whoever holds them already says so. Throws Failure.
  [[nodiscard]] OpenReview open(const ReviewScope& scope,
                                std::shared_ptr<const Hold> held = nullptr);

  // Brings the records of a project up to date whose folder was renamed.
  void follow(const ProjectMove& move);
  // The same for a file or a folder in a project: its edits go by the new name. Never throws.
  void follow_file(const std::filesystem::path& from, const std::filesystem::path& to);

  // The session is deleted, and nobody can decide on its edits any more. What can't be removed
  // stays.
  void forget(const std::string& session_id);
  // What deleted sessions have done is forgotten some months later, and what was taken back in them
  // after some weeks. Never throws.
  void forget_deleted();

  const WorkspaceStore& workspaces() const { return sessions_.workspaces(); }
  UserWrites& user_writes() { return user_writes_; }
  const Undos& undos() const { return undos_; }
  const CheckpointStore* checkpoints() const { return checkpoints_; }
  LivingProcesses& processes() { return processes_; }
  // The directories with the records of all workspaces, and that of one.
  std::vector<std::filesystem::path> all_records() const;
  std::filesystem::path directory_of(const ReviewScope& scope) const {
    return directory_ / scope.key();
  }

 private:
  friend class OpenReview;

  void follow(const std::filesystem::path& records, const ProjectMove& move);

  const std::filesystem::path directory_;
  SessionStore& sessions_;
  const RemoteHosts* const others_;
  const CheckpointStore* const checkpoints_;
  UserWrites user_writes_;
  const Undos undos_;
  LivingProcesses processes_;  // those that keep files which are about to change
  KeyedMutex<std::string> turns_;
  // The records that were used last, by the keys of their scopes. Whoever opens some takes them
  // out.
  using AllKnown = BoundedLruMap<std::string, std::unique_ptr<ReviewFiles>>;
  Guarded<AllKnown> known_{AllKnown(4)};
};

// The records of one workspace, and the contents that they name. Everybody else who wants these
// waits while it lives.
class OpenReview {
 public:
  OpenReview(OpenReview&&) = delete;
  ~OpenReview();

  const ReviewIndex& index() const { return files_->index; }
  // These change the records. What isn't saved is gone in the end.
  SessionEdits& edit(const std::string& session_id);  // a new one if there is none
  bool forget(const std::string& session_id);         // whether there was one
  void save();
  // Saves when records have gone: contents that only these have named go as well.
  void save_and_clean();

  // Where a recorded path leads. Throws Failure when that's on another machine, and for a relative
  // path when nobody knows where the workspace is.
  std::filesystem::path resolve(const std::string& file_path) const;
  // The same path wherever it is, and the machine it's on; null for this one.
  std::filesystem::path place_of(const std::string& file_path) const;
  std::unique_ptr<const RemoteHost> machine() const;
  // For who is about to change files of the workspace. Throws Failure when its folder isn't there,
  // or its disk.
  void require_workspace() const;
  // Throws Failure when the folder is empty, though nobody has removed anything since an agent has
  // left a file there: it belongs to a disk that isn't connected.
  void require_disk() const;
  // The path under which a file is on record that somebody names: links to it count as the file.
  std::string recorded_path(const std::string& named) const;
  // Whether both paths mean the same file of the workspace: "a.txt", "./a.txt" or the absolute one.
  bool is_same_file(const std::string& a, const std::string& b) const;
  // Which edits of a session are of the same file, by their ids: its commands may have moved it.
  std::map<std::string, std::size_t> files_of_edits(const std::string& session_id) const;
  // Whether an edit is of the file that the session has had at this place last.
  std::function<bool(const OperationRecord&)> edits_file(const std::string& session_id,
                                                         const std::string& file_path) const;
  // The state that a file had at first, or that the last edit has left which the user has accepted.
  // Nothing when nobody has edited it.
  std::optional<RecordedState> baseline_of(const std::string& file_path) const;
  // What a session has done and the user may still decide on, in order.
  const std::vector<OperationRecord>& edits_of(const std::string& session_id) const;
  // One of them by its id. Throws Failure when there is none.
  const OperationRecord& edit_of(const std::string& session_id, const std::string& id) const;
  // The last one on the file; null without one.
  const OperationRecord* last_edit(const std::string& session_id,
                                   const std::string& file_path) const;

  // What sessions have done in the workspace since that moment, and the user anywhere. His steps
  // are of no session.
  std::vector<TurnSteps> steps_since(std::uint64_t moment) const;
  // What others than the session have on record of a file since that moment, by their steps.
  std::vector<TurnStep> steps_of_others(const std::vector<TurnSteps>& all,
                                        const std::string& session_id,
                                        const std::filesystem::path& place,
                                        std::uint64_t since) const;

  // Keeps what a file holds, each content once.
  RecordedState keep(const FileState& state);
  // What it says; without the content where nobody could read that.
  FileState state(const RecordedState& state) const;
  FileMutation mutation(const OperationRecord& edit) const {
    return {edit.file_path, state(edit.before), state(edit.after)};
  }
  // Its content as text: empty when it is none.
  std::string text(const RecordedState& state) const;

  const Undos& undos() const { return store_.undos(); }
  const std::filesystem::path& directory() const { return directory_; }
  // Null where there are none.
  const CheckpointStore* checkpoints() const {
    return scope_.is_remote ? nullptr : store_.checkpoints_;
  }
  // Where a content is kept.
  std::filesystem::path blob_path(const std::string& blob_id) const;

 private:
  friend class ReviewStore;
  OpenReview(ReviewStore& store, const ReviewScope& scope,
             std::shared_ptr<const ReviewStore::Hold> held);

  // By whichever session, of those that the user may still decide on; null without one.
  const OperationRecord* first_edit(const std::string& file_path) const;
  // Puts on record what tools have changed whose daemon has died right then.
  void take_up_lost_edits();

  ReviewStore& store_;
  const std::shared_ptr<const ReviewStore::Hold> hold_;
  ReviewScope scope_;
  const std::filesystem::path directory_;
  std::unique_ptr<ReviewFiles> files_;
  std::set<std::string> unsaved_;  // sessions
  bool is_index_unsaved_ = false;
};

}  // namespace brask
