// Rules that look at several models at once: fallbacks, and pools of accounts.
#pragma once

#include <cstdint>
#include <vector>

#include "settings/config/model_config.h"

namespace brask {

inline constexpr std::uint32_t kUsualContextWindow = 128'128;

// How many tokens a model takes as input: its window less what the answer needs.
std::uint32_t input_budget(const AIModelConfig& model);

// A model and those that take over for it, in order. Throws Failure when one of
// them can't stand in for it.
std::vector<const AIModelConfig*> channel_members(const AIModelConfig& primary,
                                                  const std::vector<AIModelConfig>& models);

// Gives every changed pool of accounts a new revision, so that whoever edits an
// older one notices. With `reject_stale` an edit of an older one is refused.
// Throws Failure.
void reconcile_account_pools(const std::vector<AIModelConfig>& stored,
                             std::vector<AIModelConfig>& incoming, bool reject_stale);

}  // namespace brask
