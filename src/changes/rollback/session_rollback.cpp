#include "changes/rollback/session_rollback.h"

#include <algorithm>
#include <array>
#include <set>

#include "agent/history/session_tree.h"
#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/files/is_within.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "changes/checkpoints/capture.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "changes/rewind/history_cut.h"
#include "changes/rollback/retired_files.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_write_lock.h"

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

// `engine` has what the engine keeps of the session.
StoredSession read_session(const fs::path& directory, const fs::path& engine,
                           const RollbackRequest& request) {
  if (fs::exists(fs::symlink_status(directory / "session-revert.json"))) {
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
  scope.workspace_path = workspace->root_path;
}

// Completes the scope. The session has to be known to belong to it.
void check_binding(const SessionMetadata& session, SessionScope& scope) {
  const Failure elsewhere("Session is not bound to the requested local workspace");
  if (session.remote_connection_id || session.remote_ssh_host ||
      is_remote_host(session.workspace_hostname)) {
    throw elsewhere;
  }
  const auto& id = session.workspace_id;
  const auto& path = session.workspace_path;
  if (id && scope.workspace_id && id != scope.workspace_id) {
    throw Failure("Session workspace ID mismatch");
  }
  const bool have_paths = path && scope.workspace_path;
  if (have_paths && !same_workspace_path(*path, *scope.workspace_path)) {
    throw Failure("Session workspace path mismatch");
  }
  if (!have_paths && !(id && scope.workspace_id)) {
    throw Failure("Cannot verify the workspace that owns the persisted session");
  }
  if (session.session_id.starts_with("acp:") || session.agent_type.starts_with("acp:")) {
    throw Failure("History rollback is unavailable for provider-owned ACP sessions");
  }
  if (id) scope.workspace_id = id;
  if (path) scope.workspace_path = path;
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

// Whether these edits are all that a turn has done to files. Only checkpoints know what commands
// do, and what the user has accepted is on record no more.
bool is_on_record(const DialogTurnData& turn, const std::vector<RetiredEdit>& edits) {
  constexpr std::array kEditors = {"Write", "Edit", "Delete"};
  std::ptrdiff_t done = 0;
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const ToolItemData& item : round.tool_items) {
      if (std::ranges::count(kEditors, item.tool_name) > 0) {
        done += item.tool_result && item.tool_result->success ? 1 : 0;
      } else if (!changes_no_files(effect_of(item.tool_name))) {
        return false;
      }
    }
  }
  return done <= std::ranges::count_if(edits, [&](const RetiredEdit& it) {
           return it.operation.turn_index == turn.turn_index;
         });
}

// What the checkpoints say of the turns that go. `named` are those that there have to be.
std::vector<CapturedTurn> captured_turns(const std::vector<TurnCheckpointRecord>& checkpoints,
                                         const StoredSession& session, const TurnCut& cut,
                                         const SessionScope& scope, TurnIds named,
                                         const std::vector<RetiredEdit>& edits) {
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
    if ((scope.workspace_id && it.workspace_id != *scope.workspace_id) ||
        !same_workspace_path(it.workspace_path, scope.workspace_path.value_or(""))) {
      throw Failure(
          fill_in("Kernel checkpoint '{}' does not match the session boundary", it.checkpoint_id));
    }
    Pair& pair = pairs[turn->turn.turn_index];
    (it.boundary == TurnCheckpointBoundary::before_turn ? pair.before : pair.after) = &it;
    named.erase(it.checkpoint_id);
  }
  if (!named.empty()) throw Failure("Missing recorded kernel checkpoint for retired turn");

  std::vector<CapturedTurn> turns;
  for (const auto& [index, pair] : pairs) {
    if (!pair.before || !pair.after) {
      throw Failure("Incomplete kernel checkpoint pair for turn " + std::to_string(index));
    }
    const auto is_whole = [](const TurnCheckpointRecord& it) {
      return it.quality == exact && it.snapshot.omissions.empty() && it.snapshot.checkpoint_commit;
    };
    if (is_whole(*pair.before) && is_whole(*pair.after)) {
      turns.push_back({index, pair.before->snapshot, pair.after->snapshot});
      continue;
    }
    // There are none of a folder without git, and some leave out what is too large for them.
    const DialogTurnData& turn = session.find(pair.before->turn_id)->turn;
    const bool is_unavailable =
        pair.before->quality == unavailable && pair.after->quality == unavailable;
    if ((is_unavailable || !turn.model_rounds.empty()) && is_on_record(turn, edits)) continue;
    const auto* const incomplete = is_whole(*pair.before) ? pair.after : pair.before;
    throw Failure(
        fill_in("Cannot restore incomplete kernel checkpoint '{}'", incomplete->checkpoint_id));
  }
  return turns;
}

