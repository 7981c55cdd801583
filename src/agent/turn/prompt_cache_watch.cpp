/*
 * Compares the cached tokens of each reply with the last count that wasn't zero, and tells of a
 * large drop together with what changed in the prompt or the tools since the reply before.
 */
#include "agent/turn/prompt_cache_watch.h"

namespace brask {

std::optional<CacheBreak> PromptCacheWatch::observe(const std::string& system_prompt,
                                                    const std::vector<Json>& tools,
                                                    std::uint64_t cached_tokens) {
  constexpr std::uint64_t kWorthCaching = 2048;
  constexpr std::uint64_t kUsualLoss = 1024;
  const bool other_prompt = system_prompt_ && *system_prompt_ != system_prompt;
  const bool other_tools = system_prompt_ && tools_ != tools;
  const char* reason =
      other_prompt && other_tools
          ? "prompt cache read tokens dropped after system prompt and tool schema changed"
      : other_prompt ? "prompt cache read tokens dropped after system prompt changed"
      : other_tools  ? "prompt cache read tokens dropped after tool schema changed"
                     : "prompt cache read tokens dropped unexpectedly";
  // Must be made before the fields below take their new values.
  const CacheBreak found{cached_tokens_, cached_tokens, reason};
  if (!system_prompt_ || other_prompt) system_prompt_ = system_prompt;
  if (tools_ != tools) tools_ = tools;
  // A zero isn't kept, so after 9000 each further zero is still reported as a drop from 9000.
  if (cached_tokens != 0) cached_tokens_ = cached_tokens;
  // From 2048 to 1024 is still a usual loss, to 1023 is a break.
  if (found.previous < kWorthCaching || found.current + kUsualLoss >= found.previous) {
    return std::nullopt;
  }
  return found;
}

}  // namespace brask
