/*
 * Offers the commands by which the application fills, sorts, reads and empties the queue of
 * prompts behind running turns. Each handler reads its parameters from the call and leaves the
 * work to TurnQueue; what doesn't fit is refused with a Failure. read_message() and read_prompt()
 * both build a BraskTurnQueuePrompt, but just the first gives it an item, which makes it one that
 * the user can sort. They have to check everything before enqueue(), since that may start the
 * prompt at once.
 */
#include <algorithm>
#include <cctype>

#include "agent/turn/accepted_inputs.h"
#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/json/path_text.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "base/time/wall_clock.h"
#include "chat/commands.h"
#include "chat/live/delivery_target.h"
#include "chat/queues/turn_queue.h"
#include "sessions/place/work_place.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

constexpr MemberNames kAgentNames = {"agentType", "agent_type"};
constexpr MemberNames kWorkspaceNames = {"workspaceId", "workspace_id"};
constexpr MemberNames kConnectionNames = {"remoteConnectionId", "remote_connection_id"};
constexpr MemberNames kHostNames = {"remoteSshHost", "remote_ssh_host"};
// A project's path counts here too, whereas read_prompt() looks at the first two names alone.
constexpr MemberNames kPathNames = {"workspacePath", "workspace_path", "projectWorkspacePath",
                                    "project_workspace_path"};

// Throws when the request names an agent type that starts with "acp:", be it in the call or in its
// message, or when the session itself is external. The metadata of the session are looked up last,
// and not at all if a name has settled it.
void refuse_external(const Call& call, const std::string& session, SessionStore& sessions) {
  const auto names_one = [](const Json& request) {
    return filled_deciding_text(request, kAgentNames).value_or("").starts_with("acp:");
  };
  if (!names_one(call.params()) && !names_one(call.params()["message"]) &&
      !is_external_session(session, sessions.find_metadata(session, SessionScope::of(call)))) {
    return;
  }
  throw Failure("ACP session '" + session +
                "' cannot use built-in dialog queue ('manage_dialog_queue'); use ACP dialog turn "
                "commands instead");
}

// Builds the prompt for "submit". A message that isn't an object is refused, but missing content
// just becomes an empty text.
BraskTurnQueuePrompt read_message(const Call& call, const std::string& session) {
  constexpr std::size_t kLongestPreview = 240;  // characters
  const Json& request = call.params();
  const Json& message = request["message"];
  if (!message.object()) throw Failure("Missing 'message' object for submit");
  // The call goes before its message: a workspace named in the message counts when the call names
  // none.
  const auto either = [&](MemberNames names) {
    const auto text = filled_deciding_text(request, names);
    return text ? text : filled_deciding_text(message, names);
  };
  const Json& metadata = first_member(message, {"metadata", "userMessageMetadata"});
  const std::string content(message["content"].text().value_or(""));
  const auto display = filled_deciding_text(message, {"displayContent", "display_content"});
  const auto agent = filled_deciding_text(message, kAgentNames);

  DialogQueueItem item;
  // The caller may choose the id. TurnQueue::enqueue() stores no second item under an id that it
  // already has, so a submit that is repeated with its turnId doesn't queue twice.
  item.turn_id = filled_deciding_text(message, {"turnId", "turn_id"}).value_or(new_uuid());
  const std::string shown = display.value_or(content);
  item.display_content = first_characters(shown, kLongestPreview);
  // Both sizes are in bytes though the limit is in characters, and still they differ just when
  // something was cut: 300 letters of two bytes each make 600 bytes, of which 480 are left.
  item.preview_truncated = item.display_content.size() < shown.size();
  if (const auto* attachments = message["attachments"].array()) {
    item.attachment_count = attachments->size();
  }
  // The default is for display. The terms below get the agent as it was given, so that an absent
  // one stays absent there.
  item.agent_type = agent.value_or("Standard");
  item.created_at_ms = static_cast<std::uint64_t>(unix_milliseconds());
  // This is the origin of the item, not prompt.origin, by which waiting() would leave the prompt
  // out. The message goes before its metadata.
  item.origin = filled_deciding_text(message, {"origin"});
  if (!item.origin) item.origin = filled_deciding_text(metadata, {"origin"});

  // For the turn itself a preset in the metadata wins over the agent type of the message; the item
  // goes on showing the latter.
  auto preset = filled_deciding_text(metadata, {"kernelPreset", "kernel_preset"});
  BraskTurnQueuePrompt prompt{
      .id = item.turn_id,
      .session_id = session,
      .content = content,
      .mode = "queue",
      .created_at = rfc3339_now(),
      .image_contexts = extract_image_parts(message),
      .shown_text = display,
      .metadata = metadata.is_null() ? std::nullopt : std::optional(metadata),
      .workspace_id = either(kWorkspaceNames),
      .workspace_path = either(kPathNames),
      .remote_connection_id = either(kConnectionNames),
      .remote_ssh_host = either(kHostNames),
      .requires_remote_workspace =
          names_other_machine(request) || names_other_machine(request["message"]),
      .terms = TurnTerms{.agent_type = preset ? preset : agent,
                         .model = filled_deciding_text(
                             message, {"modelId", "model_id", "modelName", "model_name"})}};
  // Moved last, since the prompt took its id from the item. Both have the same id, so the turnId
  // that the application knows finds the prompt.
  prompt.item = std::move(item);
  return prompt;
}

