// The steps of a planned workflow: whether they make sense, and in which order they begin.
#pragma once

#include "work/chief/records/drafts.h"

namespace brask {

// Trimmed and with ids. Throws Failure when a step misses anything, or waits for one that isn't
// there.
std::vector<WorkflowDraftStep> normalize_draft_steps(std::vector<WorkflowDraftStep> steps);

// Each after all that it waits for. Throws Failure when some wait for each other.
std::vector<WorkflowDraftStep> sort_draft_steps(const std::vector<WorkflowDraftStep>& steps);

}  // namespace brask
