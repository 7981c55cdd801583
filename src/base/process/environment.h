// The variables that a program is started with.
#pragma once

#include <map>
#include <string>

namespace brask {

using Environment = std::map<std::string, std::string>;

// Ours, as it is now.
Environment own_environment();

}  // namespace brask
