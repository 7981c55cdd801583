// What the Chief and the assistants are told about working with others.
#pragma once

#include "work/chief/records/overview.h"

namespace brask {

// With the assistants and the work as they are now.
std::string build_chief_orchestration_prompt(const std::vector<AssistantProfileCard>& profiles,
                                             const GlobalPoolStats& pool,
                                             const std::vector<MissionRecord>& missions,
                                             const std::vector<ApprovalItem>& approvals,
                                             std::size_t alerts);

// For an assistant, who has workers and no other assistants. Without an id he has to know it.
std::string build_l1_subagent_delegation_prompt(const std::optional<std::string>& assistant_id);

}  // namespace brask
