#include "agent/turn/kernel_session.h"

#include <algorithm>
#include <cstdio>
#include <system_error>

#include "agent/history/context_size.h"
#include "agent/turn/known_tools.h"
#include "agent/turn/request_items.h"
#include "agent/turn/tool_output.h"
#include "agent/workspace/shell.h"
#include "base/crypto/random.h"
#include "base/files/private_directory.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::uint64_t kMostRounds = 128;
constexpr std::size_t kMostImages = 20;
constexpr int kMostFutileRounds = 10;
constexpr std::string_view kLastRound =
    "[harness] This is your last round: no tool runs any more. Answer now with all that you have "
    "found, and name what is still open.";

std::uint64_t most_rounds(const EngineSettings& config) {
  return config.max_turns.value_or(kMostRounds);
}

SessionTree open_history(const std::filesystem::path& directory, const AgentMode& mode,
                         const KernelPorts& ports) {
  make_private_directory(directory);
  std::filesystem::create_directories(directory / ".state");
  const std::string workspace = to_utf8(ports.workspace->root().text);
  return SessionTree::open(directory / "session.jsonl",
                           {.workspace_hint = workspace, .preset_id = mode.id});
}

std::filesystem::path turn_lock(const std::filesystem::path& directory) {
  return directory / ".state" / "turn.lock";
}

// Among all processes one turn goes on at a time. Whoever waits for its end is next, so that one
// with many turns doesn't go on before him again and again. He is passed when he doesn't move: his
// process may have been stopped.
FileLock wait_for_turn(const std::filesystem::path& directory) {
  constexpr std::chrono::seconds kPatience(10);
  const auto next =
      within(kPatience, [&] { return FileLock::acquire(directory / ".state" / "turn.next.lock"); });
  return FileLock::acquire(turn_lock(directory));
}

class LateGuard final : public KernelExtension {
 public:
  explicit LateGuard(LateLimit limit) : limit_(std::move(limit)) {}

  std::string_view id() const override { return "brask.late_guard"; }
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view call,
                                    const Json& arguments) override {
    const auto limit = *limit_->lock();
    return limit ? limit->before_tool_call(tool, call, arguments) : ToolCallDecision();
  }

 private:
  const LateLimit limit_;
};

}  // namespace

std::optional<FileLock> KernelSession::try_lock(const std::filesystem::path& directory) {
  return FileLock::try_acquire(turn_lock(directory));
}

KernelSession::KernelSession(std::filesystem::path directory, std::string session_id,
                             AgentMode mode, EngineSettings config, KernelPorts ports,
                             const ExtensionRuntime::Extensions& extensions)
    : core_{.directory = directory,
            .id = std::move(session_id),
            .ports = ports,
            .config = std::move(config),
            .tree = open_history(directory, mode, ports)},
      accepted_(directory),
      host_extensions_(extensions),
      noted_mode_(mode.id),
      noted_model_(core_.config.provider, core_.config.model) {
  core_.meta = load_counters(core_.directory, core_.id, core_.tree);
  core_.extensions.mount(ToolSet::new_scope(), {std::make_shared<LateGuard>(late_limit_)}, place(),
                         core_.tools);
  if (!mode.on_its_own) {
    core_.extensions.mount(host_scope_, host_extensions_, place(), core_.tools);
  }
  mode_.on_its_own = mode.on_its_own;
  set_mode(std::move(mode));
}

KernelSession::~KernelSession() {
  core_.extensions.unmount(mode_scope_, core_.tools);
  core_.extensions.unmount(host_scope_, core_.tools);
}

ExtensionMountCtx KernelSession::place() const {
  return {.session_id = core_.id,
          .session_dir = core_.directory,
          .config = core_.config,
          .ports = core_.ports};
}

