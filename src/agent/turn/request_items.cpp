#include "agent/turn/request_items.h"

#include <algorithm>
#include <array>
#include <set>
#include <span>

#include "agent/history/context_size.h"
#include "agent/history/fold_outputs.h"
#include "agent/history/image_budget.h"
#include "agent/history/seals.h"
#include "base/text/ascii.h"
#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::string_view kRefusedImages = "brask.refused_images";

// How many items of earlier turns have only images that the model has seen, or never will.
std::size_t count_seen(const SessionTree& tree, const ModelContext& context,
                       const SessionTurn& turn) {
  const auto& origins = context.origins;
  std::size_t seen = context.items.size();
  while (seen > 0 && origins[seen - 1] && origins[seen - 1]->turn_id == turn.id) --seen;
  std::set<std::optional<std::string>> refused;
  const auto branch = tree.active_branch();
  std::span<const SessionEntry* const> refused_now;  // what stands before a refusal in this turn
  for (std::size_t at = 0; at < branch.size(); ++at) {
    const auto* state = branch[at]->kind.as<ExtensionState>();
    if (!state || state->extension_id != kRefusedImages) continue;
    refused.insert(branch[at]->turn_id);
    if (branch[at]->turn_id == turn.id) refused_now = std::span(branch).first(at);
  }
  for (std::size_t at = context.items.size(); at > seen && !refused_now.empty(); --at) {
    if (std::ranges::find(refused_now, origins[at - 1]) != refused_now.end()) return at;
  }
  while (seen > 0 && !is_of_model(context.items[seen - 1]) &&
         !(origins[seen - 1] && refused.contains(origins[seen - 1]->turn_id))) {
    --seen;
  }
  return seen;
}

}  // namespace

ModelContext visible_context(const SessionCore& session, const SessionTurn& turn) {
  const EngineSettings& config = session.config;
  ModelContext context = session.tree.active_context(config.provider, most_fact_tokens(config));
  drop_foreign_seals(context, config, session.refused_seals);
  const std::size_t seen = count_seen(session.tree, context, turn);
  downgrade_historical_images(std::span(context.items).first(seen), config.provider);
  return context;
}

bool note_refused_images(SessionCore& session, const SessionTurn& turn, const ModelError& error) {
  constexpr std::array kRefusals = {400, 413, 415, 422};
  const bool is_refused = std::ranges::find(kRefusals, error.status) != kRefusals.end() ||
                          error.is_context_overflow() ||
                          to_lower(error.message).find("image") != std::string::npos;
  if (!is_refused) return false;
  WireItems items = visible_context(session, turn).items;
  if (std::ranges::all_of(items, [](Json& item) { return images_in(item).empty(); })) {
    return false;
  }
  session.tree.append(ExtensionState{std::string(kRefusedImages), JsonObject()}, turn.id);
  return true;
}

bool drop_refused_seals(SessionCore& session, const SessionTurn& turn, const ModelError& error) {
  if (error.status != 400 || error.is_context_overflow()) return false;
  const ModelContext context = visible_context(session, turn);
  if (std::ranges::none_of(context.items, has_seal)) return false;
  const auto last = std::ranges::find_if(context.origins.rbegin(), context.origins.rend(),
                                         [](const SessionEntry* origin) { return origin; });
  if (last == context.origins.rend() || (*last)->id == session.refused_seals) return false;
  session.refused_seals = (*last)->id;
  return true;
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
