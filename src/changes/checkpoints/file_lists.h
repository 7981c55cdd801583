// What checkpoints have of single files lies beside their list: each turn reads and writes that
// whole, and there may be thousands of files for each of hundreds of turns.
#pragma once

#include <filesystem>
#include <vector>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// `directory` is that of the session. The record keeps what is short.
void put_files_aside(const std::filesystem::path& directory, TurnCheckpointRecord& record);
// Gives it back to the record. Throws Failure when it can't be read, or is gone: without it a
// checkpoint looks as if nothing had differed from the commit.
void load_files(const std::filesystem::path& directory, TurnCheckpointRecord& record);
// The same for those who can do without this checkpoint. False when they have to.
bool has_files(const std::filesystem::path& directory, TurnCheckpointRecord& record);
// Removes what belongs to none of these.
void forget_other_files(const std::filesystem::path& directory,
                        const std::vector<TurnCheckpointRecord>& records);

}  // namespace brask
