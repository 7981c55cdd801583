// Compaction: has the older part of a conversation summed up, and lets the model go on with the
// summary and the rest.
#pragma once

#include <cstdint>
#include <string_view>

#include "agent/turn/session_core.h"
#include "base/async/deadline.h"

namespace brask {

// Why a compaction fails that would gain nothing.
inline constexpr std::string_view kNotSmaller =
    "Summary would not reduce context; original history preserved";

inline constexpr std::string_view kTooShort = "Not enough compressible history";

class Compaction {
 public:
  explicit Compaction(SessionCore& session) : session_(session) {}

  // Sums up the older part of a full conversation, which has `size` tokens, and says whether that
  // has changed it. After a summary that failed or didn't help there is none for a while.
  bool make_room(const SessionTurn& turn, std::uint64_t size);

  // False when there is nothing to sum up. Throws when it fails, and nothing has changed then;
  // events tell of either end.
  bool run(const SessionTurn& turn, CompactionTrigger trigger, std::uint64_t tokens_before);

 private:
  void replace_by_summary(const SessionTurn& turn, const ModelContext& context, std::size_t end,
                          CompactionCut cut);
  std::string text_to_sum_up(const ModelContext& context, std::size_t end) const;
  std::string sum_up(const SessionTurn& turn, const ModelContext& context, std::size_t end,
                     CompactionCut& cut);
  void put_off();

  SessionCore& session_;
  Deadline not_before_{};
  std::uint32_t failures_ = 0;
};

}  // namespace brask
