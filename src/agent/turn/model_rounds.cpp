#include "agent/turn/model_rounds.h"

#include <algorithm>

#include "agent/history/context_size.h"
#include "agent/history/seals.h"
#include "agent/turn/request_items.h"
#include "base/async/cancel.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "models/engine_settings.h"
#include "models/wire/refusal_words.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// What the user is told of an answer that isn't whole, or isn't one. Empty for all others.
std::string note_on_end(const ModelReply& reply) {
  if (std::string words = refusal_words(reply); !words.empty()) return words;
  const std::string reason = reply.stop_reason ? " (" + *reply.stop_reason + ")" : "";
  if (reply.refusal) return "[The model service refused to go on with this answer" + reason + "]";
  if (reply.truncated) return "[The answer ends here because it has become too long" + reason + "]";
  return "";
}

// What the failure of a model is noted under: at another address, or with another key, it may
// answer.
std::string way_to(const EngineSettings& config) {
  return config.model + "\n" + std::string(config.address()) + "\n" +
         config.resolve_api_key().value_or("");
}

}  // namespace

ReplyDigest ModelRounds::ask(std::uint64_t round) {
  round_ = round;
  if (round == 1) pass_by_failed_models();
  for (;;) {
    try {
      ReplyDigest reply = ask_this_model();
      refusal_.clear();
      return reply;
    } catch (const ModelError& error) {
      if (!has_spoken_ && drop_refused_seals(session_, error)) continue;
      if (needs_shorter(error) || !move_to_stand_in(error)) throw;
    }
  }
}

bool ModelRounds::goes_on_without_images(const ModelError& error) {
  std::string leaf = session_.tree.active_leaf();
  if (note_refused_images(turn_, error)) {
    turn_.append_feedback(
        "[harness]",
        fill_in("[harness] The service has refused the images that were new to it, so you "
                "don't see them. It says: {}\nIf it takes none at all, go on without, and tell the "
                "user where that matters.",
                error.what()));
    before_refusal_ = std::move(leaf);
    refusal_ = session_.tree.active_leaf();
    return true;
  }
  // It has refused the conversation without the images as well, so they come back.
  if (refusal_ == session_.tree.active_leaf()) session_.tree.switch_branch(before_refusal_);
  return false;
}

void ModelRounds::add_to_answer(std::string& answer, const std::string& note) const {
  const std::string text = (answer.empty() ? "" : "\n\n") + note;
  session_.emit(StreamEvent{.kind = StreamEvent::Kind::text, .text = text});
  session_.emit(StreamEvent{.kind = StreamEvent::Kind::item_finished});
  answer += text;
}

// Begins with a model that hasn't just failed: each turn would wait for the others again, and pay
// for what they begin. They are still asked when no other one answers.
void ModelRounds::pass_by_failed_models() {
  if (session_.failed_models.empty()) return;
  const EngineSettings first = session_.config;
  EngineSettings config = first;
  std::string reason;
  for (;;) {
    const auto failed = session_.failed_models.find(way_to(config));
    if (failed == session_.failed_models.end() || Clock::now() >= failed->second.end) break;
    reason = failed->second.reason;
    if (!config.move_to_stand_in()) return;
  }
  if (reason.empty()) return;
  config.stand_ins.emplace_back([first](EngineSettings& now) { now = first; });
  session_.config = std::move(config);
  session_.note_choices();
  session_.emit(kernel::ModelReplaced{first.model, session_.config.model, reason});
}

bool ModelRounds::move_to_stand_in(const ModelError& error) {
  constexpr auto kRest = std::chrono::minutes(5);
  EngineSettings& config = session_.config;
  const std::string former = config.model;
  const auto former_id = config.catalog_model_id;
  const std::string way = way_to(config);
  // The user may have chosen another model since. A copy, as the call puts the function of that one
  // in its place.
  if (const auto renew = config.renew_route) renew(config);
  if (config.catalog_model_id == former_id) {
    if (!config.move_to_stand_in()) return false;
    session_.failed_models.insert_or_assign(way,
                                            SessionCore::FailedModel{after(kRest), error.what()});
  }
  session_.note_choices();
  if (std::exchange(has_spoken_, false)) {
    session_.emit(kernel::AttemptSuperseded{{.error = error.what(),
                                             .kind = "stream",
                                             .attempt = config.stream_max_retries + 1,
                                             .most_attempts = config.stream_max_retries + 1}});
  }
  session_.emit(kernel::ModelReplaced{former, config.model, error.what()});
  return true;
}

