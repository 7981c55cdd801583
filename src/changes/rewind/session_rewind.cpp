#include "changes/rewind/session_rewind.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <span>
#include <utility>

#include "base/async/cancel.h"
#include "base/git/parked.h"
#include "base/git/running_hook.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/process/process_group.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "changes/checkpoints/file_lists.h"
#include "changes/checkpoints/git_then.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_names.h"
#include "changes/review/left_in_stash.h"
#include "changes/review/perhaps_his.h"
#include "changes/review/review_decisions.h"
#include "changes/rewind/left_in_git.h"
#include "changes/rewind/unkept_changes.h"
#include "changes/undo/file_state.h"
#include "sessions/place/work_place.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_helpers.h"
#include "sessions/store/session_write_lock.h"
#include "settings/workspace_directories.h"
#include "workspaces/catalog/project.h"

namespace brask {

template struct RecordCode<RewindSessionToTurnRequest>;

namespace fs = std::filesystem;

namespace {

// A background job that has ended by itself before that, in milliseconds, is a command like any
// other. Beside a longer one the user may have written.
constexpr std::uint64_t kLongJob = 10 * 60 * 1000;

bool takes_files(const RewindSessionToTurnRequest& request) {
  return request.workspace_scope == RewindWorkspaceScope::conversation_and_workspace;
}

// Why nobody can say what the files were like, and what helps.
std::string why_nothing_is_kept(const CheckpointSnapshot& snapshot) {
  const std::string reason = snapshot.unavailable_reason.value_or("");
  return reason == "git_not_started"
             ? "Git can't be started on this machine. Once it is installed, the files of later "
               "turns can go back"
         : reason == "workspace_not_repository_root"
             ? "the project is only a part of a Git repository"
         : reason == "untrusted_repository" ? "Git refuses it until it is trusted in the Git panel"
         : reason == "bare_repository"      ? "the project's Git repository has no files"
                                            : snapshot.workspace_path + " isn't in Git";
}
Failure no_files(const CheckpointSnapshot& snapshot) {
  return Failure(
      fill_in("The files can't go back to that moment: {}. \"Reject\" takes back the "
              "agent's edits, and the conversation can go back alone",
              why_nothing_is_kept(snapshot)));
}

// Null when there is none. The id of the turn is enough: the workspace may have been another folder
// of the project then.
TurnCheckpointRecord* find_checkpoint(std::vector<TurnCheckpointRecord>& checkpoints,
                                      const std::string& turn_id) {
  const auto found = std::ranges::find_if(checkpoints, [&](const TurnCheckpointRecord& it) {
    return it.turn_id == turn_id && it.boundary == TurnCheckpointBoundary::before_turn;
  });
  return found == checkpoints.end() ? nullptr : &*found;
}

// What is on record of the turns that go. Throws Failure when the disk of the files is away.
std::vector<TurnStep> steps_of(ReviewStore& reviews, const std::string& session_id,
                               const SessionScope& scope, const TurnCut& cut) {
  std::vector<TurnStep> steps;
  for (const auto& place : reviews.scopes_of(scope.workspace_id, *scope.workspace_path)) {
    const OpenReview review = reviews.open(place);
    review.require_disk();
    std::ranges::copy_if(
        TurnSteps::read(review.directory(), session_id).steps, std::back_inserter(steps),
        [&](const TurnStep& it) { return !it.is_gone && cut.takes(it.turn_id, it.turn_index); });
  }
  return steps;
}

// The first of these turns may have been cut off as it began, before anything was kept. Null when
// one may have changed files by the next moment of which there is a checkpoint.
TurnCheckpointRecord* next_checkpoint(std::vector<TurnCheckpointRecord>& checkpoints,
                                      std::span<const StoredTurn> turns, const TurnIds& gone,
                                      const std::vector<TurnStep>& steps) {
  for (const StoredTurn& it : turns) {
    if (!gone.contains(it.turn.turn_id)) continue;
    if (auto* const found = find_checkpoint(checkpoints, it.turn.turn_id)) return found;
    if (std::ranges::count(steps, it.turn.turn_id, &TurnStep::turn_id) > 0) break;
  }
  return nullptr;
}

void delete_helpers(SessionStore& sessions, const fs::path& directory,
                    const std::string& session_id, const TurnIds& retired, const EventBus& events) {
  const auto is_retired = [&](const std::string& turn) { return retired.contains(turn); };
  for (const std::string& helper :
       helpers_of(session_id, MetadataFiles().read_all(directory), is_retired)) {
    sessions.delete_session(helper, {}, events);
  }
}

}  // namespace

// A chat on its way back to the moment before a turn.
struct SessionRewind::Way {
  const RewindSessionToTurnRequest& request;
  std::vector<TurnCheckpointRecord> checkpoints = {};
  TurnCheckpointRecord* checkpoint = nullptr;  // of that moment
  SessionScope scope = {};                     // where the session was at work then
  TurnCut cut = {};
  std::vector<TurnStep> steps = {};  // on record of the turns that go
  bool tells_all = true;             // the agents of other programs tell of tools when they like
  std::vector<SessionHold::Span> jobs = {};  // that ran in the background

