/*
 * Translates one host event into changes of a DelegationProgress, picking the branch by the
 * event's name. Where a branch needs something from the payload, it checks that first and returns
 * false with the progress untouched if it is missing. Events with other names change nothing.
 */
#include "work/chief/runs/follow_progress.h"

#include "base/text/utf8.h"

namespace brask {

bool follow_progress(DelegationProgress& progress, const HostEvent& event, bool is_external) {
  constexpr std::size_t kLongestName = 120;
  const Json& payload = event.payload;
  if (event.name == "agentic://model-round-started") {
    const auto round = payload["roundIndex"].natural();
    if (!round) return false;
    // An external agent's round 0 is kept as 1; for our own engine 0 stays 0.
    progress.round_index = *round + (is_external ? 1 : 0);
    progress.phase = DelegationPhase::model;
    return true;
  }
  if (event.name == "agentic://token-usage-updated") {
    const auto input = payload["inputTokens"].natural();
    // An estimate says nothing of what was used.
    if (!input || !payload["tokenDetails"]["estimatedContextTokens"].is_null()) return false;
    progress.input_tokens = input;
    // A report without cachedTokens clears the earlier figure, so both numbers come from the same
    // report.
    progress.cached_tokens = payload["cachedTokens"].natural();
    return true;
  }
  if (event.name == "agentic://tool-event") {
    const Json& tool = payload["toolEvent"];
    if (!tool.object() || tool.object()->empty()) return false;
    const auto effective = tool["effective_tool_name"].text();
    // An effective name that is present but empty still hides tool_name; the last name then stays,
    // while the phase changes all the same.
    const auto name = effective ? effective : tool["tool_name"].text();
    if (name && !name->empty()) progress.last_tool_name = first_characters(*name, kLongestName);
    progress.phase = DelegationPhase::tool;
    return true;
  }
  if (event.name == "agentic://text-chunk") {
    if (payload["text"].text().value_or("").empty()) return false;
    progress.phase = payload["contentType"] == "thinking" ? DelegationPhase::thinking
                                                          : DelegationPhase::responding;
    return true;
  }
  if (event.name == "agentic://acp-plan-updated" && is_external) {
    progress.phase = DelegationPhase::planning;
    return true;
  }
  if (event.name == "agentic://acp-context-usage-updated") {
    const auto used = payload["used"].natural();
    // The same figure again is no news.
    if (!used || used == progress.context_tokens) return false;
    progress.context_tokens = used;
    return true;
  }
  return false;
}

}  // namespace brask
