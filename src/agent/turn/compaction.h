// Compaction: has the older part of a conversation summed up, and lets the model go on with the
// summary and the rest.
#pragma once

#include <cstdint>
#include <string_view>

#include "agent/turn/turn_log.h"

namespace brask {

// Why a compaction fails that would gain nothing.
inline constexpr std::string_view kNotSmaller =
    "Summary would not reduce context; original history preserved";

inline constexpr std::string_view kTooShort = "Not enough compressible history";

class Compaction {
 public:
  explicit Compaction(const TurnLog& turn) : turn_(turn) {}

  // Sums up the older part of a full conversation, which has `size` tokens, and says whether that
  // has changed it. After a summary that failed or didn't help there is none for a while.
  bool make_room(std::uint64_t size);

  // False when there is nothing to sum up. Throws when it fails, and nothing has changed then;
  // events tell of either end. Where the chat is full and the service gives no summary, an excerpt
  // has to do.
  bool run(CompactionTrigger trigger, std::uint64_t tokens_before);

 private:
  std::optional<std::size_t> find_end(const ModelContext& context, CompactionTrigger trigger) const;
  void replace_by_summary(const ModelContext& context, std::size_t end, CompactionCut cut);
  std::string sum_up(const ModelContext& context, std::size_t end, CompactionCut& cut);
  void tell_again();
  void put_off();

  const TurnLog& turn_;
  SessionCore& session_ = turn_.session;
};

}  // namespace brask
