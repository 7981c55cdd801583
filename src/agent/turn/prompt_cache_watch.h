// PromptCacheWatch: notices when a service suddenly reads much less of a conversation from
// its cache, which costs the user money.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace brask {

struct CacheBreak {
  std::uint64_t previous;  // tokens from the cache
  std::uint64_t current;
  const char* reason;
};

class PromptCacheWatch {
 public:
  // After every reply that tells how much came from the cache, with what was sent.
  std::optional<CacheBreak> observe(const std::string& system_prompt,
                                    const std::vector<Json>& tools, std::uint64_t cached_tokens);

 private:
  std::optional<std::string> system_prompt_;
  std::vector<Json> tools_;
  std::uint64_t cached_tokens_ = 0;  // the last that weren't none
};

}  // namespace brask
