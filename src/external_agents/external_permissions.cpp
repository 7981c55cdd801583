// What the agents of the ExternalSessions may do, and what they ask the user.
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/tool_effects.h"
#include "base/crypto/random.h"
#include "chat/requests/permission_patterns.h"
#include "external_agents/client/permission_rules.h"
#include "external_agents/external_chat.h"
#include "external_agents/external_sessions.h"
#include "external_agents/turns/tool_watches.h"
#include "external_agents/turns/turn_question.h"

namespace brask {

namespace {

// What the user's rules say of a call; `tool` is ours, if it is one. Where all is allowed, they are
// also about the files that commands show.
std::optional<PermissionEffect> ruled_effect(OutsideRules& rules, const acp::ToolCallUpdate& call,
                                             std::string_view tool, bool is_allowed) {
  using acp::ToolKind;
  const AskedCall asked = asked_call(call);
  const ToolKind kind = call.kind.value_or(ToolKind::other);
  const bool only_reads = kind == ToolKind::read || kind == ToolKind::search;
  const bool only_changes =
      kind == ToolKind::edit || kind == ToolKind::remove || kind == ToolKind::move;
  std::vector<PermissionIntent> reads, changes;
  for (const std::string& file : asked.files) {
    if (!only_changes) reads.push_back(ReadPathIntent{file});
    if (only_reads) continue;
    changes.push_back(kind == ToolKind::remove ? PermissionIntent(DeletePathIntent{file})
                                               : PermissionIntent(WritePathIntent{file}));
  }
  auto effect = stricter(rules.effect("Read", reads), rules.effect("Write", changes));
  effect = stricter(effect, rules.effect("Edit", changes));
  if (asked.runs.empty()) {
    const std::string name(tool.empty() ? call.title.value_or("") : tool);
    return stricter(effect, rules.effect(name, {CustomIntent{name, ""}}));
  }
  std::vector<PermissionIntent> runs;
  for (const auto& [command, directory] : asked.runs) {
    runs.push_back(ExecShellIntent{.command = command, .workdir = directory});
  }
  effect = stricter(effect, rules.effect(tool.empty() ? "ExecCommand" : tool, runs));
  return is_allowed ? stricter(effect, rules.effect_of_shown(runs)) : effect;
}

}  // namespace

AcpClientPermissionMode ExternalSessions::permission_mode(const std::string& session_id,
                                                          const std::string& client_id) const {
  using Mode = AcpClientPermissionMode;
  const std::string turn = active_turn(session_id).value_or("");
  const DaemonPermissionBroker& broker = parts_.permissions;
  const bool has_said = broker.session_mode(session_id) || broker.turn_mode(session_id, turn);
  const Mode usual = has_said ? Mode::ask : parts_.usual_permission(client_id);
  // A turn that runs without the user gets leave where he would be asked, and nowhere else.
  if (usual == Mode::read_only || usual == Mode::reject_once) return usual;
  switch (broker.effective_mode(session_id, turn, BashPermissionPolicy::always_ask)) {
    case DaemonPermissionMode::ask:
      if (const auto chat = find(session_id); !has_said && chat && chat->agent->is_on_auto()) {
        return Mode::allow_once;
      }
      return usual;
    case DaemonPermissionMode::auto_approve:
      return Mode::ask;  // about all that does more than read: see decide()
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
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  // Whoever has stopped the agent wants nothing more done, though it may not have heard of that.
  if (running && running->is_cancelled()) return {acp::PermissionCancelled()};
  const AgentSession* agent = chat ? chat->agent.get() : nullptr;
  if (const auto question =
          agent && agent->is_antigravity() ? AgentQuestion::in(to_json(request)) : std::nullopt) {
    const auto answers = ask(session_id, *question);
    if (!answers) return {acp::PermissionCancelled()};
    return {acp::PermissionSelected{std::string(answers->find("selection")->text().value())}};
  }
  if (const auto decided = decide(session_id, chat.get(), client_id, request)) return *decided;
  auto answer = ask(session_id, chat.get(), request);
  if (chat) chat->allowed.note(request, answer);
  return answer;
}

std::optional<acp::PermissionResponse> ExternalSessions::decide(
    const std::string& session_id, const Chat* chat, const std::string& client_id,
    const acp::PermissionRequest& request, std::string_view tool) const {
  const auto running = chat ? chat->turn.get() : nullptr;
  auto mode = permission_mode(session_id, client_id);
  OutsideRules rules = parts_.rules(session_id, place_of(session_id, {}));
  const MayRead may{.run = [&](const auto& command,
                               const auto& directory) { return rules.may_run(command, directory); },
                    .look_at = [&](const auto& file,
                                   bool searches) { return rules.may_look_at(file, searches); }};
  const auto said = parts_.permissions.effective_mode(session_id, running ? running->id : "",
                                                      BashPermissionPolicy::always_ask);
  if (mode == AcpClientPermissionMode::ask && said == DaemonPermissionMode::auto_approve &&
      asks_to_read(request.tool_call, may)) {
    mode = AcpClientPermissionMode::allow_once;
  }
  const bool is_allowed = mode == AcpClientPermissionMode::allow_once;
  const auto ruled = ruled_effect(rules, request.tool_call, tool, is_allowed);
  if (ruled == PermissionEffect::deny) mode = AcpClientPermissionMode::reject_once;
  if (ruled == PermissionEffect::ask && is_allowed) mode = AcpClientPermissionMode::ask;
  return decide_permission(mode, request, may);
}

acp::PermissionResponse ExternalSessions::ask(const std::string& session_id, const Chat* chat,
                                              const acp::PermissionRequest& request) {
  static const Watched<bool> kNever;
  const auto running = chat ? chat->turn.get() : nullptr;
  if (running && parts_.permissions.is_alone(session_id, running->id)) {
    return answer_of_user(request.options, false, std::nullopt);
  }
  const auto watches = running ? *running->watches.lock() : nullptr;
  const auto pause = watches ? watches->pause(request.tool_call.id) : nullptr;
  return questions_.ask(session_id, request, parts_.events,
                        running ? running->cancelled() : kNever);
}

bool ExternalSessions::may_call(const std::string& session_id, std::string_view tool,
                                std::string_view title, const Json& arguments) {
  const auto chat = find(session_id);
  if (!chat) return false;  // it has been closed, and its agent is about to end
  if (const auto running = chat->turn.get(); running && running->is_cancelled()) return false;
  const acp::PermissionRequest request{
      .session_id = session_id,
      .tool_call = {.id = "brask_" + new_uuid(),
                    .title = std::string(title),
                    .kind = effect_of(tool) == ToolEffect::runs_commands ? acp::ToolKind::execute
                                                                         : acp::ToolKind::other,
                    .raw_input = arguments},
      .options = {{"allow", "Allow", acp::PermissionKind::allow_once},
                  {"always", "Always allow in this chat", acp::PermissionKind::allow_always},
                  {"reject", "Reject", acp::PermissionKind::reject_once}}};
  // The agent may have asked already, as for a tool of its own.
  const bool has_agreed = chat->allowed.take(tool, arguments);
  auto answer = decide(session_id, chat.get(), chat->agent->client_id, request, tool);
  if (!answer && has_agreed) return true;
  if (!answer) answer = ask(session_id, chat.get(), request);
  const auto* chosen = answer->outcome.as<acp::PermissionSelected>();
  if (chosen && chosen->option_id == "always") chat->allowed.allow_always(tool);
  return chosen && (chosen->option_id == "always" || chosen->option_id == "allow");
}

std::optional<JsonObject> ExternalSessions::ask(const std::string& session_id,
                                                const AgentQuestion& question) {
  static const Watched<std::shared_ptr<RunningTurn>> kNone;
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  if (running && parts_.permissions.is_alone(session_id, running->id)) return std::nullopt;
  return ask_in_turn(question, session_id, chat ? chat->turn : kNone, parts_.questions,
                     parts_.events);
}

}  // namespace brask
