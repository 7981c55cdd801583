// ConversationHold: what keeps turns out of the conversations while they are put back.
#pragma once

#include "changes/rewind/session_hold.h"
#include "chat/live/conversation.h"

namespace brask {

class ConversationHold : public SessionHold {
 public:
  // Whether anything waits for its turn in the session, besides what the session itself knows of.
  using HasWaiting = std::function<bool(const std::string& session_id)>;

  ConversationHold(FindConversation find, HasWaiting has_waiting)
      : find_(std::move(find)), has_waiting_(std::move(has_waiting)) {}

  std::unique_ptr<Held> try_hold(const std::string& session_id) override {
    struct Alone : Held {
      explicit Alone(std::shared_ptr<void> hold) : hold(std::move(hold)) {}
      const std::shared_ptr<void> hold;
    };
    auto hold = has_waiting_(session_id) ? nullptr : find_(session_id)->hold();
    return hold ? std::make_unique<Alone>(std::move(hold)) : nullptr;
  }

  using RunsOn = std::function<bool(const std::string& session_id, const Turns& turns)>;
  using EndTurns =
      std::function<std::vector<Span>(const std::string& session_id, const Turns& turns)>;
  void when_turns_go(RunsOn runs_on, EndTurns end) {
    runs_on_ = std::move(runs_on);
    end_turns_ = std::move(end);
  }
  bool runs_on(const std::string& session_id, const Turns& turns) override {
    return runs_on_ && runs_on_(session_id, turns);
  }
  std::vector<Span> end_turns(const std::string& session_id, const Turns& turns) override {
    return end_turns_ ? end_turns_(session_id, turns) : std::vector<Span>();
  }

 private:
  const FindConversation find_;
  const HasWaiting has_waiting_;
  RunsOn runs_on_;
  EndTurns end_turns_;
};

}  // namespace brask
