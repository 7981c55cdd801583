// What commands of turns have done to the stash stays when their work is taken back. Whoever does
// that says how the user gets back there.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "changes/checkpoints/checkpoint_records.h"

namespace brask {

// What was taken from the stash since then, or put there, with the line for git that helps. With
// `is_meant` just what was put there and has any such file.
std::map<std::string, std::string> changed_stash(
    const CheckpointSnapshot& then,
    const std::function<bool(const std::string& path)>& is_meant = nullptr);

}  // namespace brask
