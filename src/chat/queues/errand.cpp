/*
 * Copies a turn's terms out of a prompt and back through one shared list of members, so both
 * directions carry the same fields.
 */
#include "chat/queues/errand.h"

#include <tuple>

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::TurnTerms>;

namespace brask {

namespace {

// Prompts have members of the same names.
auto terms_in(auto& it) {
  return std::tie(it.agent_type, it.model, it.reasoning_preset, it.service_tier, it.fast_mode,
                  it.permission, it.is_alone, it.part_of);
}

}  // namespace

TurnTerms TurnTerms::of(const ConversationPrompt& prompt) {
  TurnTerms terms;
  terms_in(terms) = terms_in(prompt);
  return terms;
}

// Overwrites all eight listed members of the prompt, also with values that are empty here.
void TurnTerms::apply_to(ConversationPrompt& prompt) const { terms_in(prompt) = terms_in(*this); }

}  // namespace brask
