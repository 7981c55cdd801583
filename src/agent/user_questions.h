// UserQuestions: what agents ask their users, and who may answer.
//
// Whoever asks waits for the answer. Meanwhile the question is seen in the session
// that raised it and in any others that were named, and can be answered or cancelled
// from each of them.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/async/deadline.h"
#include "base/async/watched.h"
#include "base/json/record.h"

namespace brask {

struct PendingUserQuestion {
  std::string tool_id;  // of the call that asks; it names the question
  std::string session_id;
  std::optional<std::string> dialog_turn_id;
  std::optional<std::string> model_round_id;
  Json questions;
  std::uint64_t registered_at_ms = 0;  // set when it is asked
  bool interaction_started = false;

  static void fields(auto& f, auto& it) {
    f("toolId", it.tool_id);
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
  struct Withdrawn {};  // cancelled, or another question has taken its place
  struct TimedOut {};
  using Outcome = std::variant<Json, Withdrawn, TimedOut>;

  // Waits for the answer; the deadline holds only until the user begins to answer.
  // However this ends, the question is gone afterwards. Models repeat the ids of their calls:
  // when another session has asked under the same one, this question gets a name of its own.
  // `announce` hears of it as soon as it can be answered.
  using Announce = std::function<void(const PendingUserQuestion&)>;
  Outcome ask(PendingUserQuestion question, std::vector<UserQuestionController> controllers = {},
              Deadline deadline = kNever, const Announce& announce = {});

  // The user has begun to answer. Like cancel() with a session, this throws Failure
  // when that session doesn't show the question.
  void start_interaction(const std::string& session_id, const std::string& tool_id);
  void cancel(const std::string& session_id, const std::string& tool_id);

  // Throws Failure when nobody waits for the answer.
  void answer(const std::string& tool_id, Json answers);
  // Whether there was such a question.
  bool cancel(const std::string& tool_id);

  // The questions that a session shows, oldest first.
  std::vector<PendingUserQuestion> pending(const std::string& session_id) const;
  // How many each session shows.
  std::map<std::string, std::size_t> counts() const;

  // Changes whenever either of these may have.
  Watched<std::uint64_t>& revision() { return revision_; }

 private:
  struct Entry;
  using Entries = std::map<std::string, std::shared_ptr<Entry>>;

  std::shared_ptr<Entry> take(const std::string& tool_id, const std::string* session_id = nullptr);
  void changed();

  Guarded<Entries> entries_;
  Watched<std::uint64_t> revision_;
};

}  // namespace brask
