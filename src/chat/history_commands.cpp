// Commands about the history of conversations, and the modes and models they go on with.

#include "agent/modes/agent_modes.h"
#include "base/files/atomic_write_json.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "chat/commands.h"
#include "chat/kernel_requests.h"
#include "chat/live/live_sessions.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

// Trims first, so that the refusal, the validation and the caller all see the same id: " abc " is
// checked and returned as "abc". Throws for a session of a collaboration.
std::string checked(const std::string& session_id) {
  std::string id(trim(session_id));
  refuse_collab_session(id);
  validate_session_id(id);
  return id;
}

Json switch_branch(Call& call, LiveSessions& sessions, SessionStore& store) {
  const auto request = call.read<KernelSwitchBranchRequest>();
  const std::string id = checked(request.session_id);
  // A failure here leaves the function at once, so that neither the note nor the events below tell
  // of a switch that didn't happen.
  const auto summary = sessions.switch_branch(id, request.target_entry_id,
                                              request.branch_summary.value_or(""), call.events());
  try {
    atomic_write_json(store.engine_sessions().of(id).notes() / "branch.json",
                      {{"activeLeafId", summary.active_leaf_id},
                       {"entryCount", summary.entry_count},
                       {"sessionId", id},
                       {"updatedAtMs", unix_milliseconds()}});
  } catch (const Failure&) {  // only tells others, the switch itself is in the history
  }
  // Comes after the switch, so that whoever reads the history again on hearing this finds the new
  // branch.
  emit_session_changed(call.events(), id);
  call.events().emit("agentic://session-state-changed", {{"sessionId", id}, {"newState", "Idle"}});
  return to_json(summary);
}

Json update_mode(Call& call, LiveSessions& sessions, SessionStore& store) {
  const std::string id = call.filled_text("sessionId", "session_id");
  const auto mode =
      first_text(call.params(), {"modeId", "mode_id", "presetId", "preset_id", "agentType"});
  if (!mode) throw Failure("Missing 'modeId' parameter");
  const std::string preset = mode_id(*mode);
  checked(id);
  // An external agent's session is refused whatever mode was asked for, before anything is
  // changed.
  if (is_external_session(id, store.find_metadata(id, SessionScope::of(call)))) {
    throw Failure("Another program's agent answers in this chat, and has modes of its own");
  }
  // Compares what mode_id() made of the word, not the word itself, because the result is what the
  // session would get.
  if (preset == kCollabMode) {
    throw Failure("cannot update mode into or out of a collab-isolated session");
  }
  sessions.choose_mode(id, SessionScope::of(call), preset, call.events());
  // "mode" repeats the caller's own word, while "presetId" is the id that it led to.
  return {{"success", true}, {"sessionId", id}, {"mode", *mode}, {"presetId", preset}};
}

}  // namespace

// The handlers keep references to `sessions` and `store`, so both must outlive the router's use of
// them.
void add_history_commands(Router& router, LiveSessions& sessions, SessionStore& store) {
  router.add("brask_kernel_list_presets", [](Call& call) {
    const auto workspace = first_path(call.params(), {"workspacePath", "workspace_path"});
    return to_json(agent_mode_infos(workspace));
  });
  router.add("brask_kernel_switch_preset", kTellsChat, [&](Call& call) {
    const auto request = call.read<KernelSwitchPresetRequest>();
    const std::string id = checked(request.session_id);
    const std::string mode = mode_id(request.preset_id);
    // Leaving a collaboration is already refused by checked(), which throws for its sessions. This
    // refuses the other direction, entering one.
    if (mode == kCollabMode) {
      throw Failure("cannot switch preset into or out of a collab-isolated session");
    }
    return to_json(sessions.switch_mode(id, mode, call.events()));
  });
  router.add("update_session_mode", kTellsChat,
             [&](Call& call) { return update_mode(call, sessions, store); });

  router.add("brask_kernel_list_sessions",
             [&](Call&) { return to_json(sessions.list_sessions()); });
  router.add("brask_kernel_get_tree", [&](Call& call) {
    const auto request = call.read<KernelSessionIdRequest>();
    // Reads the history without a kTellsChat mark, unlike the switch of branches below, which
    // emits events.
    return sessions.histories().tree(checked(request.session_id));
  });
  router.add("brask_kernel_switch_branch", kTellsChat,
             [&](Call& call) { return switch_branch(call, sessions, store); });
}

}  // namespace brask
