#include "chat/queues/errand.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::TurnTerms>;

namespace brask {

TurnTerms TurnTerms::of(const ConversationPrompt& prompt) {
  return {prompt.agent_type,   prompt.model,     prompt.reasoning_preset,
          prompt.service_tier, prompt.fast_mode, prompt.permission};
}

void TurnTerms::apply_to(ConversationPrompt& prompt) const {
  prompt.agent_type = agent_type;
  prompt.model = model;
  prompt.reasoning_preset = reasoning_preset;
  prompt.service_tier = service_tier;
  prompt.fast_mode = fast_mode;
  prompt.permission = permission;
}

}  // namespace brask