  bool is_kept() const { return checkpoint && checkpoint->snapshot.checkpoint_commit; }
};

struct SessionRewind::Files {
  RestorePlan plan;
  std::string undo = new_undo_id();  // or the snapshot that was made before
  RetiredWork work = {};
  bool has_jobs_beside = false;  // of others
};

Json SessionRewind::undo(const RewindSessionToTurnRequest& request, const EventBus& events) {
  const std::string &id = request.session_id, &undone = request.target_turn_id;
  if (!takes_files(request)) throw Failure("Only files come back by '" + undone + "'");
  OpenReview review = reviews_.open(
      reviews_.scope_of(SessionScope{request.workspace_id, request.workspace_path}, id));
  const auto done = brask::undo(review, id, undone, events);
  const GoneBack back{.replaced = done.restored,
                      .removed = done.removed,
                      .left = done.reasons,
                      .undo = done.undo_id};
  Json result = back.told(id);
  result.set("workspaceCheckpointTruncated", false);
  return result;
}

std::vector<std::string> GoneBack::files() const {
  std::vector<std::string> all = replaced;
  all.insert(all.end(), removed.begin(), removed.end());
  return all;
}

Json GoneBack::told(const std::string& session_id) const {
  const std::vector<std::string> all = files();
  Json result = {{"status", "completed"},
                 {"sessionId", session_id},
                 {"retiredTurnIds", JsonArray(target.retired.begin(), target.retired.end())},
                 {"restoredFiles", JsonArray(all.begin(), all.end())},
                 {"composer", {{"kind", "preserve"}}}};
  if (!removed.empty()) result.set("removedFiles", JsonArray(removed.begin(), removed.end()));
  if (undo) result.set("undoSnapshotId", *undo);
  if (head_then) result.set("gitHeadThen", *head_then);
  if (!doubtful.empty()) {
    result.set("perhapsYours", JsonArray(doubtful.begin(), doubtful.end()));
  }
  if (left.empty()) return result;
  JsonArray names;
  Json why = JsonObject();
  for (const auto& [path, reason] : left) {
    names.emplace_back(path);
    why.set(path, reason);
  }
  result.set("unrestoredFiles", std::move(names));
  result.set("unrestoredReasons", std::move(why));
  return result;
}

Json SessionRewind::rewind(const RewindSessionToTurnRequest& request, const EventBus& events) {
  if (reviews_.undos().has(request.session_id, request.target_turn_id)) {
    return undo(request, events);
  }
  const GoneBack done = go_back(request, events);
  if (done.stuck) {
    const std::vector<std::string> files = done.files();
    return {{"status", "recovery_required"},
            {"mutationId", done.stuck->mutation_id},
            {"affectedFiles", JsonArray(files.begin(), files.end())},
            {"reason", std::string("Rewind could not finish: ") + done.stuck->what()}};
  }
  Json result = done.told(request.session_id);
  if (done.target.message)
    result.set("composer", {{"kind", "replace"}, {"text", *done.target.message}});
  result.set("boundaryStorageTurnIndex", done.target.index);
  result.set("workspaceCheckpointTruncated", true);
  if (!elements(done.target.images).empty()) result.set("composerImages", done.target.images);
  return result;
}

GoneBack SessionRewind::go_back(const RewindSessionToTurnRequest& request, const EventBus& events) {
  const std::string& id = request.session_id;
  const bool with_files = takes_files(request);
  if (with_files) {
    refuse_remote_workspace(workspaces_, {request.workspace_id, request.workspace_path});
  }
  const fs::path checkpoint_index = checkpoints_.index_path(id);
  if (is_blank(request.target_turn_id)) {
    throw Failure("invalid checkpoint request: target_turn_id is empty");
  }
  const auto alone = one_at_a_time_.lock();
  Way way{.request = request, .checkpoints = checkpoints_.list(id)};
  way.checkpoint = find_checkpoint(way.checkpoints, request.target_turn_id);
  way.scope = find_scope(request, way.checkpoint);
  const auto directory = sessions_.find_directory(id, way.scope);
  turns_.place_of(id, way.scope, request.target_turn_id);  // has all turns stored, and settled
  auto held = hold_.try_hold(id);
  if (!held) {
    throw Failure(
        "invalid checkpoint request: Session rollback requires an idle session with an empty "
        "queue");
  }
  turns_.settle_revert(id, way.scope);
  std::optional<FileLock> lock;
  if (directory && !(lock = try_lock_session(*directory, id))) {
    throw Failure("Cannot lock session for rewind: session is already open for writing");
  }
  journals_.settle(id);
  const EngineSession engine = sessions_.engine_sessions().of(id);
  if (directory) mend_stored_turns(*directory / id, engine);

  RollbackPlan plan{.session_id = id,
                    .session_dir = directory.value_or(sessions_.engine_sessions().directory) / id};
  const auto metadata = directory ? read_stored_metadata(plan.session_dir) : std::nullopt;
  // A checkpoint is the session's own, whichever of its project's working trees it names.
  const auto workspace_id = way.checkpoint ? std::nullopt : way.scope.workspace_id;
  const KnownTurns turns =
      metadata ? read_turns(plan.session_dir, engine, request, *metadata, workspace_id)
               : KnownTurns();
  GoneBack done{.target = find_target(request, way.checkpoint, way.checkpoints, turns)};
  std::optional<SessionTree> history;
  if (fs::exists(engine.history())) history = SessionTree::open(engine.history(), {});
  way.cut = cut_at(done.target, way.checkpoint, turns, history ? &*history : nullptr);
  way.tells_all = !metadata || !metadata->file.session.agent_type.starts_with("acp:");

  if (with_files) {
    way.steps = steps_of(reviews_, id, way.scope, way.cut);
    if (!way.checkpoint && way.tells_all &&
        (way.checkpoint =
             next_checkpoint(way.checkpoints, turns.stored, way.cut.gone, way.steps))) {
      way.scope = find_scope(request, way.checkpoint);
    }
    TurnCheckpointRecord* const then = way.checkpoint;
    if (const std::string why = then ? hindrance_in_git(then->snapshot) : ""; !why.empty()) {
      throw Failure(why + ". The conversation can go back alone");
    }
    if (way.is_kept()) load_files(checkpoint_index.parent_path(), *then);
    // The plan may refuse, and what runs on isn't to have ended then. It may write until it ends,
    // so the plan that counts comes after that.
    if (hold_.runs_on(id, way.cut.gone)) plan_files(way);
  }
  way.jobs = hold_.end_turns(id, way.cut.gone);
  std::erase_if(way.jobs, [&](const SessionHold::Span& it) {
    return way.checkpoint && it.end_ms < way.checkpoint->captured_at_ms;
  });
  Files files = with_files ? plan_files(way) : Files();
  const FilePaths unseen = unseen_changes(files.work);
  for (const std::string& path : unseen) {
    if (!is_there(files.work.workspace / path / ".git")) continue;
    files.plan.left.emplace(
        path,
        fill_in("A command may have changed it. It is a repository of its own, and \"git -C {} "
                "reflog\" tells where it stood",
                shell_quote(path)));
  }
  files.plan.leave(unseen, "A command may have changed it, and Git doesn't keep it");
  if (with_files && way.checkpoint) {
    attempt("changes", "Nobody tells what has become of the repository", [&] {
      const CheckpointSnapshot& then = way.checkpoint->snapshot;
      CheckpointSnapshot now{.workspace_path = then.workspace_path};
      note_git(now);
      note_names(now);
      if (then.git_head != now.git_head) done.head_then = then.git_head;
      files.plan.left.merge(changed_names(then, now, files.work));
    });
  }

  if (metadata) {
    plan.files = cut_stored_history(plan.session_dir, *metadata, turns.stored, done.target.index,
                                    way.cut.gone);
  }
  std::vector<CheckpointSnapshot> forgotten;
  if (auto change = cut_checkpoints(checkpoint_index, way.cut, forgotten)) {
    plan.files.push_back(*std::move(change));
  }
  if (history) plan.leaf = leaf_before(*history, way.cut.gone);
  const CancelShield shield;
  if (with_files && way.checkpoint) {
    const CheckpointSnapshot& then = way.checkpoint->snapshot;
    const RetiredWork& work = files.work;
    const auto ran = [&](std::uint64_t begin, std::uint64_t end) {
      return !work.unseen.empty() && work.ran_unseen(begin, end);
    };
    // First, since nobody comes back to this once the turns are gone. What a command has taken from
    // the stash goes from the files as well.
    if (!work.unseen.empty()) {
      attempt("changes", "Not all is parked again",
              [&] { park_again(then.workspace_path, taken_from_stash(then, work)); });
    }
    // The user may have parked what the turns have changed.
    files.plan.left.merge(changed_stash(then, ran, [&](const std::string& path) {
      return work.edits.contains(path) ||
             std::ranges::count(files.plan.perhaps_his, path, &ChangeBeside::path) > 0;
    }));
  }
  const auto back = carry_out(std::move(plan), std::move(files), request.is_strict, done);
  if (done.stuck) return done;
  lock.reset();
  // It has happened, whatever becomes of the rest.
  const auto tidy_up = [](const auto& step) {
    attempt("changes", "Not all is tidied up after a rewind", step);
  };
  // The next turn may have the same index as the first that went.
  tidy_up([&] { checkpoints_.release(forgotten); });
  // Edits of turns that are gone aren't up for review any more.
  std::optional<std::uint64_t> since;
  if (with_files) since = way.checkpoint ? way.checkpoint->snapshot.whole_until() : 0;
  tidy_up([&] {
    if (!way.checkpoint && !with_files) return;
    const std::string usual = reviews_.scope_of(way.scope, id).key();  // where an undo looks
    for (const auto& place :
         reviews_.scopes_of(way.scope.workspace_id, *way.scope.workspace_path)) {
      OpenReview review = reviews_.open(place);
      const bool is_noted = !back.empty() && place.key() == usual;
      forget_undone(review, id, std::bind_front(&TurnCut::takes, &way.cut), since, back,
                    is_noted ? reviews_.undos().directory_of(id, done.undo.value()) : fs::path());
    }
  });
  held.reset();

  emit_session_changed(events, id);
  tidy_up([&] {
    if (directory) delete_helpers(sessions_, *directory, id, way.cut.gone, events);
  });
  return done;
}

// Changes the files, and what is stored of the session with them. Gives those that have gone back.
std::set<fs::path> SessionRewind::carry_out(RollbackPlan plan, Files files, bool is_strict,
                                            GoneBack& done) {
  const fs::path& workspace = files.work.workspace;
  auto& changes = files.plan.changes;
  std::set<fs::path> absent;            // so nothing of his goes with them
  FilePaths staged;                     // at one of the moments, the last of which is now
  std::map<fs::path, FileState> stood;  // of which something may be staged, or will be again
  for (const CheckpointSnapshot& moment : files.work.moments) {
    for (const CheckpointFileRecord& it : moment.files) {
      if (!it.in_index().empty()) staged.insert(it.path);
    }
  }
  const auto being_written =
      changes.empty() ? std::map<fs::path, std::string>() : files_being_written(workspace);
  for (FileChange& it : changes) {
    if (!is_there(it.path)) absent.insert(it.path);
    const std::string path = it.path.lexically_relative(workspace);
    if (files.work.moments.empty() || staged.contains(path)) {
      stood.emplace(it.path, look(it.path));
    }
    it.may_stay &= !is_strict;
    if (being_written.contains(it.path)) it.is_expected = [](const auto&) { return false; };
  }
  plan.workspace = workspace;
  plan.undo_id = files.undo;
  plan.files.insert(plan.files.begin(), std::make_move_iterator(changes.begin()),
                    std::make_move_iterator(changes.end()));
  done.replaced = std::move(files.plan.restored);
  done.removed = std::move(files.plan.removed);
  done.left = std::move(files.plan.left);
  if (!workspace.empty()) done.undo = files.undo;
  const fs::path kept = reviews_.undos().directory_of(plan.session_id, plan.undo_id);
  try {
    plan.finish = [&](const StayedFiles& stayed) {
      for (const FileChange& it : plan.files) {
        const auto refusal = stayed.find(it.path);
        if (refusal == stayed.end()) continue;
        const std::string path = it.path.lexically_relative(workspace);
        std::erase(done.replaced, path);
        std::erase(done.removed, path);
        const auto program = being_written.find(it.path);
        done.left.emplace(path, program != being_written.end()
                                    ? "Another program is writing it: " + program->second
                                : refusal->second.empty()
                                    ? "Somebody has just saved it"
                                    : "It can't be changed: " + refusal->second);
        if (it.content) files.plan.held[path] = {left_by(it)};
      }
      for (const auto& [path, copies] : keep_copies(files.plan.held, kept)) {
        done.left[path] += fill_in(". What it held then is in '{}'", joined(copies, "', '"));
      }
      or_say("No file has gone back, since what is staged can't go back with them",
             [&] { tidy_index(files.work, stood, done.left, kept); });
    };
    journals_.apply(plan);
  } catch (const RecoveryRequired& stuck) {
    done.stuck = stuck;
    return {};
  }
  const std::vector<std::string> gone_back = done.files();
  const FilePaths all(gone_back.begin(), gone_back.end());
  std::erase_if(files.plan.perhaps_his, [&](const ChangeBeside& it) {
    return !all.contains(it.path) || absent.contains(workspace / it.path);
  });
  // What a job of others has written may be among these at any time.
  done.doubtful = perhaps_his(std::move(files.plan.perhaps_his),
                              files.has_jobs_beside ? std::vector<ToolSpan>() : files.work.unseen);
  std::set<fs::path> back;
  for (const std::string& path : gone_back) back.insert(workspace / path);
  for (const auto& [old, now] : files.plan.renamed) {
    if (!done.left.contains(now)) back.insert(workspace / old);
  }
  // Where they were only on their way there is nothing left to decide on.
  for (const auto& [path, edits] : files.work.edits) {
    if (!done.left.contains(path) && !is_there(workspace / path)) back.insert(workspace / path);
  }
  return back;
}

// Where the session was at work then, and not what the user looks at now. Of another machine there
// are no checkpoints, so a chat goes back there without its files.
SessionScope SessionRewind::find_scope(const RewindSessionToTurnRequest& request,
                                       const TurnCheckpointRecord* checkpoint) {
  if (checkpoint) {
    const std::string& root = checkpoint->workspace_path;
    refuse_remote_workspace(workspaces_, {checkpoint->workspace_id, root});
    if (!fs::is_directory(root)) throw Failure("invalid workspace path: " + root);
    const auto named = named_workspace(workspaces_, request.workspace_id, request.workspace_path);
    if (named && !fits_workspace(workspaces_, *named, root)) {
      throw Failure("Requested workspace does not match the session workspace");
    }
    return {.workspace_id = checkpoint->workspace_id, .workspace_path = root};
  }
  SessionScope scope{.workspace_id = request.workspace_id,
                     .workspace_path = request.workspace_path};
  if (!takes_files(request)) return scope;
  const auto session = sessions_.find_metadata(request.session_id, scope);
  if (session && (session->remote_connection_id || is_remote_host(session->remote_ssh_host))) {
    throw Failure(kNoneElsewhere);
  }
  // As of those that a copied chat has brought along.
  if (!session || !turns_.place_of(request.session_id, scope, request.target_turn_id).stored) {
    throw no_checkpoint();
  }
  if (const auto root = session_root(workspaces_, *session)) scope.workspace_path = root->native();
  return scope;
}

// What has to happen to the workspace. A snapshot of it is kept first, if there are any. Where
// nothing was kept then, the records of edits alone tell.
SessionRewind::Files SessionRewind::plan_files(Way& way) {
  const std::string &id = way.request.session_id, &root = way.scope.workspace_path.value();
  const bool is_strict = way.request.is_strict;
  TurnCheckpointRecord* const then = way.checkpoint;
  const bool is_whole = way.is_kept() && (!is_strict || then->snapshot.omissions.empty());
  // Tools that may change files without a word have no file there.
  const bool is_recorded = way.tells_all && (!then || then->notes_tools) &&
                           std::ranges::all_of(way.steps, [](auto& it) { return !!it.file_path; });
  if (!is_recorded && !then) {
    throw Failure(
        "Nothing was kept of the files at that moment. The conversation can go back alone");
  }
  if (!is_recorded && !is_whole && is_strict) {
    throw Failure(fill_in("Cannot restore incomplete kernel checkpoint '{}'", then->checkpoint_id));
  }
  Files files{.work = {.workspace = fs::canonical(root)}};
  RetiredWork& work = files.work;
  const fs::path lists = checkpoints_.index_path(id).parent_path();
  std::vector<TurnCheckpointRecord> retired, beside_tools;
  if (way.is_kept()) {
    // Those between that moment and now only tell more of who did what.
    for (TurnCheckpointRecord& it : way.checkpoints) {
      const bool is_meant = way.cut.takes(it.turn_id, it.turn_index) &&
                            it.snapshot.checkpoint_commit && it.workspace_path == root;
      if (is_meant && has_files(lists, it)) retired.push_back(it);
    }
    for (TurnCheckpointRecord& it : checkpoints_.list_in_turns(id)) {
      // Those of turns that went before tell what others have done since.
      const bool is_older =
          !way.cut.gone.contains(it.turn_id) && it.captured_at_ms < then->captured_at_ms;
      const bool is_meant = !is_older && way.cut.takes(it.turn_id, it.turn_index);
      if (is_meant && it.workspace_path == root) beside_tools.push_back(std::move(it));
    }
  } else if (then) {
    has_files(lists, *then);  // and with them the branches
    if (!then->snapshot.tree.empty()) work.staged = {then->snapshot};
  }
  work.add(std::move(retired), beside_tools, way.tells_all);
  for (const SessionHold::Span& it : way.jobs) {
    if (!it.folder_of_others.empty()) continue;
    const bool is_command = it.has_ended && it.end_ms - it.begin_ms < kLongJob;
    (is_command ? work.unseen : work.untold).push_back({it.begin_ms, it.end_ms});
  }
  const std::uint64_t since = work.moments.empty() ? 0 : work.moments.front().whole_until();
  for (const auto& place : reviews_.scopes_of(way.scope.workspace_id, root)) {
    work.add(reviews_.open(place), id, way.cut, since);
  }
  if (way.is_kept()) {
    work.add_moments_of_others(checkpoints_);
    const auto now = checkpoints_.create_safety_snapshot(*then, root);
    if (!now.snapshot.checkpoint_commit) throw no_files(now.snapshot);
    files.undo = now.checkpoint_id;
    work.add_now(now.snapshot);
    if (const auto hook = running_hook(root)) {  // it may have begun meanwhile
      throw Failure(may_have_put_aside(*hook) + ". The conversation can go back alone");
    }
  }
  for (const SessionHold::Span& it : way.jobs) {
    if (!it.folder_of_others.empty()) {
      work.add_job_beside(it.folder_of_others, it.begin_ms, it.end_ms, it.has_ended);
      files.has_jobs_beside = true;
    }
  }
  files.plan = plan_restore(work);
  RestorePlan& plan = files.plan;
  if (way.is_kept()) {
    plan.leave(changed_in_other_trees(work), "It is in another working tree, such as a worker's");
    plan.leave(changed_sparks(work, sparks_dir(workspaces_.roots())),
               "Sparks have a way back of their own");
  }
  if (is_strict && !plan.refusals.empty()) throw Failure(plan.refusals.begin()->second);
  if (way.is_kept()) return files;
  if (plan.changes.empty() && !plan.left.empty()) {
    const auto& [path, reason] = *plan.left.begin();
    throw Failure(fill_in("No file can go back. '{}' stays: {}. The conversation can go back alone",
                          path, reason));
  }
  if (!is_recorded) {
    if (work.edits.empty()) throw no_files(then->snapshot);
    plan.leave({then->workspace_path}, "What commands did to other files there stays: " +
                                           why_nothing_is_kept(then->snapshot));
  }
  return files;
}

void add_rewind_command(Router& router, SessionRewind& rewind) {
  router.add("rewind_session_to_turn", [&](Call& call) {
    return rewind.rewind(call.read<RewindSessionToTurnRequest>(), call.events());
  });
}

}  // namespace brask
