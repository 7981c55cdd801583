// SessionGoals: what users have said that their sessions are to reach.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"

namespace brask {

struct SessionThreadGoalRecord {
  std::uint64_t created_at = 0;  // in milliseconds since 1970, like the next
  std::uint64_t updated_at = 0;
  std::string goal_id;
  std::string session_id;
  std::string objective;
  std::string status;  // "active", or what the user has called it since
  std::optional<std::uint64_t> token_budget;
  std::uint64_t tokens_used = 0;
  std::uint64_t time_used_seconds = 0;

  static void fields(auto& f, auto& it) {
    f("createdAt", it.created_at, required);
    f("goalId", it.goal_id, required);
    f("objective", it.objective, required);
    f("sessionId", it.session_id, required);
    f("status", it.status, required);
    f("timeUsedSeconds", it.time_used_seconds, required);
    f("tokenBudget", it.token_budget, null_when_absent);
    f("tokensUsed", it.tokens_used, required);
    f("updatedAt", it.updated_at, required);
  }
};

struct SessionGoalsFile {
  std::map<std::string, SessionThreadGoalRecord> goals;  // by session

  static void fields(auto& f, auto& it) { f("goals", it.goals); }
};
using SessionGoals = SavedDocument<SessionGoalsFile>;

class SessionStore;

// Both have to outlive the router.
void add_goal_commands(Router& router, SessionGoals& goals, SessionStore& store);

}  // namespace brask
