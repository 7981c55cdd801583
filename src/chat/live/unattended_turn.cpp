/*
 * Runs one prompt to its end while the caller waits. The turn reports through a WatchedTurn shared
 * by way of the prompt; passing the limit or being cancelled leads to stop(), which cancels the
 * turn and gives it a little time to finish.
 */
#include "chat/live/unattended_turn.h"

#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr auto kGrace = std::chrono::seconds(10);  // for a turn that is cancelled

}  // namespace

TurnResult run_unattended(const FindConversation& find, const std::string& session_id,
                          ConversationPrompt prompt, std::optional<std::chrono::milliseconds> limit,
                          const std::function<void()>& accepted) {
  if (is_blank(prompt.turn_id)) prompt.turn_id = "turn_" + new_hex_id();
  // Copied because start() takes the prompt away, and stop() still needs the id.
  const std::string turn_id = prompt.turn_id;
  const auto result = prompt.result = std::make_shared<WatchedTurn>();
  const auto has_ended = [](const std::optional<TurnResult>& now) { return now.has_value(); };
  const auto conversation = find(session_id, prompt.agent_type.value_or(""));

  const auto stop = [&] {
    // The caller may be cancelled already, and the wait below would then break off at once.
    const CancelShield shield;
    conversation->cancel(turn_id);
    // Nobody else has it when the turn was never accepted: it has no end then.
    if (result.use_count() > 1) wait_any(result->until(has_ended), at(after(kGrace)));
  };
  try {
    conversation->start(std::move(prompt));
    if (accepted) accepted();
    if (!limit) return *wait_for(result->until(has_ended));
    const auto first = wait_any(result->until(has_ended), at(after(*limit)));
    // Index 0 is the end of the turn, the other one the deadline.
    if (const auto* ended = std::get_if<0>(&first)) return **ended;
  } catch (const Cancelled&) {
    stop();
    throw;
  }
  stop();
  return {TurnResult::End::failed, "The turn took too long"};
}

}  // namespace brask
