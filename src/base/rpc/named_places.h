// The parameters of a command that name files, directories, or something that files are named
// after.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

// The parameter that names a place with a zero character in it. For the system a path ends there,
// while our texts go on, so something else would be walked through, written or deleted than what
// was looked at. Records that are stored whole may have such texts deep inside.
std::optional<std::string_view> spoilt_place(const Json& params);

// The absolute paths, unless another machine is named as well, whose they may be.
std::vector<std::string> named_places(const Json& params);

}  // namespace brask
