// How much of a model's context a conversation takes, and how much it may take.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"
#include "models/wire/model_call.h"

namespace brask {

// The size of a request as the service has told it, and what the request was.
struct CompactionUsageCheckpoint {
  std::uint64_t count = 0;  // of items
  std::string prefix;       // a digest of the items, and one of everything else
  std::string request;
  std::uint64_t tokens = 0;

  static void fields(auto& f, auto& it) {
    f("count", it.count, required);
    f("prefix", it.prefix, required);
    f("request", it.request, required);
    f("tokens", it.tokens, required);
  }

  static CompactionUsageCheckpoint of(const ModelRequest& request, std::uint64_t tokens);
};

// Whether the request only goes on from the one that the service has counted last.
bool goes_on(const ModelRequest& request, const std::optional<CompactionUsageCheckpoint>& last);

// An estimate in tokens. Where the request only goes on from the last one that the service
// has counted, just the rest is estimated.
std::uint64_t estimate_context_tokens(const ModelRequest& request,
                                      const std::optional<CompactionUsageCheckpoint>& last);

// An estimate for one item alone.
std::uint64_t estimate_item_tokens(const Json& item, ProviderKind kind);

// How many tokens the model takes at all, as far as is known.
std::uint64_t context_window(const EngineSettings& config);

// How many tokens a request may have, so that there is room for the reply and for what an
// estimate gets wrong.
std::uint64_t available_input_tokens(const EngineSettings& config);

// With how many tokens a conversation counts as full: available_input_tokens(), or fewer if so
// configured.
std::uint64_t effective_threshold(const EngineSettings& config);

// How available_input_tokens() are shared, of which prompt and tools take `frame`.
struct WindowShares {
  WindowShares(const EngineSettings& config, std::uint64_t frame);

  std::uint64_t conversation;  // all that is said
  std::uint64_t results;       // what tools answer to one reply, together
  // What stays as it is when the rest is summed up, if that can be, and at most: the summary and
  // what stands beside it need room as well.
  std::uint64_t recent;
  std::uint64_t most_recent;
  std::uint64_t excerpt;  // what stands for a summary that can't be had
};

// How many tokens beside a summary may repeat what must not get lost: the model reads them in every
// request.
std::uint64_t most_fact_tokens(const EngineSettings& config);

}  // namespace brask
