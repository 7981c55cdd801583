// DaemonUserInputPort: lets the tools of one session ask the user, if he is there.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "agent/tool.h"
#include "agent/user_questions.h"
#include "base/rpc/event_bus.h"

namespace brask {

class DaemonUserInputPort : public UserInputPort {
 public:
  // `is_alone` says whether nobody answers the running turn.
  DaemonUserInputPort(std::shared_ptr<UserQuestions> questions, std::string session_id,
                      EventBus events, std::function<bool()> is_alone)
      : questions_(std::move(questions)),
        session_id_(std::move(session_id)),
        events_(std::move(events)),
        is_alone_(std::move(is_alone)) {}

  // Throws NobodyToAsk.
  UserQuestionResponse ask_user(const std::string& call_id,
                                const std::vector<UserQuestionItem>& items) override;

 private:
  const std::shared_ptr<UserQuestions> questions_;
  const std::string session_id_;
  const EventBus events_;
  const std::function<bool()> is_alone_;
};

constexpr const char* kQuestionEvent = "agentic://user-question-required";
// What that event says.
Json told_question(const PendingUserQuestion& question);

// Windows hear of a question that has just been asked.
void tell_question(const EventBus& events, const PendingUserQuestion& question);

// Withdraws whatever the session asks.
void cancel_questions(UserQuestions& questions, const std::string& session_id);

}  // namespace brask
