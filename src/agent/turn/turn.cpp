#include "agent/turn/turn.h"

#include <algorithm>
#include <cstdio>
#include <ranges>

#include "agent/engine_session.h"
#include "agent/history/context_size.h"
#include "agent/turn/answer_calls.h"
#include "agent/turn/known_tools.h"
#include "agent/turn/late_words.h"
#include "agent/turn/request_items.h"
#include "agent/turn/turn_lock.h"
#include "agent/turn/written_call.h"
#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::uint64_t kMostRounds = 128;
constexpr int kMostFutileRounds = 10;
constexpr const char* kLastRound =
    "[harness] This is your last round: no tool runs any more. Answer now with all that you have "
    "found, and name what is still open.";

std::uint64_t most_rounds(const EngineSettings& config) {
  return config.max_turns.value_or(kMostRounds);
}

std::string id_of(const TurnInput& input, std::uint64_t number) {
  if (!is_blank(input.turn_id)) return std::string(trim(input.turn_id));
  return "turn_" + std::to_string(number) + "_" + new_uuid().substr(0, 8);
}

}  // namespace

Turn::Turn(SessionCore& session, TurnInput input)
    : session_(session),
      input_(std::move(input)),
      laps_(input_.laps),
      log_{session, id_of(input_, session.meta.turn + 1), session.meta.turn + 1} {}

TurnOutcome Turn::run(std::uint64_t epoch) {
  return run(epoch, [this] {
    End end = hear();
    while (!end) end = run_round();
    return *std::move(end);
  });
}

TurnOutcome Turn::compact(std::uint64_t epoch) {
  is_compaction_ = true;
  return run(epoch, [this] {
    const auto size = size_of(session_, items_to_send(session_), session_.meta.compaction_usage);
    Compaction(log_).run(CompactionTrigger::manual, size);
    return TurnOutcome();
  });
}

TurnOutcome Turn::run(std::uint64_t epoch, const std::function<TurnOutcome()>& work) {
  const CancelToken token = session_.queue->begin_turn(epoch);
  TurnOutcome outcome = TurnOutcome::cancelled();
  std::optional<FileLock> alone;
  if (!token.cancelled() || is_stopped()) {
    try {
      const UseToken use(token);
      laps_.end("earlier turns and the mode");
      alone = wait_for_turn(session_.directory);
      laps_.end("another window");
      {
        const CancelShield shield;
        begin();
      }
      laps_.end("the history");
      outcome = work();
    } catch (const Cancelled&) {
      // If the whole task was cancelled, and not just this turn, its next wait throws again.
    } catch (const std::exception& error) {
      outcome = TurnOutcome::error(error.what());
    }
  }
  finish(outcome, alone.has_value());
  return outcome;
}

// For a turn that was cancelled before the model heard of it: whether the user has stopped it. Then
// what he has said goes into the chat, as his next words may refer to it. When the session ends
// instead, it is kept, and the turn begins another time.
bool Turn::is_stopped() const { return !is_compaction_ && !session_.accepted.has(log_.id); }

void Turn::begin() {
  session_.catch_up();
  std::filesystem::remove(TurnReceipt::path(session_.directory, log_.id));
  session_.note_choices();
  notice_ = waited_in_vain();
  take_left_answer();
  note_left_inputs();
  kernel::TurnStarted started{log_.id, 0, is_compaction_, notice_};
  session_.extensions.restore(session_.tree);
  SessionMeta& meta = session_.meta;
  const auto& turns = session_.ports.turns;
  const auto place = turns ? turns->begin(started, session_.tree) : std::nullopt;
  started.turn = log_.number = meta.turn = place.value_or(meta.turn) + 1;
  if (!session_.config.is_subagent) *session_.ports.turn_tokens = 0;
  session_.write_instructions();
  if (!is_compaction_) session_.queue->open_steering();
  session_.emit(std::move(started));
}

// What there is to say when the turn before hasn't done its work, and ended after the user has written
// his message. Of earlier ones the turn before has heard, and the model still reads that. A turn of
// which nobody has noted the end was cut off.
std::string Turn::waited_in_vain() const {
  const std::uint64_t written = input_.written_at;
  if (written == 0) return "";
  const auto branch = session_.tree.active_branch();
  for (const SessionEntry* entry : std::views::reverse(branch)) {
    if (!entry->turn_id || *entry->turn_id == log_.id || !entry->kind.as<WireItem>()) continue;
    const auto end = read_turn_receipt(session_.directory, session_.id, *entry->turn_id);
    if (!end) return told_late("was cut off", std::max(entry->timestamp_ms, written), written);
    if (end->ended_at_ms <= written) return "";
    if (end->error) return told_late("has failed", end->ended_at_ms, written);
    const bool is_done = end->status == to_word(TerminalStatus::completed);
    return is_done ? "" : told_late("was stopped", end->ended_at_ms, written);
  }
  return "";
}

