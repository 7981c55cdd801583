// The turn of an external agent as it is stored. Such agents write none of our files, so it is made
// from the events of the turn while they come.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "external_agents/client/acp_content.h"
#include "sessions/records/dialog_turn.h"
#include "sessions/records/external_binding.h"

namespace brask {

// The agent may know more than we do.
inline constexpr std::string_view kOutcomeUnknown = "acp_outcome_unknown";

// The reason, in the detail of an error, that goes with kOutcomeUnknown.
inline constexpr std::string_view kStopUnconfirmed = "acp_stop_unconfirmed";

// What an agent tells of a call: what the tool has got, what came of it, or why it has failed.
struct ToolStep {
  enum class Kind { started, completed, failed };

  Kind kind{};
  std::string id;
  std::string name;
  Json said = {};

  // As events have it.
  Json told() const;
};

DialogTurnData start_turn(const std::string& session_id, const std::string& turn_id,
                          std::uint64_t turn_index, const std::string& client_id,
                          const std::string& content, std::optional<Json> metadata);

// What an agent says, in words: of a picture and the like no more than that it came.
std::string text_of(const acp::ContentBlock& content);

// What the agent was sent, which may be more than the user sees.
std::string prompt_text(const DialogTurnData& turn);

void start_round(DialogTurnData& turn, const std::string& round_id, std::uint64_t round_index,
                 std::uint64_t now);
void append_chunk(ModelRoundData& round, std::string_view text, bool thinking, std::uint64_t now);
// Ignores a step that belongs to no round.
void add_step(DialogTurnData& turn, const ToolStep& step, std::uint64_t now);
void end_last_round(DialogTurnData& turn, std::uint64_t now);
// With all that seems to go on in it.
void end_turn(DialogTurnData& turn, TurnStatus status, std::uint64_t now);

}  // namespace brask
