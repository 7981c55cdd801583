// For tests with several tasks: a conversation whose turns run until the test ends them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/watched.h"
#include "chat/live/conversation.h"

namespace brask {

// Lets a test step through turns while other tasks use the queue: start() records a turn, turn()
// waits until it has begun, and end() frees the session and tells the result.
struct SteppedConversation : Conversation {
  Watched<std::vector<ConversationPrompt>> turns;  // that have begun
  Guarded<std::optional<std::string>> active;      // "busy" keeps every turn out

  // Waits for the turn, which counts from one.
  ConversationPrompt turn(std::size_t number) const {
    return wait_for(turns.until([&](const auto& all) { return all.size() >= number; }))
        .at(number - 1);
  }
  void end(std::size_t number, const TurnResult& result) {
    const ConversationPrompt ended = turn(number);
    // The session is free before anybody hears of the end, so that the next turn can start at
    // once.
    active.lock()->reset();
    TurnReport(ended.result).tell(result);
  }

  void start(ConversationPrompt prompt) override {
    {
      // The block lets go of the lock before the turn is shown to those who wait in turn().
      const auto now = active.lock();
      if (*now == "busy") throw ConversationBusy("It works");
      *now = prompt.turn_id;
    }
    turns.update([&](auto& all) { all.push_back(std::move(prompt)); });
  }
  DialogCancelStatus cancel(const std::string& turn_id) override {
    const auto all = turns.get();
    for (std::size_t at = 0; at < all.size(); ++at) {
      // The lock lasts for this condition alone, since end() takes it again.
      if (all[at].turn_id != turn_id || *active.lock() != turn_id) continue;
      // Turns count from one, positions from zero.
      end(at + 1, {TurnResult::End::cancelled, {}});
      return DialogCancelStatus::cancelled;
    }
    return DialogCancelStatus::already_settled;
  }
  std::optional<std::string> active_turn() const override { return *active.lock(); }

  bool has_taken(const std::string&) override { return false; }
  std::optional<std::string> steer(UserInput, const SessionScope&) override { return {}; }
  std::optional<std::string> cancel_all() override { return {}; }
  std::shared_ptr<void> hold() override { return nullptr; }
};

}  // namespace brask