// What the user has read of an answer in whose middle the program was killed.
void Turn::take_left_answer() {
  const EngineSession place(session_.directory);
  if (auto left = left_answer(place, session_.tree)) {
    const std::string turn = left->turn_id.value();
    session_.tree.append(std::move(left->kind), turn);
    TurnLog{session_, turn}.append_feedback("[harness]",
                                            "[harness] The program ended in the middle of this "
                                            "answer. The user has read no more of it.");
  }
  forget_left_answer(place);
}

// What was said to a process that has died before it could answer, or to a turn that has failed.
void Turn::note_left_inputs() {
  session_.accepted.take_left([&](const TurnInput& input) {
    const auto branch = session_.tree.active_branch();
    // The turn may have begun, and got no further than its checkpoint.
    const bool is_known = std::ranges::any_of(branch, [&](const SessionEntry* entry) {
      return entry->turn_id == input.turn_id && entry->kind.as<WireItem>();
    });
    if (is_known || input.turn_id == log_.id) return true;
    const auto& will_begin = session_.ports.will_begin;
    if (will_begin && will_begin(input.turn_id)) return false;
    TurnLog{session_, input.turn_id}.append_input(input.text, input.images, "user input");
    return true;
  });
}

// Has the model told what the user says, with what extensions add.
Turn::End Turn::hear() {
  const AgentMode& mode = session_.mode;
  std::optional<std::vector<std::string>> conversation;
  const auto said = [&]() -> const std::vector<std::string>& {
    if (!conversation) {
      conversation.emplace();
      for (const Json& item : visible_context(session_).items) {
        conversation->push_back(text_of_item(item));
      }
    }
    return *conversation;
  };
  const auto holds = [&](std::string_view text) {
    return std::ranges::any_of(
        said(), [&](const std::string& item) { return item.find(text) != std::string::npos; });
  };
  const auto helper_limits = [of_mode = mode.helper_limits, late = session_.late_limit] {
    auto all = of_mode ? of_mode() : ExtensionRuntime::Extensions();
    all.insert(all.begin(), late);
    return all;
  };
  BeforeTurnCtx start{.session_id = session_.id,
                      .turn_id = log_.id,
                      .mode_id = mode.id,
                      .input = input_.text,
                      .is_news = input_.is_news,
                      .is_awaited = input_.is_awaited,
                      .turn_number = log_.number,
                      .only_reads = mode.only_reads,
                      .wants_instructions = mode.wants_instructions,
                      .helpers = mode.helpers,
                      .helper_limits = helper_limits,
                      .all_tools = &session_.tools,
                      .holds = holds,
                      .said = said,
                      .extra_context = {notice_}};
  try {
    throw_if_cancelled();
    session_.extensions.before_turn(start, session_.tools, laps_);
  } catch (const Cancelled&) {
    if (is_stopped()) keep_input(start.extra_context);
    throw;
  }
  if (start.abort_reason) {
    return TurnOutcome{TerminalStatus::aborted, *std::move(start.abort_reason)};
  }
  start.extra_context.push_back(session_.extensions.news());
  start.extra_context.push_back(tell_tools(session_.tree, session_.tools, mode.id));
  keep_input(start.extra_context);
  return std::nullopt;
}

// Somebody may go back to before a turn that was stopped, so each has its first checkpoint. One
// that begins again, since the program was killed before any answer, does so only once: what the
// user has said may have been the reason.
void Turn::keep_input(const std::vector<std::string>& context) {
  const CancelShield shield;
  checkpoints_.start();
  if (begins_again()) {
    for (const std::string& news : context) {
      if (!is_blank(news)) log_.append_feedback("[harness]", news);
    }
    session_.accepted.remove(log_.id);
  } else {
    session_.accepted.begin(log_.id);
    log_.append_input(input_.text, input_.images, "user input", context);
  }
  is_kept_ = true;
}

