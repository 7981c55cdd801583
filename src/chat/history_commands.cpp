// Commands about the history of conversations, and the modes and models they go on with.
#include <algorithm>

#include "agent/modes/agent_modes.h"
#include "base/files/atomic_write_json.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "chat/dialog_commands.h"
#include "chat/live/live_sessions.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

std::string session_of(const Call& call) {
  std::string id = call.filled_text("sessionId", "session_id");
  if (is_collab_session_id(id)) {
    throw Failure(
        "collab-isolated sessions cannot be accessed or controlled via ordinary kernel RPC");
  }
  validate_session_id(id);
  return id;
}

std::string required_text(const Call& call, MemberNames names) {
  if (auto text = first_text(call.params(), names)) return *std::move(text);
  throw Failure("Missing '" + std::string(*names.begin()) + "' parameter");
}

Json switch_branch(Call& call, LiveSessions& sessions, const SessionStore& store) {
  const std::string id = session_of(call);
  const auto summary = sessions.switch_branch(
      id, required_text(call, {"targetEntryId", "target_entry_id"}),
      first_text(call.params(), {"branchSummary", "branch_summary"}).value_or(""), call.events());
  try {
    atomic_write_json(store.engine_sessions() / id / ".state" / "branch.json",
                      {{"activeLeafId", summary.active_leaf_id},
                       {"entryCount", summary.entry_count},
                       {"sessionId", id},
                       {"updatedAtMs", unix_milliseconds()}});
  } catch (const Failure&) {  // only tells others, the switch itself is in the history
  }
  call.events().emit("agentic://session-state-changed", {{"sessionId", id}, {"newState", "Idle"}});
  return to_json(summary);
}

Json update_mode(Call& call, LiveSessions& sessions) {
  const std::string id = session_of(call);
  const std::string mode = required_text(
      call, {"modeId", "mode_id", "presetId", "preset_id", "agentType", "agent_type"});
  const std::string preset = mode_id(mode);
  sessions.choose_mode(id, SessionScope::of(call), preset);
  return {{"success", true}, {"sessionId", id}, {"mode", mode}, {"presetId", preset}};
}

}  // namespace

void add_history_commands(Router& router, LiveSessions& sessions, const SessionStore& store) {
  router.add("brask_kernel_list_presets", [](Call& call) {
    const auto workspace = first_text(call.params(), {"workspacePath", "workspace_path"});
    return to_json(agent_mode_infos(workspace));
  });
  router.add("brask_kernel_switch_preset", [&](Call& call) {
    const std::string id = session_of(call);
    return to_json(
        sessions.switch_mode(id, mode_id(required_text(call, {"presetId", "preset_id"}))));
  });
  router.add("update_session_mode", [&](Call& call) { return update_mode(call, sessions); });

  router.add("brask_kernel_list_sessions",
             [&](Call&) { return to_json(sessions.list_sessions()); });
  router.add("brask_kernel_get_tree",
             [&](Call& call) { return to_json(sessions.histories().tree(session_of(call))); });
  router.add("brask_kernel_switch_branch",
             [&](Call& call) { return switch_branch(call, sessions, store); });
}

}  // namespace brask