// Messages that the user has written behind a running turn and may still sort. They wait before all
// else in the queue. Gives them as they are now, with what became of the one that it is about.
Json manage_dialog_queue(Call& call, TurnQueue& queue, SessionStore& sessions) {
  const Json& request = call.params();
  const std::string session = call.deciding_text("sessionId", "session_id");
  const std::string action = call.optional_deciding_text("action").value_or("list");
  // Comes before any action, so that an external session can't even list the queue.
  refuse_external(call, session, sessions);
  const auto turn = [&] { return call.deciding_text("turnId", "turn_id"); };
  if (action == "list") return queue.sorted(session);
  std::string id;
  if (action == "submit") {
    BraskTurnQueuePrompt message = read_message(call, session);
    // start() checks the same, but for a prompt that has to wait this would come only after it was
    // queued.
    if (message.requires_remote_workspace && !leads_elsewhere(message.scope())) refuse_remote();
    // Read before the message is moved away.
    id = message.id;
    queue.enqueue(std::move(message));
  } else if (action == "get") {
    // Changes nothing: the answer at the end tells of the turn.
    id = turn();
  } else if (action == "cancel") {
    // Whether it was still waiting isn't asked here, as the receipt in the answer shows what
    // became of it.
    queue.cancel(id = turn());
  } else if (action == "reorder") {
    id = turn();
    queue.reorder(session, id, call.optional_deciding_text("beforeTurnId", "before_turn_id"),
                  first_natural(request, {"expectedRevision", "expected_revision"}));
  } else if (action == "promote") {
    id = turn();
    const bool interrupt =
        first_boolean(request, {"interruptActive", "interrupt_active"}).value_or(false);
    // An interrupting prompt stays in mode "queue": set_mode() puts it in front and cancels the
    // running turn. Otherwise "steer" brings it into that turn.
    queue.set_mode(id, interrupt ? "queue" : "steer", interrupt,
                   call.optional_deciding_text("expectedActiveTurnId", "expected_active_turn_id"));
  } else {
    throw Failure("Unsupported dialog queue action: '" + action + "'");
  }
  return queue.sorted(session, id);
}

// What the application had in its input field, in the form in which it reads it back.
std::optional<Json> read_draft(const Json& request) {
  Json draft = first_member(request, {"composerDraft", "composer_draft"});
  if (!draft.object()) return std::nullopt;
  // A missing or mistyped member becomes an empty one: a draft whose contexts are the number 3
  // gets an empty array there and an empty object for the pastes.
  if (!draft["contexts"].array()) draft.set("contexts", JsonArray());
  if (!draft["pendingLargePastes"].object()) draft.set("pendingLargePastes", JsonObject());
  return draft;
}

void check_mode(const std::string& mode) {
  if (mode != "queue" && mode != "steer") throw Failure("Invalid turn queue mode: '" + mode + "'");
}

// The ids of a delegation and of its mission; nothing when they aren't well formed.
std::optional<Json> read_delivery_ids(const Json& ids) {
  const auto is_id = [](const Json& value, std::string_view prefix) {
    const std::string_view id = value.text().value_or("");
    // An id has 36 characters, a prefix of four and 32 hexadecimal digits. The digits are checked
    // from position 4 on, so a prefix of another length needs that changed too. The unsigned char
    // keeps isxdigit() defined for bytes above 127.
    return id.starts_with(prefix) && id.size() == prefix.size() + 32 &&
           std::all_of(id.begin() + 4, id.end(), [](unsigned char c) { return std::isxdigit(c); });
  };
  const auto* pair = ids.array();
  const bool is_whole =
      pair && pair->size() == 2 && is_id(pair->front(), "dlg_") && is_id(pair->back(), "msn_");
  // Ids that aren't well formed don't stop a delivery; drain() then merely logs nothing about it.
  return is_whole ? std::optional(ids) : std::nullopt;
}

void check_delivery(const BraskTurnQueuePrompt& prompt, SessionStore& sessions) {
  if (!prompt.workspace_id) throw Failure("Missing Chief workspace");
  // Needs the mode to be set already, which is why read_prompt() checks deliveries last.
  if (prompt.mode != "queue" || prompt.workspace_path || prompt.requires_remote_workspace) {
    throw Failure("Chief delivery requires the original local queue");
  }
  require_delivery_target(sessions, prompt.session_id, *prompt.workspace_id);
}