// Whether the last that the history has is what was said for this turn.
bool Turn::begins_again() const {
  const auto branch = session_.tree.active_branch();
  const auto last = std::find_if(branch.rbegin(), branch.rend(), [](const SessionEntry* entry) {
    return entry->kind.as<WireItem>() != nullptr;
  });
  return last != branch.rend() && (*last)->turn_id == log_.id;
}

// Asks the model, and does what it wants.
Turn::End Turn::run_round() {
  throw_if_cancelled();
  session_.await_rests();
  if (++round_ > 1) {
    const std::string news = session_.extensions.news();
    if (!news.empty()) log_.append_feedback("[harness]", news);
  }
  if (End limit = reached_limit()) return limit;
  // Whoever has asked a helper gets nothing but its last words.
  const bool is_last_word =
      session_.config.is_subagent && round_ > 1 && round_ == most_rounds(session_.config);
  if (is_last_word) log_.append_feedback("[harness]", kLastRound);
  ReplyDigest reply;
  if (round_ == 1) tell_delay();
  try {
    reply = model_.ask(round_);
  } catch (const TokensUsedUp&) {
    return reached_limit();
  } catch (const ModelError& error) {
    // The user hears of it when images of the message that he has just sent are left out.
    const bool are_users = round_ == 1 && !input_.images.empty();
    if (!are_users && model_.goes_on_without_images(error)) return std::nullopt;
    if (are_users && refuses_new_images(session_, error)) {
      note_refused_images(log_, error);
      return TurnOutcome::error(error.what() +
                                std::string("\n\nThe model doesn't see the images of this message, "
                                            "and the chat goes on without them."));
    }
    return TurnOutcome{
        error.is_context_overflow() ? TerminalStatus::context_full : TerminalStatus::error,
        error.what()};
  }
  checkpoints_.finish_start();
  session_.accepted.remove(log_.id);
  const std::size_t images = input_.images.size();
  if (round_ == 1) unseen_images_ = images - std::min(images, model_.shown_images());
  if (reply.calls.empty() && is_blank(reply.text)) return heard_nothing();
  was_empty_ = false;
  for (Json& item : reply.items) {
    log_.append_item(std::move(item), display_hint("assistant", reply.text), "model response");
  }
  model_.forget_answer();
  if (reply.calls.empty() && !is_last_word &&
      is_call_in_words(reply.text, session_.tools.catalog())) {
    return heard_call_in_words(std::move(reply.text));
  }
  if (reply.calls.empty() && is_work() && model_.was_refused()) {
    return TurnOutcome::error(std::move(reply.text));
  }
  if (reply.calls.empty()) return settle(std::move(reply.text));
  if (!is_last_word) return call_tools(reply.calls);
  if (is_blank(reply.text)) return std::nullopt;
  return TurnOutcome{TerminalStatus::stopped_max_turns, std::move(reply.text)};
}

void Turn::tell_delay() {
  constexpr auto kLong = std::chrono::seconds(1);
  laps_.end("tools and checkpoint");
  if (const std::string delay = laps_.told(kLong); !delay.empty()) {
    log_warning("agent",
                fill_in("Turn {} of {} has asked its model after {}", log_.id, session_.id, delay));
  }
}

Turn::End Turn::reached_limit() const {
  const EngineSettings& config = session_.config;
  const SessionMeta& meta = session_.meta;
  const std::uint64_t most = most_rounds(config);
  if (round_ > most) {
    session_.emit(kernel::RoundsUsedUp{log_.id, most});
    return TurnOutcome{TerminalStatus::stopped_max_turns,
                       "reached max rounds (" + std::to_string(most) + ")"};
  }
  if (log_.has_used_up_tokens()) {
    return TurnOutcome{
        TerminalStatus::stopped_max_cost,
        fill_in("the turn has used {} tokens, and max_turn_tokens is {}",
                static_cast<std::uint64_t>(*session_.ports.turn_tokens), *config.max_turn_tokens)};
  }
  if (config.max_cost_usd && meta.cost_known && meta.cost_usd >= *config.max_cost_usd) {
    std::array<char, 128> text;
    std::snprintf(text.data(), text.size(), "cost $%.4f reached max_cost_usd $%.4f", meta.cost_usd,
                  *config.max_cost_usd);
    return TurnOutcome{TerminalStatus::stopped_max_cost, text.data()};
  }
  return std::nullopt;
}