// Where in the workspace a recorded path leads. Nothing when it is elsewhere, or in git's own
// files: those are for the user to look after.
std::optional<fs::path> place_in(const fs::path& workspace, const fs::path& recorded) {
  const fs::path place = fs::weakly_canonical(recorded);
  if (place == workspace || !is_within(place, workspace)) return std::nullopt;
  const fs::path inside = place.lexically_relative(workspace);
  const bool is_gits = std::ranges::any_of(
      inside, [](const fs::path& name) { return equal_ignoring_case(name.native(), ".git"); });
  return is_gits ? std::nullopt : std::optional(place);
}

// Takes the edits of the turns that go out of the records of a workspace, and adds them to `edits`.
// Gives what becomes of the file with the records.
std::optional<FileChange> take_edits(const OpenReview& review, const fs::path& workspace,
                                     const std::string& session_id, const StoredSession& session,
                                     const TurnCut& cut, std::vector<RetiredEdit>& edits) {
  const auto bytes = read_json_text(review.index_path());
  if (!bytes || !review.index().sessions.contains(session_id)) return std::nullopt;
  ReviewIndex index = review.index();
  const std::size_t known = edits.size();
  std::erase_if(index.sessions.at(session_id).operations, [&](OperationRecord& it) {
    if (!cut.takes(it.turn_id, it.turn_index)) return false;
    // One whose turn went in another way has nothing to do with this.
    const auto turn = std::ranges::find_if(session.retired(), [&](const StoredTurn& stored) {
      return it.turn_id ? stored.turn.turn_id == *it.turn_id
                        : stored.turn.turn_index == it.turn_index;
    });
    const bool is_known = turn != session.retired().end();
    if (is_known) it.turn_index = turn->turn.turn_index;
    const auto place = is_known ? place_in(workspace, review.resolve(it.file_path)) : std::nullopt;
    if (!place) return false;
    const auto kept = [&](const RecordedState& state) {
      if (!state.existed) return fs::path();
      if (!state.blob_id) throw Failure("Missing file image in snapshot index");
      return review.blob_path(state);
    };
    edits.push_back(
        {*place, it, kept(it.before), kept(it.after), review.was_executable(it.before)});
    return true;
  });
  if (edits.size() == known) return std::nullopt;
  return FileChange{.path = review.index_path(),
                    .content = [text = write_record_pretty(index) + "\n"] { return text; },
                    .is_expected = expect_bytes(*bytes)};
}

// Checkpoints that nobody needs in the end.
struct Forgotten {
  std::vector<CheckpointSnapshot> snapshots;
  ~Forgotten() { release_snapshots(snapshots); }
};

}  // namespace

