#include "agent/turn/kernel_session.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "agent/history/context_size.h"
#include "agent/history/fold_outputs.h"
#include "agent/history/image_budget.h"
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

std::string turn_id_of(const TurnInput& input, std::uint64_t number) {
  if (!is_blank(input.turn_id)) return std::string(trim(input.turn_id));
  return "turn_" + std::to_string(number) + "_" + new_uuid().substr(0, 8);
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
      tools_(mode_.tools),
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
}

void KernelSession::set_config(CorvaleConfig config) {
  const bool other = config.provider != config_.provider || config.model != config_.model;
  config_ = std::move(config);
  if (other) tree_.append(ModelSwitch{config_.provider, config_.model});
}

void KernelSession::set_mode(AgentMode mode) {
  ToolSet tools(mode.tools);
  if (mode.id != mode_.id) tree_.append(ModeSwitch{mode_.id, mode.id});
  mode_ = std::move(mode);
  tools_ = std::move(tools);
}

TurnOutcome KernelSession::run(TurnInput input, std::uint64_t epoch) {
  for (;;) {
    TurnOutcome outcome = run_turn(input, epoch);
    if (outcome.status != TerminalStatus::completed) return outcome;
    auto next = queue_->pop_follow_up(epoch);
    if (!next) return outcome;
    input = {.text = std::move(next->text), .images = std::move(next->images)};
  }
}

TurnOutcome KernelSession::run_turn(const TurnInput& input, std::uint64_t epoch) {
  const CancelToken token = queue_->begin_turn(epoch);
  const Turn turn{turn_id_of(input, meta_.turn + 1), meta_.turn + 1};
  TurnOutcome outcome = TurnOutcome::cancelled();
  if (!token.cancelled()) {
    meta_.turn = turn.number;
    queue_->open_steering();
    emit(kernel::TurnStarted{turn.id, turn.number});
    try {
      const UseToken use(token);
      outcome = run_rounds(turn, input);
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
  const WireFormat& format = wire_format(config_.provider);
  WireItems items = tree_.active_wire_items(config_.provider);
  // Services refuse a conversation with unanswered calls, and a crash may have left some.
  format.pair_calls(items,
                    "[harness] this tool may have run before interruption; its result was not "
                    "saved. Inspect the workspace before deciding whether to run it again.");
  if (round == 1) earlier_items_ = items.size() - 1;
  downgrade_historical_images(std::span(items).first(std::min(earlier_items_, items.size())),
                              config_.provider);
  const ModelRequest request{
      .config = config_,
      .instructions = mode_.system_prompt,
      .input = items,
      .tools = tools_.specs(),
      .session_id = id_,
      .rejected = &rejected_,
      .on_event = [this](const StreamEvent& event) { emit(event); },
      .on_retry = [this](const ModelRetry& retry) { emit(kernel::AttemptSuperseded{retry}); }};
  fold_outputs(items, request);
  enforce_image_budget(items, config_, mode_.system_prompt, tools_.specs());
  emit(kernel::RoundStarted{turn.id, config_.model, round});
  const ModelReply reply = call_model(request);
  count(turn, request, reply);
  watch_cache(round, reply);
  return format.digest(reply, config_.keep_reasoning_items);
}

// Makes room in a request with these items, when it is nearly full. What was folded once
// stays so: a service finds in its cache only what begins in the same way.
void KernelSession::fold_outputs(WireItems& items, const ModelRequest& request) {
  constexpr std::size_t kRecentItems = 8;
  constexpr std::uint64_t kNearlyFull = 85;  // percent
  std::uint64_t& cutoff = meta_.epistemic_decay_cutoff;
  if (cutoff > items.size()) cutoff = 0;  // the history is another one
  fold_aged_tool_outputs(items, cutoff);
  if (items.size() <= cutoff + kRecentItems) return;
  const std::uint64_t size = estimate_context_tokens(request, meta_.compaction_usage);
  if (size * 100 < effective_threshold(config_) * kNearlyFull) return;
  const std::size_t limit = items.size() - kRecentItems;
  const FoldedOutputs folded = fold_aged_tool_outputs(items, limit);
  if (folded.outputs == 0) return;
  cutoff = limit;
  meta_.epistemic_decay_folds += folded.outputs;
  emit(kernel::Notice{"[harness] epistemic_decay_folded outputs=" + std::to_string(folded.outputs) +
                      " chars_reclaimed=" + std::to_string(folded.characters) +
                      " cutoff=" + std::to_string(limit)});
}

void KernelSession::count(const Turn& turn, const ModelRequest& request, const ModelReply& reply) {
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
                     .context_window = config_.context_window});
}

void KernelSession::watch_cache(std::uint64_t round, const ModelReply& reply) {
  if (!reply.usage || !reply.usage->cached_tokens_available) return;
  const auto found =
      prompt_cache_.observe(mode_.system_prompt, tools_.specs(), reply.usage->cached_tokens);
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
    seen.push_back(observe_call(call, output, tools_, config_));
    if (const auto cut = bound_tool_output(output, limit, directory_)) {
      ++meta_.tool_output_truncations;
      meta_.tool_output_chars_saved += cut->original_characters - cut->kept_characters;
    }
    append_item(turn, wire_format(config_.provider).tool_result(call.id, output.text),
                hint("tool", output.text, call.name), "tool result for " + call.id);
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
  run_tool_calls(calls, {id_, directory_, turn.id, config_, tools_, ports_}, keep);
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
  queue_->close_steering(outcome.status == TerminalStatus::completed);
  meta_.status = to_word(outcome.status);
  meta_.finish_summary = outcome.text;
  meta_.elapsed_s = std::max(0.0, SessionMeta::now() - meta_.t0);
  try {
    TurnReceipt::of(id_, turn.id, outcome).save(directory_);
    meta_.save(directory_);
    capture(turn, CheckpointPort::Boundary::after_turn);
  } catch (const std::exception& error) {
    // The history has the turn; what's missing only helps to find its way back sooner.
    emit(kernel::Notice{std::string("Failed to save how the turn ended: ") + error.what()});
  }
  emit(kernel::TurnFinished{turn.id, std::string(to_word(outcome.status)), outcome.text});
}

void KernelSession::capture(const Turn& turn, CheckpointPort::Boundary boundary) {
  if (!ports_.checkpoints) return;
  if (const auto id = ports_.checkpoints->capture_boundary(id_, turn.id, turn.number, boundary)) {
    tree_.append(CheckpointRef{*id, boundary}, turn.id);
  }
}

void KernelSession::append_item(const Turn& turn, Json item, DisplayHint hint,
                                const std::string& what) {
  try {
    tree_.append(WireItem{config_.provider, std::move(item), std::move(hint)}, turn.id);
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
