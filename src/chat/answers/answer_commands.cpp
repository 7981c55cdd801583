/*
 * Registers two commands that start an answer of a model and two that cancel one by its request
 * id. Both starters read the parameters, settle on a model, build its settings with config_for and
 * hand a closure to RunningAnswers. The call then returns without waiting for the text, which
 * reaches the client as events. The closures therefore hold what they need by value or by shared
 * pointer, never by reference to the call.
 */
#include "chat/answers/answer_commands.h"

#include "base/crypto/random.h"
#include "chat/answers/side_question.h"
#include "chat/events/event_bridge.h"
#include "chat/live/import_stored_turns.h"
#include "chat/live/session_model.h"
#include "chat/live/user_input.h"
#include "models/catalog/model_catalog.h"
#include "models/engine_settings.h"
#include "models/wire/reply_counter.h"
#include "models/wire/wire_items.h"
#include "sessions/events/journal_directory.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "settings/activity.h"

namespace brask {

namespace {

// The first parameter that is a text decides, and is needed.
std::string needed(const Call& call, std::string_view name, std::string_view other) {
  auto text = call.optional_deciding_text(name, other);
  // The message names the first spelling, whichever of the two the client uses.
  if (!text) throw Failure(std::string(name) + " is required");
  return *std::move(text);
}

// Starts from fresh settings, not from those of a session. The order counts: the key variable is
// cleared before apply_to, so whatever the model sets remains, and compaction is switched off
// after it, so the model cannot switch it on again.
EngineSettings config_for(const ResolvedModelConfig& model, Hearers text) {
  EngineSettings config = EngineSettings::fresh();
  config.api_key_env.reset();
  model.apply_to(config, text);
  config.compaction.enabled = false;
  return config;
}

// An empty model means that none was found, which ask_beside tells as a failed turn. The hearers
// go into config_for together with the model.
struct WantedModel {
  std::optional<ResolvedModelConfig> model;
  std::optional<std::string> preset;        // of reasoning
  std::optional<std::string> missing = {};  // for which the model stands in
  Hearers hearers = Hearers::as_chosen();
};

// What the request says of the model, in one of several ways, else what the user has chosen for
// such questions, or what the session works with.
WantedModel wanted_model(const Json& request, const std::optional<SessionMetadata>& session,
                         const DaemonModelCatalog& models) {
  const Json& target = first_member(request, {"initialModelTarget", "initial_model_target"});
  const Json& selection =
      first_member(request, {"initialModelSelection", "initial_model_selection"});
  const Json& chosen = target["selection"];
  const auto text = [](const Json& value, MemberNames names) {
    return trimmed_text(first_member(value, names));
  };
  const MemberNames kPreset = {"reasoningPreset", "reasoning_preset"};
  // Settled before the model, so that each return below carries it. A preset in the target wins
  // over one in the selection.
  auto preset = deciding_text(target, kPreset);
  if (!preset) preset = deciding_text(selection, kPreset);
  WantedModel wanted{.preset = preset ? trimmed_text(Json(*preset)) : std::nullopt};

  // A pool asked for by id has no substitute: when it cannot be resolved the call fails, and no
  // other model is tried.
  if (const auto pool = text(chosen, {"pool_id", "poolId"}); pool && chosen["kind"] == "pool") {
    wanted.model = models.resolve_pool(*pool);
    if (!wanted.model) throw Failure("Model pool has no usable members");
    return wanted;
  }
  // The most specific place wins. With model_ref "a" in a target of kind "model" and modelId "b"
  // in the request, the reference is "a". A target of that kind without a model_ref falls through
  // to the selection, then to the request itself.
  std::optional<std::string> reference;
  if (chosen["kind"] == "model") reference = text(chosen, {"model_ref", "modelRef"});
  if (!reference) reference = text(selection, {"modelId", "model_id"});
  if (!reference) reference = text(request, {"modelId", "model_id"});
  // Without a session this is an empty text and not nullopt, which own_model_of can give for a
  // session.
  const auto chat = session ? own_model_of(*session) : std::optional<std::string>("");
  if (!reference) wanted.model = models.side_question_model();
  const Hearers hearers = models.hearers_in_chat(chat);
  // A model for side questions that is among the hearers of the chat ends the search here, and
  // takes those hearers along.
  if (wanted.model && hearers.include(wanted.model->address())) {
    wanted.hearers = hearers;
    return wanted;
  }
  if (!models.default_model_id()) return wanted;
  // The reference comes first, then the model of the chat, then an empty name. With no reference
  // and a chat on "m1", "m1" is looked up.
  if (auto found = models.model_of_chat(reference.value_or(chat.value_or("")))) {
    wanted.model = std::move(found->model);
    wanted.missing = std::move(found->fallback_from);
    // What check_may_hear returns is not used, so only an exception from it can stop the question.
    // There is nothing to check without a session.
    if (session) {
      check_may_hear(*session, models, reference.value_or(session->model_name),
                     wanted.model->catalog_model_id, Hearers(wanted.model->address()));
    }
  }
  return wanted;
}

// As many turns as any model has room for. Other programs keep longer conversations.
std::vector<DialogTurnData> latest(std::vector<DialogTurnData> turns) {
  // Of 45 turns the first 5 go and the last 40 stay. The comparison is needed, as end() - kMost
  // would lie before the beginning of a shorter list.
  constexpr std::ptrdiff_t kMost = 40;
  if (std::ssize(turns) > kMost) turns.erase(turns.begin(), turns.end() - kMost);
  return turns;
}

// Settles all that the question needs while the call lasts, and leaves only the asking to the
// task. Missing parameters and an unusable pool are thrown to the caller before any event goes
// out, whereas a missing model is told by events.
Json ask_beside(Call& call, const AnswerServices& services) {
  const Json& request = call.params();
  const std::string id = needed(call, "requestId", "request_id");
  const std::string parent = needed(call, "sessionId", "session_id");
  SideQuestion question{.text = needed(call, "question", "question")};
  question.session_id = needed(call, "childSessionId", "child_session_id");
  question.turn_id = "btw-turn-" + new_uuid();
  question.images = extract_image_parts(request);
  const EngineSession engine = services.sessions.engine_sessions().of(parent);
  question.history = engine.history();
  ++services.activity.messages_processed;

  const SessionScope scope = SessionScope::of(call);
  const auto session = services.sessions.find_metadata(parent, scope);
  // The stored turns are loaded only where the engine has no history of the session, because
  // conversation() prefers turns to the history file whenever there are some.
  if (session && !has_history(engine)) {
    question.turns = latest(services.turns.load_whole(parent, scope));
  }
  const WantedModel wanted = wanted_model(request, session, services.models);
  const auto& model = wanted.model;
  if (!model) {
    // No bridge exists yet, so the two events are put together by hand from the same three ids.
    // The turn is started before it fails, and the call itself still succeeds, with a null
    // modelTarget.
    const Json turn = {
        {"sessionId", question.session_id}, {"turnId", question.turn_id}, {"requestId", id}};
    Json started = turn;
    started.set("parentSessionId", parent);
    started.set("userInput", question.text);
    Json failed = turn;
    failed.set("error", "No configured AI model available for /btw");
    failed.set("errorType", "configuration");
    call.events().emit("agentic://dialog-turn-started", std::move(started));
    call.events().emit("agentic://dialog-turn-failed", std::move(failed));
    return {{"ok", true}, {"modelTarget", nullptr}};
  }
  // This is told under the parent session, not under the child that gets the answer.
  if (wanted.missing) {
    tell_model_fallback(parent, *wanted.missing, model->catalog_model_id, call.events());
  }
  question.config = config_for(*model, wanted.hearers);
  // Comes after config_for, so that the wish of the request replaces the effort the model brought.
  // If nothing is known of the model's reasoning, the preset is passed on as it was written.
  if (wanted.preset) {
    const auto known = services.models.reasoning_of(model->catalog_model_id);
    question.config.reasoning_effort = known ? known->canonical(*wanted.preset) : wanted.preset;
  }

  // Shared, because the closure has to be copyable for std::function and the bridge has to live on
  // after this call.
  const auto bridge = std::make_shared<DaemonEventBridge>(
      question.session_id, call.events(), services.journals.get_or_create(question.session_id),
      services.usage);
  const Json& metadata = first_member(request, {"userMessageMetadata", "user_message_metadata"});
  // Has to come before start: the task may emit TurnStarted before this call returns, and the
  // bridge must know the question by then.
  bridge->expect(
      question.turn_id,
      {.user_input = question.text,
       .original_user_input = question.text,
       .workspace_path = session ? session->workspace_path : std::nullopt,
       .user_message_metadata = metadata.is_null() ? std::nullopt : std::optional(metadata)});
  // Built before the question is moved into the closure. The preset is given back as it was asked
  // for, not in its canonical form.
  const Json target = {
      {"sessionId", question.session_id},
      {"selection", {{"kind", "model"}, {"model_ref", model->catalog_model_id}}},
      {"reasoningPreset", wanted.preset ? wanted.preset : question.config.reasoning_effort}};
  services.side_questions.start(
      id, [question = std::move(question), bridge] { answer_side_question(question, *bridge); });
  return {{"ok", true}, {"modelTarget", target}};
}

constexpr std::string_view kEditorInstructions =
    "You are an in-editor AI writing assistant.\n"
    "Follow the user's prompt exactly.\n"
    "- Return only the requested document content.\n"
    "- Do not add wrapper text or explanations unless the prompt explicitly asks for them.\n"
    "- Do not call tools.\n";

// Streams the text as chunks and ends with a completed or an error event. Anything thrown that is
// not a Failure passes through without a closing event.
void write_for_editor(const std::string& id, EngineSettings config, const std::string& prompt,
                      const EventBus& events) {
  config.unbounded_connection_retries = false;  // somebody sits there and waits
  const WireFormat& format = wire_format(config.provider);
  const WireItems items = {format.user_message({text_part(prompt)})};
  std::string written;
  // Every chunk sent is also added to written, so the two agree. Empty texts make no event.
  const auto write = [&](const std::string& text) {
    if (text.empty()) return;
    written += text;
    events.emit("editor-ai://text-chunk", {{"requestId", id}, {"text", text}});
  };
  const auto listen = [&](const StreamEvent& event) {
    if (event.kind == StreamEvent::Kind::text) write(event.text);
  };
  try {
    // Used twice: for replies that break off, and below for the one that is finished.
    const auto count = reply_counter(config, "editor-ai-" + id);
    const ModelReply reply = call_model({.config = config,
                                         .instructions = kEditorInstructions,
                                         .input = items,
                                         .tools = {},
                                         .session_id = "editor-ai-" + id,
                                         .on_event = listen,
                                         // Another attempt would say it all again, and the
                                         // document has it already.
                                         .on_retry =
                                             [&](const ModelRetry& retry) {
                                               if (!written.empty()) throw Failure(retry.error);
                                             },
                                         .on_broken_off = count});
    count(reply);
    // A model may give its text only with the finished reply; then it goes out as a single chunk.
    if (written.empty()) write(format.digest(reply, false).text);
    // The full text is trimmed, so it can be shorter than the chunks joined together. Without a
    // stop reason, a truncated reply is "incomplete" and any other "completed".
    events.emit("editor-ai://completed",
                {{"requestId", id},
                 {"fullText", trim(written)},
                 {"finishReason",
                  reply.stop_reason.value_or(reply.truncated ? "incomplete" : "completed")}});
  } catch (const Failure& failure) {
    events.emit("editor-ai://error",
                {{"requestId", id}, {"error", "AI call failed: " + std::string(failure.what())}});
  }
}

// A missing request id is only thrown, as no event could name it. A missing prompt is both told by
// event and thrown. Later failures to start are told by event alone, and the call returns ok.
Json start_editor_text(Call& call, const AnswerServices& services) {
  const std::string id = needed(call, "requestId", "request_id");
  const EventBus& events = call.events();
  const auto fail = [&](const std::string& error) {
    events.emit("editor-ai://error", {{"requestId", id}, {"error", error}});
  };
  const auto prompt = call.optional_deciding_text("prompt");
  if (!prompt) {
    fail("prompt is required");
    throw Failure("prompt is required");
  }
  ++services.activity.messages_processed;
  const DaemonModelCatalog& models = services.models;
  // "primary" serves both when no model is named and when the named one cannot be resolved.
  const std::string wanted = call.optional_deciding_text("modelId", "model_id").value_or("primary");
  auto model = models.resolve_model(wanted);
  if (!model) model = models.resolve_model("primary");
  try {
    // Thrown to be caught just below, so that it reaches the client in the same way as a failure
    // of start.
    if (!model) throw Failure("no configured AI model available");
    // The hearers are those of the name that was asked for, even when the primary model has taken
    // its place.
    services.editor_texts.start(
        id, [id, config = config_for(*model, models.hearers_of(wanted)), prompt = *prompt, events] {
          write_for_editor(id, config, prompt, events);
        });
  } catch (const Failure& failure) {
    fail("Failed to create AI client: " + std::string(failure.what()));
  }
  return {{"ok", true}};
}

}  // namespace

// The closures copy the struct of references, so the struct itself may go after this call; the
// services may not.
void add_answer_commands(Router& router, const AnswerServices& services) {
  router.add("btw_ask_stream", [=](Call& call) { return ask_beside(call, services); });
  router.add("editor_ai_stream", [=](Call& call) { return start_editor_text(call, services); });
  const auto add_cancel = [&](const char* name, RunningAnswers& answers) {
    // The capture refers to the RunningAnswers object itself, not to the parameter, and so stays
    // valid after add_cancel has returned.
    router.add(name, urgent(), [&answers](Call& call) -> Json {
      answers.cancel(needed(call, "requestId", "request_id"));
      return nullptr;
    });
  };
  add_cancel("btw_cancel", services.side_questions);
  add_cancel("editor_ai_cancel", services.editor_texts);
}

}  // namespace brask
