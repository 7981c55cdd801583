#include "agent/turn/kernel_session.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "agent/history/context_size.h"
#include "agent/history/find_cut.h"
#include "agent/history/fold_outputs.h"
#include "agent/history/image_budget.h"
#include "agent/history/summary_text.h"
#include "agent/turn/summarize.h"
#include "agent/turn/tool_output.h"
#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "models/wire/pricing.h"

namespace brask {

namespace {

constexpr std::uint64_t kMostRounds = 128;
constexpr std::size_t kMostImages = 20;

DisplayHint hint(std::string role, std::string_view text,
                 std::optional<std::string> tool = std::nullopt) {
  return {std::move(role), std::string(first_characters(text, 120)), std::move(tool)};
}

SessionHeader header_of(const AgentMode& mode, const KernelPorts& ports) {
  return {.workspace_hint = to_utf8(ports.workspace->root_path().native()), .preset_id = mode.id};
}

}  // namespace

KernelSession::KernelSession(std::filesystem::path directory, std::string session_id,
                             AgentMode mode, CorvaleConfig config, KernelPorts ports)
    : directory_(std::move(directory)),
      id_(std::move(session_id)),
      ports_(std::move(ports)),
      mode_(std::move(mode)),
      config_(std::move(config)),
      tree_(SessionTree::open(directory_ / "session.jsonl", header_of(mode_, ports_))),
      meta_(SessionMeta::load(directory_)) {
  // The counters may be older than the history.
  std::set<std::string_view> turns;
  for (const SessionEntry* entry : tree_.active_branch()) {
    if (entry->turn_id) turns.insert(*entry->turn_id);
  }
  meta_.turn = std::max<std::uint64_t>(meta_.turn, turns.size());
  meta_.session_id = id_;
  tools_.offer(mode_scope_, mode_.tools);
}

void KernelSession::set_config(CorvaleConfig config) {
  const bool other = config.provider != config_.provider || config.model != config_.model;
  config_ = std::move(config);
  if (other) tree_.append(ModelSwitch{config_.provider, config_.model});
}

void KernelSession::set_mode(AgentMode mode) {
  if (mode.id != mode_.id) tree_.append(ModeSwitch{mode_.id, mode.id});
  mode_ = std::move(mode);
  tools_.offer(mode_scope_, mode_.tools);
}

TurnOutcome KernelSession::run(TurnInput input, std::uint64_t epoch) {
  for (;;) {
    const Turn turn = next_turn(input.turn_id);
    TurnOutcome outcome = run_turn(turn, epoch, [&] { return run_rounds(turn, input); });
    if (outcome.status != TerminalStatus::completed) return outcome;
    auto next = queue_->pop_follow_up(epoch);
    if (!next) return outcome;
    input = {.text = std::move(next->text), .images = std::move(next->images)};
  }
}

TurnOutcome KernelSession::compact(const std::string& turn_id, std::uint64_t epoch) {
  Turn turn = next_turn(turn_id);
  turn.is_compaction = true;
  return run_turn(turn, epoch, [&] {
    run_compaction(turn, CompactionTrigger::manual,
                   size_of(items_to_send(turn), meta_.compaction_usage));
    return TurnOutcome();
  });
}

KernelSession::Turn KernelSession::next_turn(std::string_view id) const {
  const std::uint64_t number = meta_.turn + 1;
  if (!is_blank(id)) return {std::string(trim(id)), number};
  return {"turn_" + std::to_string(number) + "_" + new_uuid().substr(0, 8), number};
}

TurnOutcome KernelSession::run_turn(const Turn& turn, std::uint64_t epoch,
                                    const std::function<TurnOutcome()>& work) {
  const CancelToken token = queue_->begin_turn(epoch);
  TurnOutcome outcome = TurnOutcome::cancelled();
  if (!token.cancelled()) {
    meta_.turn = turn.number;
    if (!turn.is_compaction) queue_->open_steering();
    emit(kernel::TurnStarted{turn.id, turn.number, turn.is_compaction});
    try {
      const UseToken use(token);
      outcome = work();
    } catch (const Cancelled&) {
      // Of this turn, or of all the task does: its next wait will tell.
    } catch (const std::exception& error) {
      outcome = TurnOutcome::error(error.what());
    }
  }
  end_turn(turn, outcome);
  return outcome;
}

TurnOutcome KernelSession::run_rounds(const Turn& turn, const TurnInput& input) {
  std::filesystem::remove(TurnReceipt::path(directory_, turn.id));
  capture(turn, CheckpointPort::Boundary::before_turn);
  append_user(turn, input.text, input.images, "user input");
  TurnBatchTracker tracker;
  for (std::uint64_t round = 1;; ++round) {
    throw_if_cancelled();
    if (auto limit = reached_limit(round)) return *std::move(limit);
    ReplyDigest reply;
    try {
      reply = ask_model(turn, round);
    } catch (const ModelError& error) {
      return {error.is_context_overflow() ? TerminalStatus::context_full : TerminalStatus::error,
              error.what()};
    }
    for (Json& item : reply.items) {
      append_item(turn, std::move(item), hint("assistant", reply.text), "model response");
    }
    const auto seen = run_tools(turn, reply.calls);
    throw_if_cancelled();
    if (inject_steering(turn)) {
      tracker = {};
    } else if (reply.calls.empty()) {
      return {TerminalStatus::completed, std::move(reply.text)};
    } else if (const auto advice = tracker.observe(seen)) {
      intervene(turn, *advice);
    }
  }
}

std::optional<TurnOutcome> KernelSession::reached_limit(std::uint64_t round) const {
  const std::uint64_t most_rounds = config_.max_turns.value_or(kMostRounds);
  if (round > most_rounds) {
    return TurnOutcome{TerminalStatus::stopped_max_turns,
                       "reached max rounds (" + std::to_string(most_rounds) + ")"};
  }
  if (config_.max_cost_usd && meta_.cost_known && meta_.cost_usd >= *config_.max_cost_usd) {
    std::array<char, 128> text;
    std::snprintf(text.data(), text.size(), "cost $%.4f reached max_cost_usd $%.4f", meta_.cost_usd,
                  *config_.max_cost_usd);
    return TurnOutcome{TerminalStatus::stopped_max_cost, text.data()};
  }
  return std::nullopt;
}

ReplyDigest KernelSession::ask_model(const Turn& turn, std::uint64_t round) {
  constexpr std::uint64_t kNearlyFull = 85;  // percent
  const std::uint64_t threshold = effective_threshold(config_);
  WireItems items = items_to_send(turn);
  std::uint64_t size = size_of(items, meta_.compaction_usage);
  if (size >= threshold && make_room(turn, size)) {
    items = items_to_send(turn);
    size = size_of(items);
  }
  if (size * 100 >= threshold * kNearlyFull) fold_outputs(items);
  emit(kernel::RoundStarted{turn.id, config_.model, round});
  std::optional<ModelError> too_long;
  try {
    return send(turn, round, items);
  } catch (const ModelError& error) {
    if (!error.is_context_overflow()) throw;
    too_long = error;
  }
  bool is_shorter = false;
  try {
    is_shorter = run_compaction(turn, CompactionTrigger::overflow, size_of(items));
  } catch (const std::exception&) {  // an event has told why
  }
  if (!is_shorter) throw *too_long;
  return send(turn, round, items_to_send(turn));
}

ReplyDigest KernelSession::send(const Turn& turn, std::uint64_t round, const WireItems& items) {
  const ModelRequest request{
      .config = config_,
      .instructions = mode_.system_prompt,
      .input = items,
      .tools = tools_.catalog().specs(),
      .session_id = id_,
      .rejected = &rejected_,
      .on_event = [this](const StreamEvent& event) { emit(event); },
      .on_retry = [this](const ModelRetry& retry) { emit(kernel::AttemptSuperseded{retry}); }};
  const ModelReply reply = call_model(request);
  count(reply);
  note_usage(turn, request, reply.usage.value_or(ReplyUsage()));
  watch_cache(round, reply);
  return wire_format(config_.provider).digest(reply, config_.keep_reasoning_items);
}

// The conversation as it is now. Images are seen in their own turn only.
ModelContext KernelSession::visible_context(const Turn& turn) const {
  ModelContext context = tree_.active_context(config_.provider);
  std::size_t earlier = context.items.size();
  while (earlier > 0 && context.origins[earlier - 1] &&
         context.origins[earlier - 1]->turn_id == turn.id) {
    --earlier;
  }
  downgrade_historical_images(std::span(context.items).first(earlier), config_.provider);
  return context;
}

WireItems KernelSession::items_to_send(const Turn& turn) {
  WireItems items = visible_context(turn).items;
  // Services refuse a conversation with unanswered calls, and a crash may have left some.
  wire_format(config_.provider)
      .pair_calls(items,
                  "[harness] this tool may have run before interruption; its result was not "
                  "saved. Inspect the workspace before deciding whether to run it again.");
  // What was folded once stays so: a service finds in its cache only what begins in the same way.
  std::uint64_t& cutoff = meta_.epistemic_decay_cutoff;
  if (cutoff > items.size()) cutoff = 0;  // the history is another one
  fold_aged_tool_outputs(items, cutoff);
  enforce_image_budget(items, config_, mode_.system_prompt, tools_.catalog().specs());
  return items;
}

std::uint64_t KernelSession::size_of(const WireItems& items,
                                     const std::optional<CompactionUsageCheckpoint>& last) const {
  return estimate_context_tokens({.config = config_,
                                  .instructions = mode_.system_prompt,
                                  .input = items,
                                  .tools = tools_.catalog().specs()},
                                 last);
}

// Makes some room in a request without losing anything that was said.
void KernelSession::fold_outputs(WireItems& items) {
  constexpr std::size_t kRecentItems = 8;
  std::uint64_t& cutoff = meta_.epistemic_decay_cutoff;
  if (items.size() <= cutoff + kRecentItems) return;
  const std::size_t limit = items.size() - kRecentItems;
  const FoldedOutputs folded = fold_aged_tool_outputs(items, limit);
  if (folded.outputs == 0) return;
  cutoff = limit;
  meta_.epistemic_decay_folds += folded.outputs;
  emit(kernel::Notice{"[harness] epistemic_decay_folded outputs=" + std::to_string(folded.outputs) +
                      " chars_reclaimed=" + std::to_string(folded.characters) +
                      " cutoff=" + std::to_string(limit)});
}

void KernelSession::CompactionBackoff::failed() {
  constexpr std::chrono::seconds kLongest(300);
  until = after(std::min(std::chrono::seconds(5) * (1 << std::min(failures, 6u)), kLongest));
  ++failures;
}

// Whether it has changed the conversation, which has that size and is full.
bool KernelSession::make_room(const Turn& turn, std::uint64_t size) {
  if (!config_.compaction.enabled || Clock::now() < compaction_backoff_.until) return false;
  try {
    if (!run_compaction(turn, CompactionTrigger::threshold, size)) return false;
  } catch (const std::exception&) {  // an event has told why
    compaction_backoff_.failed();
    return false;
  }
  // Where even the summary is too long, another one in every round would help nobody.
  if (meta_.last_context_tokens >= effective_threshold(config_)) {
    compaction_backoff_.failed();
  } else {
    compaction_backoff_ = {};
  }
  return true;
}

// Has the older part of the conversation summed up, and goes on with the summary and the rest.
// False when there is nothing to sum up. Throws when it fails, and nothing has changed then;
// events tell of either end.
bool KernelSession::run_compaction(const Turn& turn, CompactionTrigger trigger,
                                   std::uint64_t tokens_before) {
  const ModelContext context = visible_context(turn);
  std::uint64_t keep = recent_tokens_to_keep(config_);
  if (trigger != CompactionTrigger::threshold) {
    std::uint64_t all = 0;
    for (const Json& item : context.items) all += estimate_item_tokens(item, config_.provider);
    keep = std::min(keep, all / 2);
  }
  const auto end = find_cut(context, config_.provider, keep);
  if (!end && trigger != CompactionTrigger::manual) return false;

  CompactionReceipt receipt{.id = "cmp_" + new_hex_id(),
                            .trigger = std::string(to_word(trigger)),
                            .context_window = context_window(config_),
                            .turn_index = turn.number - 1};
  emit(kernel::CompactionStarted{receipt.id, trigger, tokens_before, receipt.context_window});
  try {
    if (!end) throw Failure("Not enough compressible history");
    replace_by_summary(turn, context, *end, {.tokens_before = tokens_before, .receipt = receipt});
    return true;
  } catch (const Cancelled&) {
    emit(kernel::CompactionFailed{receipt.id, "cancelled by user"});
    throw;
  } catch (const std::exception& error) {
    emit(kernel::CompactionFailed{receipt.id, error.what()});
    throw;
  }
}

// What stands before `end`.
void KernelSession::replace_by_summary(const Turn& turn, const ModelContext& context,
                                       std::size_t end, CompactionCut cut) {
  const auto start = Clock::now();
  CompactionReceipt& receipt = *cut.receipt;
  emit(kernel::CompactionProgress{receipt.id, "summarizing"});
  const WireItems older(context.items.begin() + (context.summary ? 1 : 0),
                        context.items.begin() + end);
  cut.summary = trim(summarize({.config = config_,
                                .conversation = serialize_for_summary(older, config_.provider),
                                .previous_summary = context.summary.value_or(""),
                                .session_id = id_,
                                .rejected = &rejected_,
                                .on_reply = [this](const ModelReply& reply) { count(reply); }}));

  const auto size_when_sent = [&](WireItems items) {
    enforce_image_budget(items, config_, mode_.system_prompt, tools_.catalog().specs());
    return size_of(items);
  };
  if (end < context.items.size()) cut.kept_from_entry_id = context.origins[end]->id;
  cut.compaction_manifest = tree_.prepare_compaction_manifest(cut.kept_from_entry_id);
  cut.archive_ref = cut.compaction_manifest->archive_ref.text();

  WireItems left = {summary_item(config_.provider, cut.summary, cut.compaction_manifest)};
  left.insert(left.end(), context.items.begin() + end, context.items.end());
  receipt.tokens_after = size_when_sent(std::move(left));
  if (receipt.tokens_after >= std::min(cut.tokens_before, size_when_sent(context.items))) {
    throw Failure("Summary would not reduce context; original history preserved");
  }
  throw_if_cancelled();
  const CancelShield shield;
  emit(kernel::CompactionProgress{receipt.id, "persisting"});
  receipt.duration_ms =
      std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  tree_.append(cut, turn.id);

  // From here on it can't fail any more.
  prompt_cache_ = {};
  meta_.compaction_usage.reset();
  meta_.last_model_usage.reset();
  meta_.epistemic_decay_cutoff = 0;
  meta_.last_context_tokens = receipt.tokens_after;
  save_meta();
  emit(kernel::CompactionCompleted{.receipt = receipt,
                                   .summary = cut.summary,
                                   .count = tree_.compactions().size(),
                                   .tokens_before = cut.tokens_before});
}

void KernelSession::count(const ModelReply& reply) {
  const ReplyUsage usage = reply.usage.value_or(ReplyUsage());
  ++meta_.model_calls;
  meta_.input_tokens += usage.input_tokens;
  meta_.cached_tokens += usage.cached_tokens;
  meta_.cache_write_tokens += usage.cache_write_tokens;
  meta_.output_tokens += usage.output_tokens;
  meta_.reasoning_tokens += usage.reasoning_tokens;
  meta_.model_latency_s += reply.elapsed_secs;
  meta_.throttle_waits += reply.throttle_waits;
  meta_.throttle_wait_s += reply.throttle_wait_s;
  const auto cost = compute_cost_usd(config_.model, config_.pricing_per_token, usage);
  meta_.cost_usd += cost.value_or(0);
  meta_.cost_known = meta_.cost_known && cost;
}

void KernelSession::note_usage(const Turn& turn, const ModelRequest& request,
                               const ReplyUsage& usage) {
  const bool is_told = usage.input_tokens != 0;
  if (is_told) meta_.compaction_usage = CompactionUsageCheckpoint::of(request, usage.input_tokens);
  meta_.last_context_tokens =
      is_told ? usage.input_tokens : estimate_context_tokens(request, meta_.compaction_usage);
  meta_.last_model_usage = {.estimated = !is_told,
                            .leaf_id = tree_.active_leaf(),
                            .turn_id = turn.id,
                            .input_tokens = meta_.last_context_tokens,
                            .output_tokens = usage.output_tokens,
                            .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
                            .context_window = config_.context_window};
  const std::string model = config_.metadata_value("catalog_model_id");
  emit(kernel::Usage{.tokens = usage,
                     .catalog_model_id = model.empty() ? std::nullopt : std::optional(model),
                     .is_subagent = config_.metadata_value("is_subagent") == "true",
                     .context_tokens = meta_.last_context_tokens,
                     .context_window = config_.context_window,
                     .compaction_threshold = config_.compaction.enabled
                                                 ? std::optional(effective_threshold(config_))
                                                 : std::nullopt});
}

void KernelSession::watch_cache(std::uint64_t round, const ModelReply& reply) {
  if (!reply.usage || !reply.usage->cached_tokens_available) return;
  const auto found = prompt_cache_.observe(mode_.system_prompt, tools_.catalog().specs(),
                                           reply.usage->cached_tokens);
  if (!found) return;
  log_line("brask-kernel CacheBreak session=" + id_ + " round=" + std::to_string(round) +
           " prev=" + std::to_string(found->previous) + " curr=" + std::to_string(found->current) +
           " drop=" + std::to_string(found->previous - found->current) +
           " reason=" + found->reason);
}

std::vector<BatchObservation> KernelSession::run_tools(
    const Turn& turn, const std::vector<ExtractedToolCall>& calls) {
  std::vector<BatchObservation> seen;
  if (calls.empty()) return seen;
  // All results of a round together shall not fill the context.
  std::size_t limit = config_.tool_output_max_chars;
  if (calls.size() > 2) {
    limit = std::min(limit, std::max<std::size_t>(2048, 2 * limit / calls.size()));
  }
  std::vector<Json> images;
  std::string shown_by;
  const auto keep = [&](const ExtractedToolCall& call, ToolResult result) {
    ToolOutput& output = result.output;
    seen.push_back(std::move(result.observation));
    if (const auto cut = bound_tool_output(output, limit, directory_)) {
      ++meta_.tool_output_truncations;
      meta_.tool_output_chars_saved += cut->original_characters - cut->kept_characters;
    }
    append_item(turn, wire_format(config_.provider).tool_result(call.id, output.text),
                hint("tool", output.text, call.name), "tool result for " + call.id,
                std::move(result.facts));
    if (!result.finished) return;
    const bool failed = is_failure(output);
    ++meta_.tool_calls;
    meta_.tool_errors += failed;
    meta_.bash_calls += call.name == "bash" || call.name == "ExecCommand";
    meta_.tool_latency_ms_total += result.finished->duration_ms;
    if (!failed && !output.images.empty() && images.size() < kMostImages) {
      const std::size_t more = std::min(output.images.size(), kMostImages - images.size());
      images.insert(images.end(), output.images.begin(), output.images.begin() + more);
      shown_by += (shown_by.empty() ? "" : ", ") + call.name;
    }
    kernel::ToolFinished finished = *std::move(result.finished);
    if (failed && finished.how == kernel::ToolFinished::How::completed) {
      finished.how = kernel::ToolFinished::How::failed;
    }
    finished.text = std::move(output.text);
    finished.result = std::move(output.structured);
    emit(std::move(finished));
  };
  run_tool_calls(calls, {id_, directory_, turn.id, config_, tools_.catalog(), ports_}, keep);
  if (images.empty()) return seen;
  meta_.images += images.size();
  append_user(turn,
              "[Tool visual attachment: " + std::to_string(images.size()) + " image(s) from " +
                  shown_by +
                  ". Inspect directly; historical images will be downgraded automatically on "
                  "later turns.]",
              images, "tool visual attachment");
  return seen;
}

// Tells a model that doesn't get on.
void KernelSession::intervene(const Turn& turn, const std::string& advice) {
  ++meta_.loop_interventions;
  emit(kernel::Notice{"[harness] loop_intervention count=" +
                      std::to_string(meta_.loop_interventions)});
  append_item(
      turn,
      wire_format(config_.provider).user_message({{{"type", "input_text"}, {"text", advice}}}),
      hint("user", "[batch-feedback]"), "batch feedback");
}

// Whether there was any.
bool KernelSession::inject_steering(const Turn& turn) {
  const auto inputs = queue_->drain_steering();
  for (const QueuedInput& input : inputs) {
    append_user(turn, input.text, input.images, "steering");
    emit(kernel::SteeringInjected{input.id, input.text});
  }
  return !inputs.empty();
}

void KernelSession::end_turn(const Turn& turn, const TurnOutcome& outcome) {
  const CancelShield shield;
  if (!turn.is_compaction) queue_->close_steering(outcome.status == TerminalStatus::completed);
  meta_.status = to_word(outcome.status);
  meta_.finish_summary = outcome.text;
  meta_.elapsed_s = std::max(0.0, SessionMeta::now() - meta_.t0);
  save_meta();
  try {
    TurnReceipt::of(id_, turn.id, outcome).save(directory_);
    if (!turn.is_compaction) capture(turn, CheckpointPort::Boundary::after_turn);
  } catch (const std::exception& error) {
    // The history has the turn; what's missing only helps to find its way back sooner.
    emit(kernel::Notice{std::string("Failed to save how the turn ended: ") + error.what()});
  }
  emit(kernel::TurnFinished{turn.id, std::string(to_word(outcome.status)), outcome.text});
}

void KernelSession::save_meta() {
  try {
    meta_.save(directory_);
  } catch (const std::exception& error) {
    emit(kernel::Notice{std::string("Failed to save the counters: ") + error.what()});
  }
}

void KernelSession::capture(const Turn& turn, CheckpointPort::Boundary boundary) {
  if (!ports_.checkpoints) return;
  if (const auto id = ports_.checkpoints->capture_boundary(id_, turn.id, turn.number, boundary)) {
    tree_.append(CheckpointRef{*id, boundary}, turn.id);
  }
}

void KernelSession::append_item(const Turn& turn, Json item, DisplayHint hint,
                                const std::string& what, std::optional<FactReceipt> facts) {
  try {
    tree_.append(WireItem{config_.provider, std::move(item), std::move(hint), std::move(facts)},
                 turn.id);
  } catch (const SessionTreeError& error) {
    throw Failure("Failed to persist " + what + ": " + error.what());
  }
}

void KernelSession::append_user(const Turn& turn, const std::string& text,
                                const std::vector<Json>& images, const std::string& what) {
  std::vector<Json> parts;
  if (!text.empty() || images.empty()) parts.push_back({{"type", "input_text"}, {"text", text}});
  parts.insert(parts.end(), images.begin(), images.end());
  append_item(turn, wire_format(config_.provider).user_message(parts), hint("user", text), what);
}

}  // namespace brask
