#include "changes/rollback/session_rollback.h"

#include <algorithm>
#include <functional>

#include "agent/history/session_tree.h"
#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/files/change_time.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "changes/checkpoints/file_lists.h"
#include "changes/review/review_decisions.h"
#include "changes/rewind/begun_in_git.h"
#include "changes/rewind/history_cut.h"
#include "changes/rewind/restore_plan.h"
#include "changes/rewind/unkept_changes.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/session_write_lock.h"
#include "sessions/store/turn_files.h"
#include "settings/workspace_directories.h"

namespace brask {

template struct RecordCode<RollbackRequest>;

namespace fs = std::filesystem;

namespace {

// A session as it is stored, and from where on it is to go.
struct StoredSession {
  StoredMetadata metadata;
  std::vector<StoredTurn> turns;
  std::size_t target = 0;             // the place of the first turn that goes
  std::vector<DialogTurnData> shown;  // as shown_turns() has them

  std::uint64_t boundary() const { return turns[target].turn.turn_index; }
  std::span<const StoredTurn> retired() const { return std::span(turns).subspan(target); }
  const StoredTurn* find(std::string_view id) const {
    const auto found =
        std::ranges::find_if(turns, [&](const auto& it) { return it.turn.turn_id == id; });
    return found == turns.end() ? nullptr : &*found;
  }
  const DialogTurnData* find_shown(std::string_view id) const {
    const auto found = std::ranges::find(shown, id, &DialogTurnData::turn_id);
    return found == shown.end() ? nullptr : &*found;
  }
};

StoredSession read_session(const fs::path& directory, const EngineSession& engine,
                           const RollbackRequest& request) {
  if (fs::exists(fs::symlink_status(revert_journal(directory)))) {
    throw Failure("A session revert is already staged or requires recovery");
  }
  auto metadata = read_stored_metadata(directory);
  if (!metadata) throw Failure("Session storage is not a regular directory");
  StoredSession session{*std::move(metadata), read_stored_turns(directory, request.session_id)};
  const auto& last = session.metadata.file.session.last_turn;
  if (last && last->status == TurnStatus::inprogress) {
    throw Failure("Session rollback requires a settled history head");
  }
  for (const StoredTurn& it : session.turns) {
    if (it.turn.status == TurnStatus::inprogress) {
      throw Failure("Session rollback requires settled turns");
    }
  }
  const StoredTurn* const target = session.find(request.target_turn_id);
  if (!target) {
    throw Failure(fill_in("Turn '{}' not found in persisted session '{}'", request.target_turn_id,
                          request.session_id));
  }
  session.target = target - session.turns.data();
  const auto& index = request.expected_storage_turn_index;
  if (index && *index != session.boundary()) {
    throw Failure("Rollback target storage index is stale");
  }
  session.shown = shown_turns(session.turns, session.metadata, engine);
  const auto& revision = request.expected_catalog_revision;
  if (revision &&
      build_turn_catalog(request.session_id, session.shown)["revision"].text() != *revision) {
    throw Failure("Rollback target catalog revision is stale");
  }
  return session;
}

// Adds what the catalogue knows of the workspace.
void complete(SessionScope& scope, const WorkspaceStore& workspaces) {
  if (!scope.workspace_id && !scope.workspace_path) {
    throw Failure("Session workspace is required for rollback");
  }
  const Failure remote("Rollback is unavailable for remote workspaces");
  if (scope.is_remote()) throw remote;
  const auto workspace =
      find_local_workspace(workspaces, {scope.workspace_id, scope.workspace_path}, remote);
  if (!workspace) return;
  scope.workspace_id = workspace->id;
  if (!scope.workspace_path) scope.workspace_path = workspace->root_path;
}

// Completes the scope with where the session works. It has to be known to belong to that project.
void check_binding(const SessionMetadata& session, SessionScope& scope,
                   const WorkspaceStore& workspaces) {
  const Failure elsewhere("Session is not bound to the requested local workspace");
  if (session.remote_connection_id || session.remote_ssh_host ||
      is_remote_host(session.workspace_hostname)) {
    throw elsewhere;
  }
  const auto& id = session.workspace_id;
  const auto& path = session.workspace_path;
  if (id && scope.workspace_id && id != scope.workspace_id &&
      project_of_workspace(workspaces, *id) !=
          project_of_workspace(workspaces, *scope.workspace_id)) {
    throw Failure("Session workspace ID mismatch");
  }
  const bool have_paths = path && scope.workspace_path;
  if (have_paths && !same_workspace_path(*path, *scope.workspace_path) &&
      !is_part_of(project_of(workspaces, *scope.workspace_path), *path)) {
    throw Failure("Session workspace path mismatch");
  }
  if (!have_paths && !(id && scope.workspace_id)) {
    throw Failure("Cannot verify the workspace that owns the persisted session");
  }
  if (session.session_id.starts_with("acp:") || session.agent_type.starts_with("acp:")) {
    throw Failure("History rollback is unavailable for provider-owned ACP sessions");
  }
  if (id) scope.workspace_id = id;
  if (const auto root = session_root(workspaces, session)) scope.workspace_path = root->native();
}

// The entry after which the engine's history goes on. What goes has to be the end of it. Also gives
// the checkpoints that it names for the turns that go.
std::optional<std::string> find_leaf(const fs::path& history, const StoredSession& session,
                                     TurnIds& checkpoints) {
  if (!fs::exists(history)) return std::nullopt;
  std::optional<std::string> leaf;
  const SessionTree tree = SessionTree::open(history, {});
  for (const SessionEntry* entry : tree.active_branch()) {
    if (!entry->turn_id) continue;
    const DialogTurnData* const turn = session.find_shown(*entry->turn_id);
    if (!turn || (leaf && turn->turn_index < session.boundary())) {
      throw Failure("Kernel branch does not match the persisted history suffix");
    }
    if (turn->turn_index < session.boundary()) continue;
    if (!leaf && !entry->parent_id) throw Failure("Missing preceding kernel entry");
    if (!leaf) leaf = entry->parent_id;
    if (const auto* checkpoint = std::get_if<CheckpointRef>(&entry->kind)) {
      checkpoints.insert(checkpoint->checkpoint_id);
    }
  }
  return leaf;
}

TurnCut cut_at(const StoredSession& session, TurnIds gone,
               const std::vector<TurnCheckpointRecord>& checkpoints) {
  TurnCut cut{.gone = std::move(gone),
              .stored_index = session.boundary(),
              .engine_index = session.boundary()};
  for (const DialogTurnData& it : session.shown) {
    if (!cut.gone.contains(it.turn_id)) cut.kept.insert(it.turn_id);
  }
  const auto first = std::ranges::find_if(
      checkpoints, [&](const TurnCheckpointRecord& it) { return cut.gone.contains(it.turn_id); });
  if (first != checkpoints.end()) cut.engine_index = first->turn_index;
  return cut;
}

// Whether the records of a review have all that a turn has done to files, in `edits` that the user
// may still decide on. Only checkpoints know what commands do.
bool is_on_record(const DialogTurnData& turn, const std::vector<OperationRecord>& edits) {
  std::ptrdiff_t done = 0;
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const ToolItemData& item : round.tool_items) {
      const ToolEffect effect = effect_of(item.tool_name);
      if (effect == ToolEffect::edits) {
        done += item.tool_result && item.tool_result->success ? 1 : 0;
      } else if (!changes_no_files(effect)) {
        return false;
      }
    }
  }
  return done <= std::ranges::count(edits, turn.turn_index, &OperationRecord::turn_index);
}