// The new mode is there before the old one goes, so that there is always a whole one.
void KernelSession::set_mode(AgentMode mode) {
  if (mode.id == mode_.id && mode.settings == mode_.settings) return;
  const ToolSet::Scope scope = ToolSet::new_scope();
  core_.tools.offer(scope, mode.tools);
  try {
    core_.extensions.mount(scope, mode.extensions, place(), core_.tools);
  } catch (...) {
    core_.tools.offer(scope, {});
    throw;
  }
  const ToolSet::Scope old = std::exchange(mode_scope_, scope);
  core_.extensions.unmount(old, core_.tools);
  core_.tools.offer(old, {});
  if (mode.on_its_own && !mode_.on_its_own) core_.extensions.unmount(host_scope_, core_.tools);
  if (!mode.on_its_own && mode_.on_its_own) {
    core_.extensions.mount(host_scope_, host_extensions_, place(), core_.tools);
  }
  if (!mode_.id.empty() && mode.id != mode_.id) emit(kernel::PresetSwitched{mode_.id, mode.id});
  core_.mode = mode.id;
  mode_ = std::move(mode);
}

TurnOutcome KernelSession::run(TurnInput input, std::uint64_t epoch) {
  for (;;) {
    SessionTurn turn = next_turn(input.turn_id, false);
    if (input.is_follow_up) turn.follow_up = input.text;
    TurnOutcome outcome = run_turn(
        std::move(turn), epoch, [&](const SessionTurn& begun) { return run_rounds(begun, input); });
    if (input.is_follow_up && outcome.status != TerminalStatus::cancelled) {
      accepted_.remove(input.turn_id);
    }
    if (outcome.status != TerminalStatus::completed) return outcome;
    auto next = queue_->pop_follow_up(epoch);
    if (!next) return outcome;
    input = {.text = std::move(next->text),
             .images = std::move(next->images),
             .turn_id = std::move(next->id),
             .is_follow_up = true};
  }
}

TurnOutcome KernelSession::compact(const std::string& turn_id, std::uint64_t epoch) {
  return run_turn(next_turn(turn_id, true), epoch, [&](const SessionTurn& turn) {
    const std::uint64_t size = size_of(core_, items_to_send(core_), core_.meta.compaction_usage);
    compaction_.run(turn, CompactionTrigger::manual, size);
    return TurnOutcome();
  });
}

SessionTurn KernelSession::next_turn(std::string_view id, bool is_compaction) const {
  const std::uint64_t number = core_.meta.turn + 1;
  if (!is_blank(id)) return {std::string(trim(id)), number, is_compaction};
  return {"turn_" + std::to_string(number) + "_" + new_uuid().substr(0, 8), number, is_compaction};
}

TurnOutcome KernelSession::run_turn(SessionTurn turn, std::uint64_t epoch, const Rounds& work) {
  const CancelToken token = queue_->begin_turn(epoch);
  TurnOutcome outcome = TurnOutcome::cancelled();
  std::optional<FileLock> alone;
  if (!token.cancelled() || is_stopped(turn)) {
    try {
      const UseToken use(token);
      alone = wait_for_turn(core_.directory);
      {
        const CancelShield shield;
        begin(turn);
      }
      outcome = work(turn);
    } catch (const Cancelled&) {
      // Of this turn, or of all the task does: its next wait will tell.
    } catch (const std::exception& error) {
      outcome = TurnOutcome::error(error.what());
    }
  }
  end_turn(turn, outcome, alone.has_value());
  return outcome;
}

// Whether a turn that was cancelled before the model heard of it was so by the user. What he has
// said is in the chat then, and his next words may mean it. When the session ends instead, his
// words are kept, and the turn begins another time.
bool KernelSession::is_stopped(const SessionTurn& turn) const {
  return !turn.is_compaction && !accepted_.has(turn.id);
}

void KernelSession::begin(SessionTurn& turn) {
  read_history();
  std::filesystem::remove(TurnReceipt::path(core_.directory, turn.id));
  note_choices();
  note_left_inputs(turn);
  kernel::TurnStarted started{turn.id, 0, turn.is_compaction, turn.follow_up};
  core_.extensions.restore(core_.tree);
  const auto place =
      core_.ports.turns ? core_.ports.turns->begin(started, core_.tree) : std::nullopt;
  started.turn = turn.number = core_.meta.turn = place.value_or(core_.meta.turn) + 1;
  turn.tokens_before = core_.meta.all_tokens();
  write_instructions();
  if (!turn.is_compaction) queue_->open_steering();
  emit(std::move(started));
}

// Others may have gone on with the conversation.
void KernelSession::read_history() {
  if (core_.tree.catch_up()) core_.meta = load_counters(core_.directory, core_.id, core_.tree);
}

