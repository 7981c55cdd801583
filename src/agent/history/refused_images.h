// Which images of a conversation a model gets. A service refuses some, such as one that is too
// large, and would refuse every later request that has them.
#pragma once

#include <set>
#include <span>
#include <string>
#include <vector>

#include "agent/history/session_entry.h"

namespace brask {

struct EngineSettings;

struct ImagesInDoubt {
  std::set<std::string> refused;       // the entries whose images the model's service has refused
  std::vector<std::string> not_taken;  // those with images of which it has answered to none yet
};

ImagesInDoubt images_in_doubt(std::span<const SessionEntry* const> branch,
                              const EngineSettings& config);

// Says from then on that the model's service has refused the images that it hadn't taken yet.
ExtensionState refusal_of_images(const EngineSettings& config);

}  // namespace brask
