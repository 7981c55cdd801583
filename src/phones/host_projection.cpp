/*
 * Turns events of the host into what phones get to see. project_host_event() finds the projection
 * for an event's name in a table, adds what is known of the session to the payload, and runs it;
 * events without an entry are dropped. The projections keep no state of their own: chat text and
 * turns go to hub.chats(), open requests become live approvals in the hub, and later events end
 * these by id. Payloads differ in how they spell their members, hence the lists of names given to
 * text_of().
 */
#include "phones/host_projection.h"

#include <map>

#include "base/json/elements.h"
#include "base/text/contains_any.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/lower_case.h"
#include "base/time/wall_clock.h"
#include "phones/loose_json.h"

namespace brask {

namespace {

constexpr MemberNames kSession = {"sessionId", "session_id"};
// A workspaceId counts as the assistant's id, too.
constexpr MemberNames kAssistant = {"assistantId", "assistant_id", "workspaceId"};
constexpr std::string_view kToolEvent = "agentic://tool-event";
constexpr const char* kQuestionTool = "AskUserQuestion";

// A text that isn't there, or is empty, says nothing about whom an event concerns.
OptionalText unless_empty(OptionalText text) { return text == "" ? std::nullopt : std::move(text); }

MobileEventTopic topic_of(const Json& payload) {
  return {unless_empty(text_of(payload, kSession)), unless_empty(text_of(payload, kAssistant))};
}

std::string session_of(const Json& payload) { return text_of(payload, kSession).value_or(""); }
std::string turn_of(const Json& payload) {
  return text_of(payload, {"turnId", "turn_id", "dialogTurnId"}).value_or("");
}

// Missing ids are empty texts here, so that these members are there in each chat event, while
// topic_of() leaves them out.
JsonObject chat_event(const Json& payload) {
  return {{"sessionId", session_of(payload)},
          {"turnId", turn_of(payload)},
          {"assistantId", text_of(payload, kAssistant).value_or("")}};
}

void project_text(MobileEventHub& hub, const Json& payload) {
  const OptionalText delta = text_of(payload, {"text", "delta", "chunk", "content"});
  if (!delta || delta->empty()) return;
  JsonObject event = chat_event(payload);
  // What a model thinks must not look like its answer.
  const auto channel = text_of(payload, {"channel", "kind", "streamType", "contentType"});
  if (channel) event.set("channel", *channel);
  // What goes out is what add() returns, not the raw piece. It is told session, channel and round,
  // so the chat's record can tell thoughts from answers and one round from another.
  event.set("delta",
            hub.chats().add(session_of(payload), channel.value_or(""),
                            text_of(payload, {"roundId", "round_id"}).value_or(""), *delta));
  hub.publish(MobileEventKind::chat_delta, std::move(event), topic_of(payload));
}

// A phone can't take back what it has shown, so it is told that this is void.
void project_new_attempt(MobileEventHub& hub, const Json& payload) {
  const std::string round = text_of(payload, {"roundId", "round_id"}).value_or("");
  // When begin_anew() says no, nothing is published, and the phone gets no notice about an answer
  // it may never have seen.
  if (!hub.chats().begin_anew(session_of(payload), round)) return;
  JsonObject event = chat_event(payload);
  event.set("delta", "\n(The answer was cut off, and begins anew:)\n");
  hub.publish(MobileEventKind::chat_delta, std::move(event), topic_of(payload));
}

void project_turn(MobileEventHub& hub, const Json& payload, std::string_view state) {
  JsonObject event = chat_event(payload);
  event.set("state", state);
  if (const auto error = text_of(payload, {"error", "message", "reason"}))
    event.set("error", *error);
  const bool runs = state == "running";
  // A turn that is over can't take answers any more, however it ended. Its open questions are
  // closed as denied before the new state goes out; no single one is named, hence the empty id.
  if (!runs) hub.end_questions(session_of(payload), "", PhoneDecision::deny);
  // Published first, because begin_turn() and end_turn() need the sequence number that this
  // returns.
  const auto seq = hub.publish(MobileEventKind::turn_state, std::move(event), topic_of(payload));
  if (runs) {
    hub.chats().begin_turn(session_of(payload), turn_of(payload), seq);
  } else {
    hub.chats().end_turn(session_of(payload), turn_of(payload), seq);
  }
}

void project_cockpit(MobileEventHub& hub, std::string_view reason) {
  hub.publish(MobileEventKind::cockpit_updated,
              {{"reason", reason}, {"updatedAt", unix_seconds()}});
}

void project_chief(MobileEventHub& hub, const Json& payload) {
  project_cockpit(hub, "super_agent_updated");
  // Each such event refreshes the cockpit, but only one that carries one of these members is
  // announced as an approval as well.
  if (!payload.find("approvalId") && !payload.find("results") &&
      !payload.find("pendingApprovals")) {
    return;
  }
  // Only announced, not inserted as a live approval, so it doesn't itself add to pendingCount
  // below. Without an id of its own it goes by "super_agent".
  const MobileApprovalItem item = {
      .approval_id = text_of(payload, {"approvalId", "id"}).value_or("super_agent"),
      .assistant_id = text_of(payload, {"leadAssistantId", "assistantId"}),
      .session_id = text_of(payload, {"sessionId"}),
      .kind = "super_agent",
      .title = text_of(payload, {"title"}).value_or("Super-Agent approval updated"),
      .description = text_of(payload, {"summary", "message"}),
      .status = text_of(payload, {"status"}).value_or("updated"),
      .created_at = unix_seconds()};
  hub.publish(
      MobileEventKind::approval_changed,
      {{"action", "updated"}, {"approval", to_json(item)}, {"pendingCount", hub.live_approvals()}});
}

// What a call or a request is about, a line each: that is what the user decides on. What the model
// says of it comes last, since it may say anything.
std::string with_subject(std::vector<std::string> subject, const OptionalText& said) {
  // The subject {"rm -rf build", "/work/app"} with the words "Cleans up" gives three lines in that
  // order; blank words add no line.
  if (said && !is_blank(*said)) subject.push_back(*said);
  return joined(subject, "\n");
}

// "rm -rf build" is one thing in one project, and another elsewhere.
constexpr const char* kPlace = "knownPlace";
// The member is put there by with_session(), so without a known session there is usually no line
// for it.
void add_place(const Json& payload, std::vector<std::string>& subject) {
  if (const auto place = payload[kPlace].text(); place && !place->empty()) {
    subject.emplace_back(*place);
  }
}

// Texts as they are, everything else as JSON.
std::string shown(const Json& value) {
  // Writing a text as JSON would put quotes around it and escape what is in it.
  const auto text = value.text();
  return text ? std::string(*text) : write_json(value);
}

// The part that questions, tool calls and agent requests share. The callers add kind, title, tool
// and description, and the route by which an answer goes back.
MobileApprovalItem new_approval(const std::string& id, const Json& payload) {
  return {.approval_id = id,
          .assistant_id = text_of(payload, kAssistant),
          .session_id = text_of(payload, kSession),
          .status = "pending",
          .risk_level = text_of(payload, {"riskLevel", "risk_level"}),
          .created_at = unix_seconds()};
}

// The next message to the chat is the answer, for phones that show it. All others hear of the
// question as of a request, and answer with its note.
void project_question(MobileEventHub& hub, const Json& payload) {
  const std::string session = session_of(payload);
  const std::string id = text_of(payload, {"toolId", "tool_id"}).value_or("");
  if (hub.lookup_live_approval(id)) return;  // a window that has just opened hears of it, too
  const Json& questions = payload["questions"];
  const std::string text = shown_question(questions);
  MobileApprovalItem item = new_approval(id, payload);
  item.kind = "user_question";
  item.title = "The agent asks you something";
  item.tool_name = kQuestionTool;
  std::vector<std::string> subject = {text};
  add_place(payload, subject);
  // The place is added only to the request. The chat message below has the bare question, as it
  // already stands in its session.
  item.description = joined(subject, "\n");
  // Inserted before the chat hears of it, since ask() takes the sequence number of this insertion.
  const auto seq =
      hub.insert_live_approval({std::move(item),
                                {.kind = ApprovalRoute::question,
                                 .questions = questions,
                                 .call_id = text_of(payload, {"callId"}).value_or(id)}});

  JsonObject event = chat_event(payload);
  // The turn that ask() returns replaces the one from the payload, so the phone files the question
  // under the turn the chat's record has for it. ask() therefore has to come before add().
  event.set("turnId", hub.chats().ask(session, id, questions, seq).turn_id);
  // The question's id takes the place of a round id, which keeps its text apart from that of the
  // model's rounds.
  event.set("delta", hub.chats().add(session, "", id, text));
  hub.publish(MobileEventKind::chat_delta, std::move(event), topic_of(payload));
}

// How a question has ended only its tool tells.
void project_tool(MobileEventHub& hub, const Json& payload) {
  const Json& tool = payload["toolEvent"];
  if (tool["tool_name"] != kQuestionTool) return;
  const auto step = tool["event_type"].text();
  const bool has_answer = step == "Completed";
  // Steps that aren't an end are passed over. "Completed" means that the question was answered and
  // closes it as allow_once; the other three close it as denied.
  if (!has_answer && step != "Failed" && step != "Cancelled" && step != "Rejected") return;
  hub.end_questions(session_of(payload), text_of(tool, {"tool_id"}).value_or(""),
                    has_answer ? PhoneDecision::allow_once : PhoneDecision::deny);
}

void project_tool_approval(MobileEventHub& hub, const Json& payload, const OptionalText& id,
                           std::string_view kind) {
  // Without an id no answer could be matched to the request, so it isn't shown at all.
  if (!id || id->empty()) return;
  MobileApprovalItem item = new_approval(*id, payload);
  item.kind = kind;
  item.tool_name = text_of(payload, {"toolName", "tool_name", "name", "tool"});
  // Used when the payload has no title: "Confirm tool: Bash" if the tool is named, else "Tool
  // confirmation (42)" with the id.
  const std::string title =
      item.tool_name ? "Confirm tool: " + *item.tool_name : "Tool confirmation (" + *id + ")";
  item.title = text_of(payload, {"title", "summary"}).value_or(title);
  std::vector<std::string> subject;
  // Resources come first, then the place, then what was said of the call, so that the words can't
  // push the facts out of sight.
  for (const Json& resource : elements(payload["resources"])) subject.push_back(shown(resource));
  add_place(payload, subject);
  item.description = filled(with_subject(
      std::move(subject), text_of(payload, {"description", "message", "command", "reason"})));
  hub.insert_live_approval({std::move(item), {ApprovalRoute::turn}});
}

OptionalText tool_request_id(const Json& payload) {
  return text_of(payload, {"toolCallId", "tool_call_id", "callId", "call_id", "requestId",
                           "request_id", "toolId", "tool_id", "id"});
}

// What our own engine asks, and how that has ended. Ids of calls may come again; those of requests
// don't.
bool project_own_permission(MobileEventHub& hub, const Json& payload) {
  const auto event = payload["event"].text();
  if (event == "asked") {
    const Json& request = payload["request"];
    project_tool_approval(hub, request, text_of(request, {"requestId"}), "kernel_permission");
  } else if (event == "replied" || event == "cancelled") {
    // The answer is nested: {"event": "replied", "reply": {"reply": "always"}} becomes
    // allow_session. A cancelled request without a reply falls through to deny, as does any other
    // word.
    const auto reply = payload["reply"]["reply"].text();
    const auto decision = reply == "once"     ? PhoneDecision::allow_once
                          : reply == "always" ? PhoneDecision::allow_session
                                              : PhoneDecision::deny;
    hub.mark_live_approval_resolved(text_of(payload, {"requestId"}).value_or(""), decision);
  } else {
    return false;
  }
  return true;
}

void project_permission(MobileEventHub& hub, const Json& payload) {
  if (project_own_permission(hub, payload)) return;
  const OptionalText status = text_of(payload, {"type", "kind", "eventType", "action"});
  // Everything that doesn't say it has ended counts as a new request, also when the status is
  // missing.
  if (status != "expired" && status != "cancelled" && status != "resolved") {
    return project_tool_approval(hub, payload, tool_request_id(payload), "kernel_permission");
  }
  const OptionalText id =
      text_of(payload, {"callId", "call_id", "requestId", "request_id", "toolCallId", "id"});
  // Only an explicit true allows. An expired or cancelled request usually has no such member and
  // so ends as denied.
  const bool allowed = first_member(payload, {"allowed", "allow"}).boolean() == true;
  hub.mark_live_approval_resolved(id.value_or(""),
                                  allowed ? PhoneDecision::allow_once : PhoneDecision::deny);
}

// The first option of each kind is the one to choose.
ApprovalRoute route_of(const Json& options) {
  ApprovalRoute route = {ApprovalRoute::external_agent};
  for (const Json& option : elements(options)) {
    const OptionalText id = text_of(option, {"optionId", "option_id", "id"});
    const std::string kind = lower_case(text_of(option, {"kind", "type", "name"}).value_or(""));
    // The order of the tests decides, as the words overlap: "reject_once" contains "once" and
    // "allow_always" contains "allow". Testing reject first, then always, then allow puts
    // "reject_once" under reject and "allow_always" under always. A kind that fits none is left
    // out.
    OptionalText* const place =
        contains_any(kind, {"reject", "deny"})      ? &route.reject_option_id
        : contains_any(kind, {"always", "session"}) ? &route.allow_always_option_id
        : contains_any(kind, {"allow", "once"})     ? &route.allow_once_option_id
                                                    : nullptr;
    // A place that is taken stays as it is, so a second option of the same kind is ignored.
    if (id && place && !*place) *place = id;
  }
  return route;
}

void project_agent_request(MobileEventHub& hub, const Json& payload) {
  const OptionalText id =
      text_of(payload, {"permissionId", "permission_id", "requestId", "request_id", "id"});
  if (!id || id->empty()) return;
  MobileApprovalItem item = new_approval(*id, payload);
  item.kind = "acp_permission";
  item.tool_name = text_of(payload, {"toolName", "tool_name", "toolTitle"});
  // The name within the tool call is only a substitute for one in the payload itself.
  if (!item.tool_name) item.tool_name = text_of(payload["toolCall"], {"title", "name", "kind"});
  item.title = text_of(payload, {"title", "summary"})
                   .value_or(item.tool_name.value_or("ACP permission request (" + *id + ")"));
  std::vector<std::string> subject;
  // A copy, because the command is taken out of it below while the payload is const.
  Json input = payload["toolCall"]["rawInput"];
  // The command gets a line of its own in plain text, and the other input follows as JSON:
  // {"command": "rm -rf build", "timeout": 5} is shown as rm -rf build, then {"timeout":5}.
  if (const auto command = input["command"].text()) {
    subject.emplace_back(*command);
    input.object()->erase("command");
  }
  // Input that held nothing but the command is an empty object by now and would show up as a
  // useless "{}".
  if (!input.is_null() && input != JsonObject()) subject.push_back(shown(input));
  for (const Json& location : elements(payload["toolCall"]["locations"])) {
    subject.push_back(shown(location["path"]));
  }
  add_place(payload, subject);
  item.description = filled(
      with_subject(std::move(subject), text_of(payload, {"description", "command", "detail"})));
  hub.insert_live_approval({std::move(item), route_of(payload["options"])});
}

void project_agent_answer(MobileEventHub& hub, const Json& payload) {
  const OptionalText id = text_of(payload, {"permissionId", "permission_id", "requestId", "id"});
  // The reverse of project_permission(): only an explicit false denies, and an answer without the
  // member counts as allow_once.
  const bool rejected = first_member(payload, {"approve", "approved"}).boolean() == false;
  hub.mark_live_approval_resolved(id.value_or(""),
                                  rejected ? PhoneDecision::deny : PhoneDecision::allow_once);
}

// Fits a projection with additional arguments to the signature of the table. They are captured by
// copy, since the function lives on in a static map long after this call.
template <class Project, class... Arguments>
auto with(Project project, Arguments... arguments) {
  return [=](MobileEventHub& hub, const Json& payload) { project(hub, payload, arguments...); };
}

auto cockpit(const char* reason) {
  return [=](MobileEventHub& hub, const Json&) { project_cockpit(hub, reason); };
}

// Our own events name only the session that they are about.
Json with_session(Json payload, const KnowSession& know) {
  Json* const request = payload.find("request");
  // An own request has its session inside "request", and project_own_permission() hands on just
  // that object. What is added must land there too, or the projection wouldn't see it.
  Json& about = request && request->object() ? *request : payload;
  const OptionalText session = unless_empty(text_of(about, kSession));
  // Without a session there is nothing to look up, and a payload that isn't an object can't take
  // members.
  if (!session || !about.object()) return payload;
  const SessionForPhones known = know(*session);
  // An assistant that the event names itself is kept. A workspaceId alone doesn't count as one
  // here, so assistantId is then added beside it.
  if (known.assistant && !text_of(about, {"assistantId", "assistant_id"})) {
    about.set("assistantId", *known.assistant);
  }
  about.set(kPlace, known.place);
  return payload;
}

const auto& projections() {
  using Projection = std::function<void(MobileEventHub&, const Json& payload)>;
  // Built at the first call and not changed after that. The keys are views of string literals,
  // which last as long as the program.
  static const std::map<std::string_view, Projection> kProjections = {
      {"agentic://text-chunk", project_text},
      {"agentic://model-round-attempt-superseded", project_new_attempt},
      {"agentic://user-question-required", project_question},
      {kToolEvent, project_tool},
      {"agentic://dialog-turn-started", with(project_turn, "running")},
      {"agentic://dialog-turn-completed", with(project_turn, "completed")},
      {"agentic://dialog-turn-cancelled", with(project_turn, "cancelled")},
      {"agentic://dialog-turn-failed", with(project_turn, "failed")},
      {"brask://chief-alert", cockpit("chief_alert")},
      {"brask://bg-job-updated", cockpit("bg_job_updated")},
      {"brask://worker-updated", cockpit("worker_updated")},
      {"brask://super-agent-updated", project_chief},
      {"permission://event", project_permission},
      {"backend-event-toolcallconfirmation",
       [](MobileEventHub& hub, const Json& payload) {
         project_tool_approval(hub, payload, tool_request_id(payload), "tool_confirmation");
       }},
      {"backend-event-acppermissionrequest", project_agent_request},
      {"agentic://acp-permission-resolved", project_agent_answer}};
  return kProjections;
}

}  // namespace

void project_host_event(MobileEventHub& hub, const HostEvent& event, const KnowSession& know) {
  // What other devices of the user tell of themselves. Nobody here could answer it.
  if (event.payload.find("__marivexSourceDeviceId")) return;
  const auto found = projections().find(event.name);
  if (found == projections().end()) return;
  // Without a lookup the payload is passed on unchanged; otherwise the projection gets an enriched
  // copy, and the event itself stays as it was.
  found->second(hub, know ? with_session(event.payload, know) : event.payload);
}

bool tells_phones_of_turn(const HostEvent& event) {
  return !event.name.starts_with("brask://") && event.name != kToolEvent &&
         projections().contains(event.name);
}

}  // namespace brask
