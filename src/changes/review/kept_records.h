// What a decision on edits changes on record. Who undoes it has them up for review again, and going
// back takes them for what they are: the doing of their turns.
#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "changes/review/review_store.h"

namespace brask {

// Notes in the directory of an undo that these edits are about to go from the review, and that
// these steps will count as taken back. Throws Failure or std::system_error.
void note_decided(const OpenReview& review, std::vector<OperationRecord> edits,
                  std::vector<TurnStep> steps, const std::filesystem::path& directory);

// Gives that back as far as it's about these files, or takes it away once more, and notes the way
// back for another undo. The result has the edits that are up for review again. Does nothing where
// nothing was noted. Throws Failure or std::system_error.
std::vector<OperationRecord> exchange_decided(OpenReview& review, const std::string& session_id,
                                              const std::set<std::filesystem::path>& files,
                                              const std::filesystem::path& kept,
                                              const std::filesystem::path& other);

}  // namespace brask