bool is_whole(const TurnCheckpointRecord& it) {
  return it.quality == TurnWorkspaceCheckpointQuality::exact && it.snapshot.omissions.empty() &&
         it.snapshot.checkpoint_commit;
}

// The checkpoints of the turns that go. The first has to be whole, since the files go back to it;
// of what later ones have left out, a look at the files tells enough. `named` are those that there
// have to be.
std::vector<TurnCheckpointRecord> whole_checkpoints(
    const std::vector<TurnCheckpointRecord>& checkpoints, const StoredSession& session,
    const TurnCut& cut, const SessionScope& scope, TurnIds named,
    const std::vector<OperationRecord>& edits) {
  using enum TurnWorkspaceCheckpointQuality;
  struct Pair {
    const TurnCheckpointRecord* before = nullptr;
    const TurnCheckpointRecord* after = nullptr;
  };
  std::map<std::uint64_t, Pair> pairs;
  for (const TurnCheckpointRecord& it : checkpoints) {
    if (!cut.takes(it.turn_id, it.turn_index)) continue;
    const StoredTurn* const turn = session.find(it.turn_id);
    if (!turn)
      throw Failure(fill_in("No matching session turn for checkpoint '{}'", it.checkpoint_id));
    if (!same_workspace_path(it.workspace_path, scope.workspace_path.value_or(""))) {
      throw Failure(
          fill_in("Kernel checkpoint '{}' does not match the session boundary", it.checkpoint_id));
    }
    Pair& pair = pairs[turn->turn.turn_index];
    (it.boundary == TurnCheckpointBoundary::before_turn ? pair.before : pair.after) = &it;
    named.erase(it.checkpoint_id);
  }
  // Where the whole list is lost, the records of the review may do.
  const bool is_recorded =
      checkpoints.empty() && std::ranges::all_of(session.retired(), [&](auto& it) {
        return !it.turn.model_rounds.empty() && is_on_record(it.turn, edits);
      });
  if (!named.empty() && !is_recorded) {
    throw Failure("Missing recorded kernel checkpoint for retired turn");
  }

  std::vector<TurnCheckpointRecord> whole;
  const auto is_enough = [&](const TurnCheckpointRecord& it) {
    return whole.empty() ? is_whole(it) : it.snapshot.checkpoint_commit.has_value();
  };
  for (const auto& [index, pair] : pairs) {
    // A turn that a crash has cut off has none at its end. What follows tells of it.
    if (pair.before && !pair.after && is_enough(*pair.before)) {
      whole.push_back(*pair.before);
      continue;
    }
    if (!pair.before || !pair.after) {
      throw Failure("Incomplete kernel checkpoint pair for turn " + std::to_string(index));
    }
    if (is_enough(*pair.before) && pair.after->snapshot.checkpoint_commit) {
      whole.insert(whole.end(), {*pair.before, *pair.after});
      continue;
    }
    // There are none of a folder without git, and some leave out what is too large for them.
    const DialogTurnData& turn = session.find(pair.before->turn_id)->turn;
    const bool is_unavailable =
        pair.before->quality == unavailable && pair.after->quality == unavailable;
    if ((is_unavailable || !turn.model_rounds.empty()) && is_on_record(turn, edits)) continue;
    const auto* const incomplete = is_enough(*pair.before) ? pair.after : pair.before;
    throw Failure(
        fill_in("Cannot restore incomplete kernel checkpoint '{}'", incomplete->checkpoint_id));
  }
  return whole;
}