ReplyDigest ModelRounds::ask_this_model() {
  constexpr std::uint64_t kNearlyFull = 85;  // percent
  const std::uint64_t threshold = effective_threshold(session_.config);
  WireItems items = items_to_send(session_);
  std::uint64_t size = size_of(session_, items, session_.meta.compaction_usage);
  const AgentMode& mode = session_.mode;
  const bool makes_room_itself =
      mode.on_its_own && !mode.is_compacted && !session_.ports.workspace->is_remote();
  if (size >= threshold && !makes_room_itself && compaction_.make_room(size)) {
    items = items_to_send(session_);
    size = size_of(session_, items);
  }
  if (size * 100 >= threshold * kNearlyFull && fold_outputs(session_, items)) {
    size = size_of(session_, items, session_.meta.compaction_usage);
  }
  session_.emit(kernel::RoundStarted{turn_.id, session_.config.model, round_});
  for (bool is_summed_up = false;; is_summed_up = true) {
    std::optional<ModelError> too_long = longer_than_window(size);
    if (!too_long) {
      try {
        return send(items);
      } catch (const ModelError& error) {
        // A single image may be too large, which no summary would change: the caller leaves it out.
        if (!needs_shorter(error) || refuses_new_images(session_, error)) throw;
        too_long = error;
      }
    }
    bool is_shorter = false;
    try {
      // Estimated anew, so that it compares with the size of what will be left, which is an
      // estimate.
      is_shorter =
          !is_summed_up && compaction_.run(CompactionTrigger::overflow, size_of(session_, items));
    } catch (const std::exception&) {  // an event has told why
    }
    items = items_to_send(session_);
    // The last resort: an excerpt of everything that tools have answered, also just now.
    if (!is_shorter && !fold_outputs(session_, items, 0)) throw *too_long;
    size = size_of(session_, items, session_.meta.compaction_usage);
  }
}

// Whether only a shorter conversation helps. What is too much for one account may not be for
// another.
bool ModelRounds::needs_shorter(const ModelError& error) const {
  return error.is_context_overflow() &&
         (!error.exceeds_account() || session_.config.stand_ins.empty());
}

// The failure that a service should answer with when the conversation is longer than the model's
// window: some drop its beginning instead, without a word. Nothing when it fits, or nobody has said
// how large the window is.
std::optional<ModelError> ModelRounds::longer_than_window(std::uint64_t size) const {
  const EngineSettings& config = session_.config;
  const std::uint64_t window = config.context_window.value_or(0);
  if (!config.compaction.enabled || window == 0 || size < window) return std::nullopt;
  std::string words =
      fill_in("the conversation has about {} tokens, and the context window of `{}` has {}", size,
              config.model, window);
  const std::string& other = session_.mode.for_small_windows;
  if (!other.empty() && WindowShares(config, size_of(session_, {})).conversation == 0) {
    words += fill_in(". This mode is too large for it: choose the mode \"{}\"", other);
  }
  return ModelError(0, std::move(words), "context_length_exceeded");
}

// With what extensions make of the items. Where the service refuses that, they hear of it, and
// have another try.
ReplyDigest ModelRounds::send(WireItems items) {
  const std::string leaf = session_.tree.active_leaf();
  const bool edited = edit(items);
  try {
    return send_as_is(items);
  } catch (const ModelError& error) {
    const bool refused = error.status / 100 == 4 && !error.is_context_overflow();
    if (!edited || !refused) throw;
    if (session_.tree.active_leaf() != leaf) session_.tree.switch_branch(leaf);
    session_.extensions.on_branch_switch(session_.tree.active_leaf());
    turn_.append_note(fill_in("[harness] the API rejected your edited transcript (HTTP {}: {}). "
                              "Rolled back to the last good transcript.",
                              error.status, error.message),
                      "rolled back rejected transcript edit");
  }
  items = items_to_send(session_);
  edit(items);
  return send_as_is(items);
}

