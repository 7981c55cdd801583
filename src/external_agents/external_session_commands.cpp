/*
 * Registers commands on a router that let a caller create, delete, drive and configure chats
 * answered by an external agent. Handlers read the call's JSON into a request struct, whose
 * fields() names the accepted keys in both camel case and snake case where they differ, and hand
 * the work to ExternalSessions or the SessionStore. Starting a turn also resolves the assistant,
 * the project and the images before the prompt goes out. Option queries answer from the live agent
 * or, for observers, from what was last stored. Nothing is kept here between calls: the handlers
 * only hold references to the objects they were registered with.
 */
#include "external_agents/external_session_commands.h"

#include <utility>

#include "base/json/record_code.h"
#include "base/text/filled.h"
#include "chat/commands.h"
#include "external_agents/prompt_blocks.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

struct CreateAcpFlowSessionRequest {
  std::string client_id;
  std::optional<std::string> session_id;
  std::optional<std::string> session_name;

  static void fields(auto& f, auto& it) {
    f("clientId", it.client_id, required, alias("client_id"));
    f("sessionId", it.session_id, alias("session_id"));
    f("sessionName", it.session_name, alias("session_name"));
  }
};

struct DeleteAcpFlowSessionRequest {
  std::string session_id;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
  }
};

// Which chat a request is about, and with whose agent.
struct ChatFields {
  std::string session_id;
  std::string client_id;

  // The requests with a chat member call this from their own fields(), so both keys lie flat
  // beside the request's other keys and not in a nested "chat" object.
  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"));
    f("clientId", it.client_id, required, alias("client_id"));
  }
};

struct StartAcpDialogTurnRequest {
  ChatFields chat;
  std::optional<std::string> assistant_id;
  std::string user_input;
  // What the chat shows in place of user_input, which is what the agent gets. Without it
  // start_turn() shows user_input itself.
  std::optional<std::string> original_user_input;
  std::optional<std::vector<ImageContextData>> images;
  std::vector<acp::ContentBlock> attachments;
  std::optional<Json> metadata;
  std::string turn_id;
  std::optional<std::uint64_t> timeout_seconds;

  static void fields(auto& f, auto& it) {
    ChatFields::fields(f, it.chat);
    f("assistantId", it.assistant_id, alias("assistant_id"));
    f("userInput", it.user_input, required, alias("user_input"));
    f("originalUserInput", it.original_user_input, alias("original_user_input"));
    f("imageContexts", it.images, alias("image_contexts"));
    f("attachments", it.attachments);
    f("userMessageMetadata", it.metadata, alias("user_message_metadata"));
    f("turnId", it.turn_id, required, alias("turn_id"));
    f("timeoutSeconds", it.timeout_seconds, alias("timeout_seconds"));
  }
};

struct CancelAcpDialogTurnRequest {
  ChatFields chat;
  // Without a turn the cancellation is meant for whichever turn runs. A turn named here has to be
  // the running or arriving one to be stopped.
  std::optional<std::string> turn_id;

  static void fields(auto& f, auto& it) {
    ChatFields::fields(f, it.chat);
    f("turnId", it.turn_id, alias("turn_id"));
  }
};

struct SteerAcpDialogTurnRequest {
  ChatFields chat;
  std::string text;

  static void fields(auto& f, auto& it) {
    ChatFields::fields(f, it.chat);
    // Three keys are accepted for the same text: "text", "message" and "user_input".
    f("text", it.text, required, alias("message"), alias("user_input"));
  }
};

struct GetAcpSessionOptionsRequest {
  ChatFields chat;
  // Asks for what is known already, without waiting for the agent's talk. See known_options().
  bool observe_only = false;

  static void fields(auto& f, auto& it) {
    ChatFields::fields(f, it.chat);
    f("observeOnly", it.observe_only, alias("observe_only"));
  }
};

struct DaemonSetAcpSessionModelRequest {
  ChatFields chat;
  std::optional<std::string> expected_model_id;
  std::string model_id;

  static void fields(auto& f, auto& it) {
    ChatFields::fields(f, it.chat);
    f("expectedModelId", it.expected_model_id, alias("expected_model_id"));
    f("modelId", it.model_id, required, alias("model_id"));
  }
};

