// apply_patch: changes a text as a unified diff says.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// `reverse` takes the changes back. A part whose lines have moved by up to 50 is found all the
// same. Throws Failure when a part fits nowhere, or can't be read.
std::string apply_patch(std::string_view content, std::string_view patch, bool reverse = false);

}  // namespace brask
