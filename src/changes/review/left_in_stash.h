// What commands of turns have done to the stash stays when their work is taken back. Whoever does
// that says how the user gets back there.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// What commands have taken from the stash since then, or put there, with the line for git that
// helps. They `ran` between two times. Of what the user has parked himself there is only what has
// any file that `is_meant`.
std::map<std::string, std::string> changed_stash(
    const CheckpointSnapshot& then,
    const std::function<bool(std::uint64_t begin, std::uint64_t end)>& ran,
    const std::function<bool(const std::string& path)>& is_meant);

}  // namespace brask
