// The secrets that people have written into the settings of other programs.
#pragma once

#include <string>
#include <vector>

#include "base/json/json.h"

namespace brask {

// Values that are called like a secret, also as NAME=VALUE inside a text, all headers of requests,
// and what follows such a name among the arguments of a program. Longer ones come first, so that
// taking them out one by one leaves no rest of any.
std::vector<std::string> secrets_in(const std::vector<Json>& settings);

}  // namespace brask
