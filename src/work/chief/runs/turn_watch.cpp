/*
 * Runs an errand as a task of its own and, until that ends, turns the host's events about it into
 * calls on a listener. One loop waits for the next event, the end of the task or a deadline,
 * whichever comes first. Events pass a filter for session and turn, then update a progress record,
 * which is told to the listener after a pause so that a burst makes one call. The same loop asks
 * regularly whether the work may go on, and cancels the task if not.
 */
#include "work/chief/runs/turn_watch.h"

#include <utility>

#include "base/async/task.h"
#include "base/log/log.h"
#include "base/text/utf8.h"

namespace brask {

// When this returns false, progress is unchanged, so the caller can skip telling anybody.
bool follow_progress(DelegationProgress& progress, const HostEvent& event, bool is_external) {
  constexpr std::size_t kLongestName = 120;
  const Json& payload = event.payload;
  if (event.name == "agentic://model-round-started") {
    const auto round = payload["roundIndex"].natural();
    if (!round) return false;
    // Rounds of external agents are moved up by one: their 0 becomes 1, while a 3 from elsewhere
    // stays 3.
    progress.round_index = *round + (is_external ? 1 : 0);
    progress.phase = DelegationPhase::model;
    return true;
  }
  if (event.name == "agentic://token-usage-updated") {
    const auto input = payload["inputTokens"].natural();
    // An estimate says nothing of what was used.
    if (!input || !payload["tokenDetails"]["estimatedContextTokens"].is_null()) return false;
    progress.input_tokens = input;
    // Overwritten even when the event has no such count, so that an old one never stands beside
    // newer input tokens.
    progress.cached_tokens = payload["cachedTokens"].natural();
    return true;
  }
  if (event.name == "agentic://tool-event") {
    const Json& tool = payload["toolEvent"];
    if (!tool.object() || tool.object()->empty()) return false;
    const auto effective = tool["effective_tool_name"].text();
    const auto name = effective ? effective : tool["tool_name"].text();
    // An event without a usable name keeps the last tool's name but still counts as tool work.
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
    // The same figure again is no news and mustn't cause another call to the listener.
    if (!used || used == progress.context_tokens) return false;
    progress.context_tokens = used;
    return true;
  }
  return false;
}

TurnResult run_watched(Errands& errands, const EventBus& events, const std::string& session_id,
                       ConversationPrompt prompt, const TurnListener& listener) {
  constexpr auto kPause = std::chrono::seconds(2), kTick = std::chrono::seconds(10);
  const std::string id = prompt.turn_id;
  std::string turn_id = id;  // the latest of its turns
  // One errand may take several turns with different ids. An unknown id is looked up once, and if
  // it belongs to this errand it is remembered, so that the next events of that turn need no
  // lookup.
  const auto is_ours = [&](std::string_view turn) {
    if (turn == turn_id) return true;
    const auto errand = errands.errand_of(std::string(turn));
    if (!errand || errand->id != id) return false;
    turn_id = turn;
    return true;
  };
  // Has to be read before the task starts, since the task moves the prompt away. The same goes for
  // the id above.
  const bool is_external = prompt.agent_type.value_or("").starts_with("acp:");
  auto heard = events.subscribe();  // from before the turn, so that none is missed
  auto running = spawn([&] { return errands.run(session_id, std::move(prompt), listener); });
  // The work goes on, also when it can't be noted for a while.
  const auto attempt = [](const auto& work) {
    try {
      work();
    } catch (const std::exception& failure) {
      log_warning("chief", std::string("Can't look after a turn: ") + failure.what());
    }
  };
  DelegationProgress progress;
  bool has_spoken = false;
  bool has_ended = false;
  for (Deadline tell = kNever, tick = after(kTick);;) {
    const auto next = wait_any(heard, running.end(), at(std::min(tell, tick)));
    if (next.index() == 1) {
      // The last words may have come after the look at the events, so there is one more.
      if (std::exchange(has_ended, true)) break;
      continue;
    }
    if (const auto* const received = std::get_if<0>(&next)) {
      const auto* const event = std::get_if<Broadcast<HostEvent>::Value>(received);
      // A closed bus ends the watching, not the work: join() below still waits for the result.
      // Other things that aren't events are passed over.
      if (!event) {
        if (std::holds_alternative<Broadcast<HostEvent>::Closed>(*received)) break;
        continue;
      }
      const Json& payload = (*event)->payload;
      if (payload["sessionId"] != session_id) continue;
      if (!is_ours(payload["turnId"].text().value_or(""))) continue;
      if ((*event)->name == "agentic://text-chunk" && payload["contentType"] != "thinking") {
        if (const auto text = payload["text"].text()) listener.said(*text);
        has_spoken = true;
      }
      // Only the first change sets the deadline. With changes at 0, 0.5 and 1.9 seconds, the
      // listener is called once, at about 2 seconds, with the state after the last.
      if (follow_progress(progress, **event, is_external) && tell == kNever) tell = after(kPause);
      continue;
    }
    if (Clock::now() >= tell) {
      attempt([&] { listener.active(progress); });
      tell = kNever;
    }
    if (Clock::now() >= tick) {
      attempt([&] {
        // This doesn't leave the loop: the end of the task does, and join() then reports the
        // cancellation. If the question itself throws, the work continues.
        if (!listener.may_go_on()) running.cancel();
      });
      tick = after(kTick);
    }
  }
  TurnResult result;
  try {
    result = running.join();
  } catch (const TaskCancelled&) {
    // Cancelling is an ordinary result for the caller; other exceptions from the task pass
    // through.
    return {TurnResult::End::cancelled, {}};
  }
  // Tells what may still have been waiting for its pause.
  attempt([&] { listener.active(progress); });
  // An agent that sent no text while working is heard through its final text. After spoken chunks
  // this would repeat them.
  if (!has_spoken && result.end == TurnResult::End::completed) listener.said(result.text);
  return result;
}

}  // namespace brask