void KernelSession::switch_branch(const std::string& entry_id, std::string_view summary) {
  const auto alone = try_lock(core_.directory);
  if (!alone) throw Failure("Cannot switch branch while session is busy");
  read_history();
  core_.tree.switch_branch(entry_id, summary);
  core_.extensions.on_branch_switch(core_.tree.active_leaf());
  write_instructions();
  core_.prompt_cache = {};
  SessionMeta& meta = core_.meta;
  meta.forget_context();
  meta.last_context_tokens = size_of(core_, core_.tree.active_context(core_.config.provider).items);
  core_.save_meta();
  emit(kernel::BranchSwitched{core_.tree.active_leaf()});
}

// What the user has chosen since the last turn.
void KernelSession::note_choices() {
  const std::pair model(core_.config.provider, core_.config.model);
  if (mode_.id != noted_mode_) core_.tree.append(ModeSwitch{noted_mode_, mode_.id});
  if (model != noted_model_) {
    core_.tree.append(ModelSwitch{model.first, model.second});
    core_.prompt_cache = {};
  }
  noted_mode_ = mode_.id;
  noted_model_ = model;
}

// What was said to a process that has died before it could answer.
void KernelSession::note_left_inputs(const SessionTurn& turn) {
  accepted_.take_left([&](const TurnInput& input) {
    const auto branch = core_.tree.active_branch();
    // The turn may have begun, and got no further than its checkpoint.
    const bool is_known = std::ranges::any_of(branch, [&](const SessionEntry* entry) {
      return entry->turn_id == input.turn_id && entry->kind.as<WireItem>();
    });
    if (is_known || input.turn_id == turn.id) return true;
    const auto& will_begin = core_.ports.will_begin;
    if (will_begin && will_begin(input.turn_id)) return false;
    append_input({.id = input.turn_id}, input.text, input.images, "user input");
    return true;
  });
}

void KernelSession::write_instructions() {
  core_.instructions = core_.extensions.extend(mode_.system_prompt);
  if (!core_.tools.catalog().find("ExecCommand")) return;
  core_.instructions +=
      "\n\n" + exec_shell_hint(core_.ports.workspace->is_remote(), core_.config.shell_executable);
}

// Has the model told what the user says, with what extensions add. Gives why the turn can't go on.
std::optional<TurnOutcome> KernelSession::hear(const SessionTurn& turn, const TurnInput& input) {
  std::optional<WireItems> conversation;
  const auto holds = [&](std::string_view text) {
    if (!conversation) conversation = visible_context(core_).items;
    return std::ranges::any_of(*conversation, [&](const Json& item) {
      return text_of_item(item).find(text) != std::string::npos;
    });
  };
  const auto helper_limits = [of_mode = mode_.helper_limits, late = late_limit_] {
    auto all = of_mode ? of_mode() : ExtensionRuntime::Extensions();
    all.insert(all.begin(), std::make_shared<LateGuard>(late));
    return all;
  };
  BeforeTurnCtx start{.session_id = core_.id,
                      .turn_id = turn.id,
                      .mode_id = mode_.id,
                      .input = input.text,
                      .is_news = input.is_news,
                      .is_awaited = input.is_awaited,
                      .turn_number = turn.number,
                      .only_reads = mode_.only_reads,
                      .wants_instructions = mode_.wants_instructions,
                      .helpers = mode_.helpers,
                      .helper_limits = helper_limits,
                      .all_tools = &core_.tools,
                      .holds = holds};
  const auto keep = [&] {
    const CancelShield shield;
    start_checkpoint(turn);
    append_input(turn, input.text, input.images, "user input", start.extra_context);
    accepted_.remove(turn.id);
  };
  try {
    throw_if_cancelled();
    core_.extensions.before_turn(start, core_.tools);
  } catch (const Cancelled&) {
    if (is_stopped(turn)) keep();
    throw;
  }
  if (start.abort_reason) {
    return TurnOutcome{TerminalStatus::aborted, *std::move(start.abort_reason)};
  }
  start.extra_context.push_back(core_.extensions.news());
  start.extra_context.push_back(tell_tools(core_.tree, core_.tools, mode_.id));
  keep();
  return std::nullopt;
}

