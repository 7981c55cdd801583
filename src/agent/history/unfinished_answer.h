// UnfinishedAnswer: what a model has said so far of an answer, beside the history. Whoever has read
// it finds it again, also when the program was killed in the middle.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agent/engine_session.h"
#include "agent/history/session_tree.h"
#include "base/async/descriptor.h"

namespace brask {

// Used by one task, while it has the turn of the session.
class UnfinishedAnswer {
 public:
  UnfinishedAnswer(const EngineSession& session, std::string turn_id);
  UnfinishedAnswer(const UnfinishedAnswer&) = delete;
  UnfinishedAnswer& operator=(const UnfinishedAnswer&) = delete;
  ~UnfinishedAnswer() { forget(); }

  // What can't be written is missing after a crash, and nothing else.
  void add(std::string_view text);
  // The history has the answer, or it was void.
  void forget();

 private:
  const std::filesystem::path file_;
  const std::string turn_id_;
  Descriptor open_;
};

// What a process that is gone has left in the session, as the entry that belongs at the end of its
// history. For whoever knows that no turn runs there.
std::optional<SessionEntry> left_answer(const EngineSession& session, const SessionTree& history);
void forget_left_answer(const EngineSession& session);

}  // namespace brask
