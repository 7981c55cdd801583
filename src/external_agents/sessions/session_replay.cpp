/*
 * Sorts replayed updates: usage, commands and options overwrite the last of their kind, the rest
 * queues up within a memory limit.
 */
#include "external_agents/sessions/session_replay.h"

#include <utility>

#include "base/json/memory_of.h"
#include "external_agents/client/acp_turns.h"

namespace brask {

void SessionReplay::take(Json params, bool wants_conversation) {
  const std::string kind(std::as_const(params)["update"]["sessionUpdate"].text().value_or(""));
  if (kind == acp::UsageUpdate::tag || kind == acp::CommandsUpdate::tag ||
      kind == acp::OptionsUpdate::tag) {
    state[kind] = std::move(params);
    return;
  }
  if (!wants_conversation) return;
  kept_ += memory_of(params);
  conversation.push_back(std::move(params));
  // An update above the limit alone goes too; kept_ is then 0, which ends the loop.
  while (kept_ > kMostKept) {
    kept_ -= memory_of(conversation.front());
    conversation.pop_front();
  }
}

}  // namespace brask
