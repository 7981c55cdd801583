// What commands of an agent have staged, as by "git add -A": whoever refuses what the turns have
// done refuses that as well.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "changes/review/review_store.h"
#include "changes/review/staged.h"
#include "changes/review/turn_steps.h"

namespace brask {

// What the index had of files before commands of these turns have staged something else of them, or
// nothing, if that is `meant`. What others have staged since stays, and so does a text that the
// file hasn't got. `steps` are those of everybody.
Staged staged_before(
    const OpenReview& review, const std::string& session_id, const std::vector<std::string>& turns,
    const std::vector<TurnSteps>& steps, const Index& index,
    const std::function<bool(const std::string& turn, const std::string& path)>& meant);

}  // namespace brask
