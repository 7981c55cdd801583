// Takes credentials out of texts that are shown to the user: answers of services, and settings
// of other programs.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace brask {

// "••••" stands for each of the secrets, with the ends of a long one unless others are to read the
// text, and for whatever else looks like a credential or is called one. Masking a text again
// changes nothing.
std::string mask_secrets(std::string_view text, const std::vector<std::string>& secrets,
                         bool shows_ends = true);

}  // namespace brask