// Takes the edits of the turns that go out of the records of a workspace, and adds them to `edits`.
// Gives what becomes of the file with the records.
std::optional<FileChange> take_edits(OpenReview& review, const fs::path& workspace,
                                     const std::string& session_id, const StoredSession& session,
                                     const TurnCut& cut, std::vector<OperationRecord>& edits) {
  const auto known = review.index().sessions.find(session_id);
  if (known == review.index().sessions.end()) return std::nullopt;
  const fs::path path = review.edits_path(session_id);
  if (!fs::exists(path)) review.save();  // earlier versions had them elsewhere
  const std::string bytes = read_json_text(path).value();
  SessionEdits left = known->second;
  const auto taken = std::erase_if(left.operations, [&](OperationRecord& it) {
    if (!cut.takes(it.turn_id, it.turn_index)) return false;
    // One whose turn went in another way has nothing to do with this.
    const auto turn = std::ranges::find_if(session.retired(), [&](const StoredTurn& stored) {
      return it.turn_id ? stored.turn.turn_id == *it.turn_id
                        : stored.turn.turn_index == it.turn_index;
    });
    if (turn == session.retired().end() || !place_in(workspace, review.resolve(it.file_path))) {
      return false;
    }
    if (it.before.existed && !it.before.blob_id && !it.before.link) {
      throw Failure("Missing file image in snapshot index");
    }
    it.turn_index = turn->turn.turn_index;
    review.keep_baseline(it.file_path);
    edits.push_back(it);
    return true;
  });
  if (taken == 0) return std::nullopt;
  review.save();
  return FileChange{.path = path,
                    .content = [text = write_record(left)] { return text; },
                    .is_expected = expect_bytes(bytes)};
}

}  // namespace

