// What commands of turns have done to the stash stays when their work is taken back. Whoever does
// that says how the user gets back there.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/git/parked.h"
#include "changes/review/turn_steps.h"

namespace brask {

// What these turns have taken in all, but for what they had parked themselves.
Parked taken_from_stash(const std::vector<TurnStep>& steps,
                        const std::function<bool(const TurnStep&)>& is_meant);

// Of what was taken and isn't parked again: nobody else may have it. Never throws.
std::map<std::string, std::string> still_taken(const std::filesystem::path& workspace,
                                               const Parked& taken);

// Of what was parked while these commands ran, and is still there.
std::map<std::string, std::string> still_parked(const std::filesystem::path& workspace,
                                                const Parked& parked);

}  // namespace brask