struct SelectValue {
  static constexpr std::string_view tag = "select";
  std::string value;
  static void fields(auto& f, auto& it) { f("value", it.value, required); }
};
struct BooleanValue {
  static constexpr std::string_view tag = "boolean";
  bool value = false;
  static void fields(auto& f, auto& it) { f("value", it.value, required); }
};
// The "type" key picks the alternative: {"type": "select", "value": "high"} holds a string and
// {"type": "boolean", "value": true} a bool.
struct AcpSessionConfigValue : Tagged<"type", SelectValue, BooleanValue> {
  using Tagged::Tagged;
  static constexpr bool object_only = true;

  // Drops the tag and gives the bare value for choose_option(), so the two examples above become
  // "high" and true.
  Json json() const {
    return std::visit([](const auto& it) { return Json(it.value); },
                      static_cast<const variant&>(*this));
  }
};

struct DaemonSetAcpSessionConfigOptionRequest {
  ChatFields chat;
  std::optional<std::string> expected_model_id;
  std::string config_id;
  AcpSessionConfigValue value;

  static void fields(auto& f, auto& it) {
    ChatFields::fields(f, it.chat);
    f("expectedModelId", it.expected_model_id, alias("expected_model_id"));
    f("configId", it.config_id, required, alias("config_id"));
    f("value", it.value, required);
  }
};

struct DaemonSubmitAcpPermissionResponseRequest {
  std::string permission_id;
  // Required in fields(), so the false here is just a starting value and doesn't stand for an
  // answer that was left out.
  bool approve = false;
  std::optional<std::string> option_id;

  static void fields(auto& f, auto& it) {
    f("permissionId", it.permission_id, required, alias("permission_id"));
    f("approve", it.approve, required);
    f("optionId", it.option_id, alias("option_id"));
  }
};

Json create(ExternalSessions& sessions, const Call& call) {
  const auto request = call.read<CreateAcpFlowSessionRequest>();
  const SessionScope scope = SessionScope::of(call);
  if (!scope.names_workspace()) throw Failure("workspace_id is required for ACP session commands");
  // This also starts the agent before it returns. If that fails the new session is deleted again
  // and the command fails, so a reply means that there is an agent behind the chat.
  const SessionMetadata created = sessions.create_with_agent({.client_id = request.client_id,
                                                              .scope = scope,
                                                              .id = filled(request.session_id),
                                                              .name = request.session_name});
  return {{"sessionId", created.session_id},
          {"sessionName", created.session_name},
          {"agentType", created.agent_type}};
}

// He knows this machine only, and is in his own workspace unless the caller names another.
std::string find_assistant(const std::string& id, const WorkspaceStore& workspaces,
                           SessionScope& scope) {
  // Returns the id that the prompt carries for the assistant, and may fill in the workspace of the
  // scope. The caller must therefore go on with the changed scope.
  const auto assistant = workspaces.find_assistant_workspace(id);
  if (!assistant) throw Failure("Unknown assistant workspace: " + id);
  // The assistant's workspace is looked up in the local store, so a scope with a remote connection
  // or SSH host is turned down before it is changed.
  if (scope.remote_connection_id || scope.remote_ssh_host) {
    throw Failure("A remote ACP session cannot use a local assistant memory view");
  }
  if (!scope.names_workspace()) scope.workspace_id = assistant->id;
  // Workspaces without an assistant id of their own are known by their workspace id.
  return filled(assistant->assistant_id).value_or(assistant->id);
}

