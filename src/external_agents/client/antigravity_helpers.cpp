/*
 * Works out from the calls of a few tools which subagents and background tasks are still there.
 * see() picks a reader by the tool's name and action and notes which helpers the call is about;
 * finish() later gives the answer to that reader, which adds, refreshes or removes entries of
 * helpers_. Answers are matched by their exact wording, and one that doesn't fit changes nothing.
 * Nothing here locks, so the caller has to keep calls from overlapping.
 */
#include "external_agents/client/antigravity_helpers.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/text/ascii.h"
#include "base/text/is_uuid.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

// As the ids of agents are written.
std::optional<std::string> uuid(std::string_view text) {
  return is_uuid(text) ? std::optional(to_lower(text)) : std::nullopt;
}

std::optional<std::string> uuid(const Json& value) { return uuid(value.text().value_or("")); }

// What stands between the two, when the text is nothing else.
std::optional<std::string_view> between(std::string_view text, std::string_view start,
                                        std::string_view end) {
  // The sizes are compared first because start and end could share a character: "Task \"
  // cancelled." begins with "Task \"" and ends with "\" cancelled.", but has one quote for both.
  // The length below would then wrap around.
  if (text.size() < start.size() + end.size() || !text.starts_with(start) || !text.ends_with(end)) {
    return std::nullopt;
  }
  return text.substr(start.size(), text.size() - start.size() - end.size());
}

std::optional<std::uint64_t> count_between(std::string_view text, std::string_view start,
                                           std::string_view end) {
  const auto number = between(text, start, end);
  return number ? parse_number<std::uint64_t>(*number) : std::nullopt;
}

// The rows of a list that says in its first line how many they are.
std::optional<JsonArray> listed(std::string_view answer, std::string_view end) {
  const auto count = count_between(take_until('\n', answer), "You have ", end);
  if (!count) return std::nullopt;
  const Json list = json_or_null(answer);
  const JsonArray* array = list.array();
  // A list whose rows don't match its count may be cut short, and taking it as whole would remove
  // helpers that are still there.
  return array && array->size() == *count ? std::optional(*array) : std::nullopt;
}

}  // namespace

std::optional<AntigravityHelpers::Step> AntigravityHelpers::see(const Json& update) {
  Step step;
  const std::string_view call = update["toolCallId"].text().value_or("");
  // In "<uuid>:5" the part before the colon is the helper that calls. Without a colon, or with
  // something else before it, the call counts as the agent's own.
  if (const std::size_t end = call.find(':'); end != call.npos) {
    step.owner = uuid(call.substr(0, end)).value_or("");
  }
  // This comes before the tool is looked up, so a helper's call of an ordinary tool also shows
  // that it is alive.
  if (const auto owner = helpers_.find({false, step.owner}); owner != helpers_.end()) {
    owner->second.seen = Clock::now();
  }

  std::string_view tool = update["title"].text().value_or("");
  // The order counts: "Run default_api:schedule" loses "Run " first and then "default_api:".
  for (const std::string_view prefix : {"Run ", "default_api:"}) {
    if (tool.starts_with(prefix)) tool.remove_prefix(prefix.size());
  }
  const Json& input = update["rawInput"];
  const std::string_view action = first_member(input, {"Action", "action"}).text().value_or("");
  using Self = AntigravityHelpers;
  struct Tool {
    std::string_view name;
    std::string_view action;  // any, when empty
    decltype(Step::read) read;
  };
  constexpr std::array kTools = {
      Tool{"invoke_subagent", "", &Self::read_new_agents},
      Tool{"schedule", "", &Self::read_schedule},
      Tool{"manage_task", "status", &Self::read_task},
      Tool{"manage_task", "list", &Self::read_tasks},
      Tool{"manage_task", "kill", &Self::read_ended_task},
      Tool{"manage_subagents", "list", &Self::read_agents},
      Tool{"manage_subagents", "kill_all", &Self::read_ended_agents},
      Tool{"manage_subagents", "kill", &Self::read_ended_agents},
  };
  const auto found = std::ranges::find_if(kTools, [&](const Tool& it) {
    return it.name == tool && (it.action.empty() || it.action == action);
  });
  if (found == kTools.end()) return std::nullopt;
  step.read = found->read;
  if (action != "kill") {
    // Taken now and not when the answer comes, so that a helper started in between isn't removed
    // by an answer that couldn't know of it.
    step.known = known_to(step.owner, tool == "manage_task");
  } else {
    for (const Json& it : elements(first_member(input, {"ConversationIds", "conversationIds"}))) {
      // The time stays empty because the reader of a kill goes by the ids alone.
      if (auto id = uuid(it)) step.known[{false, *std::move(id)}] = {};
    }
  }
  return step;
}

