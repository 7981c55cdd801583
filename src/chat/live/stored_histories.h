// StoredHistories: what the engine has written of each session, for lists and trees. Nothing is
// opened for it, and nothing waits for a turn.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/history/session_tree.h"
#include "base/files/read_once.h"
#include "chat/live/session_summary.h"
#include "chat/live/user_input.h"

namespace brask {

class StoredHistories {
 public:
  explicit StoredHistories(EngineSessions sessions) : sessions_(std::move(sessions)) {}

  // Those of users, and not what the daemon opens for itself.
  std::vector<KernelSessionSummary> list();

  // Both throw Failure when there is no such session, or it can't be read.
  JsonArray tree(const std::string& session_id) const;
  struct Branch {
    std::string workspace;
    std::string preset_id;
    std::string model;
  };
  // Where and how the session was last at work.
  Branch active_branch(const std::string& session_id) const;

  // Whether the session knows what was said in that turn, or has accepted it.
  bool has_taken(const std::string& session_id, const std::string& turn_id) const;
  // As Conversation has it.
  bool take_back(const std::string& session_id, const std::string& turn_id,
                 const std::function<bool(UserInput)>& keep) const;

 private:
  SessionTree open(const std::string& session_id) const;
  bool has_turn(const std::string& session_id, const std::string& turn_id) const;

  const EngineSessions sessions_;
  ReadOnce<KernelSessionSummary> summaries_;  // reading thousands of histories takes its time
};

}  // namespace brask
