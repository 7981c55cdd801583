// A mark of what the user has had forgotten. The next digest would remind him of it, if it read
// what was said before: conversations that may tell of it count as read until that moment.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/hash.h"
#include "base/json/record.h"

namespace brask {

// In the global scope: how far conversations were read for facts, and a mark that all that was said
// before it counts as read, since everything was forgotten.
inline constexpr const char* kReadSoFar = ".index/auto-digest-state.json";
inline constexpr const char* kForgotten = ".index/forgotten";

// What such a mark says. It is there for a minute or two.
struct ForgottenEntries {
  struct Entry {
    std::string text;
    std::optional<std::string> source;  // where it had come from

    static void fields(auto& f, auto& it) {
      f("text", it.text, required);
      f("source", it.source);
    }
  };
  std::vector<Entry> entries;

  static void fields(auto& f, auto& it) { f("entries", it.entries, required); }
};

// For entries of the scope that lies in `root`. That of the global scope is about all
// conversations, any other one about those of its project or assistant.
inline std::filesystem::path forgotten_mark(const std::filesystem::path& global,
                                            const std::filesystem::path& root) {
  constexpr std::size_t kDigits = 16;
  std::error_code error;
  const auto real = std::filesystem::weakly_canonical(root, error);
  const std::string name = error ? root.string() : real.string();
  return global / (std::string(kForgotten) + "-" + sha256_hex(name, kDigits));
}

}  // namespace brask
