// AgentTurn: what becomes of one message to the agent of another program, up to its last word.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/external_history.h"
#include "external_agents/turns/running_turn.h"
#include "external_agents/turns/turn_stream.h"

namespace brask {

// Used once, by one task; the RunningTurn is for all others. What it gets has to outlive it.
class AgentTurn {
 public:
  // The session's gate is held while a turn begins or ends there.
  AgentTurn(const ExternalParts& parts, KeyedMutex<std::string>& gates, AgentSession& session,
            const AgentPlace& place, const std::shared_ptr<RunningTurn>& running, AgentPrompt said,
            BegunTurn begun);

  // Has the agent answer, and tells everybody how that went. `keep` stores the turn when it's over,
  // and gives what went wrong with that, if anything. When the daemon ends this throws Cancelled:
  // whoever comes next finds the turn as far as it has come, and settles it.
  void run(const std::function<std::optional<std::string>(DialogTurnData)>& keep);

 private:
  TurnResult have_answered();
  void settle_place(const ReplayedUpdates& told);
  void mend_history(const ReplayedUpdates& told);
  std::vector<std::string> context();
  void note_sent();
  void save_progress();
  Deadline progress();
  void record_usage(bool failed);

  // Waits until it may talk with the agent, and does so until the end. False when the turn was
  // cancelled. Throws AgentFailure or AiFailure when it has failed.
  bool talk();
  void prepare(AgentTalk& agent);
  void refuse_unreadable(const acp::PromptCapabilities& can) const;
  bool is_compaction() const;
  void take_compaction(AgentTalk& agent);
  acp::PromptResponse hear(AgentTalk& agent, JsonRpcPeer::Request& request, Deadline deadline);
  void take_update(AgentTalk& agent, const Json& params);
  void save_options(AgentTalk& agent);
  void keep_news(AgentTalk& agent, const acp::Update& update);
  void refuse_missing_model();
  void hear_rest(AgentTalk& agent);
  [[noreturn]] void lose_connection(AgentTalk& agent);
  [[noreturn]] void lose(AgentTalk& agent, const std::string& why);

  const ExternalParts& parts_;
  KeyedMutex<std::string>& gates_;
  AgentSession& session_;
  const AgentPlace place_;
  const std::shared_ptr<RunningTurn> running_;
  const AgentPrompt said_;
  TurnReport report_{said_.result};
  BegunTurn begun_;
  TurnStream stream_;
  const std::shared_ptr<CheckpointPort> checkpoints_;  // null where nobody keeps any
  std::vector<acp::ContentBlock> prompt_ = said_.blocks;
  bool carries_seed_ = false;                  // the agent is told what was said before
  std::optional<acp::PromptResponse> answer_;  // as soon as the agent has given it
  Deadline next_save_ = after(kOften);
  Deadline next_progress_ = kNever;
  Deadline next_usage_ = {};  // when it's worth storing how full the context is
  bool lacks_model_ = false;  // as Antigravity's agent may say in the middle of a turn

  static constexpr auto kOften = std::chrono::seconds(3);  // a crash costs no more than that
};

}  // namespace brask
