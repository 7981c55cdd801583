#include "external_agents/client/agent_work.h"

#include <chrono>
#include <utility>

#include "base/failure.h"
#include "base/json/memory_of.h"

namespace brask {

namespace {

// An agent that has more than that to say of its open calls is out of its mind.
constexpr std::size_t kMostTold = std::size_t{256} << 20;  // bytes in memory

}  // namespace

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
      if (found->second.step) step = std::move(found->second.step);
      state->size -= found->second.size;
      state->calls.erase(found);
    }
    if (step && status == "completed") state->helpers.finish(*step, update);
  } else if (status == "pending" || status == "in_progress" ||
             (!status && (is_known || kind == "tool_call"))) {
    Call& open = state->calls[call];
    open.seen = Clock::now();
    if (!open.step) open.step = std::move(step);
    if (kind == "tool_call") open.told = JsonObject();
    for (const char* name : {"title", "kind", "content", "locations", "rawInput"}) {
      if (!update[name].is_null()) open.told.set(name, update[name]);
    }
    const std::size_t size = memory_of(open.told);
    state->size += size - std::exchange(open.size, size);
    if (state->size > kMostTold) throw Failure("The agent tells more than anybody can keep");
  }
}

bool AgentWork::any() {
  // Who says nothing for so long has forgotten it.
  const auto since = Clock::now() - std::chrono::hours(24);
  const auto state = state_.lock();
  std::erase_if(state->calls, [&](const auto& it) {
    if (it.second.seen >= since) return false;
    state->size -= it.second.size;
    return true;
  });
  return !state->calls.empty() || state->helpers.count(since) > 0;
}

acp::ToolCallUpdate AgentWork::told(const std::string& call) const {
  Json told = JsonObject();
  {
    const auto state = state_.lock();
    const auto found = state->calls.find(call);
    if (found != state->calls.end()) told = found->second.told;
  }
  told.set("toolCallId", call);
  try {
    return from_json<acp::ToolCallUpdate>(told);
  } catch (const JsonError&) {
    return {.id = call, .raw_input = std::as_const(told)["rawInput"]};
  }
}

}  // namespace brask
