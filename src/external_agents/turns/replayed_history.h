// ReplayedHistory: a conversation as its agent tells it when it loads a session, in the form in
// which ours is stored.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/acp_turns.h"
#include "external_agents/sessions/session_replay.h"
#include "external_agents/turns/tool_cards.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

class ReplayedHistory {
 public:
  // Throws JsonError when there is an update that can't be read.
  ReplayedHistory(const std::string& session_id, const std::string& client_id, bool is_antigravity,
                  const ReplayedUpdates& updates);

  struct Turn {
    DialogTurnData turn;
    std::optional<std::string> message_id;  // by which the agent knows what the user said
    // Where each piece of the user's message ends. Several prompts of ours may have become one
    // message, in as many pieces.
    std::vector<std::size_t> ends;
  };
  const std::vector<Turn>& turns() const { return turns_; }

 private:
  void add_user_chunk(const acp::UserChunk& chunk);
  void add_reply(const acp::Update& update);

  const std::string session_id_;
  const std::string client_id_;
  const bool is_antigravity_;
  std::vector<Turn> turns_;
  ToolCalls calls_;
  bool had_tools_ = false;  // in the last round
};

// Completes what is stored of a reply with what the agent knows of it. False when they aren't the
// same reply; the turn may then be half changed.
bool merge_rounds(DialogTurnData& turn, const std::vector<ModelRoundData>& replayed);

}  // namespace brask