bool ModelRounds::edit(WireItems& items) {
  const auto keep = [&](bool is_edit) {
    replace_history(items);
    session_.meta.transcript_edits += is_edit;
  };
  const bool edited = session_.extensions.transform_context(
      {session_.id, turn_.id, session_.config, round_, items, keep});
  if (!edited) return false;
  keep_to_image_budget(session_, items, 0);
  return true;
}

// On a branch of its own, which begins where the items are other ones. The old one stays.
void ModelRounds::replace_history(const WireItems& items) {
  const ModelContext context = visible_context(session_);
  const WireItems before = items_to_send(session_);
  std::size_t same = std::ranges::mismatch(before, items).in1 - before.begin();
  if (same < before.size()) {
    // Only where an item has an entry of its own can another branch begin, and only behind the last
    // compaction: what was summed up would come back.
    if (before.size() != context.items.size() || context.summary) same = 0;
    while (same > 0 && !context.origins[same]) --same;
    const auto branch = session_.tree.active_branch();
    session_.tree.switch_branch(same > 0 ? *context.origins[same]->parent_id : branch.front()->id);
  }
  for (; same < items.size(); ++same) {
    const Json& item = items[same];
    turn_.append_item(item,
                      display_hint(is_of_model(item) ? "assistant" : "user", text_of_item(item)),
                      "an edited conversation");
  }
  session_.prompt_cache = {};
  session_.meta.forget_context();
}

ReplyDigest ModelRounds::send_as_is(const WireItems& items) {
  shown_images_ = 0;
  for (const Json& item : items) shown_images_ += count_images(item);
  ModelRequest request = session_.request(items);
  const std::uint64_t folded = session_.meta.epistemic_decay_cutoff;
  request.settled = {std::min(std::exchange(folded_before_, folded), folded), folded};
  request.rejected = &session_.rejected;
  request.on_send = [&, trace = session_.tracer()](const SentRequest& sent) {
    if (turn_.has_used_up_tokens()) throw TokensUsedUp();
    trace(sent);
  };
  request.on_broken_off = [&](const ModelReply& told) { turn_.count(told, request); };
  has_spoken_ = false;
  answer_.forget();
  std::string said;
  request.on_event = [&](const StreamEvent& event) {
    // Of an answer that the user has begun to read the turn isn't begun anew after a crash.
    if (event.kind == StreamEvent::Kind::text) session_.accepted.remove(turn_.id);
    has_spoken_ |= event.kind != StreamEvent::Kind::waiting;
    if (event.kind == StreamEvent::Kind::text) {
      said += event.text;
      answer_.add(event.text);
    }
    if (event.kind != StreamEvent::Kind::completed) session_.emit(event);
  };
  request.on_retry = [&](const ModelRetry& retry) {
    has_spoken_ = false;
    said.clear();
    answer_.forget();
    session_.emit(kernel::AttemptSuperseded{retry});
  };
  const ModelReply reply = call(request, said);
  was_refused_ = reply.refusal.has_value();
  const ReplyUsage usage = reply.usage.value_or(ReplyUsage());
  ReplyDigest digest =
      wire_format(session_.config.provider).digest(reply, session_.config.keep_reasoning_items);
  // The model hears itself why a call of a tool wasn't run.
  if (digest.calls.empty()) {
    const std::string forgotten = is_blank(digest.text) ? "" : note_on_forgetting(request, usage);
    for (const std::string& note : {note_on_end(reply), forgotten}) {
      if (!note.empty()) add_to_answer(digest.text, note);
    }
  }
  session_.emit(StreamEvent{.kind = StreamEvent::Kind::completed});
  turn_.count(reply, request);
  note_usage(request, usage);
  watch_cache(reply);
  return digest;
}

// Whether the service has counted fewer tokens than in the request before, though this one only
// adds to that. Thoughts of earlier turns may be left out rightly.
bool ModelRounds::has_shrunk(const ModelRequest& request, std::uint64_t read) const {
  const auto& last = session_.meta.compaction_usage;
  const auto has_thoughts = [](const Json& item) {
    return has_seal(item) || !item["reasoning_content"].is_null() || !item["reasoning"].is_null();
  };
  return last && read <= last->tokens && request.input.size() > last->count &&
         goes_on(request, last) && std::ranges::none_of(request.input, has_thoughts);
}