Json start_turn(ExternalSessions& sessions, const WorkspaceStore& workspaces,
                const Errands& errands, const Call& call) {
  auto request = call.read<StartAcpDialogTurnRequest>();
  SessionScope scope = SessionScope::of(call);
  auto assistant = filled(request.assistant_id);
  // Has to come before find_project(), since it may put the assistant's workspace into a scope
  // that names none.
  if (assistant) assistant = find_assistant(*assistant, workspaces, scope);
  scope = sessions.find_project(request.chat.session_id, scope);
  auto images = request.images.value_or(std::vector<ImageContextData>());
  // Images are loaded against the session's root, so this needs the scope that find_project()
  // gave. The prompt blocks and the metadata below are both made from the loaded images.
  if (!images.empty()) load_images(images, sessions.root_of(request.chat.session_id, scope));
  // With user_input "Context: ... Fix it" and original_user_input "Fix it", the agent gets the
  // first and the chat shows the second.
  const std::string original = request.original_user_input.value_or(request.user_input);
  AgentPrompt prompt{
      .turn_id = request.turn_id,
      .text = request.user_input,
      .shown = original,
      .blocks = build_prompt(request.user_input, std::move(request.attachments), images)};
  // Made after the prompt because it takes the finished blocks. The attachments have been moved
  // into those by now and can't be read from the request any more.
  prompt.metadata = message_metadata(std::move(request.metadata), prompt.blocks, images,
                                     request.turn_id, original);
  prompt.assistant = std::move(assistant);
  if (request.timeout_seconds) prompt.limit = std::chrono::seconds(*request.timeout_seconds);
  errands.queue().go_on_with_left(request.chat.session_id);
  // False means that the turn wasn't begun anew, as when its id has been taken already. The reply
  // is null either way, so a command that is sent twice doesn't fail the second time.
  sessions.start(request.chat.session_id, request.chat.client_id, scope, std::move(prompt));
  return nullptr;
}

Json cancel_turn(ExternalSessions& sessions, const Errands& errands, const Call& call) {
  const auto request = call.read<CancelAcpDialogTurnRequest>();
  // With turn t2 running, a request for t1 gives stale_turn and fails below. With nothing running
  // or arriving it gives already_settled, which is no error.
  const auto status = sessions.cancel(request.chat.session_id, request.turn_id);
  if (status == DialogCancelStatus::stale_turn) {
    throw AgentFailure(AgentFault::service, "ACP cancellation belongs to a retired turn");
  }
  // Without a turn the whole session is meant.
  if (status == DialogCancelStatus::cancelled || !request.turn_id) {
    errands.leave_to_user(request.chat.session_id);
  }
  return nullptr;
}

// What the session offers now or, when its agent doesn't run, did so at last.
AcpSessionOptions known_options(const AgentSession& agent, SessionStore& store,
                                const SessionScope& scope) {
  // Options that the agent session holds win over stored ones. The or-assignment keeps a
  // disconnection that they already report and adds one when the agent isn't up to date.
  if (auto now = agent.options().get()) {
    now->agent_disconnected |= !agent.is_up_to_date();
    return *std::move(now);
  }
  AcpSessionOptions known;
  if (const auto metadata = store.find_metadata(agent.id, scope)) {
    std::optional<AcpSessionOptions> stored;
    try {
      stored = AgentFields(*metadata).options();
    } catch (const JsonError& error) {
      // Stored options that can't be read are reported as a fault. Treating them as absent would
      // look like a session that has no options yet.
      throw AgentFailure(AgentFault::deserialization, error.what());
    }
    // A session without stored options is marked as still needing its first ones, just like one
    // without any record below.
    known = stored.value_or(AcpSessionOptions{.needs_initial_options = true});
    known.selection_unconfirmed = AgentFields(*metadata).is(kSelectionUnconfirmed);
    const std::string& model = metadata->model_name;
    // ExternalSessions::create() writes "primary" as the model name of every new session. It
    // stands for no choice, so it must not be shown as the current model.
    if (!known.current_model_id && !model.empty() && model != "primary") {
      known.current_model_id = model;
    }
  } else {
    known.needs_initial_options = true;
  }
  if (agent.client_id == "omp") tidy_omp_options(known.config_options);
  known.agent_disconnected = true;
  // On this path callers get an empty list of commands and not a missing one.
  if (!known.available_commands) known.available_commands = JsonArray();
  return known;
}

