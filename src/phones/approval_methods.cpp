#include <algorithm>
#include <set>

#include "base/json/elements.h"
#include "base/json/only_filled.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/lower_case.h"
#include "changes/git/trust.h"
#include "phones/loose_json.h"
#include "phones/phone_methods.h"

namespace brask {

namespace {

// A question that the Chief keeps.
std::optional<MobileApprovalItem> approval_for_phones(const Json& approval) {
  const OptionalText id = text_of(approval, {"id", "approvalId", "approval_id"});
  if (!id) return std::nullopt;
  // Why it has come back to the user, and which files it is about. What the worker says comes last,
  // since it may say anything.
  const OptionalText note = text_of(approval, {"decisionNote", "resolutionNote", "note"});
  std::vector<std::string> about;
  for (const OptionalText& it :
       {note, text_of(approval, {"diffStats"}), text_of(approval, {"summary", "description"})}) {
    if (const auto text = filled(it)) about.push_back(*text);
  }
  return MobileApprovalItem{
      .approval_id = *id,
      .assistant_id = text_of(approval, {"leadAssistantId", "assistantId"}),
      .session_id = text_of(approval, {"sessionId", "session_id"}),
      .kind = text_of(approval, {"kind"}).value_or("super_agent"),
      .title = text_of(approval, {"title"}).value_or("Approval required"),
      .description = filled(joined(about, "\n")),
      .status = lower_case(text_of(approval, {"status"}).value_or("pending")),
      .tool_name = text_of(approval, {"toolName", "tool_name"}),
      .risk_level = text_of(approval, {"riskLevel", "risk_level"}),
      .created_at = seconds_of(approval, {"createdAt", "created_at"}).value_or(0),
      .resolved_at = seconds_of(approval, {"resolvedAt", "resolved_at"}),
      .note = note};
}

struct Approvals {
  std::vector<MobileApprovalItem> pending;
  std::vector<MobileApprovalItem> resolved;  // when they are asked for
};

Approvals approvals(const PhoneCall& call, bool with_resolved) {
  const MobileEventHub& hub = call.host.hub;
  Approvals result = {.pending = hub.pending_live_approvals()};
  const Json stored = call.try_ask_with("brask_super_agent_list_approvals", JsonObject());
  if (with_resolved) result.resolved = hub.recent_resolved_approvals();
  for (const Json& approval : elements(stored)) {
    auto item = approval_for_phones(approval);
    if (!item) continue;
    const bool is_open = item->status == "pending" || item->status == "needs_review";
    if (!is_open && !with_resolved) continue;
    auto& list = is_open ? result.pending : result.resolved;
    if (std::ranges::find(list, item->approval_id, &MobileApprovalItem::approval_id) ==
        list.end()) {
      list.push_back(*std::move(item));
    }
  }
  std::ranges::stable_sort(result.pending, std::greater(), &MobileApprovalItem::created_at);
  return result;
}

// False when nobody waits for that answer any more.
bool answer_turn(const PhoneCall& call, const std::string& id, PhoneDecision decision,
                 const OptionalText& note) {
  const Json answer =
      decision == PhoneDecision::deny
          ? call.try_ask_with("reject_tool_execution", {{"requestId", id}, {"reason", note}})
          : call.try_ask_with(
                "confirm_tool_execution",
                {{"requestId", id}, {"always", decision == PhoneDecision::allow_session}});
  return answer["resolved"].boolean() == true;
}

// The same. What can't be passed on still waits, and this throws.
bool answer_agent(const PhoneCall& call, const std::string& id, PhoneDecision decision,
                  const ApprovalRoute& route) {
  const OptionalText& option =
      decision == PhoneDecision::deny ? route.reject_option_id
      : decision == PhoneDecision::allow_session && route.allow_always_option_id
          ? route.allow_always_option_id
          : route.allow_once_option_id;
  try {
    call.ask_with(
        "submit_acp_permission_response",
        {{"permissionId", id}, {"approve", decision != PhoneDecision::deny}, {"optionId", option}});
    return true;
  } catch (const JsonRpcError& error) {
    // Its agent has ended with the window in which it worked.
    if (std::string_view(error.what()).starts_with("Not found: ")) return false;
    throw;
  }
}

// Only words answer a question.
bool answer_question(const PhoneCall& call, const std::string& id, PhoneDecision decision,
                     const LiveApprovalEntry& asked, const OptionalText& note) {
  JsonObject answer = {{"toolId", id}, {"sessionId", asked.item.session_id}};
  if (decision == PhoneDecision::deny) {
    answer.set("cancelled", true);
  } else if (const auto said = filled(note)) {
    answer.set("answers", answers_to(asked.route.questions, *said));
  } else {
    throw JsonRpcError(PhoneCall::kRefused,
                       "The agent asks for an answer: give it as a note, or write it in the chat");
  }
  return call.try_ask("submit_user_answers", std::move(answer))["resolved"] == true;
}

// Throws what has happened instead of what the phone has decided, such as a conflict.
void answer_chief(const PhoneCall& call, const std::string& id,
                  const MobileApprovalsResolveParams& params) {
  const bool allow = params.decision != PhoneDecision::deny;
  const Json answer = call.ask_with("brask_super_agent_resolve_approvals",
                                    {{"approvalIds", JsonArray{id}},
                                     {"decision", allow ? "approve" : "reject"},
                                     {"note", params.note}});
  for (const Json& outcome : elements(answer["results"])) {
    if (outcome["status"] == (allow ? "approved" : "rejected")) continue;
    throw JsonRpcError(
        JsonRpcError::kFailed,
        question_in_words(text_of(outcome, {"message"}).value_or("Nothing was decided")));
  }
}

std::ptrdiff_t count_running(const Json& jobs) {
  return std::ranges::count_if(elements(jobs), [](const Json& job) {
    return is_running_status(text_of(job, {"status"}).value_or(""));
  });
}

}  // namespace

Json list_phone_approvals(const PhoneCall& call) {
  const auto params = call.read<MobileApprovalsListParams>();
  const bool with_resolved = params.include_resolved == true;
  const Approvals all = approvals(call, with_resolved);
  Json answer = {{"pending", to_json(all.pending)}};
  if (with_resolved) answer.set("recentResolved", to_json(all.resolved));
  return answer;
}

Json resolve_phone_approval(const PhoneCall& call) {
  const auto params = call.read<MobileApprovalsResolveParams>();
  const OptionalText id = filled(params.approval_id);
  if (!id) throw JsonRpcError(PhoneCall::kRefused, "approvalId must not be empty");
  const auto live = call.host.hub.lookup_live_approval(*id);
  if (!live) {
    // It may also be a question that was answered elsewhere a moment ago.
    const auto resolved = call.host.hub.recent_resolved_approvals();
    const bool is_over =
        std::ranges::find(resolved, *id, &MobileApprovalItem::approval_id) != resolved.end();
    if (!is_over) answer_chief(call, *id, params);
    return {{"ok", !is_over}, {"approvalId", *id}};
  }
  const bool is_question = live->route.kind == ApprovalRoute::question;
  const bool is_heard = is_question
                            ? answer_question(call, *id, params.decision, *live, params.note)
                        : live->route.kind == ApprovalRoute::external_agent
                            ? answer_agent(call, *id, params.decision, live->route)
                            : answer_turn(call, *id, params.decision, params.note);
  if (is_heard && !is_question && params.decision == PhoneDecision::allow_session) {
    call.host.deeds.note(call.client.client_id, {.session = live->item.session_id.value_or(""),
                                                 .allowed = live->item.tool_name.value_or("")});
  }
  // Whoever was first has given the answer that counts, and it is on its way. It never comes when
  // the agent has ended with its window: what nobody has allowed doesn't happen.
  auto news = call.host.hub.subscribe();
  const auto enough = at(after(std::chrono::seconds(2)));
  while (!is_heard && call.host.hub.lookup_live_approval(*id)) {
    if (wait_any(news, enough).index() == 1) break;
  }
  const PhoneDecision decision = is_heard ? params.decision : PhoneDecision::deny;
  call.host.hub.mark_live_approval_resolved(*id, decision, params.note);
  return {{"ok", is_heard}, {"approvalId", *id}};
}

Json phone_host_status(const PhoneCall& call) {
  const OptionalText version = [&] {
    const Json answer = call.try_ask("get_app_version");
    const auto text = answer.text();
    return text ? OptionalText(*text) : std::nullopt;
  }();
  return {{"hostId", call.host.store.identity()->device_id()},
          {"hostName", call.host.name()},
          {"daemonVersion", version.value_or(call.host.version)},
          {"activeAssistants", assistants_for_phones(call).size()},
          {"pendingApprovals", approvals(call, false).pending.size()},
          {"runningJobs", count_running(call.try_ask("brask_bg_job_list")) +
                              count_running(call.try_ask("brask_worker_list"))},
          {"epoch", call.host.hub.epoch()},
          {"latestSeq", call.host.hub.latest_seq()}};
}

Json sync_phone_events(const PhoneCall& call) {
  return call.host.hub.sync(call.read<MobileEventsSyncParams>());
}

// Those who have a workspace first, then whom only the Chief knows.
JsonArray assistants_for_phones(const PhoneCall& call) {
  const Json workspaces = call.try_ask("get_assistant_workspaces");
  const Json overview = call.try_ask("brask_super_agent_overview");
  const auto profiles = elements(overview["profiles"]);
  std::set<std::string> listed = {""};
  JsonArray assistants;
  for (const Json& workspace : elements(workspaces)) {
    const OptionalText id = text_of(workspace, {"id"});
    std::string key = text_of(workspace, {"assistantId", "assistant_id"}).value_or("");
    if (key.empty()) key = id.value_or("");
    if (!listed.insert(key).second) continue;
    const auto found = std::ranges::find_if(profiles, [&](const Json& profile) {
      const OptionalText its =
          text_of(profile, {"assistantId", "assistant_id", "workspaceId", "id"});
      return its && (its == key || its == id);
    });
    const Json profile = found == profiles.end() ? Json() : *found;
    const auto or_else = [](OptionalText first, OptionalText second) {
      return first ? std::move(first) : std::move(second);
    };
    assistants.push_back(only_filled(
        {{"assistantId", key},
         {"name", or_else(text_of(workspace, {"name"}), text_of(profile, {"name", "displayName"}))
                      .value_or(key)},
         {"role", or_else(text_of(profile, {"role", "specialty", "description"}),
                          text_of(workspace, {"description"}))},
         {"avatar", text_of(workspace, {"avatar"})},
         {"emoji", text_of(workspace, {"emoji"})},
         {"status",
          or_else(text_of(workspace, {"status"}), text_of(profile, {"status"})).value_or("active")},
         {"unreadCount", 0},
         {"updatedAt", seconds_of(workspace, {"lastAccessed", "last_accessed", "updatedAt"})}}));
  }
  for (const Json& profile : profiles) {
    const std::string key = text_of(profile, {"assistantId", "assistant_id", "id"}).value_or("");
    if (!listed.insert(key).second) continue;
    assistants.push_back(
        only_filled({{"assistantId", key},
                     {"name", text_of(profile, {"name", "displayName"}).value_or(key)},
                     {"role", text_of(profile, {"role", "specialty", "description"})},
                     {"avatar", text_of(profile, {"avatar"})},
                     {"emoji", text_of(profile, {"emoji"})},
                     {"status", text_of(profile, {"status"}).value_or("idle")},
                     {"unreadCount", 0},
                     {"updatedAt", seconds_of(profile, {"updatedAt", "updated_at"})}}));
  }
  return assistants;
}

Json list_phone_assistants(const PhoneCall& call) {
  return {{"assistants", assistants_for_phones(call)}};
}

}  // namespace brask
