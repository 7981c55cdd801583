// For tests: a conversation that notes what it's told to start.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "chat/live/conversation.h"

namespace brask {

// Plays a conversation in which no turn really runs: start() notes the prompt and makes its turn
// the active one until the test changes `active`. cancel() notes the id and reports success, but
// leaves that turn active. At first "first" is active, so a test that needs a free session has to
// reset it.
struct ScriptedConversation : Conversation {
  std::vector<std::string> started, taken, cancelled;
  std::vector<Json> images;  // of the last
  std::uint64_t written_at = 0;
  std::vector<UserInput> left;  // by a process that is gone
  std::optional<std::string> active = "first";
  std::function<void()> on_start = [] {};

  void start(ConversationPrompt prompt) override {
    // Comes before anything is noted, so a hook that throws acts as a refused start.
    on_start();
    started.push_back(prompt.input.text);
    images = prompt.input.image_contexts;
    written_at = prompt.input.written_at;
    active = prompt.turn_id;
  }
  bool has_taken(const std::string& turn_id) override {
    return std::ranges::find(taken, turn_id) != taken.end();
  }
  bool take_back(const std::string& turn_id, const std::function<bool(UserInput)>& keep) override {
    // An input whose `keep` gives false stays.
    return std::erase_if(left, [&](const UserInput& it) { return it.id == turn_id && keep(it); });
  }
  std::optional<std::string> steer(UserInput, const SessionScope&) override { return std::nullopt; }
  DialogCancelStatus cancel(const std::string& turn_id) override {
    cancelled.push_back(turn_id);
    return DialogCancelStatus::cancelled;
  }
  std::optional<std::string> cancel_all() override { return active; }
  std::optional<std::string> active_turn() const override { return active; }
  std::shared_ptr<void> hold() override { return nullptr; }
};

}  // namespace brask
