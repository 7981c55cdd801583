/*
 * Follows an agent's updates to tell whether it still has work: calls of tools that haven't ended,
 * or helpers that such calls have started. A step made when a call begins is kept with that call,
 * since its answer can be read only at the end.
 */
#include "external_agents/client/agent_work.h"

#include <chrono>
#include <utility>

namespace brask {

void AgentWork::see(const Json& update) {
  const auto kind = update["sessionUpdate"].text();
  const std::string call(update["toolCallId"].text().value_or(""));
  if (call.empty() || (kind != "tool_call" && kind != "tool_call_update")) return;
  const auto state = state_.lock();
  auto step = is_antigravity_ ? state->helpers.see(update) : std::nullopt;
  const auto found = state->calls.find(call);
  const bool is_known = found != state->calls.end();
  const auto status = update["status"].text();
  if (status == "completed" || status == "failed" || status == "cancelled") {
    if (is_known) {
      // The step from the start wins, as its list of known helpers dates from before the tool ran.
      if (found->second.step) step = std::move(found->second.step);
      state->calls.erase(found);
    }
    // The answer of a failed or cancelled call isn't read, so it changes no helpers.
    if (step && status == "completed") state->helpers.finish(*step, update);
  } else if (status == "pending" || status == "in_progress" ||
             (!status && (is_known || kind == "tool_call"))) {
    // An update without a status can go on with a known call, but only a "tool_call" opens a new
    // one that way.
    Call& open = state->calls[call];
    open.seen = Clock::now();
    if (!open.step) open.step = std::move(step);
  }
}

bool AgentWork::any() {
  // Who says nothing for so long has forgotten it.
  const auto since = Clock::now() - std::chrono::hours(24);
  const auto state = state_.lock();
  std::erase_if(state->calls, [&](const auto& it) { return it.second.seen < since; });
  return !state->calls.empty() || state->helpers.count(since) > 0;
}

}  // namespace brask
