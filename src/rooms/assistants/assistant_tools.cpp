/*
 * Carries out the tools that a cloud assistant calls about a task: reading the thread, replying,
 * reporting progress and asking for a human. One table describes the tools and is used both to
 * list them and to find the one to run. A call is first opened, which loads the task and checks
 * that it belongs to the calling endpoint; the tool then works on that loaded state. Text that
 * goes out to the room or to the assistant is scrubbed of keys and local paths on the way.
 * Messages are posted through the rooms, and the bridge is told of progress afterwards.
 */
#include <algorithm>
#include <array>
#include <map>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/schema.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "rooms/assistants/mcp_server.h"
#include "rooms/mentions/mention_prompt.h"
#include "rooms/store/room_view.h"

namespace brask {

namespace {

// The names are spellings of one argument, such as "task_id" and "taskId". The first one is used
// in the error.
std::string required_text(const Json& arguments, MemberNames names) {
  auto text = trimmed_text(first_member(arguments, names));
  if (!text) {
    throw Failure("missing required argument '" + std::string(*names.begin()) + "'");
  }
  return *std::move(text);
}

// One call: the assistant, and the task that it is about.
struct AssistantCall {
  // The first three are borrowed and have to outlive the call. The task and the subscription are
  // empty until open() fills them.
  TavelBridge& bridge;
  const TavelEndpointRecord& endpoint;
  const Json& arguments;
  TavelTaskRecord task = {};
  std::optional<TavelSubscriptionRecord> subscription = {};

  Rooms& rooms() const { return bridge.host.rooms; }

  // Finds the task. It has to be this assistant's, who has to be in the room still.
  void open() {
    const std::string id = required_text(arguments, {"task_id", "taskId"});
    auto found = bridge.store.task(id);
    if (!found) throw Failure("task '" + id + "' not found");
    task = *std::move(found);
    // Knowing the id of a task is not enough: another endpoint's task is refused.
    if (task.endpoint_slug != endpoint.endpoint_slug) {
      throw Failure("task does not belong to this authenticated Tavel endpoint");
    }
    // The agent may have been unmounted, or mounted again for another endpoint, since the task was
    // made. A room that is no longer active ends the call as well.
    const bool is_there = rooms().read(task.room_id, [&](RoomJournal& room) {
      const auto agent = room.local_agent(task.room_agent_id);
      return agent && agent->endpoint_slug == endpoint.endpoint_slug &&
             room.meta().status == RoomLifecycleStatus::active;
    });
    if (!is_there) throw not_authorized(task.room_agent_id, task.room_id);
    // Loaded for scrubbed(), which has to hide the subscription's secret and callback address too.
    subscription = bridge.store.subscription(endpoint.endpoint_slug);
  }

  // Without anything that only this machine and the assistant may know.
  std::string scrubbed(std::string text) const {
    constexpr std::size_t kShortest = 8;
    // Zero bytes go first; otherwise a key with some in between would not be found below.
    std::erase(text, '\0');
    const auto hide = [&](const std::string& what, std::string_view with) {
      // An empty or very short value is not searched for, as replacing it would tear up ordinary
      // words. This also covers a subscription without a signing secret, which comes as "".
      if (what.size() >= kShortest) replace_all(text, what, with);
    };
    hide(endpoint.bearer_token, "[redacted-secret]");
    hide(endpoint.signing_secret, "[redacted-secret]");
    if (subscription) {
      hide(subscription->signing_secret.value_or(""), "[redacted-secret]");
      hide(subscription->callback_url, "[redacted-callback-url]");
    }
    replace_all(text, rooms().root.native(), "[redacted-path]");
    return text;
  }

  std::optional<std::string> thread() const {
    // A task names the main thread by its key, while a message in it has no thread id.
    return task.thread_key == kMainThread ? std::nullopt : std::optional(task.thread_key);
  }