Turn::End Turn::heard_nothing() {
  if (inject_steering()) return std::nullopt;
  if (std::exchange(was_empty_, true)) {
    if (model_.asks_another("it has answered nothing")) return std::nullopt;
    return TurnOutcome::error("The model has answered nothing, also when it was asked again");
  }
  log_.append_feedback("[harness]",
                       "[harness] Your last answer was empty. Go on, or say what has come of it.");
  return std::nullopt;
}

// Whether a program or another agent waits for the answer, and would take it for a sign that the
// work is done.
bool Turn::is_work() const { return input_.is_awaited || session_.config.is_subagent; }

// The first time the model is told, and the second time the user.
Turn::End Turn::heard_call_in_words(std::string answer) {
  if (std::exchange(was_call_in_words_, true)) {
    model_.add_to_answer(answer,
                         "[The model has written the call of a tool into its answer, and nothing "
                         "was run. Its server may not be set up for tools.]");
    if (is_work()) return TurnOutcome::error(std::move(answer));
    return settle(std::move(answer));
  }
  log_.append_feedback("[harness]",
                       "[harness] Nothing was run: the call of a tool stands in your answer as "
                       "text. Call the tool itself, or say what has come of your work.");
  return std::nullopt;
}

Turn::End Turn::call_tools(const std::vector<ExtractedToolCall>& calls) {
  was_call_in_words_ = false;
  const auto seen = answer_calls(log_, calls);
  keep_states();
  throw_if_cancelled();
  SessionMeta& meta = session_.meta;
  const bool is_futile = std::ranges::none_of(seen, &BatchObservation::reached_tool);
  futile_rounds_ = is_futile ? futile_rounds_ + 1 : 0;
  if (!inject_steering()) {
    if (futile_rounds_ == kMostFutileRounds) {
      return TurnOutcome::error(
          fill_in("The turn got nowhere: {} answers in a row had only tool calls that can't be run",
                  futile_rounds_));
    }
    const auto advice = tracker_.observe(seen);
    if (tracker_.is_stuck()) {
      return TurnOutcome::error(
          "The turn got nowhere: the model makes the same call again and again, though the answer "
          "is always the same. Tell it how to go on, or choose another model.");
    }
    if (advice) {
      ++meta.loop_interventions;
      session_.emit(kernel::Notice{"[harness] loop_intervention count=" +
                                   std::to_string(meta.loop_interventions)});
      log_.append_feedback("[batch-feedback]", *advice);
    }
  }
  if (session_.mode.on_its_own && session_.config.status_line) {
    const std::string line = status_line(meta, context_window(session_.config));
    session_.emit(kernel::Notice{line});
    log_.append_note(line, line);
  }
  return std::nullopt;
}

// The turn ends with this answer, unless the user or an extension has more to say.
Turn::End Turn::settle(std::string answer) {
  futile_rounds_ = 0;
  keep_states();
  throw_if_cancelled();
  if (inject_steering()) return std::nullopt;
  auto decision = ask_extensions(answer);
  throw_if_cancelled();  // else an extension objects whose check was cut short
  if (inject_steering(decision.kind == SettlementDecision::Kind::accept)) return std::nullopt;
  switch (decision.kind) {
    case SettlementDecision::Kind::accept:
      if (!decision.text.empty()) model_.add_to_answer(answer, decision.text);
      if (const std::string note = note_on_window(); !note.empty()) {
        model_.add_to_answer(answer, note);
      }
      if (unseen_images_ > 0) {
        model_.add_to_answer(
            answer,
            fill_in("[The model has not seen the first {} of the {} images of your message: "
                    "together they are too large for one request. Send them in a message "
                    "of their own.]",
                    unseen_images_, input_.images.size()));
      }
      return TurnOutcome{TerminalStatus::completed, std::move(answer)};
    case SettlementDecision::Kind::reject:
      return TurnOutcome{TerminalStatus::aborted, std::move(decision.text)};
    case SettlementDecision::Kind::go_on:
      log_.append_feedback("[verify-feedback]", decision.text);
      tracker_ = {};
      return std::nullopt;
  }
}

