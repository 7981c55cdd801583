// The catalogue of models for those who have never reached the public one.
#pragma once

#include <string>

namespace brask {

// In the form of the public catalogue, with what stays true for long: no prices. Of the newest
// models it says only that they exist and think, which is enough to use them.
const std::string& builtin_catalog();

}  // namespace brask
