/*
 * Checks the steps of a workflow draft and puts them in an order in which they can be launched.
 * Normalizing comes first: sorting matches steps by id and relies on ids being trimmed, unique and
 * known. Neither function touches the ledger; both return new lists, and report bad input by
 * throwing.
 */
#include "work/chief/coordinator/draft_steps.h"

#include <deque>
#include <map>
#include <set>

#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/records/chief_failure.h"
#include "work/chief/records/tier_rules.h"

namespace brask {

std::vector<WorkflowDraftStep> normalize_draft_steps(std::vector<WorkflowDraftStep> steps) {
  std::set<std::string> ids;
  std::size_t position = 0;
  for (WorkflowDraftStep& step : steps) {
    ++position;
    // A step without an id gets its place, counted from 1: the third becomes step_3. That can
    // clash with an id given elsewhere, which the next check refuses.
    step.id = filled(step.id).value_or("step_" + std::to_string(position));
    if (!ids.insert(step.id).second)
      throw ChiefFailure(ChiefFault::invalid, "Duplicate workflow draft step id: " + step.id);
    step.title = require_non_empty("step.title", step.title);
    step.lead_assistant_id = require_non_empty("step.leadAssistantId", step.lead_assistant_id);
    step.summary = trim(step.summary);
    for (std::string& id : step.depends_on_step_ids) id = trim(id);
    // Waiting for itself is dropped quietly here, not reported as a cycle.
    std::erase_if(step.depends_on_step_ids,
                  [&](const std::string& id) { return id.empty() || id == step.id; });
    step.done_means = filled(step.done_means);
    step.workspace_path = filled(step.workspace_path);
    const auto fast_mode = step.wish.fast_mode;
    step.wish = step.wish.normalized();
    step.wish.fast_mode = fast_mode;  // stays what the user has said
  }
  // Needs a second pass, as a step may wait for one listed after it.
  for (const WorkflowDraftStep& step : steps) {
    for (const std::string& id : step.depends_on_step_ids) {
      if (ids.contains(id)) continue;
      throw ChiefFailure(
          ChiefFault::invalid,
          fill_in("Workflow draft step '{}' depends on unknown step '{}'", step.id, id));
    }
  }
  return steps;
}

std::vector<WorkflowDraftStep> sort_draft_steps(const std::vector<WorkflowDraftStep>& steps) {
  std::map<std::string, std::vector<std::size_t>> waiting;  // by what they wait for
  std::vector<std::size_t> missing(steps.size());
  std::deque<std::size_t> ready;
  for (std::size_t at = 0; at < steps.size(); ++at) {
    const auto& needs = steps[at].depends_on_step_ids;
    // Without this, an id named twice would be counted and released twice.
    const std::set<std::string> distinct(needs.begin(), needs.end());
    for (const std::string& id : distinct) waiting[id].push_back(at);
    missing[at] = distinct.size();
    if (distinct.empty()) ready.push_back(at);
  }
  std::vector<WorkflowDraftStep> sorted;
  for (; !ready.empty(); ready.pop_front()) {
    sorted.push_back(steps[ready.front()]);
    for (const std::size_t next : waiting[sorted.back().id]) {
      // Released when its last need is sorted: with b and c waiting for a, and d for both, the
      // order is a, b, c, d.
      if (--missing[next] == 0) ready.push_back(next);
    }
  }
  // Steps in a cycle never reach zero, nor do those behind them, so they are absent from the
  // result.
  if (sorted.size() < steps.size())
    throw ChiefFailure(ChiefFault::invalid, "Workflow draft contains a dependency cycle");
  return sorted;
}

}  // namespace brask
