/*
 * Registers the three commands that list, create and truncate a session's turn checkpoints. Each
 * handler reads its request struct, settles the workspace question with the checkpoint place
 * functions before it touches the checkpoint store, then turns the store's answer into JSON. The
 * request structs extend one another, so the session and workspace keys are declared once. The
 * handlers keep no state of their own and work on the two stores passed in.
 */
#include "changes/checkpoints/checkpoint_commands.h"

#include "base/json/only_filled.h"
#include "base/json/record_code.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "changes/checkpoints/snapshot_files.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

struct ListTurnCheckpointsRequest {
  std::string session_id;
  std::optional<std::string> workspace_id;
  std::optional<std::string> workspace_path;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("workspaceId", it.workspace_id, alias("workspace_id"));
    f("workspacePath", it.workspace_path, alias("workspace_path"));
  }
};

struct TruncateTurnCheckpointsRequest : ListTurnCheckpointsRequest {
  std::uint32_t turn_index = 0;

  static void fields(auto& f, auto& it) {
    // This function hides the inherited one of the same name, so the base must be called
    // explicitly; without it the session and workspace keys would not be read.
    ListTurnCheckpointsRequest::fields(f, it);
    f("turnIndex", it.turn_index, required, alias("turn_index"));
  }
};

struct CreateTurnCheckpointRequest : TruncateTurnCheckpointsRequest {
  std::string turn_id;
  TurnCheckpointBoundary boundary{};

  static void fields(auto& f, auto& it) {
    TruncateTurnCheckpointsRequest::fields(f, it);
    f("turnId", it.turn_id, required, alias("turn_id"));
    f("boundary", it.boundary, required);
  }
};

Json summaries(const std::vector<TurnCheckpointRecord>& records) {
  JsonArray all;
  for (const TurnCheckpointRecord& it : records) {
    const CheckpointSnapshot& then = it.snapshot;
    FilePaths omitted;
    // Only the path of each omission goes into the reply.
    for (const CheckpointOmission& omission : then.omissions) omitted.insert(omission.path);
    all.push_back(only_filled({{"checkpointId", it.checkpoint_id},
                               {"sessionId", it.session_id},
                               {"turnId", it.turn_id},
                               {"turnIndex", it.turn_index},
                               {"boundary", to_word(it.boundary)},
                               {"capturedAtMs", it.captured_at_ms},
                               {"quality", to_word(then.quality)},
                               {"gitHead", then.git_head},
                               {"checkpointCommit", then.checkpoint_commit},
                               {"omittedPaths", JsonArray(omitted.begin(), omitted.end())}}));
  }
  return all;
}

}  // namespace

void add_checkpoint_commands(Router& router, CheckpointStore& checkpoints,
                             const WorkspaceStore& workspaces) {
  // The reference captures reach the caller's stores, not this function's parameters, so they stay
  // usable after it returns. A local variable captured this way would dangle by the time a command
  // runs.
  router.add("get_turn_checkpoints", [&](Call& call) -> Json {
    const auto request = call.read<ListTurnCheckpointsRequest>();
    refuse_remote_workspace(workspaces, {request.workspace_id, request.workspace_path});
    auto records = checkpoints.list(request.session_id);
    const auto named = named_workspace(workspaces, request.workspace_id, request.workspace_path);
    // A resolved workspace decides by fit. Otherwise a given path is compared by main directory,
    // so two paths that share one match. With neither, the condition is false for each record and
    // the session's whole list is kept.
    std::erase_if(records, [&](const TurnCheckpointRecord& it) {
      return named ? !fits_workspace(workspaces, *named, it.workspace_path)
                   : request.workspace_path && main_directory(*request.workspace_path) !=
                                                   main_directory(it.workspace_path);
    });
    return {{"checkpoints", summaries(records)},
            {"capabilities", {{"conversationOnlyRewind", true}}}};
  });
  router.add("create_turn_checkpoint", [&](Call& call) {
    const auto request = call.read<CreateTurnCheckpointRequest>();
    const auto place =
        find_checkpoint_place(workspaces, {request.workspace_id, request.workspace_path});
    // The stored workspace ID is the resolved one, which can be present even when the request
    // carried only a path.
    return to_json(checkpoints.create({.session_id = request.session_id,
                                       .turn_id = request.turn_id,
                                       .turn_index = request.turn_index,
                                       .boundary = request.boundary,
                                       .workspace_id = place.workspace_id},
                                      place.root));
  });
  router.add("truncate_turn_checkpoints", [&](Call& call) {
    const auto request = call.read<TruncateTurnCheckpointsRequest>();
    // The workspace fields serve only this check; the truncation itself goes by session and turn
    // index.
    refuse_remote_workspace(workspaces, {request.workspace_id, request.workspace_path});
    return summaries(checkpoints.truncate(request.session_id, request.turn_index));
  });
}

}  // namespace brask
