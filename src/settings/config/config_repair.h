// Mending settings that were right once: models that are gone, values out of range.
#pragma once

#include <string>
#include <vector>

#include "settings/config/global_config.h"

namespace brask {

// Everything that can be done for settings that were read from a file. Gives models their
// capabilities, and takes away what they can't use; replaces values out of range by the defaults;
// disables broken models, and points references to unusable ones at others. Says what no longer
// counts, and why: "ai.models[0]: Model name is required at index 0".
std::vector<std::string> recover_config(GlobalConfig& config);

}  // namespace brask
