// Who may give work to whom, and the small rules about texts that all runs share.
#pragma once

#include "work/chief/records/missions.h"

namespace brask {

// The Chief gives work to assistants, and these to workers. Throws Failure for everything else.
void validate_delegation_edge(AgentTier from, AgentTier to);

// A turn has ended, and these jobs will wake its session: the report with a note of that, and
// without it.
std::string deferred_waiting_report(const std::optional<std::string>& report,
                                    const std::vector<std::string>& jobs);
std::string strip_deferred_waiting_suffix(std::string_view report);

// Workers on one item claim the same key.
std::string item_claim_key(const std::optional<std::string>& item_id, const std::string& worker_id);

// The first that says anything; "readonly" is no engine.
std::optional<std::string> first_engine_candidate(
    std::initializer_list<std::optional<std::string>> candidates);

// The text without the white space around it. Throws Failure when that leaves nothing.
std::string require_non_empty(std::string_view name, const std::string& text);

}  // namespace brask
