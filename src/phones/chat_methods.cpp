#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/elements.h"
#include "base/json/only_filled.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/letters.h"
#include "base/text/lower_case.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "phones/loose_json.h"
#include "phones/phone_methods.h"

namespace brask {

namespace {

std::uint32_t page_size(std::optional<std::uint32_t> limit) {
  return std::clamp(limit.value_or(50), 1U, 200U);
}

// The workspace in which an assistant works.
struct AssistantWorkspace {
  std::string id;
  std::string path;
  std::string harness;
  OptionalText agent;  // of another program

  bool is_external() const {
    const std::string kind = to_lower(harness);
    return kind == "acp" || kind.starts_with("acp:");
  }
};

std::optional<AssistantWorkspace> workspace_of(const PhoneCall& call,
                                               const std::string& assistant_id) {
  const std::string_view wanted = trim(assistant_id);
  if (wanted.empty()) return std::nullopt;  // it would be the first that has no name
  const Json workspaces = call.try_ask("get_assistant_workspaces");
  for (const Json& workspace : elements(workspaces)) {
    const OptionalText id = text_of(workspace, {"id"});
    if (!id) continue;
    const std::string name = text_of(workspace, {"name"}).value_or("");
    if (*id != wanted && text_of(workspace, {"assistantId", "assistant_id"}) != wanted &&
        !equal_ignoring_case(name, wanted)) {
      continue;
    }
    return AssistantWorkspace{*id, text_of(workspace, {"rootPath", "root_path"}).value_or(""),
                              text_of(workspace, {"harnessType", "harness_type"}).value_or(""),
                              text_of(workspace, {"acpClientId", "acp_client_id"})};
  }
  return std::nullopt;
}

Json within_workspace(JsonObject request, const std::optional<AssistantWorkspace>& workspace) {
  if (workspace) {
    request.set("workspaceId", workspace->id);
    request.set("workspacePath", workspace->path);
  }
  return request;
}

// Null when it has no id.
Json session_for_phones(const Json& session, const std::string& assistant_id) {
  const OptionalText id = text_of(session, {"sessionId", "session_id", "id"});
  if (!id) return {};
  const std::int64_t updated_at = seconds_of(session, {"lastActiveAt", "last_active_at",
                                                       "updatedAt", "updated_at", "createdAt"})
                                      .value_or(0);
  const auto turns = first_natural(session, {"turnCount", "turn_count"}).value_or(0);
  return only_filled(
      {{"sessionId", *id},
       {"assistantId", text_of(session, {"assistantId", "assistant_id"}).value_or(assistant_id)},
       {"title",
        text_of(session, {"title", "sessionName", "session_name"}).value_or("Untitled session")},
       {"status", text_of(session, {"status"}).value_or("active")},
       {"turnCount", static_cast<std::uint32_t>(turns)},
       {"lastMessagePreview",
        text_of(session, {"lastMessagePreview", "last_message_preview", "preview"})},
       {"createdAt", seconds_of(session, {"createdAt", "created_at"}).value_or(updated_at)},
       {"updatedAt", updated_at}});
}

// What the user has said, and what the assistant has.
void add_turn(const Json& turn, JsonArray& entries) {
  const std::string id = text_of(turn, {"turnId", "turn_id"}).value_or("");
  const std::int64_t time = seconds_of(turn, {"timestamp", "createdAt", "created_at"}).value_or(0);
  const Json* said = turn.find("userMessage");
  if (!said || !said->object()) said = &turn["user_message"];
  // The end of a job begins a turn as well, and isn't the user's word.
  const bool is_news = (*said)["metadata"]["origin"].text().has_value();
  if (const auto text = text_of(*said, {"content", "text"}).value_or("");
      !text.empty() && !is_news) {
    entries.push_back({{"turnId", id + ":user"},
                       {"role", "user"},
                       {"content", text},
                       {"state", "completed"},
                       {"createdAt", time},
                       {"updatedAt", time}});
  }
  std::string content;
  const auto add = [&](const std::string& text) {
    if (!text.empty() && !content.empty()) content += '\n';
    content += text;
  };
  JsonArray calls;
  for (const Json& round : elements(first_member(turn, {"modelRounds", "model_rounds"}))) {
    for (const Json& item : elements(first_member(round, {"textItems", "text_items"}))) {
      add(text_of(item, {"content", "text"}).value_or(""));
    }
    for (const Json& item : elements(first_member(round, {"toolItems", "tool_items"}))) {
      const std::string name = text_of(item, {"toolName", "name", "tool_name"}).value_or("tool");
      calls.push_back(
          only_filled({{"id", text_of(item, {"id", "toolCallId", "callId"}).value_or("")},
                       {"name", name},
                       {"status", text_of(item, {"status"}).value_or("completed")},
                       {"summary", text_of(item, {"summary", "title", "description"})}}));
      if (name == "AskUserQuestion") {
        add(shown_question(item["toolCall"]["input"]["questions"]));
        add(shown_answers(item["toolResult"]["result"]));
      }
    }
  }
  if (content.empty() && calls.empty() && id.empty()) return;
  entries.push_back(
      only_filled({{"turnId", id},
                   {"role", "assistant"},
                   {"content", std::move(content)},
                   {"state", lower_case(text_of(turn, {"status", "state"}).value_or("completed"))},
                   {"createdAt", time},
                   {"updatedAt", seconds_of(turn, {"endTime", "end_time", "updatedAt"})},
                   {"toolCalls", std::move(calls)}}));
}

JsonArray::iterator find_turn(JsonArray& entries, const std::string& id) {
  return std::ranges::find(entries, Json(id),
                           [](const Json& it) -> const Json& { return it["turnId"]; });
}

// The agent of another program that a session was made for.
OptionalText agent_of(const PhoneCall& call, const std::string& session,
                      const std::optional<AssistantWorkspace>& workspace) {
  constexpr std::string_view kExternal = "acp:";
  const Json known = call.try_ask_with("load_persisted_session_metadata",
                                       within_workspace({{"sessionId", session}}, workspace));
  const OptionalText type = text_of(known, {"agentType"});
  if (!type || !type->starts_with(kExternal)) return std::nullopt;
  return type->substr(kExternal.size());
}

std::string new_session(const PhoneCall& call, const std::string& text, const OptionalText& mode,
                        const std::optional<AssistantWorkspace>& workspace) {
  const Json created =
      call.ask_with("create_session", within_workspace({{"sessionName", first_characters(text, 48)},
                                                        {"agentType", mode.value_or("agentic")}},
                                                       workspace));
  const OptionalText id = text_of(created, {"sessionId", "session_id"});
  if (!id) throw JsonRpcError(JsonRpcError::kFailed, "create_session did not return sessionId");
  return *id;
}

// What the agent says in the running turn is stored when that ends.
void add_running(const RunningChats::Answer& running, JsonArray& entries) {
  auto entry = find_turn(entries, running.turn_id);
  if (entry == entries.end()) {
    const std::int64_t now = unix_seconds();
    entry = entries.insert(entry, {{"turnId", running.turn_id},
                                   {"role", "assistant"},
                                   {"content", ""},
                                   {"state", "inprogress"},
                                   {"createdAt", now},
                                   {"updatedAt", now}});
  }
  Json& content = entry->member("content");
  if (running.text.size() > content.text()->size()) content = running.text;
}

// What has been said and no turn has read yet: whoever doesn't see it says it again.
void add_waiting(const PhoneCall& call, const std::string& session, JsonArray& entries) {
  const Json waiting =
      call.try_ask_with("brask_turn_queue_list", {{"sessionId", session}, {"unread", true}});
  for (const Json& said : elements(waiting)) {
    const std::string turn = text_of(said, {"id"}).value_or("");
    if (find_turn(entries, turn) != entries.end()) continue;
    const std::int64_t time = seconds_of(said, {"createdAt"}).value_or(unix_seconds());
    entries.push_back({{"turnId", turn + ":user"},
                       {"role", "user"},
                       {"content", text_of(said, {"content"}).value_or("")},
                       {"state", "queued"},
                       {"createdAt", time}});
  }
}

// The turn whose agent has asked for what the user says; nothing when none has.
OptionalText answer_question(const PhoneCall& call, const std::string& session,
                             const std::string& said) {
  RunningChats& chats = call.host.hub.chats();
  const std::uint64_t seen = call.seen;
  const auto question = chats.take_question(session, seen);
  if (!question) return std::nullopt;
  if (!question->is_over) {
    if (question->seq > seen) {
      throw JsonRpcError(PhoneCall::kRefused, "The agent has asked something else meanwhile:\n" +
                                                  shown_question(question->questions));
    }
    const Json answer =
        call.try_ask("submit_user_answers", {{"toolId", question->id},
                                             {"sessionId", session},
                                             {"answers", answers_to(question->questions, said)}});
    if (answer["resolved"] == true) return question->turn_id;
  }
  // Somebody was faster. "2" is no task for the agent; "Yes" may be about its last words.
  const bool is_number = is_digit(said.front());
  if (is_choice(question->questions, said) && (is_number || chats.answer(session))) {
    throw JsonRpcError(PhoneCall::kRefused, "Somebody else has answered this question already");
  }
  return std::nullopt;
}

}  // namespace

Json list_phone_sessions(const PhoneCall& call) {
  const auto params = call.read<MobileSessionsListParams>();
  const std::uint32_t limit = page_size(params.limit);
  JsonArray shown;
  const auto add = [&](const Json& session) {
    Json summary = session_for_phones(session, params.assistant_id);
    if (!summary.is_null()) shown.push_back(std::move(summary));
  };
  const Json led = call.try_ask_with("brask_super_agent_list_sessions",
                                     {{"assistantId", params.assistant_id}, {"limit", limit}});
  for (const Json& session : elements(led["sessions"])) add(session);
  if (!shown.empty()) return {{"sessions", std::move(shown)}};

  const auto workspace = workspace_of(call, params.assistant_id);
  if (!workspace) return {{"sessions", JsonArray()}};
  const Json all = call.try_ask_with("list_sessions", within_workspace({}, workspace));
  const auto sessions = elements(all.array() ? all : all["sessions"]);
  for (const Json& session : sessions.first(std::min<std::size_t>(limit, sessions.size()))) {
    add(session);
  }
  return {{"sessions", std::move(shown)}};
}

Json phone_session_history(const PhoneCall& call) {
  const auto params = call.read<MobileSessionHistoryParams>();
  const auto workspace = workspace_of(call, params.assistant_id);
  const Json turns = call.ask_with("load_session_turns",
                                   within_workspace({{"sessionId", params.session_id}}, workspace));
  JsonArray entries;
  for (const Json& turn : elements(turns)) add_turn(turn, entries);
  if (const auto running = call.host.hub.chats().answer(params.session_id)) {
    add_running(*running, entries);
  }
  add_waiting(call, params.session_id, entries);
  const auto end =
      params.before_turn_id ? find_turn(entries, *params.before_turn_id) : entries.end();
  const auto before = static_cast<std::size_t>(end - entries.begin());
  const std::size_t limit = page_size(params.limit);
  const auto begin = end - static_cast<std::ptrdiff_t>(std::min(limit, before));
  return {{"sessionId", params.session_id},
          {"turns", JsonArray(std::make_move_iterator(begin), std::make_move_iterator(end))},
          {"hasMore", before > limit}};
}

Json follow_phone_session(const PhoneCall& call) {
  *call.client.subscription.lock() = call.read<MobileSessionSubscribeParams>();
  const MobileEventHub& hub = call.host.hub;
  return {{"subscribed", true}, {"latestSeq", hub.latest_seq()}, {"epoch", hub.epoch()}};
}

Json send_phone_message(const PhoneCall& call) {
  const auto params = call.read<MobileChatSendParams>();
  const auto text = filled(params.content);
  if (!text) throw JsonRpcError(PhoneCall::kRefused, "Chat message content must not be empty");
  const OptionalText given = filled(params.session_id);
  if (const auto turn = given ? answer_question(call, *given, *text) : std::nullopt) {
    return {{"sessionId", *given}, {"turnId", *turn}, {"queued", false}};
  }
  const auto workspace = workspace_of(call, params.assistant_id);
  const std::string session = given ? *given : new_session(call, *text, params.mode, workspace);
  const std::string turn = "mob_turn_" + new_hex_id();
  call.host.deeds.note(call.client.client_id, {.session = session, .turn = turn});
  JsonObject request = {{"sessionId", session},
                        {"turnId", turn},
                        {"userInput", *text},
                        {"assistantId", params.assistant_id}};
  const OptionalText agent = agent_of(call, session, workspace);
  const bool names_agent = session.starts_with("acp:");  // "acp:{the agent}:…"
  if (agent || names_agent || (workspace && workspace->is_external())) {
    const std::string named =
        names_agent ? session.substr(4, session.find(':', 4) - 4) : "antigravity";
    const OptionalText usual = workspace ? workspace->agent : std::nullopt;
    request.set("clientId", agent ? *agent : usual.value_or(named));
    call.ask_with("start_acp_dialog_turn", within_workspace(std::move(request), workspace));
  } else {
    request.set("isAssistantWorkspace", true);
    if (filled(params.mode)) request.set("presetId", *params.mode);
    call.ask_with("start_dialog_turn", within_workspace(std::move(request), workspace));
  }
  return {{"sessionId", session}, {"turnId", turn}, {"queued", false}};
}

// As in a window, only the running turn stops, and what waits goes on.
Json abort_phone_chat(const PhoneCall& call) {
  const auto params = call.read<MobileChatAbortParams>();
  RunningChats& chats = call.host.hub.chats();
  if (chats.may_show_ended(params.session_id, call.seen)) return {{"aborted", false}};
  if (const auto running = chats.answer(params.session_id)) {
    const Json answer = call.ask_with("cancel_dialog_turn", {{"sessionId", params.session_id},
                                                             {"dialogTurnId", running->turn_id}});
    return {{"aborted", answer["status"] == "cancelled"}};
  }
  const Json answer = call.ask_with("cancel_session", {{"sessionId", params.session_id}});
  return {{"aborted", first_member(answer, {"cancelled", "aborted"}).boolean().value_or(false)}};
}

}  // namespace brask
