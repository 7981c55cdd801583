// UserQuestions: what agents ask their users, and who may answer.
//
// Whoever asks waits for the answer. Meanwhile the question is seen in the session
// that raised it and in any others that were named, and can be answered or cancelled
// from each of them.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "agent/question_names.h"
#include "base/async/deadline.h"
#include "base/async/watched.h"
#include "base/json/record.h"

namespace brask {

struct PendingUserQuestion {
  std::string tool_id;  // of the call that asks, until the question gets a name of its own
  std::string session_id;
  std::optional<std::string> dialog_turn_id;
  std::optional<std::string> model_round_id;
  Json questions;
  std::uint64_t registered_at_ms = 0;  // set when it is asked
  bool interaction_started = false;
  std::string call_id = {};  // of the call that asks; set when it is asked

  static void fields(auto& f, auto& it) {
    f("toolId", it.tool_id);
    f("callId", it.call_id);
    f("sessionId", it.session_id);
    f("dialogTurnId", it.dialog_turn_id);
    f("modelRoundId", it.model_round_id);
    f("questions", it.questions);
    f("registeredAtMs", it.registered_at_ms);
    f("interactionStarted", it.interaction_started, omit_if(!it.interaction_started));
  }
};

// A further session that shows the question, and the turn it belongs to there.
struct UserQuestionController {
  std::string session_id;
  std::optional<std::string> dialog_turn_id;
};

class UserQuestions {
 public:
  struct Withdrawn {};
  struct TimedOut {};
  using Outcome = std::variant<Json, Withdrawn, TimedOut>;

  // `names` is the file of the QuestionNames.
  explicit UserQuestions(std::filesystem::path names = {}) : names_(std::move(names)) {}

  // Waits for the answer; the deadline holds only until the user begins to answer.
  // However this ends, the question is gone afterwards. `announce` hears of it, with the name that
  // it has, as soon as it can be answered.
  using Announce = std::function<void(const PendingUserQuestion&)>;
  Outcome ask(PendingUserQuestion question, std::vector<UserQuestionController> controllers = {},
              Deadline deadline = kNever, const Announce& announce = {});

  // The user has begun to answer. Like answer() and cancel(), this is false when nobody waits for
  // that answer, and throws Failure when it may mean several questions.
  bool start_interaction(const AnsweredQuestion& question);
  bool answer(const AnsweredQuestion& question, Json answers);
  bool cancel(const AnsweredQuestion& question);
  // Whether somebody waits for that answer, or may do so.
  bool may_be_asked(const AnsweredQuestion& question) const;

  // The questions that a session shows, oldest first.
  std::vector<PendingUserQuestion> pending(const std::string& session_id) const;
  // How many each session shows.
  std::map<std::string, std::size_t> counts() const;

  // Changes whenever pending() or counts() may have changed.
  Watched<std::uint64_t>& revision() { return revision_; }

 private:
  struct Entry;
  struct State {
    std::map<std::string, std::shared_ptr<Entry>> entries;  // by the ids of the questions

    std::shared_ptr<Entry> find(const AnsweredQuestion& question) const;
  };

  bool end(const AnsweredQuestion& question, Outcome outcome);
  void changed();

  QuestionNames names_;
  Guarded<State> state_;
  Watched<std::uint64_t> revision_;
};

}  // namespace brask