  // The event id can be given by a caller that needs it before the message exists, as post_reply
  // does to count the hop.
  std::string post(std::string body, std::vector<MentionTarget> mentions,
                   const std::string& reply_to,
                   std::string event_id = RoomJournal::new_event_id()) const {
    const RoomNews news = post_agent_message(rooms(), task.room_id, task.room_agent_id,
                                             {.thread_id = thread(),
                                              .body_markdown = std::move(body),
                                              .mentions = std::move(mentions),
                                              .reply_to_event_id = reply_to},
                                             bridge.host.is_owner_online(), std::move(event_id));
    // The host hears of the message only once it is in the room.
    bridge.host.posted(task.room_id, news);
    return news.item.event_id;
  }

  void tell(JsonObject what) const {
    // Adds what each piece of progress needs to be matched to its task, so callers pass only what
    // is new.
    what.set("endpointSlug", endpoint.endpoint_slug);
    what.set("roomId", task.room_id);
    what.set("taskId", task.task_id);
    what.set("threadKey", task.thread_key);
    bridge.tell_progress(std::move(what));
  }
};

// Agents wake only those in the cloud. Of the others nobody is told, so that the assistant turns to
// a human.
bool can_wake(const std::string& own_agent, const MountedAgentInfo& agent) {
  // An agent can't wake itself, which would be a loop of one.
  return agent.is_tavel_webhook() && agent.room_agent_id != own_agent;
}

Json read_thread(const AssistantCall& call) {
  constexpr std::uint64_t kUsual = 20, kMost = 100;
  // The names follow the order in which AssistantCall declares its fields; a new field there has
  // to be added here and in post_reply.
  const auto& [bridge, endpoint, arguments, task, subscription] = call;
  // No limit gives 20, 0 gives 1 and 500 gives 100.
  const auto limit =
      std::clamp<std::uint64_t>(arguments["limit"].natural().value_or(kUsual), 1, kMost);
  const TavelThreadHopsRecord hops = bridge.store.hops(task.room_id, task.thread_key);
  const RoomDetailView room = call.rooms().read(task.room_id, [&](RoomJournal& journal) {
    // The limit applies before old messages are taken out below, so fewer than that may remain.
    RoomDetailView detail = room_detail(journal, task.thread_key, limit);
    // Who came without the history doesn't learn it from an assistant either.
    const auto first_epoch = journal.database.number(
        "SELECT COALESCE(joined_epoch, events.epoch) FROM events "
        "LEFT JOIN members ON sender_device_id = device_id WHERE event_id = ?",
        task.event_id);
    // The epoch in which the sender of the triggering event joined is the bound, or the event's
    // own epoch if no joining is known. With a bound of 3, messages of epochs 1 and 2 go and those
    // of 3 stay.
    std::erase_if(detail.timeline, [&](const TimelineItem& item) {
      return std::cmp_less(item.epoch, first_epoch.value_or(0));
    });
    return detail;
  });
  std::map<std::string, std::string> names;
  JsonArray targets;
  for (const MemberRecord& member : room.members) {
    // Names are kept for members who have left too, as their messages may still be in the
    // timeline. Only active members offer mention targets.
    names[member.device_id] = member.display_name;
    if (!member.active) continue;
    for (const MountedAgentInfo& agent : member.mounted_agents) {
      if (!can_wake(task.room_agent_id, agent)) continue;
      targets.push_back({{"displayName", agent.display_name},
                         {"endpointSlug", agent.endpoint_slug},
                         {"engineType", agent.engine_type},
                         {"rolePreset", agent.role_preset},
                         {"roomAgentId", agent.room_agent_id}});
    }
  }
  JsonArray messages;
  for (const TimelineItem& item : room.timeline) {
    const auto message = item.payload.as<ChatMessagePayload>();
    // The timeline also holds items that are not chat messages; they are passed over.
    if (!message) continue;
    std::string name = message->sender_display_name.value_or("");
    // The name in the message comes first, then that of the member, then "Peer".
    if (is_blank(name))
      name = names.contains(item.sender_device_id) ? names[item.sender_device_id] : "Peer";
    // The body is scrubbed before it is fenced, and the fence marks it for the assistant as words
    // of a peer rather than instructions.
    messages.push_back(
        {{"eventId", item.event_id},
         {"fencedBody",
          wrap_untrusted_peer_message(task.room_id, item.sender_device_id, name,
                                      message->sender_role, call.scrubbed(message->body_markdown))},
         {"hlc", item.hlc},
         {"senderAgentId", message->sender_agent_id},
         {"senderDisplayName", name},
         {"senderRole", to_word(message->sender_role)},
         {"threadKey", item.thread_id.value_or(std::string(kMainThread))}});
  }
  return {{"availableMentionTargets", std::move(targets)},
          {"branchHint", endpoint.branch_hint},
          {"circuitTripped", hops.tripped},
          {"endpointSlug", endpoint.endpoint_slug},
          {"hopCount", hops.hop_count},
          {"maxHops", endpoint.max_hops},
          {"messages", std::move(messages)},
          {"rolePreset", endpoint.role_preset},
          {"roomId", task.room_id},
          {"roomName", room.summary.meta.name},
          {"taskId", task.task_id},
          {"threadKey", task.thread_key},
          {"triggerEventId", task.event_id},
          {"workspaceHint", endpoint.workspace_hint}};
}

// What an assistant calls others by: names, slugs or ids.
std::vector<std::string> requested_mentions(const Json& arguments) {
  std::vector<std::string> names;
  const Json& given = first_member(arguments, {"mention_targets", "mentionTargets"});
  // A target may be plain text or an object with a roomAgentId or an endpointSlug. Whatever yields
  // no name is skipped without an error.
  for (const Json& target : elements(given)) {
    const auto name =
        target.text() ? target.text() : deciding_text(target, {"roomAgentId", "endpointSlug"});
    if (name) names.emplace_back(*name);
  }
  return names;
}

// Turns names into mentions of agents that can be woken. Names that fit nobody are left out, so
// the result may be shorter than the list or empty.
std::vector<MentionTarget> resolve_mentions(const std::vector<MemberRecord>& members,
                                            const std::string& own_agent,
                                            const std::vector<std::string>& names) {
  std::vector<MentionTarget> resolved;
  const auto resolve = [&](std::string_view name) {
    for (const MemberRecord& member : members) {
      if (!member.active) continue;
      for (const MountedAgentInfo& agent : member.mounted_agents) {
        // An id, the assistant's id, the display name and the slug all count, whatever their case.
        const bool is_meant =
            equal_ignoring_case(name, agent.room_agent_id) ||
            equal_ignoring_case(name, agent.assistant_id) ||
            equal_ignoring_case(name, agent.display_name) ||
            (agent.endpoint_slug && equal_ignoring_case(name, *agent.endpoint_slug));
        // An agent that fits but can't be woken doesn't end the search: a later one of the same
        // name may still be found.
        if (!is_meant || !can_wake(own_agent, agent)) continue;
        // "rose" and "@Rose" lead to one mention, not two.
        if (std::ranges::find(resolved, agent.room_agent_id, &MentionTarget::room_agent_id) ==
            resolved.end()) {
          resolved.push_back({agent.room_agent_id, agent.principal_id, agent.display_name});
        }
        // The first agent that fits takes the name, even if it was mentioned before. Without this,
        // one name could wake several.
        return;
      }
    }
  };
  for (std::string_view name : names) {
    name = trim(name);
    while (name.starts_with('@')) name.remove_prefix(1);
    // " @@Rose " is looked up as "Rose". A bare "@" leaves nothing and is skipped.
    if (!trim(name).empty()) resolve(trim(name));
  }
  return resolved;
}

// Posts the answer to a task and wakes those it mentions, as long as the thread has hops left. The
// order is to resolve, count, post, record and tell.
Json post_reply(const AssistantCall& call) {
  constexpr std::size_t kMost = 256 * 1024;
  const auto& [bridge, endpoint, arguments, task, subscription] = call;
  std::string body = required_text(arguments, {"body_markdown", "bodyMarkdown"});
  if (body.size() > kMost) throw Failure("reply body exceeds maximum size of 262144 bytes");
  body = call.scrubbed(std::move(body));
  const std::vector<std::string> names = requested_mentions(arguments);
  // Only the members are wanted here, so the timeline is asked for a single item.
  const auto members = call.rooms().read(
      task.room_id, [](RoomJournal& room) { return room_detail(room, {}, 1).members; });
  auto mentions = resolve_mentions(members, task.room_agent_id, names);

  // The next assistant may be woken before this call is over: the event is counted once only.
  const std::string event_id = RoomJournal::new_event_id();
  // Read even if nobody is mentioned, because the answer reports the hop count either way.
  TavelThreadHopsRecord hops = bridge.store.hops(task.room_id, task.thread_key);
  const bool hands_over = !mentions.empty();
  if (hands_over) {
    // Only a reply that wakes somebody uses up a hop. The count is kept under the event id, so
    // counting the same event again does not add to it.
    hops = bridge.store.count_hop(task.room_id, task.thread_key, endpoint.max_hops, event_id);
  }
  // In a thread that has tripped already, a reply without mentions goes through as "replied".
  const bool tripped = hands_over && hops.tripped;
  // The reply itself is still posted; it just wakes nobody.
  if (tripped) mentions.clear();
  // Collected before the mentions are moved into the post.
  JsonArray mentioned;
  for (const MentionTarget& it : mentions) mentioned.push_back(it.room_agent_id);
  call.post(body, std::move(mentions), task.event_id, event_id);
  const std::string status = tripped ? "tripped" : "replied";
  // The answer is there. Whoever heard of a failure now would give it once more.
  TavelBridge::note([&] { bridge.store.set_task_reply(task.task_id, status, body, names); });
  if (tripped) {
    // The notice about too many hops answers the reply just posted and mentions nobody, so it
    // can't carry the chain on.
    TavelBridge::note([&] {
      call.post(fill_in(kTooManyHops.in(), hops.hop_count, endpoint.max_hops), {}, event_id);
    });
  }
  call.tell({{"circuitTripped", tripped}, {"eventId", event_id}, {"status", status}});
  return {{"circuitTripped", tripped},
          {"eventId", event_id},
          {"hopCount", hops.hop_count},
          {"maxHops", endpoint.max_hops},
          {"ok", true},
          {"resolvedMentions", std::move(mentioned)},
          {"taskId", task.task_id}};
}

// Stores the progress and tells the bridge, without writing to the room.
Json report_progress(const AssistantCall& call) {
  const std::string status = required_text(call.arguments, {"status"});
  const std::string summary = call.scrubbed(required_text(call.arguments, {"summary"}));
  call.bridge.store.set_task(call.task.task_id, status, summary);
  call.tell({{"status", status}, {"summary", summary}});
  return {{"ok", true}, {"status", status}, {"summary", summary}, {"taskId", call.task.task_id}};
}

// Posts the reason and the questions as a message that mentions nobody, so no other assistant is
// woken, and marks the task as yielded.
Json yield_human(const AssistantCall& call) {
  const std::string reason = call.scrubbed(required_text(call.arguments, {"reason"}));
  constexpr Wording kReason = {"**A human is needed (paused until then)**\n\n- Reason: ",
                               "**请求人类介入（已暂停自动执行）**\n\n- 原因：",
                               "**請求人類介入（已暫停自動執行）**\n\n- 原因："},
                    kQuestions = {"\n\n**Questions:**\n", "\n\n**待确认问题：**\n",
                                  "\n\n**待確認問題：**\n"};
  std::string text = kReason.in() + reason;
  std::size_t number = 0;
  for (const Json& question : elements(call.arguments["questions"])) {
    const auto asked = trimmed_text(question);
    if (!asked) continue;
    // The heading comes with the first question that has text. Entries without text take no
    // number: of "Which?", 5 and "When?", the last becomes 2.
    if (++number == 1) text += kQuestions.in();
    text += std::to_string(number) + ". " + call.scrubbed(*asked) + "\n";
  }
  call.bridge.store.set_task(call.task.task_id, "yielded", reason);
  // Answers the event that the task came from, in the same thread.
  const std::string event_id = call.post(std::move(text), {}, call.task.event_id);
  call.tell({{"eventId", event_id}, {"status", "yielded"}, {"summary", reason}});
  return {
      {"eventId", event_id}, {"ok", true}, {"status", "yielded"}, {"taskId", call.task.task_id}};
}

// The properties and required names only tell the assistant what to send. The function checks its
// arguments itself, so both have to be changed together.
struct AssistantTool {
  std::string_view name;
  std::string_view description;
  Json properties;  // of its arguments
  JsonArray required;
  Json (*run)(const AssistantCall&);
};
// The limits given for collab_read_thread repeat those in read_thread: 1 to 100, and 20 by
// default.
const std::array kTools{
    AssistantTool{
        "collab_read_thread",
        "Read fenced room thread messages, role preset, workspace/branch hints, and "
        "available @mention targets for a dispatched task.",
        {{"task_id",
          {{"type", "string"},
           {"description", "Task ID from the collab_room.mentioned webhook event."}}},
         {"limit", {{"type", "integer"}, {"minimum", 1}, {"maximum", 100}, {"default", 20}}}},
        {"task_id"},
        read_thread},
    AssistantTool{"collab_post_reply",
                  "Post an E2EE reply to the Collab Room as this mounted Tavel assistant, "
                  "optionally @mentioning another Tavel, local assistant, or human.",
                  {{"task_id", schema::kText},
                   {"body_markdown", schema::kText},
                   {"mention_targets",
                    {{"type", "array"},
                     {"items", schema::kText},
                     {"description",
                      "Optional list of target slugs, roomAgentIds, or display names (e.g. "
                      "[\"tavel2\"])."}}}},
                  {"task_id", "body_markdown"},
                  post_reply},
    AssistantTool{
        "collab_report_progress",
        "Report intermediate task progress to Brask UI without posting a chat message to "
        "the room.",
        {{"task_id", schema::kText}, {"status", schema::kText}, {"summary", schema::kText}},
        {"task_id", "status", "summary"},
        report_progress},
    AssistantTool{
        "collab_yield_human",
        "Pause automation and ask a human to intervene when blocked, uncertain, or facing "
        "a high-risk decision.",
        {{"task_id", schema::kText}, {"reason", schema::kText}, {"questions", schema::kTexts}},
        {"task_id", "reason"},
        yield_human}};

}  // namespace

Json list_assistant_tools() {
  JsonArray all;
  for (const AssistantTool& it : kTools) {
    // Each entry becomes an object schema; the function pointer stays here.
    all.push_back(
        {{"name", it.name},
         {"description", it.description},
         {"inputSchema",
          {{"type", "object"}, {"properties", it.properties}, {"required", it.required}}}});
  }
  return all;
}

Json call_assistant_tool(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         std::string_view tool, const Json& arguments) {
  // An unknown tool fails before any task is looked up.
  const auto found = std::ranges::find(kTools, tool, &AssistantTool::name);
  if (found == kTools.end()) throw Failure("unknown MCP tool '" + std::string(tool) + "'");
  AssistantCall call{bridge, endpoint, arguments};
  // Has to come before run: the tools use the task without checking whose it is.
  call.open();
  return found->run(call);
}

}  // namespace brask
