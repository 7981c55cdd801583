// What the tag of a release says of its version, such as "v1.6.0-beta.2".
#pragma once

#include <optional>
#include <string_view>

#include "base/text/semantic_version.h"

namespace brask {

// As loosely as people write tags: whatever its letters' case, with a "v" before it, and with any
// signs between the parts of a prerelease. Nothing when there are no three numbers.
std::optional<SemanticVersion> parse_release_tag(std::string_view tag);

// Whether the release with that tag is newer than the current one. What can't be compared counts
// as newer, unless it is the same.
bool is_newer_release_tag(std::string_view current, std::string_view candidate);

}  // namespace brask
