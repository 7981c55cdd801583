/*
 * Takes the commands that start, steer, compact and stop turns, and turns their loosely named
 * parameters into requests to the live sessions. Two families meet here: the dialog commands,
 * which read several spellings of each field, and the kernel commands, which read typed records
 * and refuse collab sessions. New input runs through the same steps in both: check the request,
 * let the queue go on with what is left, hand the input to the session, then note the accepted id
 * in the queue. Stopping works on the conversation or the session and also tells the errands to
 * leave the session to the user.
 */
#include "agent/modes/agent_modes.h"
#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/text/filled.h"
#include "base/text/trim.h"
#include "chat/commands.h"
#include "chat/kernel_requests.h"
#include "chat/live/conversation.h"
#include "chat/live/live_sessions.h"
#include "chat/queues/errands.h"
#include "sessions/records/session_id.h"
#include "sessions/records/user_content.h"

namespace brask {

namespace {

// A session of an external agent is none of ours.
void refuse_external(const std::string& session, const std::optional<std::string>& agent_type) {
  // Either sign is enough: an id such as "acp:1" is refused whatever its agent type, and so is any
  // id with an agent type that starts with "acp:".
  if (!session.starts_with("acp:") && !agent_type.value_or("").starts_with("acp:")) return;
  throw Failure("Session '" + session +
                "' is an ACP session and must not be dispatched to built-in start_dialog_turn");
}

// The id is validated here, so callers can pass the result on without checking it again.
OpenSessionRequest place_of(const Call& call) {
  OpenSessionRequest request{.session_id = call.filled_text("sessionId", "session_id"),
                             .scope = SessionScope::of(call)};
  validate_session_id(request.session_id);
  return request;
}

// Shared by the start of a turn and by ensure_coordinator_session. Names that stand for the same
// thing are listed in order of preference, so "presetId" comes before "agentType". A term that
// isn't given stays empty.
OpenSessionRequest open_request(const Call& call) {
  const auto text = [&](auto... names) { return first_text(call.params(), {names...}); };
  OpenSessionRequest request = place_of(call);
  request.terms.agent_type = text("presetId", "preset_id", "agentType", "agent_type");
  request.terms.model = text("modelId", "model_id", "modelName", "model_name");
  request.terms.reasoning_preset =
      text("reasoningEffort", "reasoning_effort", "reasoningPreset", "reasoning_preset");
  request.terms.service_tier = text("serviceTier", "service_tier");
  request.assistant = {
      text("assistantId", "assistant_id"),
      first_boolean(call.params(), {"isAssistantWorkspace", "is_assistant_workspace"}),
      first_boolean(call.params(), {"injectChiefContext", "inject_chief_context"})};
  return request;
}

// Unlike open_request, this reads a typed record; only the SSH host is taken from the raw
// parameters. The id is trimmed first, so that the checks below judge the very id that is opened.
OpenSessionRequest kernel_request(const Call& call) {
  const auto request = call.read<OpenKernelSessionRequest>();
  OpenSessionRequest open{
      .session_id = std::string(trim(request.session_id)),
      .scope = {.workspace_id = filled(request.workspace_id),
                .workspace_path = path_text(request.workspace_path),
                .remote_connection_id = filled(request.remote_connection_id),
                .remote_ssh_host = first_text(call.params(), {"remoteSshHost", "remote_ssh_host"})},
      .terms = {.agent_type = filled(request.preset_id),
                .model = filled(request.model_id),
                .reasoning_preset = filled(request.reasoning_effort),
                .service_tier = filled(request.service_tier)},
      .permission_policy = filled(request.permission_policy),
      .assistant = {filled(request.assistant_id), request.is_assistant_workspace,
                    request.inject_chief_context},
      .legacy_directory = filled(request.legacy_session_dir)};
  refuse_collab_session(open.session_id);
  validate_session_id(open.session_id);
  // Compared by mode_id and not by the raw text, so the check sees the preset as the mode it
  // resolves to. A missing preset is looked up as an empty text.
  if (mode_id(open.terms.agent_type.value_or("")) == kCollabMode) {
    throw Failure(
        "collab_readonly preset can only be mounted internally with a host RoomExecutionContext");
  }
  return open;
}

// What applications call "standard" is no wish to leave another mode.
std::optional<std::string> wanted_mode(const Json& request, const Json& metadata) {
  // The metadata of the message outranks the preset, and the preset outranks the agent type. Only
  // the agent type is dropped when it means "standard": {"agentType": "standard"} gives no wish,
  // while {"presetId": "standard"} is returned as it is.
  if (auto mode = first_text(metadata, {"kernelPreset", "kernel_preset"})) return mode;
  if (auto mode = first_text(request, {"presetId", "preset_id"})) return mode;
  const auto type = first_text(request, {"agentType", "agent_type"});
  return type && mode_id(*type) == "standard" ? std::nullopt : type;
}

// What a busy session has accepted goes on after a crash as well.
std::string noted(TurnQueue& queue, const OpenSessionRequest& request, std::string id) {
  // Callers pass the call that starts or steers as the argument `id`, so it has run before this
  // line. If the session refuses and throws, nothing is noted. The id comes back so that it can go
  // straight into an answer.
  queue.note_accepted(request.session_id, id, request.scope, request.terms);
  return id;
}

Json start_dialog_turn(Call& call, LiveSessions& sessions, TurnQueue& queue) {
  const Json& request = call.params();
  OpenSessionRequest open = open_request(call);
  // Looks at the raw agent type, because a preset would hide it in the terms that open_request has
  // filled.
  refuse_external(open.session_id, first_text(request, {"agentType", "agent_type"}));
  UserInput input = build_user_input(request);

  // Copies the text, since `input` itself is moved into the turn further down.
  TurnMetadata metadata{.user_input = input.text,
                        .workspace_path = open.scope.workspace_path,
                        .workspace_id = open.scope.workspace_id,
                        .remote_connection_id = open.scope.remote_connection_id};
  const std::string original =
      readable_user_content(call.value("originalUserInput", "original_user_input"));
  // Left unset when blank, so that an empty original isn't taken for something the user wrote.
  if (!is_blank(original)) metadata.original_user_input = original;
  // Anything but an object is ignored here without an error.
  if (const Json& more = call.value("userMessageMetadata", "user_message_metadata");
      more.object()) {
    metadata.user_message_metadata = more;
  }
  // Replaces the type that open_request has set. It has to wait until now because the metadata of
  // the message has the first say.
  open.terms.agent_type = wanted_mode(request, metadata.user_message_metadata.value_or(Json()));
  // Has to run before `input` is moved, as it needs the images.
  show_images(metadata.user_message_metadata, input.images);
  queue.go_on_with_left(open.session_id);
  noted(queue, open,
        sessions.start_turn(open,
                            {.id = first_text(request, {"turnId", "turn_id"}).value_or(""),
                             .input = std::move(input),
                             .metadata = std::move(metadata)},
                            call.events()));
  return {{"success", true}, {"message", "Dialog turn started (brask-kernel)"}};
}

// Used by the commands that stop something: a collab session is refused before its conversation is
// looked up.
std::string controlled_session(const Call& call) {
  std::string id = call.filled_text("sessionId", "session_id");
  refuse_collab_session(id);
  return id;
}

// Who edits what he has said goes back next, which needs an idle session.
void wait_for_end(const Conversation& conversation, const std::string& turn) {
  // Returns as soon as the conversation is idle or has gone on to another turn, and otherwise
  // after about 3 seconds. Running out of time isn't reported, so callers can't take the end of
  // the turn for granted. The calling thread is blocked meanwhile and looks again every 10 ms.
  constexpr std::chrono::seconds kLongestEnd(3);
  for (const Deadline end = after(kLongestEnd);
       conversation.is_at_work() && conversation.active_turn() == turn && Clock::now() < end;) {
    sleep_for(std::chrono::milliseconds(10));
  }
}

Json cancel_dialog_turn(Call& call, const FindConversation& find, const Errands& errands) {
  const std::string session = controlled_session(call);
  const auto turn =
      first_text(call.params(), {"dialogTurnId", "dialog_turn_id", "turnId", "turn_id"});
  // Without this, a forgotten id would have to mean some turn or all of them. The caller is sent
  // to the command for the whole session instead.
  if (!turn) throw Failure("Missing dialogTurnId; use cancel_session for a session-wide stop");
  const auto conversation = find(session);
  const auto status = conversation->cancel(*turn);
  // For any other status the errands stay as they are and there is no wait; the caller sees the
  // status in the answer.
  if (status == DialogCancelStatus::cancelled) {
    errands.leave_to_user(session);
    wait_for_end(*conversation, *turn);
  }
  return {{"status", to_word(status)}, {"dialogTurnId", *turn}};
}

Json steer_dialog_turn(Call& call, LiveSessions& sessions, TurnQueue& queue) {
  const std::string session = call.filled_text("sessionId", "session_id");
  const Json& request = call.params();
  sessions.require_machine(session, request);
  // "text" counts only if "content" is absent. A "content" that is there but isn't a text is read
  // as empty, even if "text" says something.
  const Json& content = request.find("content") ? request["content"] : request["text"];
  UserInput input{std::string(content.text().value_or("")), extract_image_parts(request)};
  // An image alone is enough: a blank text with one image passes, a blank text without any fails.
  if (is_blank(input.text) && input.images.empty()) {
    throw Failure("Steering content cannot be empty");
  }
  queue.go_on_with_left(session);
  // Only the session is given, so the note carries no scope or terms of its own.
  const std::string id = noted(queue, {.session_id = session},
                               sessions.steer(session, std::move(input), call.events()));
  return {{"success", true}, {"steeringId", id}};
}

Json compact_session(Call& call, LiveSessions& sessions) {
  // A repeated request isn't an error: it succeeds as well, and "alreadyApplied" tells the two
  // cases apart. Without a turn id an empty one is passed, and the answer names the turn in either
  // case.
  const auto compaction = sessions.compact(
      place_of(call), first_text(call.params(), {"turnId", "turn_id"}).value_or(""), call.events());
  return {{"success", true},
          {"message",
           compaction.already_applied ? "Compaction already applied" : "Compaction accepted"},
          {"alreadyApplied", compaction.already_applied},
          {"turnId", compaction.turn_id}};
}

// For a session that is open.
KernelSubmitTurnRequest submit_request(const Call& call, const LiveSessions& sessions,
                                       TurnQueue& queue) {
  // The checks come before the queue is touched, so a request for a collab session or one that
  // require_machine turns down sets nothing going.
  auto request = call.read<KernelSubmitTurnRequest>();
  refuse_collab_session(request.session_id);
  sessions.require_machine(request.session_id, call.params());
  queue.go_on_with_left(request.session_id);
  return request;
}

void require_open(const LiveSessions& sessions, const std::string& session) {
  if (!sessions.is_open(session)) throw Failure("This chat isn't open");
}

// For a turn of its own, behind the running one if there is any.
std::string submit(Call& call, LiveSessions& sessions, TurnQueue& queue, std::string id) {
  auto request = submit_request(call, sessions, queue);
  require_open(sessions, request.session_id);
  // Place and terms stay empty because the session has to be open already, and a submitted turn
  // doesn't change them. The text is copied twice, once as input and once for the metadata, while
  // the images are moved.
  const OpenSessionRequest open{.session_id = request.session_id};
  return noted(queue, open,
               sessions.start_turn(open,
                                   {.id = std::move(id),
                                    .input = {request.text, std::move(request.images)},
                                    .metadata = {.user_input = request.text}},
                                   call.events()));
}

}  // namespace

// The handlers run long after this function has returned. `find` is copied where it is used, while
// the sessions and the errands are held by reference and must outlive the router. `queue` is a
// reference to the queue that the errands hand out, so the handlers reach that object and not a
// local copy.
void add_dialog_commands(Router& router, LiveSessions& sessions, const FindConversation& find,
                         Errands& errands) {
  TurnQueue& queue = errands.queue();
  router.add("start_dialog_turn", kTellsChat,
             [&](Call& call) { return start_dialog_turn(call, sessions, queue); });
  // Both names do the same, so interrupting a turn also needs the id of that turn.
  for (const char* name : {"cancel_dialog_turn", "interrupt_dialog_turn"}) {
    router.add(name, kStopsChat,
               [&errands, find](Call& call) { return cancel_dialog_turn(call, find, errands); });
  }
  // Stops whatever is running without naming a turn. The errands are told before anything is
  // cancelled, and the wait follows only if a turn was active. With none, the answer is false and
  // a null id, not an error.
  router.add("cancel_session", kStopsChat, [&errands, find](Call& call) -> Json {
    const std::string session = controlled_session(call);
    errands.leave_to_user(session);
    const auto conversation = find(session);
    const auto active = conversation->cancel_all();
    if (active) wait_for_end(*conversation, *active);
    return {{"cancelled", active.has_value()}, {"dialogTurnId", active}};
  });
  router.add("compact_session", kTellsChat,
             [&](Call& call) { return compact_session(call, sessions); });
  router.add("steer_dialog_turn", kTellsChat,
             [&](Call& call) { return steer_dialog_turn(call, sessions, queue); });

  // Both ways to open a session end in the same call and differ only in how the request is read
  // and checked.
  router.add("ensure_coordinator_session", [&](Call& call) {
    return to_json(sessions.open_session(open_request(call), call.events()));
  });
  router.add("brask_kernel_open_session", [&](Call& call) {
    return to_json(sessions.open_session(kernel_request(call), call.events()));
  });
  // Passes an empty id and answers null, so the caller doesn't learn the id here. The follow-up
  // command below makes a fresh id beforehand and returns the one that was accepted.
  router.add("brask_kernel_submit_turn", kTellsChat, [&](Call& call) -> Json {
    submit(call, sessions, queue, "");
    return nullptr;
  });
  // Goes into the session by steering and not as a turn of its own, which is why it doesn't use
  // submit.
  router.add("brask_kernel_steer_turn", kTellsChat, [&](Call& call) -> Json {
    auto request = submit_request(call, sessions, queue);
    return noted(queue, {.session_id = request.session_id},
                 sessions.steer(request.session_id, {request.text, std::move(request.images)},
                                call.events()));
  });
  router.add("brask_kernel_queue_follow_up", kTellsChat,
             [&](Call& call) -> Json { return submit(call, sessions, queue, new_hex_id()); });
  // A session that isn't open is refused before the errands are told. Unlike cancel_session, this
  // doesn't call wait_for_end, and it answers null whether or not a turn was running.
  router.add("brask_kernel_cancel_turn", kStopsChat, [&](Call& call) -> Json {
    const auto request = call.read<KernelSessionIdRequest>();
    refuse_collab_session(request.session_id);
    require_open(sessions, request.session_id);
    errands.leave_to_user(request.session_id);
    sessions.cancel_session(request.session_id);
    return nullptr;
  });
}

}  // namespace brask
