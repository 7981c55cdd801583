/*
 * Puts a strict form of going back behind the command rollback_session_to_turn. A call is read
 * into a request and a scope, the scope is filled in from the catalogue and held against the
 * stored session, and only then is the rewind engine asked to go back. That order counts, because
 * check_binding may replace the ID and the path that the engine gets. The answer tells either of a
 * finished rollback, which is also emitted as an event, or of one that needs recovery.
 */
#include "changes/rollback/session_rollback.h"

#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

// Adds no data to its base, only the JSON names, so handing it to roll_back as the base type loses
// nothing.
struct RollbackRequest : RewindSessionToTurnRequest {
  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("targetTurnId", it.target_turn_id, required, alias("target_turn_id"));
    f("expectedStorageTurnIndex", it.expected_storage_turn_index,
      alias("expected_storage_turn_index"), alias("turnIndex"), alias("turn_index"),
      alias("storageIndex"));
    f("expectedCatalogRevision", it.expected_catalog_revision, alias("expected_catalog_revision"),
      alias("revision"));
  }
};

// Adds what the catalogue knows of the workspace.
void complete(SessionScope& scope, const WorkspaceStore& workspaces) {
  if (!scope.workspace_id && !scope.workspace_path) {
    throw Failure("Session workspace is required for rollback");
  }
  const Failure remote("Rollback is unavailable for remote workspaces");
  if (scope.is_remote()) throw remote;
  const auto workspace =
      find_local_workspace(workspaces, {scope.workspace_id, scope.workspace_path}, remote);
  // A workspace that isn't found is no failure yet. The scope stays as the caller gave it, and
  // check_binding has to make do with that.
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
  // IDs may differ within one project. If the session has w1, the scope w2, and both are of the
  // same project, this passes, and w1 is taken over below.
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
  // One pair has to be comparable. A session with only an ID and a scope with only a path prove
  // nothing about each other.
  if (!have_paths && !(id && scope.workspace_id)) {
    throw Failure("Cannot verify the workspace that owns the persisted session");
  }
  if (session.session_id.starts_with("acp:") || session.agent_type.starts_with("acp:")) {
    throw Failure("History rollback is unavailable for provider-owned ACP sessions");
  }
  if (id) scope.workspace_id = id;
  if (const auto root = session_root(workspaces, session)) scope.workspace_path = root->native();
}

}  // namespace

Json roll_back(RewindSessionToTurnRequest request, SessionScope scope, SessionStore& sessions,
               SessionRewind& rewind, const EventBus& events) {
  const std::string& id = request.session_id;
  complete(scope, sessions.workspaces());
  const auto session = sessions.find_metadata(id, scope);
  if (!session) throw Failure("Session storage is not a regular directory");
  check_binding(*session, scope, sessions.workspaces());
  // The scope is final only after check_binding, so the request can't be filled in any earlier.
  request.workspace_id = scope.workspace_id;
  request.workspace_path = scope.workspace_path;
  // Overwrites what the caller may have set: here the chat and the files go back together, and
  // strictly.
  request.workspace_scope = RewindWorkspaceScope::conversation_and_workspace;
  request.is_strict = true;
  const GoneBack done = rewind.go_back(request, events);
  const std::vector<std::string> files = done.files();
  // No event goes out in this case, and the answer has no "changed" either.
  if (done.stuck) {
    return {{"status", "recovery_required"},
            {"sessionId", id},
            {"mutationId", done.stuck->mutation_id},
            {"affectedFiles", JsonArray(files.begin(), files.end())},
            {"reason", done.stuck->what()}};
  }
  events.emit("session_rolled_back", {{"session_id", id},
                                      {"target_turn_id", request.target_turn_id},
                                      {"files_count", files.size()},
                                      {"session_deleted", false}});
  Json result = done.told(id);
  result.set("targetTurnId", request.target_turn_id);
  result.set("boundaryStorageTurnIndex", done.target.index);
  result.set("hiddenTurnCount", done.target.retired.size());
  result.set("changed", true);
  // The messages are left empty, and reloadRequired tells the caller to fetch them anew.
  result.set("transcript", {{"sessionId", id}, {"messages", JsonArray()}});
  result.set("reloadRequired", true);
  return result;
}

void add_rollback_command(Router& router, SessionStore& sessions, SessionRewind& rewind) {
  // Holds references to sessions and rewind, so both have to live as long as the router may call
  // it.
  router.add("rollback_session_to_turn", [&](Call& call) {
    const auto request = call.read<RollbackRequest>("Invalid rollback request");
    validate_session_id(request.session_id);
    if (is_blank(request.target_turn_id)) throw Failure("A nonempty targetTurnId is required");
    // The hostname is no field of the request, so it's read from the call itself, under either
    // spelling.
    if (is_remote_host(call.optional_deciding_text("workspaceHostname", "workspace_hostname"))) {
      throw Failure("Rollback is unavailable for remote workspaces");
    }
    return roll_back(request, SessionScope::of(call), sessions, rewind, call.events());
  });
}

}  // namespace brask