TurnOutcome KernelSession::run_rounds(const SessionTurn& turn, const TurnInput& input) {
  if (auto refused = hear(turn, input)) return *std::move(refused);

  TurnBatchTracker tracker;
  int futile_rounds = 0;  // in a row, whose calls have reached no tool
  bool was_empty = false;
  ImageRefusal refusal;
  for (std::uint64_t round = 1;; ++round) {
    throw_if_cancelled();
    if (round > 1) hear_news(turn);
    if (auto limit = reached_limit(turn, round)) return *std::move(limit);
    // Whoever has asked a helper gets nothing but its last words.
    const bool is_last_word =
        core_.config.is_subagent && round > 1 && round == most_rounds(core_.config);
    if (is_last_word) append_feedback(turn, "[harness]", std::string(kLastRound));
    ReplyDigest reply;
    try {
      reply = ask_model(turn, round);
    } catch (const ModelError& error) {
      if (goes_on_without_images(turn, input, error, refusal)) continue;
      return {error.is_context_overflow() ? TerminalStatus::context_full : TerminalStatus::error,
              error.what()};
    }
    refusal = {};
    finish_checkpoint(turn);
    if (reply.calls.empty() && is_blank(reply.text)) {
      if (inject_steering(turn)) continue;
      if (std::exchange(was_empty, true)) {
        return TurnOutcome::error("The model has answered nothing, also when it was asked again");
      }
      append_feedback(turn, "[harness]",
                      "[harness] Your last answer was empty. Go on, or say what has come of it.");
      continue;
    }
    was_empty = false;
    for (Json& item : reply.items) {
      core_.append_item(turn, std::move(item), display_hint("assistant", reply.text),
                        "model response");
    }
    if (is_last_word && !reply.calls.empty()) {
      if (is_blank(reply.text)) continue;
      return {TerminalStatus::stopped_max_turns, std::move(reply.text)};
    }
    const auto seen = run_tools(turn, reply.calls);
    keep_states(turn);
    throw_if_cancelled();
    const bool is_futile =
        !reply.calls.empty() && std::ranges::none_of(seen, &BatchObservation::reached_tool);
    futile_rounds = is_futile ? futile_rounds + 1 : 0;
    if (inject_steering(turn)) {
      tracker = {};
      futile_rounds = 0;
    } else if (futile_rounds == kMostFutileRounds) {
      return TurnOutcome::error(
          fill_in("The turn got nowhere: {} answers in a row had only tool calls that can't be run",
                  futile_rounds));
    } else if (reply.calls.empty()) {
      auto end = settle(turn, round, reply.text);
      throw_if_cancelled();  // what extensions run ends then as well, and they may object to that
      if (inject_steering(turn)) {
        tracker = {};
        continue;
      }
      using enum SettlementDecision::Kind;
      if (end.kind == accept) {
        if (!end.text.empty()) add_to_answer(reply.text, end.text);
        return {TerminalStatus::completed, std::move(reply.text)};
      }
      if (end.kind == reject) return {TerminalStatus::aborted, std::move(end.text)};
      append_feedback(turn, "[verify-feedback]", end.text);
      tracker = {};
    } else if (const auto advice = tracker.observe(seen)) {
      ++core_.meta.loop_interventions;
      emit(kernel::Notice{"[harness] loop_intervention count=" +
                          std::to_string(core_.meta.loop_interventions)});
      append_feedback(turn, "[batch-feedback]", *advice);
    }
    if (mode_.on_its_own && core_.config.status_line && !reply.calls.empty()) tell_status(turn);
  }
}

bool KernelSession::goes_on_without_images(const SessionTurn& turn, const TurnInput& input,
                                           const ModelError& error, ImageRefusal& refusal) {
  std::string leaf = core_.tree.active_leaf();
  if (note_refused_images(core_, turn, error) && input.images.empty()) {
    // They come from tools or earlier turns.
    append_feedback(turn, "[harness]",
                    "[harness] The service has refused the images of this conversation, so you see "
                    "none of them. This model may take no images: go on without.");
    refusal = {std::move(leaf), core_.tree.active_leaf()};
    return true;
  }
  // It has refused the same without them: they may stay.
  if (refusal.noted == core_.tree.active_leaf()) core_.tree.switch_branch(refusal.before);
  return false;
}

