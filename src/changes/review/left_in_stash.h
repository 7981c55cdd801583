// What commands of turns have done to the stash stays when their work is taken back. Whoever does
// that says how the user gets back there.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// What was taken from the stash since then, or put there, with the line for git that helps.
std::map<std::string, std::string> changed_stash(const CheckpointSnapshot& then);

// The files of a working tree of which something was parked since that time and still is, also by
// git itself as long as a merge or rebase goes on.
std::set<std::filesystem::path> parked_since(const std::filesystem::path& top,
                                             std::uint64_t since_ms);

}  // namespace brask
