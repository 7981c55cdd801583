// A mark that all that was said before it counts as read, since the user has had something
// forgotten: he would be reminded of it by the next digest.
#pragma once

#include <filesystem>

#include "base/crypto/hash.h"
#include "memory/memory_engine.h"

namespace brask {

// For an entry of the scope that lies in `root`. That of the global scope is about all
// conversations, any other one about those of its project or assistant.
inline std::filesystem::path forgotten_mark(const std::filesystem::path& global,
                                            const std::filesystem::path& root) {
  constexpr std::size_t kDigits = 16;
  if (root == global) return global / kForgotten;
  std::error_code error;
  const auto real = std::filesystem::weakly_canonical(root, error);
  const std::string name = error ? root.string() : real.string();
  return global / (std::string(kForgotten) + "-" + sha256_hex(name, kDigits));
}

}  // namespace brask