void AntigravityHelpers::finish(const Step& step, const Json& update) {
  // The answer may stand in both places and be read twice. The second time merely refreshes an
  // entry or finds nothing more to erase.
  if (const auto answer = update["rawOutput"].text()) (this->*step.read)(step, *answer);
  for (const Json& part : elements(update["content"])) {
    const auto answer = part["content"]["text"].text();
    if (answer && part["type"] == "content") (this->*step.read)(step, *answer);
  }
}

std::size_t AntigravityHelpers::count(Clock::time_point since) {
  std::erase_if(helpers_, [&](const auto& it) { return it.second.seen < since; });
  return helpers_.size();
}

AntigravityHelpers::Seen AntigravityHelpers::known_to(const std::string& owner, bool tasks) const {
  Seen known;
  for (const auto& [id, helper] : helpers_) {
    // Only direct helpers: what they have started themselves has them as its owner.
    if (id.is_task == tasks && helper.owner == owner) known[id] = helper.seen;
  }
  return known;
}

void AntigravityHelpers::put(const Step& step, Id id) {
  helpers_[std::move(id)] = {step.owner, Clock::now()};
}

void AntigravityHelpers::remove_with_helpers(const std::string& agent) {
  std::vector<std::string> gone = {agent};
  helpers_.erase({false, agent});
  while (!gone.empty()) {
    // The name is moved out first, since push_back below may move the vector's items while owner
    // is still compared. Each name added comes with an erased entry, so the loop ends even if
    // owners form a ring.
    const std::string owner = std::move(gone.back());
    gone.pop_back();
    std::erase_if(helpers_, [&](const auto& it) {
      if (it.second.owner != owner) return false;
      if (!it.first.is_task) gone.push_back(it.first.text);
      return true;
    });
  }
}

// Whoever was heard of since the list was asked for is there all the same.
void AntigravityHelpers::remove_unlisted(const Seen& known) {
  for (const auto& [id, seen] : known) {
    const auto found = helpers_.find(id);
    // Only this entry goes. Helpers that it owns stay until something is heard of them or they
    // grow too old.
    if (found != helpers_.end() && found->second.seen == seen) helpers_.erase(found);
  }
}

void AntigravityHelpers::read_new_agents(const Step& step, std::string_view answer) {
  const std::string_view head = take_until('\n', answer);
  if (head != "Created the following subagent:" &&
      !count_between(head, "Created the following ", " subagents:")) {
    return;
  }
  // Cuts off the prose behind the rows, so that no id is taken from there.
  const std::size_t end = answer.find("\nThe subagent");
  if (end == answer.npos) return;
  std::string_view rows = answer.substr(0, end);
  for (std::size_t at; (at = rows.find("\"conversation")) != rows.npos;) {
    rows.remove_prefix(at + 1);
    // In "conversationId\": \"1111…" this leaves ": \"1111…", whose next quote opens the value. If
    // the name has no closing quote, npos + 1 is 0 and nothing is removed.
    rows.remove_prefix(std::min(rows.size(), rows.find('"') + 1));  // behind the name
    const std::size_t start = rows.find('"');
    if (start == rows.npos) return;
    // 36 is the length of a UUID as text. A value that isn't one is passed over and the search
    // goes on.
    if (auto id = uuid(rows.substr(start + 1, 36))) put(step, {false, *std::move(id)});
  }
}