// How much of the request the model has read, if the service has counted all of it. Old servers
// leave out what they find in their cache, and some drop the beginning of what is too long for them
// without a word.
std::optional<std::uint64_t> ModelRounds::whole_size(const ModelRequest& request,
                                                     const ReplyUsage& usage) const {
  constexpr std::uint64_t kFew = 2000;
  const bool is_without_cached = usage.cached_tokens > usage.input_tokens;
  const std::uint64_t read = usage.input_tokens + (is_without_cached ? usage.cached_tokens : 0);
  if (read == 0) return std::nullopt;
  const std::uint64_t sent = estimate_context_tokens(request, {});
  const bool may_be_whole =
      shown_images_ > 0 || sent < kFew || (read > sent / 2 && !has_shrunk(request, read));
  return may_be_whole ? std::optional(read) : std::nullopt;
}

// Where the beginning was dropped, the model doesn't know what the user has told it there.
std::string ModelRounds::note_on_forgetting(const ModelRequest& request,
                                            const ReplyUsage& usage) const {
  constexpr std::uint64_t kSmallestWindow = 1000;
  const std::uint64_t read = usage.input_tokens;
  if (read < kSmallestWindow || whole_size(request, usage)) return "";
  if (const auto& last = session_.meta.compaction_usage) {
    const std::uint64_t size = estimate_context_tokens(request, last);
    const std::uint64_t fresh = size - std::min(size, last->tokens);
    if (read > fresh / 2 && read / 2 < fresh) return "";  // the rest was in the cache
  }
  return fill_in(
      "[The model has read only {} of about {} tokens, so it may not know the beginning of this "
      "chat. Enter the context window of `{}` in the settings, as its server has it.]",
      read, estimate_context_tokens(request, {}), request.config.model);
}

// What the user has read of an answer stays, also when he stops it or quits.
ModelReply ModelRounds::call(const ModelRequest& request, const std::string& said) const {
  try {
    return call_model(request);
  } catch (const Cancelled&) {
    if (!is_blank(said)) {
      const CancelShield shield;
      session_.attempt("keep the part of an answer", [&] {
        turn_.append_item(assistant_message(session_.config.provider, said),
                          display_hint("assistant", said), "the part of an answer");
      });
    }
    throw;
  }
}

void ModelRounds::note_usage(const ModelRequest& request, const ReplyUsage& usage) {
  const EngineSettings& config = session_.config;
  SessionMeta& meta = session_.meta;
  const auto counted = whole_size(request, usage);
  const bool is_told = counted.has_value();
  meta.last_context_tokens =
      counted ? *counted : estimate_context_tokens(request, meta.compaction_usage);
  if (usage.input_tokens != 0) {
    meta.compaction_usage = CompactionUsageCheckpoint::of(request, meta.last_context_tokens);
  }
  meta.last_model_usage = {.estimated = !is_told,
                           .leaf_id = session_.tree.active_leaf(),
                           .turn_id = turn_.id,
                           .input_tokens = meta.last_context_tokens,
                           .output_tokens = usage.output_tokens,
                           .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                           .context_window = context_window(config)};
  session_.emit(kernel::Usage{
      .tokens = usage,
      .catalog_model_id = config.catalog_model_id,
      .is_subagent = config.is_subagent,
      .context_tokens = meta.last_context_tokens,
      .context_window = context_window(config),
      .compaction_threshold =
          config.compaction.enabled ? std::optional(effective_threshold(config)) : std::nullopt,
      .session_cost = meta.cost_known ? std::optional(meta.cost_usd) : std::nullopt});
}

void ModelRounds::watch_cache(const ModelReply& reply) {
  if (!reply.usage || !reply.usage->cached_tokens_available) return;
  const auto found = session_.prompt_cache.observe(
      session_.instructions, session_.tools.catalog().specs(), reply.usage->cached_tokens);
  if (!found) return;
  log_line(fill_in("brask-kernel CacheBreak session={} round={} prev={} curr={} drop={} reason={}",
                   session_.id, round_, found->previous, found->current,
                   found->previous - found->current, found->reason));
  session_.emit(
      kernel::CacheBroken{session_.meta.turn, found->previous, found->current, found->reason});
}

}  // namespace brask