// The turns that go, and what is on record of them.
struct SessionRollback::Retired {
  StoredSession session;
  SessionScope scope;
  fs::path workspace = {};            // without links
  std::vector<std::string> ids = {};  // of the turns that the application shows
  TurnCut cut = {};
  std::uint64_t since = 0;  // when the first of them began
  std::vector<TurnCheckpointRecord> checkpoints = {};
  std::vector<TurnCheckpointRecord> in_turns = {};
  TurnIds named = {};  // checkpoints that there have to be
  std::vector<ReviewScope> places = {};
  std::vector<OperationRecord> edits = {};  // those that the user may still decide on
};

// What becomes of the files of the workspace.
struct SessionRollback::Files {
  RetiredWork work;
  RestorePlan plan = {};
  std::string undo = new_undo_id();  // the snapshot that was made before, if git can
  FilePaths unseen = {};             // those that may have changed, and stay
};

SessionRollback::Retired SessionRollback::find_retired(const RollbackRequest& request,
                                                       SessionScope scope, RollbackPlan& plan) {
  const std::string& id = request.session_id;
  const EngineSession engine = sessions_.engine_sessions().of(id);
  Retired retired{read_session(plan.session_dir, engine, request), std::move(scope)};
  const StoredSession& session = retired.session;
  check_binding(session.metadata.file.session, retired.scope, sessions_.workspaces());
  if (!retired.scope.workspace_path) throw Failure("Session workspace is required for rollback");
  std::error_code error;
  retired.workspace = plan.workspace = fs::canonical(*retired.scope.workspace_path, error);
  if (error) throw Failure("Cannot resolve workspace: " + error.message());

  plan.leaf = find_leaf(engine.history(), session, retired.named);
  for (const DialogTurnData& turn : session.shown) {
    if (turn.turn_index >= session.boundary()) retired.ids.push_back(turn.turn_id);
  }
  retired.checkpoints = checkpoints_.list(id);
  retired.cut = cut_at(session, {retired.ids.begin(), retired.ids.end()}, retired.checkpoints);
  for (TurnCheckpointRecord& it : retired.checkpoints) {
    if (!retired.cut.takes(it.turn_id, it.turn_index)) continue;
    if (retired.since == 0) retired.since = it.snapshot.whole_until();
    load_files(checkpoints_.index_path(id).parent_path(), it);
  }
  retired.in_turns = checkpoints_.list_in_turns(id);
  std::erase_if(retired.in_turns, [&](const TurnCheckpointRecord& it) {
    return !retired.cut.takes(it.turn_id, it.turn_index);
  });
  retired.places = reviews_.scopes_of(retired.scope.workspace_id, *retired.scope.workspace_path);
  return retired;
}

