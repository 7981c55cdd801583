// What the Chief is told about working with others.
#pragma once

#include "work/chief/records/overview.h"

namespace brask {

// With the assistants and the work as they are now.
std::string build_chief_orchestration_prompt(const std::vector<AssistantProfileCard>& profiles,
                                             const GlobalPoolStats& pool,
                                             const std::vector<MissionRecord>& missions,
                                             const std::vector<ApprovalItem>& approvals,
                                             std::size_t alerts);

}  // namespace brask