void AntigravityHelpers::read_agents(const Step& step, std::string_view answer) {
  constexpr std::array<std::string_view, 5> kAtWork = {
      "running", "canceling", "waiting_for_input", "waiting_for_message", "waiting_for_dependents"};
  const auto rows = listed(answer, " active subagent(s):");
  // One row without a proper id makes the whole list unusable, because its helper would seem to be
  // missing.
  if (!rows ||
      std::ranges::any_of(*rows, [](const Json& it) { return !uuid(it["conversationId"]); })) {
    return;
  }
  // Starts with all that were known and loses those that may still work. What is left, whether
  // idle, errored or not listed, is removed.
  Seen missing = step.known;
  for (const Json& row : *rows) {
    const Id id{false, *uuid(row["conversationId"])};
    const std::string_view state = row["state"].text().value_or("");
    if (std::ranges::find(kAtWork, state) != kAtWork.end()) {
      put(step, id);
      missing.erase(id);
    } else if (state != "idle" && state != "errored") {
      missing.erase(id);  // who knows
    }
  }
  remove_unlisted(missing);
}

void AntigravityHelpers::read_ended_agents(const Step& step, std::string_view answer) {
  if (answer != "No active subagents to kill." &&
      !count_between(take_until('\n', answer), "Successfully killed ",
                     " subagent(s) and their descendants.")) {
    return;
  }
  // "No active subagents" also ends those known, for they must have ended by themselves.
  for (const auto& [id, seen] : step.known) remove_with_helpers(id.text);
}

void AntigravityHelpers::read_tasks(const Step& step, std::string_view answer) {
  Seen missing = step.known;
  if (answer != "No background tasks are currently running.") {
    const auto rows = listed(answer, " background task(s) currently running:");
    if (!rows) return;
    for (const Json& row : *rows) {
      const Id id{true, std::string(row["taskId"].text().value_or(""))};
      put(step, id);
      missing.erase(id);
    }
  }
  remove_unlisted(missing);
}

void AntigravityHelpers::read_ended_task(const Step&, std::string_view answer) {
  const auto id = between(answer, "Task \"", "\" cancelled.");
  if (id) helpers_.erase({true, std::string(*id)});
}

void AntigravityHelpers::read_task(const Step&, std::string_view answer) {
  const auto lines = split_lines(answer);
  if (lines.size() < 2) return;
  const auto id = between(lines[0], "Task: ", ""), status = between(lines[1], "Status: ", "");
  const auto found = helpers_.find({true, std::string(id.value_or(""))});
  if (!id || !status || found == helpers_.end()) return;
  // A task that isn't known isn't added here. A status that is neither RUNNING nor an end leaves
  // the entry as it was, to age.
  if (status == "RUNNING") found->second.seen = Clock::now();
  constexpr std::string_view kEnds[] = {"DONE", "ERROR", "CANCELED", "CANCELLED"};
  if (std::ranges::find(kEnds, *status) != std::end(kEnds)) helpers_.erase(found);
}

void AntigravityHelpers::read_schedule(const Step& step, std::string_view answer) {
  constexpr std::string_view kEnd = " (task \"";
  if (const auto id = between(answer, "Tool is running as a background task with task id: ", "")) {
    constexpr std::string_view kNumber = "/task-";
    const std::size_t at = id->find(kNumber);
    // "x/task-1" has a number and nothing else behind "/task-", so it is kept; "x/task-1 (soon)"
    // isn't.
    const bool is_id =
        at != id->npos && parse_number<std::uint64_t>(id->substr(at + kNumber.size()));
    if (is_id) put(step, {true, std::string(*id)});
    return;
  }
  const std::string_view timer =
      between(answer, "Scheduled timer of ", "\") has expired.").value_or("");
  // From "5s (task \"x/task-1" this finds place 2, and the 8 characters of kEnd lead to
  // "x/task-1".
  const std::size_t at = timer.find(kEnd);
  if (at != timer.npos) helpers_.erase({true, std::string(timer.substr(at + kEnd.size()))});
}

}  // namespace brask
