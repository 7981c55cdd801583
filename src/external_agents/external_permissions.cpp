// What the agents of the ExternalSessions may do, and what they ask the user.
#include <memory>
#include <optional>
#include <string>

#include "external_agents/client/permission_rules.h"
#include "external_agents/external_chat.h"
#include "external_agents/external_sessions.h"
#include "external_agents/turns/tool_watches.h"
#include "external_agents/turns/turn_question.h"

namespace brask {

AcpClientPermissionMode ExternalSessions::permission_mode(const std::string& session_id,
                                                          const std::string& client_id) const {
  using Mode = AcpClientPermissionMode;
  const std::string turn = active_turn(session_id).value_or("");
  const DaemonPermissionBroker& broker = parts_.permissions;
  const bool has_said = broker.session_mode(session_id) || broker.turn_mode(session_id, turn);
  const Mode usual =
      !has_said && parts_.usual_permission ? parts_.usual_permission(client_id) : Mode::ask;
  // A turn that runs without the user gets leave where he would be asked, and nowhere else.
  if (usual == Mode::read_only || usual == Mode::reject_once) return usual;
  switch (broker.effective_mode(session_id, turn, BashPermissionPolicy::always_ask)) {
    case DaemonPermissionMode::ask:
      if (const auto chat = find(session_id); !has_said && chat && chat->agent->is_on_auto()) {
        return Mode::allow_once;
      }
      return usual;
    case DaemonPermissionMode::auto_approve:
    case DaemonPermissionMode::full_access:
      return Mode::allow_once;
    case DaemonPermissionMode::read_only:
      return Mode::read_only;
  }
  return Mode::ask;
}

bool ExternalSessions::may_only_read(const std::string& session_id) const {
  const auto chat = find(session_id);
  if (!chat) return true;  // it has been closed, and its agent is about to end
  const auto mode = permission_mode(session_id, chat->agent->client_id);
  return mode == AcpClientPermissionMode::read_only || mode == AcpClientPermissionMode::reject_once;
}

acp::PermissionResponse ExternalSessions::permit(const std::string& session_id,
                                                 const std::string& client_id,
                                                 const acp::PermissionRequest& request) {
  static const Watched<bool> kNever;
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  const Watched<bool>& cancelled = running ? running->cancelled() : kNever;
  // Whoever has stopped the agent wants nothing more done, though it may not have heard of that.
  if (running && running->is_cancelled()) return {acp::PermissionCancelled()};
  const AgentSession* agent = chat ? chat->agent.get() : nullptr;
  if (const auto question =
          agent && agent->is_antigravity() ? AgentQuestion::in(to_json(request)) : std::nullopt) {
    const auto answers = ask(session_id, *question);
    if (!answers) return {acp::PermissionCancelled()};
    return {acp::PermissionSelected{std::string(answers->find("selection")->text().value())}};
  }
  const auto mode = permission_mode(session_id, client_id);
  const auto reads_only = [&](const std::string& command, const std::string& directory) {
    return parts_.reads_only && parts_.reads_only(place_of(session_id, {}).at, command, directory);
  };
  if (auto decided = decide_permission(mode, request, reads_only)) return *decided;
  const auto watches = running ? *running->watches.lock() : nullptr;
  const auto pause = watches ? watches->pause(request.tool_call.id) : nullptr;
  return questions_.ask(session_id, request, parts_.events, cancelled);
}

std::optional<JsonObject> ExternalSessions::ask(const std::string& session_id,
                                                const AgentQuestion& question) {
  static const Watched<std::shared_ptr<RunningTurn>> kNone;
  const auto chat = find(session_id);
  return ask_in_turn(question, session_id, chat ? chat->turn : kNone, parts_.questions,
                     parts_.events);
}

}  // namespace brask
