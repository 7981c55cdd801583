// What went wrong at the model's provider, which agents tell in many ways: as an error that answers
// the prompt, or in plain words, as if that were the answer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rpc/json_rpc.h"
#include "external_agents/client/acp_sessions.h"

namespace brask {

// Throws what the agent has answered a prompt with: an AiFailure where it is the provider's word,
// else as throw_refusal() does.
[[noreturn]] void throw_prompt_failure(const JsonRpcError& error, const std::string& client_id,
                                       const std::vector<acp::AuthMethod>& sign_ins = {});

// Throws when the last words of a turn are no answer but say that there can't be one, such as
// "You've hit your limit". Only for a turn that ended in good order, and whose last words came
// after all tools.
void refuse_told_failure(std::string_view last_words, const std::string& client_id);

// What OMP has answered to "/compact". Throws when it hasn't compacted its context, or says nothing
// of it; gives how many tokens there were and are, if it says so.
struct CompactionCounts {
  std::uint64_t before = 0;
  std::uint64_t after = 0;
};
std::optional<CompactionCounts> read_compaction(std::string_view answer);

}  // namespace brask