BraskTurnQueuePrompt read_prompt(const Call& call, SessionStore& sessions) {
  const Json& request = call.params();
  BraskTurnQueuePrompt prompt{
      .id = new_uuid(),
      .session_id = call.deciding_text("sessionId", "session_id"),
      .content = std::string(request["content"].text().value_or("")),
      .created_at = rfc3339_now(),
      .origin = call.optional_deciding_text("origin"),
      .composer_draft = read_draft(request),
      .workspace_id = filled_deciding_text(request, kWorkspaceNames),
      .workspace_path = deciding_path(request, {"workspacePath", "workspace_path"}),
      .remote_connection_id = filled_deciding_text(request, kConnectionNames),
      .remote_ssh_host = filled_deciding_text(request, kHostNames),
      .requires_remote_workspace = names_other_machine(request)};
  if (const auto* images = first_member(request, {"imageContexts", "image_contexts"}).array()) {
    prompt.image_contexts = *images;
  }
  // Blank text is enough if there is an image, so the images have to be read before this.
  if (is_blank(prompt.content) && prompt.image_contexts.empty()) {
    throw Failure("A prompt requires text or an image attachment");
  }
  prompt.mode = call.optional_deciding_text("mode").value_or("queue");
  check_mode(prompt.mode);
  if (auto job = call.optional_deciding_text("bgJobId", "bg_job_id")) {
    prompt.bg_job_ids.push_back(*std::move(job));
  }
  if (prompt.requires_remote_workspace && !leads_elsewhere(prompt.scope())) refuse_remote();
  if (prompt.is_delivery()) {
    check_delivery(prompt, sessions);
    prompt.delivery_ids = read_delivery_ids(request["deliveryIds"]);
  }
  return prompt;
}

// All that the user has said there and no turn has read yet.
std::vector<BraskTurnQueuePrompt> unread(const std::string& session, const TurnQueue& turns,
                                         const SessionStore& sessions) {
  std::vector<BraskTurnQueuePrompt> all;
  // What the session has accepted comes before what waits in the queue. Of these just id, session,
  // text and mode are filled in, not even a time.
  for (TurnInput& it : AcceptedInputs::turns(sessions.engine_sessions().of(session))) {
    all.push_back({.id = std::move(it.turn_id),
                   .session_id = session,
                   .content = std::move(it.text),
                   .mode = "queue"});
  }
  std::ranges::move(turns.waiting(session), std::back_inserter(all));
  return all;
}

}  // namespace

constexpr Taking kSavesPrompt = saves("prompt", {"messageId", "message_id"});

void add_queue_commands(Router& router, TurnQueue& turns, SessionStore& sessions) {
  router.add("manage_dialog_queue", kTellsChat,
             [&](Call& call) { return manage_dialog_queue(call, turns, sessions); });
  router.add("brask_turn_enqueue_or_steer", kTellsChat,
             [&](Call& call) { return to_json(turns.enqueue(read_prompt(call, sessions))); });
  router.add("brask_turn_queue_list", [&](Call& call) {
    const std::string session = call.deciding_text("sessionId", "session_id");
    const bool is_for_phones = first_boolean(call.params(), {"unread"}).value_or(false);
    return to_json(is_for_phones ? unread(session, turns, sessions) : turns.list(session));
  });
  router.add("brask_turn_queue_cancel", urgent(), [&](Call& call) -> Json {
    // False when the prompt no longer waits, as when it has been started.
    return turns.cancel(call.deciding_text("messageId", "message_id"));
  });
  router.add("brask_turn_queue_cancel_bg_job", urgent(), [&](Call& call) -> Json {
    const std::string session = call.deciding_text("sessionId", "session_id");
    // A prompt may tell of several jobs. If one tells of a and b, cancelling a counts it in
    // retractedPrompts, yet it isn't in cancelled, for it still has to tell of b.
    const auto retracted = turns.cancel_job(session, call.deciding_text("bgJobId", "bg_job_id"));
    return {{"cancelled", JsonArray(retracted.cancelled.begin(), retracted.cancelled.end())},
            {"retractedPrompts", retracted.prompts}};
  });
  router.add("brask_turn_queue_set_mode", kSavesPrompt, [&](Call& call) -> Json {
    const std::string id = call.deciding_text("messageId", "message_id");
    const std::string mode = call.deciding_text("mode");
    // set_mode() would store whatever it is given, so it has to be checked here.
    check_mode(mode);
    const bool interrupt =
        first_boolean(call.params(), {"interruptActive", "interrupt_active"}).value_or(false);
    // Holds nothing when no prompt waits under that id.
    const auto prompt = turns.set_mode(id, mode, interrupt);
    return to_json(prompt);
  });
}

}  // namespace brask