// For the user, below the first answer of a chat: where prompt and tools fill the window, the model
// forgets soon.
std::string Turn::note_on_window() const {
  const EngineSettings& config = session_.config;
  const std::string& other = session_.mode.for_small_windows;
  if (log_.number != 1 || input_.is_awaited || config.is_subagent || other.empty()) return "";
  const std::uint64_t window = context_window(config);
  const std::uint64_t left = WindowShares(config, size_of(session_, {})).conversation;
  if (left >= window / 3) return "";
  return fill_in(
      "[This mode leaves {} of the {} tokens of `{}` for the chat, so the model soon forgets what "
      "was said. The mode \"{}\" fits into this window.]",
      left, window, config.model, other);
}

SettlementDecision Turn::ask_extensions(const std::string& answer) {
  const auto run_tool = [&](const ExtractedToolCall& call) { return run_own_call(log_, call); };
  const auto keep = [&](std::string_view extension, Json state) {
    log_.append(ExtensionState{std::string(extension), std::move(state)});
  };
  return session_.extensions.after_turn(
      {log_.id, answer, round_, session_.tools.catalog(), run_tool, keep});
}

// Whether there was any.
bool Turn::inject_steering(bool may_end) {
  const auto inputs = session_.queue->drain_steering(may_end);
  steer(inputs);
  if (inputs.empty()) return false;
  tracker_ = {};
  futile_rounds_ = 0;
  return true;
}

void Turn::steer(const DualInputQueue::Inputs& inputs) {
  for (const QueuedInput& input : inputs) session_.accepted.leave(input.id);
  for (const QueuedInput& input : inputs) {
    log_.append_input(input.text, input.images, "steering");
    session_.extensions.on_steering(input.text);
    session_.accepted.remove(input.id);
    session_.emit(kernel::SteeringInjected{input.id, input.text});
  }
}

// What extensions have to know again.
void Turn::keep_states() {
  const CancelShield shield;
  for (ExtensionState& state : session_.extensions.new_states()) log_.append(std::move(state));
}

void Turn::finish(const TurnOutcome& outcome, bool has_begun) {
  const CancelShield shield;
  model_.forget_answer();
  // Where another process has deleted the session nothing must come back.
  const bool is_there = std::filesystem::exists(EngineSession(session_.directory).history());
  const bool is_kept = is_there && has_begun;
  if (has_begun) {
    // What the user has said to a turn that was stopped or has failed is left for the next one.
    const auto unread = session_.queue->close_steering();
    if (is_there) session_.attempt("persist steering", [&] { steer(unread); });
    SessionMeta& meta = session_.meta;
    meta.status = to_word(outcome.status);
    meta.finish_summary = outcome.text;
    meta.elapsed_s = std::max(0.0, SessionMeta::now() - meta.t0);
  }
  if (is_kept) {
    session_.attempt("keep the state of extensions", [&] { keep_states(); });
    session_.save_meta();
  }
  // When it was cancelled before it began its input stays where it is: whoever has cancelled it
  // knows what for.
  if (is_kept_) {
    session_.accepted.remove(log_.id);
  } else if (outcome.status == TerminalStatus::error) {
    session_.accepted.leave(log_.id);
  } else if (outcome.status != TerminalStatus::cancelled) {
    session_.accepted.remove(log_.id);
  }
  if (is_kept && session_.mode.on_its_own) {
    session_.attempt("tell of the end of the turn",
                     [&] { session_.extensions.on_turn_end(items_to_send(session_)); });
  }
  const TurnReceipt receipt = TurnReceipt::of(session_.id, log_.id, outcome);
  // Nothing is lost if that fails: the history has the turn.
  if (is_there) {
    session_.attempt("save terminal turn receipt", [&] { receipt.save(session_.directory); });
  }
  if (session_.ports.turns && is_kept) session_.ports.turns->end(receipt, session_.tree);
  const auto& checkpoints = session_.ports.checkpoints;
  const bool is_captured = checkpoints && is_kept && !is_compaction_;
  // The last checkpoint of a large workspace takes its time, so the end of the turn is told before
  // it is made.
  const auto coming = is_captured ? checkpoints->announce(session_.id) : nullptr;
  session_.emit(
      kernel::TurnFinished{log_.id, std::string(to_word(outcome.status)), outcome.text, has_begun});
  // Commands that were stopped may still change files. The user needn't wait for them, but the last
  // checkpoint has to. A helper makes none: that of the agent whom it helps has its changes.
  if (!session_.config.is_subagent) session_.await_rests();
  if (!is_captured) return;
  attempt("agent", "No checkpoint at the end of " + log_.id, [&] { checkpoints_.capture_end(); });
}

}  // namespace brask