AcpSessionOptions options(ExternalSessions& sessions, SessionStore& store, const Call& call) {
  const auto request = call.read<GetAcpSessionOptionsRequest>();
  const SessionScope scope = SessionScope::of(call);
  // The session needs no stored record here, so options can be asked for before the chat has been
  // saved. Setting a model or an option does need one.
  const auto agent = sessions.agent(request.chat.session_id, request.chat.client_id, scope, false);
  if (request.observe_only) return known_options(*agent, store, scope);
  // Nobody waits for a turn that runs, once something is known.
  const auto is_known = [](const auto& options) { return options.has_value(); };
  // Waits for two things at once: a place in the line for the talk (index 0), or options that
  // somebody else makes known (index 1). The second lets a reader go while a turn still holds the
  // talk.
  auto won = wait_any(FairGuarded<AgentTalk>::Place(agent->talk), agent->options().until(is_known));
  if (won.index() == 1) return *std::get<1>(std::move(won));
  const auto talk = std::get<0>(std::move(won));
  talk->open_to_choose(sessions.place_of(request.chat.session_id, scope));
  // Updates are taken in before publish(), so that the published options contain them. They are
  // saved only if something changed and the talk is bound.
  const bool changed = talk->take_updates();
  const AcpSessionOptions now = talk->publish();
  if (changed && talk->is_bound()) talk->save_options(scope, now, false);
  return now;
}

}  // namespace

// Names both spellings of the session key that ChatFields accepts. A new alias there has to be
// added here too.
constexpr Taking kTellsAgent = tells("external agent", {"sessionId", "session_id"});

// The handlers capture sessions, store and errands by reference, so all three have to outlive the
// router's use of them.
void add_external_session_commands(Router& router, ExternalSessions& sessions, SessionStore& store,
                                   const Errands& errands) {
  router.add("create_acp_flow_session", [&](Call& call) { return create(sessions, call); });
  router.add("delete_acp_flow_session", [&](Call& call) {
    const auto request = call.read<DeleteAcpFlowSessionRequest>();
    const SessionScope scope = SessionScope::of(call);
    if (scope.names_workspace()) {
      store.delete_session(request.session_id, scope, call.events());
    } else {
      // The gate that close() returns is dropped at once, so a new turn may start right after
      // this.
      sessions.close(request.session_id);  // the chat stays, and its agent starts again when needed
    }
    return Json();
  });
  router.add("start_acp_dialog_turn", kTellsChat,
             [&](Call& call) { return start_turn(sessions, store.workspaces(), errands, call); });
  router.add("cancel_acp_dialog_turn", kStopsChat,
             [&](Call& call) { return cancel_turn(sessions, errands, call); });
  router.add("steer_acp_dialog_turn", kTellsChat, [&](Call& call) {
    const auto request = call.read<SteerAcpDialogTurnRequest>();
    return Json(sessions.steer(request.chat.session_id, request.text));
  });
  // A running turn may be waiting for just this answer, and can't go on before it comes.
  router.add("submit_acp_permission_response", urgent(), [&](Call& call) {
    const auto request = call.read<DaemonSubmitAcpPermissionResponseRequest>();
    sessions.questions().answer(request.permission_id, request.approve, request.option_id);
    return Json{{"permissionId", request.permission_id}, {"resolved", true}};
  });

  router.add("get_acp_session_options",
             [&](Call& call) { return to_json(options(sessions, store, call)); });
  // Both names give the same list. It comes from options(), so asking for the commands alone may
  // also open the agent's talk.
  for (const char* name : {"get_acp_session_commands", "get_acp_available_commands"}) {
    router.add(name, [&](Call& call) {
      return options(sessions, store, call).available_commands.value_or(JsonArray());
    });
  }
  router.add("set_acp_session_model", kTellsAgent, [&](Call& call) {
    const auto request = call.read<DaemonSetAcpSessionModelRequest>();
    const SessionScope scope = SessionScope::of(call);
    const auto agent = sessions.agent(request.chat.session_id, request.chat.client_id, scope, true);
    return to_json(agent->choose_model(sessions.place_of(request.chat.session_id, scope),
                                       request.model_id, request.expected_model_id));
  });
  router.add("set_acp_session_config_option", kTellsAgent, [&](Call& call) {
    const auto request = call.read<DaemonSetAcpSessionConfigOptionRequest>();
    const SessionScope scope = SessionScope::of(call);
    const auto agent = sessions.agent(request.chat.session_id, request.chat.client_id, scope, true);
    return to_json(agent->choose_option(sessions.place_of(request.chat.session_id, scope),
                                        request.config_id, request.value.json(),
                                        request.expected_model_id));
  });
}

}  // namespace brask
