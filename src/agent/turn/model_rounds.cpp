// How a session asks its model, and how extensions rewrite the conversation before.
#include <algorithm>

#include "agent/history/context_size.h"
#include "agent/turn/kernel_session.h"
#include "agent/turn/request_items.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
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

}  // namespace

// Where a model can't be asked, those that stand in for it are, until the end of the turn.
ReplyDigest KernelSession::ask_model(const SessionTurn& turn, std::uint64_t round) {
  for (;;) {
    try {
      return ask_this_model(turn, round);
    } catch (const ModelError& error) {
      if (!has_spoken_ && drop_refused_seals(core_, error)) continue;
      if (error.is_context_overflow() || !move_to_stand_in(error)) throw;
    }
  }
}

bool KernelSession::move_to_stand_in(const ModelError& error) {
  EngineSettings& config = core_.config;
  const std::string former = config.model;
  if (!config.move_to_stand_in()) return false;
  if (!config.context_window) config.context_window = context_window(config);
  note_choices();
  if (std::exchange(has_spoken_, false)) {
    emit(kernel::AttemptSuperseded{{.error = error.what(),
                                    .kind = "stream",
                                    .attempt = config.stream_max_retries + 1,
                                    .most_attempts = config.stream_max_retries + 1}});
  }
  emit(kernel::ModelReplaced{former, config.model, error.what()});
  return true;
}

ReplyDigest KernelSession::ask_this_model(const SessionTurn& turn, std::uint64_t round) {
  constexpr std::uint64_t kNearlyFull = 85;  // percent
  const std::uint64_t threshold = effective_threshold(core_.config);
  WireItems items = items_to_send(core_);
  std::uint64_t size = size_of(core_, items, core_.meta.compaction_usage);
  const bool makes_room_itself =
      mode_.on_its_own && !mode_.is_compacted && !core_.ports.workspace->is_remote();
  if (size >= threshold && !makes_room_itself && compaction_.make_room(turn, size)) {
    items = items_to_send(core_);
    size = size_of(core_, items);
  }
  if (size * 100 >= threshold * kNearlyFull) fold_outputs(core_, items);
  emit(kernel::RoundStarted{turn.id, core_.config.model, round});
  std::optional<ModelError> too_long;
  try {
    return send(turn, round, items);
  } catch (const ModelError& error) {
    if (!error.is_context_overflow()) throw;
    too_long = error;
  }
  bool is_shorter = false;
  try {
    is_shorter = compaction_.run(turn, CompactionTrigger::overflow, size_of(core_, items));
  } catch (const std::exception&) {  // an event has told why
  }
  if (!is_shorter) throw *too_long;
  return send(turn, round, items_to_send(core_));
}

// With what extensions make of the items. Where the service refuses that, they hear of it, and
// have another try.
ReplyDigest KernelSession::send(const SessionTurn& turn, std::uint64_t round, WireItems items) {
  const std::string leaf = core_.tree.active_leaf();
  const bool edited = edit(turn, round, items);
  try {
    return send_as_is(turn, round, items);
  } catch (const ModelError& error) {
    const bool refused = error.status / 100 == 4 && !error.is_context_overflow();
    if (!edited || !refused) throw;
    if (core_.tree.active_leaf() != leaf) core_.tree.switch_branch(leaf);
    note_refused_edit(turn, error);
  }
  items = items_to_send(core_);
  edit(turn, round, items);
  return send_as_is(turn, round, items);
}

bool KernelSession::edit(const SessionTurn& turn, std::uint64_t round, WireItems& items) {
  const auto keep = [&](bool is_edit) {
    replace_history(turn, items);
    core_.meta.transcript_edits += is_edit;
  };
  const bool edited =
      core_.extensions.transform_context({core_.id, turn.id, core_.config, round, items, keep});
  if (!edited) return false;
  keep_to_image_budget(core_, items, 0);
  return true;
}

// On a branch of its own, which begins where the items are other ones. The old one stays.
void KernelSession::replace_history(const SessionTurn& turn, const WireItems& items) {
  const ModelContext context = visible_context(core_);
  const WireItems before = items_to_send(core_);
  std::size_t same = std::ranges::mismatch(before, items).in1 - before.begin();
  if (same < before.size()) {
    // Only where an item has an entry of its own can another branch begin, and only behind the last
    // compaction: what was summed up would come back.
    if (before.size() != context.items.size() || context.summary) same = 0;
    while (same > 0 && !context.origins[same]) --same;
    const auto branch = core_.tree.active_branch();
    core_.tree.switch_branch(same > 0 ? *context.origins[same]->parent_id : branch.front()->id);
  }
  for (; same < items.size(); ++same) {
    const Json& item = items[same];
    core_.append_item(turn, item,
                      display_hint(is_of_model(item) ? "assistant" : "user", text_of_item(item)),
                      "an edited conversation");
  }
  core_.prompt_cache = {};
  core_.meta.forget_context();
}