// Below what the model has said, for the user.
void KernelSession::add_to_answer(std::string& answer, const std::string& note) const {
  const std::string text = (answer.empty() ? "" : "\n\n") + note;
  emit(StreamEvent{.kind = StreamEvent::Kind::text, .text = text});
  emit(StreamEvent{.kind = StreamEvent::Kind::item_finished});
  answer += text;
}

std::optional<TurnOutcome> KernelSession::reached_limit(const SessionTurn& turn,
                                                        std::uint64_t round) const {
  const EngineSettings& config = core_.config;
  const SessionMeta& meta = core_.meta;
  const std::uint64_t most = most_rounds(config);
  if (round > most) {
    emit(kernel::RoundsUsedUp{turn.id, most});
    return TurnOutcome{TerminalStatus::stopped_max_turns,
                       "reached max rounds (" + std::to_string(most) + ")"};
  }
  const std::uint64_t tokens = meta.all_tokens() - turn.tokens_before;
  if (config.max_turn_tokens && tokens >= *config.max_turn_tokens) {
    return TurnOutcome{TerminalStatus::stopped_max_cost,
                       fill_in("the turn has used {} tokens, and max_turn_tokens is {}", tokens,
                               *config.max_turn_tokens)};
  }
  if (config.max_cost_usd && meta.cost_known && meta.cost_usd >= *config.max_cost_usd) {
    std::array<char, 128> text;
    std::snprintf(text.data(), text.size(), "cost $%.4f reached max_cost_usd $%.4f", meta.cost_usd,
                  *config.max_cost_usd);
    return TurnOutcome{TerminalStatus::stopped_max_cost, text.data()};
  }
  return std::nullopt;
}

void KernelSession::tell_status(const SessionTurn& turn) {
  const std::string line = status_line(core_.meta, core_.config.context_window);
  emit(kernel::Notice{line});
  append_note(turn, line, line);
}

