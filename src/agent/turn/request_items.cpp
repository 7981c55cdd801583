#include "agent/turn/request_items.h"

#include "agent/history/context_size.h"
#include "agent/history/fold_outputs.h"
#include "agent/history/image_budget.h"
#include "agent/history/seals.h"

namespace brask {

ModelContext visible_context(const SessionCore& session, const SessionTurn& turn) {
  ModelContext context = session.tree.active_context(session.config.provider);
  drop_foreign_seals(context, session.config);
  std::size_t earlier = context.items.size();
  while (earlier > 0 && context.origins[earlier - 1] &&
         context.origins[earlier - 1]->turn_id == turn.id) {
    --earlier;
  }
  downgrade_historical_images(std::span(context.items).first(earlier), session.config.provider);
  return context;
}

WireItems items_to_send(SessionCore& session, const SessionTurn& turn) {
  WireItems items = visible_context(session, turn).items;
  // Services refuse a conversation with unanswered calls, and a crash may have left some.
  wire_format(session.config.provider)
      .pair_calls(items,
                  "[harness] this tool may have run before interruption; its result was not "
                  "saved. Inspect the workspace before deciding whether to run it again.");
  // What was folded once stays so: a service finds in its cache only what begins in the same way.
  std::uint64_t& cutoff = session.meta.epistemic_decay_cutoff;
  if (cutoff > items.size()) cutoff = 0;  // the history is another one
  fold_aged_tool_outputs(items, cutoff);
  keep_to_image_budget(session, items);
  return items;
}

void fold_outputs(SessionCore& session, WireItems& items) {
  constexpr std::size_t kRecentItems = 8;
  std::uint64_t& cutoff = session.meta.epistemic_decay_cutoff;
  if (items.size() <= cutoff + kRecentItems) return;
  const std::size_t limit = items.size() - kRecentItems;
  const FoldedOutputs folded = fold_aged_tool_outputs(items, limit);
  if (folded.outputs == 0) return;
  cutoff = limit;
  session.meta.epistemic_decay_folds += folded.outputs;
  session.emit(
      kernel::Notice{"[harness] epistemic_decay_folded outputs=" + std::to_string(folded.outputs) +
                     " chars_reclaimed=" + std::to_string(folded.characters) +
                     " cutoff=" + std::to_string(limit)});
}

std::uint64_t size_of(const SessionCore& session, const WireItems& items,
                      const std::optional<CompactionUsageCheckpoint>& last) {
  return estimate_context_tokens(session.request(items), last);
}

void keep_to_image_budget(const SessionCore& session, WireItems& items) {
  enforce_image_budget(items, session.config, session.instructions,
                       session.tools.catalog().specs());
}

}  // namespace brask
