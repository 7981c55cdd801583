// What the commands of turns have taken from the stash is parked again when their work is taken
// back: the files lose it then, and nobody else has it.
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

// Says of what isn't parked again how the user gets it. Never throws.
std::map<std::string, std::string> still_taken(const std::filesystem::path& workspace,
                                               const Parked& taken);

// The same of what was parked while these commands ran, and is still there.
std::map<std::string, std::string> still_parked(const std::filesystem::path& workspace,
                                                const Parked& parked);

// Keeps in the directory of an undo what was parked again with it. Throws Failure or
// std::system_error, like the next.
void note_parked_again(const std::filesystem::path& undo, const std::filesystem::path& workspace,
                       const Parked& entries);
// Takes back what one undo has noted, and notes for another how it comes back.
void exchange_parked(const std::filesystem::path& kept, const std::filesystem::path& other);

}  // namespace brask
