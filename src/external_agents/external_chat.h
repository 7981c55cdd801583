// One chat of the ExternalSessions, for their own sources.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/files/file_lock.h"
#include "external_agents/client/allowed_calls.h"
#include "external_agents/external_sessions.h"
#include "external_agents/sessions/agent_session.h"
#include "external_agents/turns/running_turn.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

struct ExternalSessions::Chat {
  explicit Chat(std::shared_ptr<AgentSession> agent) : agent(std::move(agent)) {}

  const std::shared_ptr<AgentSession> agent;
  AllowedCalls allowed;
  Watched<std::shared_ptr<RunningTurn>> turn;  // null when there is none
  // For whoever holds the session's gate.
  std::optional<FileLock> alone;  // keeps other processes from the session while a turn runs
  std::optional<DialogTurnData> unsaved;  // the last turn, when it couldn't be stored
  Task<> task;
};

}  // namespace brask