void KernelSession::note_refused_edit(const SessionTurn& turn, const ModelError& error) {
  core_.extensions.on_branch_switch(core_.tree.active_leaf());
  append_note(turn,
              fill_in("[harness] the API rejected your edited transcript (HTTP {}: {}). Rolled "
                      "back to the last good transcript.",
                      error.status, error.message),
              "rolled back rejected transcript edit");
}

// A remark of our own, which stays in the history.
void KernelSession::append_note(const SessionTurn& turn, const std::string& text,
                                std::string_view shown) {
  WireItems notes;
  wire_format(core_.config.provider).append_note(notes, core_.config.model, text);
  for (Json& note : notes) {
    core_.append_item(turn, std::move(note), display_hint("developer", shown), "a remark");
  }
}

ReplyDigest KernelSession::send_as_is(const SessionTurn& turn, std::uint64_t round,
                                      const WireItems& items) {
  ModelRequest request = core_.request(items);
  request.rejected = &core_.rejected;
  request.on_send = core_.tracer();
  request.on_broken_off = [&](const ModelReply& told) { core_.count(turn, told); };
  has_spoken_ = false;
  request.on_event = [this](const StreamEvent& event) {
    has_spoken_ |= event.kind != StreamEvent::Kind::waiting;
    if (event.kind != StreamEvent::Kind::completed) emit(event);
  };
  request.on_retry = [this](const ModelRetry& retry) {
    has_spoken_ = false;
    emit(kernel::AttemptSuperseded{retry});
  };
  const ModelReply reply = call_model(request);
  ReplyDigest digest =
      wire_format(core_.config.provider).digest(reply, core_.config.keep_reasoning_items);
  // The model hears itself why a call of a tool wasn't run.
  if (const std::string note = note_on_end(reply); !note.empty() && digest.calls.empty()) {
    add_to_answer(digest.text, note);
  }
  emit(StreamEvent{.kind = StreamEvent::Kind::completed});
  core_.count(turn, reply);
  note_usage(turn, request, reply.usage.value_or(ReplyUsage()));
  watch_cache(round, reply);
  return digest;
}

void KernelSession::note_usage(const SessionTurn& turn, const ModelRequest& request,
                               const ReplyUsage& usage) {
  const EngineSettings& config = core_.config;
  SessionMeta& meta = core_.meta;
  const bool is_told = usage.input_tokens != 0;
  if (is_told) meta.compaction_usage = CompactionUsageCheckpoint::of(request, usage.input_tokens);
  meta.last_context_tokens =
      is_told ? usage.input_tokens : estimate_context_tokens(request, meta.compaction_usage);
  meta.last_model_usage = {.estimated = !is_told,
                           .leaf_id = core_.tree.active_leaf(),
                           .turn_id = turn.id,
                           .input_tokens = meta.last_context_tokens,
                           .output_tokens = usage.output_tokens,
                           .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                           .context_window = config.context_window};
  emit(kernel::Usage{
      .tokens = usage,
      .catalog_model_id = config.catalog_model_id,
      .is_subagent = config.is_subagent,
      .context_tokens = meta.last_context_tokens,
      .context_window = config.context_window,
      .compaction_threshold =
          config.compaction.enabled ? std::optional(effective_threshold(config)) : std::nullopt,
      .session_cost = meta.cost_known ? std::optional(meta.cost_usd) : std::nullopt});
}

void KernelSession::watch_cache(std::uint64_t round, const ModelReply& reply) {
  if (!reply.usage || !reply.usage->cached_tokens_available) return;
  const auto found = core_.prompt_cache.observe(core_.instructions, core_.tools.catalog().specs(),
                                                reply.usage->cached_tokens);
  if (!found) return;
  log_line(fill_in("brask-kernel CacheBreak session={} round={} prev={} curr={} drop={} reason={}",
                   core_.id, round, found->previous, found->current,
                   found->previous - found->current, found->reason));
  emit(kernel::CacheBroken{core_.meta.turn, found->previous, found->current, found->reason});
}

}  // namespace brask