Json SessionRollback::roll_back(const RollbackRequest& request, SessionScope scope,
                                const EventBus& events) {
  const std::string& id = request.session_id;
  complete(scope, sessions_.workspaces());
  const auto directory = sessions_.find_directory(id, scope);
  if (!directory) throw Failure("Session storage is not a regular directory");
  auto held = hold_.try_hold(id);
  if (!held) throw Failure("Session rollback requires an idle session with an empty queue");
  auto lock = try_lock_session(*directory, id);
  if (!lock) {
    throw Failure("Cannot lock persisted session for rollback: it is open for writing elsewhere");
  }
  journals_.settle(id);

  RollbackPlan plan{.session_id = id, .session_dir = *directory / id};
  const fs::path engine = sessions_.engine_sessions() / id;
  const StoredSession session = read_session(plan.session_dir, engine, request);
  check_binding(session.metadata.file.session, scope);
  if (!scope.workspace_path) throw Failure("Session workspace is required for rollback");
  std::error_code error;
  plan.workspace = fs::canonical(*scope.workspace_path, error);
  if (error) throw Failure("Cannot resolve workspace: " + error.message());

  TurnIds named;
  plan.leaf = find_leaf(engine / "session.jsonl", session, named);
  std::vector<std::string> retired;
  for (const DialogTurnData& turn : session.shown) {
    if (turn.turn_index >= session.boundary()) retired.push_back(turn.turn_id);
  }
  const auto checkpoints = checkpoints_.list(id);
  const TurnCut cut = cut_at(session, {retired.begin(), retired.end()}, checkpoints);
  std::vector<RetiredEdit> edits;
  std::vector<FileChange> changes;
  const auto places = ReviewStore::scopes_of(scope.workspace_id, *scope.workspace_path);
  auto records = std::make_shared<const ReviewStore::Hold>(reviews_.hold(places));
  for (const ReviewScope& place : places) {
    const auto review = reviews_.open(place, records);
    auto change = take_edits(review, plan.workspace, id, session, cut, edits);
    if (change) changes.push_back(*std::move(change));
  }
  const auto turns = captured_turns(checkpoints, session, cut, scope, std::move(named), edits);

  std::optional<Forgotten> forgotten(std::in_place);
  CheckpointSnapshot now;
  if (!turns.empty()) {
    now = capture_workspace(plan.workspace, id, "rollback-" + new_hex_id());
    forgotten->snapshots.push_back(now);
  }
  RestorePlan files = plan_rollback(plan.workspace, turns, now, std::move(edits));
  plan.files = std::move(files.changes);
  std::ranges::move(changes, std::back_inserter(plan.files));
  std::ranges::move(cut_stored_history(plan.session_dir, session.metadata, session.turns,
                                       session.boundary(), cut.gone),
                    std::back_inserter(plan.files));
  std::vector<CheckpointSnapshot> retired_snapshots;
  if (auto change = cut_checkpoints(checkpoints_.index_path(id), cut, retired_snapshots)) {
    plan.files.push_back(*std::move(change));
  }

  const JsonArray restored(files.restored.begin(), files.restored.end());
  const CancelShield shield;
  try {
    journals_.apply(plan);
  } catch (const RecoveryRequired& stuck) {
    return {{"status", "recovery_required"},
            {"sessionId", id},
            {"mutationId", stuck.mutation_id},
            {"affectedFiles", restored},
            {"reason", stuck.what()}};
  }
  lock.reset();
  records.reset();
  // The next turn has the same index as the first that went.
  std::ranges::move(retired_snapshots, std::back_inserter(forgotten->snapshots));
  forgotten.reset();
  held.reset();

  events.emit("session_rolled_back", {{"session_id", id},
                                      {"target_turn_id", request.target_turn_id},
                                      {"files_count", restored.size()},
                                      {"session_deleted", false}});
  events.emit("agentic://session-history-changed", {{"sessionId", id}, {"settledTurnId", nullptr}});
  return {{"status", "completed"},
          {"sessionId", id},
          {"targetTurnId", request.target_turn_id},
          {"boundaryStorageTurnIndex", session.boundary()},
          {"hiddenTurnCount", retired.size()},
          {"retiredTurnIds", JsonArray(retired.begin(), retired.end())},
          {"changed", true},
          {"restoredFiles", restored},
          {"transcript", {{"sessionId", id}, {"messages", JsonArray()}}},
          {"composer", {{"kind", "preserve"}}},
          {"reloadRequired", true}};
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