std::vector<BatchObservation> KernelSession::run_tools(
    const SessionTurn& turn, const std::vector<ExtractedToolCall>& calls) {
  std::vector<BatchObservation> seen;
  if (calls.empty()) return seen;
  SessionMeta& meta = core_.meta;
  // All results of a round together shall not fill the context.
  std::size_t limit = core_.config.tool_output_max_chars;
  if (calls.size() > 2) {
    limit = std::min(limit, std::max<std::size_t>(2048, 2 * limit / calls.size()));
  }
  std::vector<Json> images;
  std::string shown_by;
  const auto keep = [&](const ExtractedToolCall& call, ToolResult result) {
    ToolOutput& output = result.output;
    if (!result.is_interrupted) seen.push_back(std::move(result.observation));
    if (const auto cut = bound_tool_output(output, limit, core_.directory)) {
      ++meta.tool_output_truncations;
      meta.tool_output_chars_saved += cut->original_characters - cut->kept_characters;
      emit(
          kernel::Notice{fill_in("[harness] tool_output_truncated tool={} orig_chars={} "
                                 "kept_chars={}",
                                 call.name, cut->original_characters, cut->kept_characters)});
    }
    const bool failed = !result.finished || is_failure(output);
    const std::size_t shown =
        failed ? 0 : std::min(output.images.size(), kMostImages - images.size());
    if (!failed && shown < output.images.size()) {
      output.text += fill_in(
          "\n[{} of {} image(s) shown: there is room for {} at once. Ask for the others again.]",
          shown, output.images.size(), kMostImages);
    }
    DisplayHint hint = display_hint("tool", output.text, call.name);
    hint.failed = failed;
    core_.append_item(turn, wire_format(core_.config.provider).tool_result(call.id, output.text),
                      std::move(hint), "tool result for " + call.id, std::move(result.facts));
    if (result.is_interrupted) return;
    ++meta.tool_calls;
    meta.tool_errors += failed;
    if (!result.finished) return;  // it has reached no tool
    meta.bash_calls += call.name == "bash" || call.name == "ExecCommand";
    meta.tool_latency_ms_total += result.finished->duration_ms;
    if (shown > 0) {
      images.insert(images.end(), output.images.begin(),
                    output.images.begin() + static_cast<std::ptrdiff_t>(shown));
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
  run_tool_calls(calls, scope(turn), keep);
  if (images.empty()) return seen;
  const std::string count = std::to_string(images.size());
  meta.images += images.size();
  images.insert(images.begin(),
                text_part("[Tool visual attachment: " + count + " image(s) from " + shown_by +
                          ". Inspect directly; when there is no room for all images, the oldest "
                          "ones are left out.]"));
  core_.append_user(turn, images,
                    display_hint("user", "[tool visual attachment: " + count + " image(s)]"),
                    "tool visual attachment");
  return seen;
}

// Whether the turn may end with this reply.
SettlementDecision KernelSession::settle(const SessionTurn& turn, std::uint64_t round,
                                         const std::string& reply) {
  const auto run_tool = [&](const ExtractedToolCall& call) {
    OwnToolCall made;
    const UseToken use(queue_->until_steering());
    run_tool_calls({call}, scope(turn), [&](const ExtractedToolCall&, ToolResult result) {
      const ToolOutput& output = made.output = result.output;
      if (!result.finished) return;
      made.is_refused = result.finished->how == kernel::ToolFinished::How::rejected;
      if (is_failure(output)) result.finished->how = kernel::ToolFinished::How::failed;
      result.finished->text = output.text;
      result.finished->result = output.structured;
      emit(*std::move(result.finished));
    });
    made.is_left = CancelToken::current().cancelled();
    return made;
  };
  const auto keep = [&](std::string_view extension, Json state) {
    core_.tree.append(ExtensionState{std::string(extension), std::move(state)}, turn.id);
  };
  return core_.extensions.after_turn(
      {turn.id, reply, round, core_.tools.catalog(), run_tool, keep});
}

ToolCallScope KernelSession::scope(const SessionTurn& turn) const {
  return {.session_id = core_.id,
          .session_directory = core_.directory,
          .turn_id = turn.id,
          .turn_number = turn.number,
          .agent = mode_.id,
          .config = core_.config,
          .tools = core_.tools.catalog(),
          .extensions = core_.extensions,
          .ports = core_.ports};
}

// The program says something in the user's place.
void KernelSession::append_feedback(const SessionTurn& turn, const std::string& tag,
                                    const std::string& text) {
  const std::string what = tag == "[batch-feedback]" ? "batch feedback" : "verification feedback";
  core_.append_user(turn, {text_part(text)}, display_hint("user", tag), what);
}

void KernelSession::append_input(const SessionTurn& turn, const std::string& text,
                                 const std::vector<Json>& images, const std::string& what,
                                 const std::vector<std::string>& before) {
  std::vector<Json> parts;
  for (const std::string& context : before) {
    if (!is_blank(context)) parts.push_back(text_part(context));
  }
  if (!text.empty() || images.empty()) parts.push_back(text_part(text));
  parts.insert(parts.end(), images.begin(), images.end());
  UserFacts found = UserFacts::in(text);
  std::optional<FactReceipt> facts;
  if (!found.empty()) facts = std::move(found);
  core_.append_user(turn, parts, display_hint("user", text), what, std::move(facts));
}

void KernelSession::hear_news(const SessionTurn& turn) {
  const std::string news = core_.extensions.news();
  if (!news.empty()) append_feedback(turn, "[harness]", news);
}

// Whether there was any.
bool KernelSession::inject_steering(const SessionTurn& turn) {
  const auto inputs = queue_->drain_steering();
  for (const QueuedInput& input : inputs) steer(turn, input);
  return !inputs.empty();
}

void KernelSession::steer(const SessionTurn& turn, const QueuedInput& input) {
  append_input(turn, input.text, input.images, "steering");
  core_.extensions.on_steering(input.text);
  accepted_.remove(input.id);
  emit(kernel::SteeringInjected{input.id, input.text});
}

// The turn is over. What it didn't get to runs next. After a failure the next turn sees it, and
// only whoever cancels a turn takes that back as well.
void KernelSession::close_steering(const SessionTurn& turn, TerminalStatus status) {
  for (const QueuedInput& input : queue_->close_steering(status == TerminalStatus::completed)) {
    if (status == TerminalStatus::cancelled) {
      accepted_.remove(input.id);
      continue;
    }
    try {
      steer(turn, input);
    } catch (const std::exception& error) {
      emit(kernel::Notice{std::string("Failed to persist steering: ") + error.what()});
    }
  }
}

// What extensions have to know again.
void KernelSession::keep_states(const SessionTurn& turn) {
  const CancelShield shield;
  for (ExtensionState& state : core_.extensions.new_states()) {
    core_.tree.append(std::move(state), turn.id);
  }
}

void KernelSession::end_turn(const SessionTurn& turn, const TurnOutcome& outcome, bool has_begun) {
  const CancelShield shield;
  // Where another process has deleted the session nothing must come back.
  const bool is_there = std::filesystem::exists(core_.directory / "session.jsonl");
  if (has_begun) {
    if (!turn.is_compaction) {
      close_steering(turn, is_there ? outcome.status : TerminalStatus::cancelled);
    }
    try {
      if (is_there) keep_states(turn);
    } catch (const std::exception& error) {
      emit(kernel::Notice{std::string("Failed to keep the state of extensions: ") + error.what()});
    }
    core_.meta.status = to_word(outcome.status);
    core_.meta.finish_summary = outcome.text;
    core_.meta.elapsed_s = std::max(0.0, SessionMeta::now() - core_.meta.t0);
    if (is_there) core_.save_meta();
  }
  // One that was cancelled before it began is for whoever has cancelled it.
  if (outcome.status != TerminalStatus::cancelled) accepted_.remove(turn.id);
  try {
    if (is_there && has_begun && mode_.on_its_own) {
      core_.extensions.on_turn_end(items_to_send(core_));
    }
  } catch (const std::exception& error) {
    emit(kernel::Notice{std::string("Failed to tell of the end of the turn: ") + error.what()});
  }
  const TurnReceipt receipt = TurnReceipt::of(core_.id, turn.id, outcome);
  try {
    if (is_there) receipt.save(core_.directory);
  } catch (const std::exception& error) {
    // The history has the turn; what's missing only helps to find its way back sooner.
    emit(kernel::Notice{std::string("Failed to save terminal turn receipt: ") + error.what()});
  }
  if (core_.ports.turns && is_there && has_begun) core_.ports.turns->end(receipt, core_.tree);
  const bool is_captured = core_.ports.checkpoints && is_there && has_begun && !turn.is_compaction;
  // In a large workspace that takes its time, and nobody else has to wait for it.
  const auto coming = is_captured ? core_.ports.checkpoints->announce(core_.id) : nullptr;
  emit(kernel::TurnFinished{turn.id, std::string(to_word(outcome.status)), outcome.text});
  if (!is_captured) return;
  try {
    finish_checkpoint(turn);
    capture_end(turn);
  } catch (const std::exception& error) {
    log_warning("agent", "No checkpoint at the end of " + turn.id + ": " + error.what());
  }
}

// In a large workspace that takes as long as the first words of the model. Nothing of the turn
// changes files before finish_checkpoint(). Somebody may go back to before a turn that was stopped.
void KernelSession::start_checkpoint(const SessionTurn& turn) {
  if (!core_.ports.checkpoints) return;
  constexpr auto kBoundary = CheckpointPort::Boundary::before_turn;
  const auto capture = [port = core_.ports.checkpoints, session = core_.id, turn] {
    return port->capture_boundary(session, turn.id, turn.number, kBoundary);
  };
  try {
    checkpoint_ = spawn(capture);
  } catch (const std::system_error&) {  // there is no thread left
    note_checkpoint(turn, capture(), kBoundary);
  }
}

void KernelSession::finish_checkpoint(const SessionTurn& turn) {
  if (!checkpoint_) return;
  note_checkpoint(turn, checkpoint_.join(), CheckpointPort::Boundary::before_turn);
}

void KernelSession::capture_end(const SessionTurn& turn) {
  constexpr auto kBoundary = CheckpointPort::Boundary::after_turn;
  note_checkpoint(
      turn, core_.ports.checkpoints->capture_boundary(core_.id, turn.id, turn.number, kBoundary),
      kBoundary);
}

void KernelSession::note_checkpoint(const SessionTurn& turn, const std::optional<std::string>& id,
                                    CheckpointPort::Boundary boundary) {
  if (id) core_.tree.append(CheckpointRef{*id, boundary}, turn.id);
}

}  // namespace brask
