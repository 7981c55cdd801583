/*
 * Puts an agent's request for a permission before the user and waits for what he says. ask()
 * enters the question in open_, tells of it by an event and waits; answer() or cancel_session()
 * sets the reply that wakes it. However the wait ends, the question is taken out and a second
 * event tells the outcome. revision_ goes up at both ends, and told() repeats the events of
 * questions still open.
 */
#include "external_agents/client/permission_requests.h"

#include <algorithm>
#include <utility>

#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/text/made_visible.h"
#include "base/time/wall_clock.h"
#include "external_agents/client/agent_failure.h"
#include "external_agents/client/agent_question.h"

namespace brask {

namespace {

// As for our own agents: whoever is asked sees all that he allows, and what runs stays as it is. So
// does the text of files, which has its own blanks.
Json with_all_visible(Json value) {
  if (const auto text = value.text()) return made_visible(*text);
  if (JsonArray* const items = value.array()) {
    for (Json& it : *items) it = with_all_visible(std::move(it));
  }
  if (JsonObject* const members = value.object()) {
    for (auto& [name, it] : *members) {
      // The two names are left alone at any depth, not just at the top.
      if (name != "oldText" && name != "newText") it = with_all_visible(std::move(it));
    }
  }
  return value;
}

// He reads what he is warned of together with the choice.
Json shown(const std::vector<acp::PermissionOption>& options) {
  Json all = to_json(options);
  for (Json& option : *all.array()) {
    const auto warning = security_warning(option);
    if (!warning) continue;
    // "All" with the warning "Careful" is shown as "All — Careful". The warning also stands alone,
    // for whoever wants to show it apart.
    option.set("name", fill_in("{} — {}", *option["name"].text(), *warning));
    option.set("warning", *warning);
  }
  return all;
}

}  // namespace

acp::PermissionResponse PermissionRequests::ask(const std::string& session_id,
                                                const acp::PermissionRequest& request,
                                                const EventBus& events, const Watched<bool>& ended,
                                                Deadline last) {
  const std::string id = "acp_permission_" + new_uuid();
  const auto question = std::make_shared<Question>();
  question->session_id = session_id;
  // Kept as the agent sent them, since the reply is judged by these and not by the changed texts
  // that are shown.
  question->options = request.options;
  question->told = {"backend-event-acppermissionrequest",
                    {{"permissionId", id},
                     {"sessionId", session_id},
                     {"toolCall", with_all_visible(to_json(request.tool_call))},
                     {"options", with_all_visible(shown(request.options))}}};
  // The end is told also when the connection is lost.
  struct Open {
    // Its destructor does the closing, so that an exception on the way out does it too. The
    // outcome begins as cancelled and stays so unless an answer wins. What it refers to must be
    // declared before it.
    PermissionRequests& all;
    const std::string& id;
    const EventBus& events;
    const Question& question;
    acp::PermissionOutcome outcome = acp::PermissionCancelled();

    ~Open() {
      all.open_.lock()->erase(id);
      ++all.revision_;
      const auto* chosen = outcome.as<acp::PermissionSelected>();
      events.emit("agentic://acp-permission-resolved",
                  {{"permissionId", id},
                   {"sessionId", question.session_id},
                   {"approve", allows({outcome}, question.options)},
                   {"optionId", chosen ? Json(chosen->option_id) : Json()},
                   {"resolved", chosen != nullptr},
                   {"resolvedAt", utc_now("%Y-%m-%dT%H:%M:%SZ")}});
    }
  } open{*this, id, events, *question};
  // Entered before the event goes out, or a quick answer to it would find no question.
  open_.lock()->emplace(id, question);
  ++revision_;
  events.emit(question->told.name, question->told.payload);
  const auto is_there = [](const auto& answer) { return answer.has_value(); };
  // Index 0 is the user's answer; the others are the end of the connection and the deadline, which
  // leave the outcome cancelled.
  auto won = wait_any(question->answer.until(is_there), ended.until(true), at(last));
  if (won.index() == 0) open.outcome = std::get<0>(won)->outcome;
  return {open.outcome};
}

void PermissionRequests::answer(const std::string& permission_id, bool approve,
                                const std::optional<std::string>& option_id) {
  std::shared_ptr<Question> question;
  {
    const auto open = open_.lock();
    // Taking the entry out lets just one answer through: a second one for the same id gets
    // not_found. The lock is given up before the waiting ask() is woken.
    if (const auto found = open->extract(permission_id)) question = found.mapped();
  }
  if (!question) {
    throw AgentFailure(AgentFault::not_found, "ACP permission request not found: " + permission_id);
  }
  question->answer.set(answer_of_user(question->options, approve, option_id));
}

// In the order in which they were asked.
std::vector<std::shared_ptr<PermissionRequests::Question>> PermissionRequests::questions(
    const std::string& session_id) const {
  std::vector<std::shared_ptr<Question>> questions;
  {
    const auto open = open_.lock();
    for (const auto& [id, question] : *open) {
      // An empty session_id means the questions of all sessions.
      if (session_id.empty() || question->session_id == session_id) questions.push_back(question);
    }
  }
  std::ranges::sort(questions, {}, [](const auto& question) { return question->asked_at; });
  return questions;
}

std::vector<HostEvent> PermissionRequests::told(const std::string& session_id) const {
  std::vector<HostEvent> told;
  for (const auto& question : questions(session_id)) told.push_back(question->told);
  return told;
}

void PermissionRequests::cancel_session(const std::string& session_id) {
  for (const auto& question : questions(session_id)) {
    // The entry stays in open_ until ask() wakes and closes it. A question already answered is no
    // longer there, so its answer isn't overwritten.
    question->answer.set(acp::PermissionResponse{acp::PermissionCancelled()});
  }
}

}  // namespace brask