// All or nothing: throws Failure where the turns have done anything that can't be taken back.
SessionRollback::Files SessionRollback::plan_files(
    const Retired& retired, const std::shared_ptr<const ReviewStore::Hold>& records) {
  const std::string& id = retired.session.metadata.file.session.session_id;
  auto whole = whole_checkpoints(retired.checkpoints, retired.session, retired.cut, retired.scope,
                                 retired.named, retired.edits);
  std::vector<TurnCheckpointRecord> in_turns;
  for (const TurnCheckpointRecord& it : retired.in_turns) {
    if (!whole.empty() && it.snapshot.checkpoint_commit) in_turns.push_back(it);
  }
  Files files{{.workspace = retired.workspace}};
  ask_clock_of(retired.workspace);
  RetiredWork& work = files.work;
  work.add(whole, in_turns);
  for (const ReviewScope& place : retired.places) {
    work.add(reviews_.open(place, records), id, retired.cut,
             work.clock_went_back ? 0 : retired.since);
  }
  work.add_moments_of_others(checkpoints_);
  if (!whole.empty()) {
    const TurnCheckpointRecord now =
        checkpoints_.create_safety_snapshot(whole.front(), retired.workspace, work.edited());
    if (!now.checkpoint_commit) {
      throw Failure("Git can't keep the files of the workspace any more: " +
                    now.snapshot.unavailable_reason.value_or("unknown"));
    }
    work.add_now(now.snapshot);
    files.undo = now.checkpoint_id;
  }
  files.plan = plan_restore(work);
  if (!files.plan.refusals.empty()) throw Failure(files.plan.refusals.begin()->second);
  files.unseen = unseen_changes(work);
  if (work.moments.empty()) return files;
  for (const CheckpointOmission& it : work.moments.back().omissions) {
    if (files.unseen.contains(it.path)) {
      throw Failure(fill_in("File '{}' may have changed, and Git can't keep it", it.path));
    }
  }
  return files;
}

// It has happened, whatever becomes of the rest.
void SessionRollback::tidy_up(const std::string& session_id, const Retired& retired) {
  try {
    checkpoints_.forget_in_turns(retired.in_turns);
    for (const ReviewScope& place : retired.places) {
      OpenReview review = reviews_.open(place);
      forget_undone(review, session_id, std::bind_front(&TurnCut::takes, &retired.cut),
                    retired.since);
    }
  } catch (const std::exception& failure) {
    log_warning("changes", "Not all is tidied up after a rollback: " + std::string(failure.what()));
  }
}

