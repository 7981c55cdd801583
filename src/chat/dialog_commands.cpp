#include "chat/dialog_commands.h"

#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "chat/live/live_sessions.h"
#include "sessions/records/session_id.h"
#include "sessions/records/user_content.h"

namespace brask {

namespace {

// A session of an external agent is none of ours.
void refuse_external(const std::string& session, const std::optional<std::string>& agent_type) {
  if (!session.starts_with("acp:") && !agent_type.value_or("").starts_with("acp:")) return;
  throw Failure("Session '" + session +
                "' is an ACP session and must not be dispatched to built-in start_dialog_turn");
}

OpenSessionRequest open_request(const Call& call) {
  const auto text = [&](auto... names) { return first_text(call.params(), {names...}); };
  OpenSessionRequest request{.session_id = call.filled_text("sessionId", "session_id"),
                             .scope = SessionScope::of(call),
                             .service_tier = text("serviceTier", "service_tier"),
                             .agent_type = text("presetId", "preset_id", "agentType", "agent_type"),
                             .model = text("modelId", "model_id", "modelName", "model_name"),
                             .reasoning_preset = text("reasoningEffort", "reasoning_effort",
                                                      "reasoningPreset", "reasoning_preset"),
                             .permission_policy = text("permissionPolicy", "permission_policy")};
  validate_session_id(request.session_id);
  return request;
}

Json start_dialog_turn(Call& call, LiveSessions& sessions) {
  const Json& request = call.params();
  const OpenSessionRequest open = open_request(call);
  refuse_external(open.session_id, open.agent_type);
  UserInput input = build_user_input(request);

  TurnMetadata metadata{.user_input = input.text,
                        .workspace_path = open.scope.workspace_path,
                        .workspace_id = open.scope.workspace_id,
                        .remote_connection_id = open.scope.remote_connection_id};
  const std::string original =
      readable_user_content(call.value("originalUserInput", "original_user_input"));
  if (!is_blank(original)) metadata.original_user_input = original;
  if (const Json& more = call.value("userMessageMetadata", "user_message_metadata");
      more.object()) {
    metadata.user_message_metadata = more;
  }
  show_images(metadata.user_message_metadata, input.images);
  sessions.start_turn(open, first_text(request, {"turnId", "turn_id"}).value_or(""),
                      std::move(input), std::move(metadata), call.events());
  return {{"success", true}, {"message", "Dialog turn started (brask-kernel)"}};
}

Json cancel_dialog_turn(Call& call, LiveSessions& sessions) {
  const std::string session = call.filled_text("sessionId", "session_id");
  const auto turn =
      first_text(call.params(), {"dialogTurnId", "dialog_turn_id", "turnId", "turn_id"});
  if (!turn) throw Failure("Missing dialogTurnId; use cancel_session for a session-wide stop");
  const auto status = sessions.cancel_turn(session, *turn);
  return {{"status", to_word(status)}, {"dialogTurnId", *turn}};
}

Json steer_dialog_turn(Call& call, LiveSessions& sessions) {
  const std::string session = call.filled_text("sessionId", "session_id");
  const Json& request = call.params();
  const Json& content = request.find("content") ? request["content"] : request["text"];
  UserInput input{std::string(content.text().value_or("")), extract_image_parts(request)};
  if (is_blank(input.text) && input.images.empty()) {
    throw Failure("Steering content cannot be empty");
  }
  return {{"success", true}, {"steeringId", sessions.steer(session, std::move(input))}};
}

Json compact_session(Call& call, LiveSessions& sessions) {
  const auto compaction = sessions.compact(
      open_request(call), first_text(call.params(), {"turnId", "turn_id"}).value_or(""),
      call.events());
  return {{"success", true},
          {"message",
           compaction.already_applied ? "Compaction already applied" : "Compaction accepted"},
          {"alreadyApplied", compaction.already_applied},
          {"turnId", compaction.turn_id}};
}

struct SubmitTurnRequest {
  static constexpr std::string_view record_name = "struct KernelSubmitTurnRequest";

  std::string session_id;
  std::string text;
  std::vector<Json> images;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("text", it.text, required);
    f("images", it.images);
  }
};

SubmitTurnRequest submit_request(const Call& call) {
  try {
    return RecordCode<SubmitTurnRequest>::read(call.params());
  } catch (const JsonError& error) {
    throw Failure(std::string("Invalid request parameters: ") + error.what());
  }
}

}  // namespace

void add_dialog_commands(Router& router, LiveSessions& sessions) {
  router.add("start_dialog_turn", [&](Call& call) { return start_dialog_turn(call, sessions); });
  for (const char* name : {"cancel_dialog_turn", "interrupt_dialog_turn"}) {
    router.add(name, [&](Call& call) { return cancel_dialog_turn(call, sessions); });
  }
  router.add("cancel_session", [&](Call& call) -> Json {
    const auto active = sessions.cancel_session(call.filled_text("sessionId", "session_id"));
    return {{"cancelled", active.has_value()}, {"dialogTurnId", active}};
  });
  router.add("compact_session", [&](Call& call) { return compact_session(call, sessions); });
  router.add("steer_dialog_turn", [&](Call& call) { return steer_dialog_turn(call, sessions); });

  for (const char* name : {"brask_kernel_open_session", "ensure_coordinator_session"}) {
    router.add(name, [&](Call& call) {
      return to_json(sessions.open_session(open_request(call), call.events()));
    });
  }
  router.add("brask_kernel_submit_turn", [&](Call& call) -> Json {
    auto request = submit_request(call);
    TurnMetadata metadata{.user_input = request.text};
    sessions.start_turn({.session_id = request.session_id}, "",
                        {request.text, std::move(request.images)}, std::move(metadata),
                        call.events());
    return nullptr;
  });
  router.add("brask_kernel_steer_turn", [&](Call& call) -> Json {
    auto request = submit_request(call);
    return sessions.steer(request.session_id, {request.text, std::move(request.images)});
  });
  router.add("brask_kernel_queue_follow_up", [&](Call& call) -> Json {
    auto request = submit_request(call);
    return sessions.queue_follow_up(request.session_id, {request.text, std::move(request.images)});
  });
  router.add("brask_kernel_cancel_turn", [&](Call& call) -> Json {
    sessions.cancel_session(call.filled_text("sessionId", "session_id"));
    return nullptr;
  });
}

}  // namespace brask
