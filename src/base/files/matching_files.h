// files_matching: what shells make of patterns for names that begin at "/" or "~".
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace brask {

// Each pattern may have braces. `goes_on` is asked before each entry of a directory; the answer is
// nothing when that has ended the search, or there are too many. Throws Cancelled.
std::optional<std::vector<std::filesystem::path>> files_matching(
    const std::vector<std::string>& patterns, const std::function<bool()>& goes_on);

}  // namespace brask
