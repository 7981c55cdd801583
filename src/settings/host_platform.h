// What the daemon calls the machine that it runs on: the application comes in one build.
#pragma once

#include <string_view>

namespace brask {

inline constexpr std::string_view kPlatform = "macos";
inline constexpr std::string_view kArchitecture = "x86_64";

}  // namespace brask
