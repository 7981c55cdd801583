/*
 * Turns what is said in a turn into entries of the session's history, and what the model used into
 * totals. Input and feedback pass through append_user(), which lets the provider's wire format
 * build the message, and then append_item(); remarks go to append_item() directly. count() adds a
 * reply to the session's meta and to the turn's token counter, which has_used_up_tokens() compares
 * with the limit.
 */
#include "agent/turn/turn_log.h"

#include "agent/history/context_size.h"
#include "agent/history/seals.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/wire/pricing.h"
#include "models/wire/wire_items.h"

namespace brask {

void TurnLog::append_item(Json item, DisplayHint hint, const std::string& what,
                          std::optional<FactReceipt> facts) const {
  const EngineSettings& config = session.config;
  // Asked before the item is moved into the entry below, since nothing can be read from it
  // afterwards.
  const bool is_sealed = has_seal(item);
  try {
    append(WireItem{config.provider, std::move(item), std::move(hint), std::move(facts),
                    is_sealed ? std::optional(seal_of(config)) : std::nullopt});
  } catch (const SessionTreeError& error) {
    throw Failure("Failed to persist " + what + ": " + error.what());
  }
}

void TurnLog::append_user(const std::vector<Json>& parts, DisplayHint hint, const std::string& what,
                          std::optional<FactReceipt> facts) const {
  append_item(wire_format(session.config.provider).user_message(parts), std::move(hint), what,
              std::move(facts));
}

void TurnLog::append_input(const std::string& text, const std::vector<Json>& images,
                           const std::string& what, const std::vector<std::string>& before) const {
  std::vector<Json> parts;
  for (const std::string& context : before) {
    if (!is_blank(context)) parts.push_back(text_part(context));
  }
  // An empty text is dropped only when there are images. With neither, an empty text part still
  // goes in, so that the message never lacks parts.
  if (!text.empty() || images.empty()) parts.push_back(text_part(text));
  parts.insert(parts.end(), images.begin(), images.end());
  // Facts are looked for in the user's own text, not in the contexts of `before`.
  UserFacts found = UserFacts::in(text);
  std::optional<FactReceipt> facts;
  if (!found.empty()) facts = std::move(found);
  append_user(parts, display_hint("user", text), what, std::move(facts));
}

void TurnLog::append_feedback(const std::string& tag, const std::string& text) const {
  const std::string what = tag == "[batch-feedback]" ? "batch feedback" : "verification feedback";
  append_user({text_part(text)}, display_hint("user", tag), what);
}

void TurnLog::append_note(const std::string& text, std::string_view shown) const {
  WireItems notes;
  wire_format(session.config.provider).append_note(notes, session.config.model, text);
  for (Json& note : notes)
    append_item(std::move(note), display_hint("developer", shown), "a remark");
}

void TurnLog::count(const ModelReply& reply, const ModelRequest& asked) const {
  const EngineSettings& config = session.config;
  session.ports.events->record_model_usage(ModelCallUsage::of(id, config, reply));
  // Without reported usage the session's totals get the defaults of ReplyUsage, while the turn's
  // counter falls back to an estimate from the request.
  const ReplyUsage usage = reply.usage.value_or(ReplyUsage());
  SessionMeta& meta = session.meta;
  ++meta.model_calls;
  meta.input_tokens += usage.input_tokens;
  meta.cached_tokens += usage.cached_tokens;
  meta.cache_write_tokens += usage.cache_write_tokens;
  meta.output_tokens += usage.output_tokens;
  // Many services tell it last, and so never of an answer that breaks off.
  *session.ports.turn_tokens +=
      reply.usage ? usage.input_tokens + usage.output_tokens : estimate_context_tokens(asked, {});
  meta.reasoning_tokens += usage.reasoning_tokens;
  meta.model_latency_s += reply.elapsed_secs;
  meta.throttle_waits += reply.throttle_waits;
  meta.throttle_wait_s += reply.throttle_wait_s;
  const auto cost = compute_cost_usd(config.model, config.pricing_per_token, usage);
  meta.cost_usd += cost.value_or(0);
  // One call without a known cost makes this false, and later calls can't make it true again;
  // cost_usd then holds only the costs that were known.
  meta.cost_known = meta.cost_known && cost;
}

bool TurnLog::has_used_up_tokens() const {
  const auto& most = session.config.max_turn_tokens;
  // Reaching the limit is enough: with 1000 allowed, exactly 1000 used gives true. Without a limit
  // this stays false.
  return most && *session.ports.turn_tokens >= *most;
}

DisplayHint display_hint(std::string role, std::string_view text, std::optional<std::string> tool) {
  return {std::move(role), std::string(first_characters(text, 120)), std::move(tool)};
}

}  // namespace brask
