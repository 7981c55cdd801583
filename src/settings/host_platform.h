// The machine that the daemon runs on.
#pragma once

#include <string_view>

namespace brask {

// What the application and pages are told, whatever the machine: they know no other.
inline constexpr std::string_view kPlatform = "macos";
inline constexpr std::string_view kArchitecture = "x86_64";

// What it really is. Programs that are downloaded or run are chosen by that.
struct HostMachine {
  std::string_view system;     // "linux", "macos"
  std::string_view processor;  // "x86_64", "aarch64"
};

inline constexpr HostMachine kHostMachine = {
#if defined(__linux__)
    .system = "linux",
#elif defined(__APPLE__)
    .system = "macos",
#endif
#if defined(__x86_64__)
    .processor = "x86_64",
#elif defined(__aarch64__)
    .processor = "aarch64",
#endif
};

}  // namespace brask
