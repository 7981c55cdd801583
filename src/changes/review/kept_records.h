// What a review has on record of files whose edits the user rejects. Who undoes that has them up
// for review again, and going back takes them for what they are: the doing of their turns.
#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "changes/review/review_store.h"

namespace brask {

// Keeps it in the directory of an undo. Throws Failure or std::system_error.
void keep_records(const OpenReview& review, const std::string& session_id,
                  const std::set<std::filesystem::path>& files,
                  const std::filesystem::path& directory);

// Notes in the same directory what is left on record afterwards. With that others are undone in any
// order.
void note_left(const OpenReview& review, const std::string& session_id,
               const std::set<std::filesystem::path>& files,
               const std::filesystem::path& directory);

// Gives back what one undo has kept, and keeps for another what is on record of these files now.
// The result has the edits that are up for review again. Does nothing where nothing was kept.
std::vector<OperationRecord> exchange_records(OpenReview& review, const std::string& session_id,
                                              const std::set<std::filesystem::path>& files,
                                              const std::filesystem::path& kept,
                                              const std::filesystem::path& other);

}  // namespace brask
