#include "agent/turn/session_core.h"

#include <algorithm>
#include <set>

#include "agent/history/seals.h"
#include "base/text/utf8.h"
#include "models/wire/pricing.h"

namespace brask {

ModelRequest SessionCore::request(const WireItems& items) const {
  return {.config = config,
          .instructions = instructions,
          .input = items,
          .tools = tools.catalog().specs(),
          .session_id = id};
}

void SessionCore::count(const SessionTurn& turn, const ModelReply& reply) {
  ports.events->record_model_usage(ModelCallUsage::of(turn.id, config, reply));
  const ReplyUsage usage = reply.usage.value_or(ReplyUsage());
  ++meta.model_calls;
  meta.input_tokens += usage.input_tokens;
  meta.cached_tokens += usage.cached_tokens;
  meta.cache_write_tokens += usage.cache_write_tokens;
  meta.output_tokens += usage.output_tokens;
  meta.reasoning_tokens += usage.reasoning_tokens;
  meta.model_latency_s += reply.elapsed_secs;
  meta.throttle_waits += reply.throttle_waits;
  meta.throttle_wait_s += reply.throttle_wait_s;
  const auto cost = compute_cost_usd(config.model, config.pricing_per_token, usage);
  meta.cost_usd += cost.value_or(0);
  meta.cost_known = meta.cost_known && cost;
}

void SessionCore::save_meta() const {
  try {
    meta.save(directory);
  } catch (const std::exception& error) {
    emit(kernel::Notice{std::string("Failed to update session metadata: ") + error.what()});
  }
}

void SessionCore::append_item(const SessionTurn& turn, Json item, DisplayHint hint,
                              const std::string& what, std::optional<FactReceipt> facts) {
  const bool is_sealed = has_seal(item);
  WireItem said{config.provider, std::move(item), std::move(hint), std::move(facts),
                is_sealed ? std::optional(seal_of(config)) : std::nullopt};
  try {
    tree.append(std::move(said), turn.id);
  } catch (const SessionTreeError& error) {
    throw Failure("Failed to persist " + what + ": " + error.what());
  }
}

void SessionCore::append_user(const SessionTurn& turn, const std::vector<Json>& parts,
                              DisplayHint hint, const std::string& what,
                              std::optional<FactReceipt> facts) {
  append_item(turn, wire_format(config.provider).user_message(parts), std::move(hint), what,
              std::move(facts));
}

SessionMeta load_counters(const std::filesystem::path& directory, const std::string& id,
                          const SessionTree& history) {
  SessionMeta meta = SessionMeta::load(directory);
  meta.session_id = id;
  std::set<std::string_view> turns;
  const SessionEntry* last = nullptr;  // of those that the model knows of
  for (const SessionEntry* entry : history.active_branch()) {
    if (entry->turn_id) turns.insert(*entry->turn_id);
    if (entry->kind.as<WireItem>() || entry->kind.as<CompactionCut>()) last = entry;
  }
  meta.turn = std::max<std::uint64_t>(meta.turn, turns.size());
  const auto* cut = last ? last->kind.as<CompactionCut>() : nullptr;
  if (cut && cut->receipt) {
    meta.forget_context();
    meta.last_context_tokens = cut->receipt->tokens_after;
  }
  return meta;
}

DisplayHint display_hint(std::string role, std::string_view text, std::optional<std::string> tool) {
  return {std::move(role), std::string(first_characters(text, 120)), std::move(tool)};
}

}  // namespace brask
