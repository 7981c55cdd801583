// A turn of an external agent, from the start of its program to the last word.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/acp_turns.h"
#include "external_agents/sessions/agent_session.h"
#include "external_agents/turns/running_turn.h"
#include "external_agents/turns/turn_stream.h"

namespace brask {

struct PromptTurn {
  AgentSession& session;
  const AgentPlace place;
  RunningTurn& running;
  TurnStream& stream;
  std::vector<acp::ContentBlock> prompt;
  std::optional<std::chrono::seconds> limit;  // for all of it

  // Called when the agent's session is open: the turn gets its place in the history. `told` is the
  // conversation as the agent knows it, if anything of that may be missing here.
  std::function<void(const ReplayedUpdates& told)> settle_place;
  // What the agent has to know before the prompt; not for a command of its own.
  std::function<std::vector<std::string>()> context;
  // The agent has got the prompt, with all that.
  std::function<void()> sent;
  // The turn has come on, so that it is worth storing. Gives the moment to call this again, if it
  // was stored a moment ago.
  std::function<Deadline()> progress;

  Deadline next_progress = kNever;
  Deadline next_usage = {};  // when it's worth storing how full the context is

  bool lacks_model = false;  // as Antigravity's agent may say in the middle of a turn

  std::optional<acp::PromptResponse> answer = {};  // as soon as the agent has given it

  // Waits until it may talk with the agent, and does so until the end. False when the turn was
  // cancelled. Throws AgentFailure or AiFailure when it has failed.
  bool run();

 private:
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
};

}  // namespace brask
