// What the turns of a chat have added to a workspace.
#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"
#include "changes/review/review_store.h"
#include "changes/rewind/turn_cut.h"

namespace brask {

// The files, from the top of the workspace, that weren't there before one of the turns that go and
// were behind it, or that an edit on record has made. All others are somebody else's.
std::set<std::string, std::less<>> files_made_by(
    const std::filesystem::path& workspace, const std::vector<TurnCheckpointRecord>& checkpoints,
    const std::vector<OperationRecord>& edits, const TurnCut& cut);

}  // namespace brask