Json SessionRollback::roll_back(const RollbackRequest& request, SessionScope scope,
                                const EventBus& events) {
  const std::string& id = request.session_id;
  complete(scope, sessions_.workspaces());
  const auto directory = sessions_.find_directory(id, scope);
  if (!directory) throw Failure("Session storage is not a regular directory");
  turns_.place_of(id, scope, request.target_turn_id);  // has all turns stored, and settled
  checkpoints_.list(id);  // the last turn may be over, and its last checkpoint on its way
  auto held = hold_.try_hold(id);
  if (!held) throw Failure("Session rollback requires an idle session with an empty queue");
  auto lock = try_lock_session(*directory, id);
  if (!lock) {
    throw Failure("Cannot lock persisted session for rollback: it is open for writing elsewhere");
  }
  journals_.settle(id);
  mend_stored_turns(*directory / id, sessions_.engine_sessions().of(id));

  RollbackPlan plan{.session_id = id, .session_dir = *directory / id};
  Retired retired = find_retired(request, std::move(scope), plan);
  const StoredSession& session = retired.session;
  auto records = std::make_shared<const ReviewStore::Hold>(reviews_.hold(retired.places));
  std::vector<FileChange> of_session;
  for (const ReviewScope& place : retired.places) {
    OpenReview review = reviews_.open(place, records);
    auto change = take_edits(review, plan.workspace, id, session, retired.cut, retired.edits);
    if (change) of_session.push_back(*std::move(change));
  }
  Files files = plan_files(retired, records);
  plan.files = std::move(files.plan.changes);
  plan.undo_id = files.undo;
  for (FileChange& it : plan.files) it.may_stay = false;
  std::ranges::move(of_session, std::back_inserter(plan.files));
  std::ranges::move(cut_stored_history(plan.session_dir, session.metadata, session.turns,
                                       session.boundary(), retired.cut.gone),
                    std::back_inserter(plan.files));
  std::vector<CheckpointSnapshot> retired_snapshots;
  if (auto change = cut_checkpoints(checkpoints_.index_path(id), retired.cut, retired_snapshots)) {
    plan.files.push_back(*std::move(change));
  }

  std::vector<std::string> restored = files.plan.restored;
  restored.insert(restored.end(), files.plan.removed.begin(), files.plan.removed.end());
  const CancelShield shield;
  hold_.end_turns(id, retired.cut.gone);
  try {
    const auto writing = reviews_.user_writes().begin(places_of(plan));
    journals_.apply(plan);
  } catch (const RecoveryRequired& stuck) {
    return {{"status", "recovery_required"},
            {"sessionId", id},
            {"mutationId", stuck.mutation_id},
            {"affectedFiles", JsonArray(restored.begin(), restored.end())},
            {"reason", stuck.what()}};
  }
  lock.reset();
  records.reset();
  tidy_index(files.work, restored);
  // The next turn has the same index as the first that went.
  checkpoints_.release(retired_snapshots);
  tidy_up(id, retired);
  held.reset();

  events.emit("session_rolled_back", {{"session_id", id},
                                      {"target_turn_id", request.target_turn_id},
                                      {"files_count", restored.size()},
                                      {"session_deleted", false}});
  emit_session_changed(events, id);
  for (const std::string& path : restored) files.unseen.erase(path);
  files.unseen.merge(files.plan.left);
  files.unseen.merge(changed_sparks(files.work, sparks_dir(sessions_.workspaces().roots())));
  return answer(request, retired, files, restored);
}

Json SessionRollback::answer(const RollbackRequest& request, const Retired& retired,
                             const Files& files, const std::vector<std::string>& restored) {
  Json result{{"status", "completed"},
              {"sessionId", request.session_id},
              {"targetTurnId", request.target_turn_id},
              {"boundaryStorageTurnIndex", retired.session.boundary()},
              {"hiddenTurnCount", retired.ids.size()},
              {"retiredTurnIds", JsonArray(retired.ids.begin(), retired.ids.end())},
              {"changed", true},
              {"restoredFiles", JsonArray(restored.begin(), restored.end())},
              {"transcript", {{"sessionId", request.session_id}, {"messages", JsonArray()}}},
              {"composer", {{"kind", "preserve"}}},
              {"reloadRequired", true}};
  result.set("undoSnapshotId", files.undo);
  if (const auto head = files.work.former_head()) result.set("gitHeadThen", *head);
  if (!files.unseen.empty()) {
    result.set("unrestoredFiles", JsonArray(files.unseen.begin(), files.unseen.end()));
  }
  return result;
}

void add_rollback_command(Router& router, SessionRollback& rollback) {
  router.add("rollback_session_to_turn", [&](Call& call) {
    const auto request = call.read<RollbackRequest>("Invalid rollback request");
    validate_session_id(request.session_id);
    if (is_blank(request.target_turn_id)) throw Failure("A nonempty targetTurnId is required");
    if (is_remote_host(call.optional_deciding_text("workspaceHostname", "workspace_hostname"))) {
      throw Failure("Rollback is unavailable for remote workspaces");
    }
    return rollback.roll_back(request, SessionScope::of(call), call.events());
  });
}

}  // namespace brask
