// read_open: all that an open file holds.
#pragma once

#include <cstddef>
#include <string>

#include "base/async/descriptor.h"

namespace brask {

// Reads on to the end of a regular file. Throws std::system_error, also when there is more than
// `largest`.
std::string read_open(const Descriptor& file, std::size_t largest);

}  // namespace brask
