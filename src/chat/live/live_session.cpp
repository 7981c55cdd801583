/*
 * Runs the turns of one open session one after another. submit() and compact() wrap a turn in a
 * function and queue it in state_, where enqueue() starts a worker task unless one is at work;
 * work() takes turns from the front and run() hands them the kernel. state_ is locked briefly,
 * kernel_ for the length of a turn, and who holds the kernel may lock the state, but not the other
 * way round. Stopping a turn takes it out of the queue or cancels its token. note_state() copies
 * what others ask for, so that they needn't wait for the kernel.
 */
#include "chat/live/live_session.h"

#include <algorithm>
#include <system_error>

#include "agent/modes/read_only_guard.h"
#include "agent/tool_effects.h"
#include "agent/turn/turn_lock.h"
#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/time/wall_clock.h"
#include "chat/live/session_model.h"
#include "models/engine_settings.h"

namespace brask {

template struct RecordCode<KernelSessionSummary>;

namespace {

// Whatever is neither completed nor cancelled counts as failed, also a status that is added later
// and has no case here.
TurnResult::End end_of(TerminalStatus status) {
  switch (status) {
    case TerminalStatus::completed:
      return TurnResult::End::completed;
    case TerminalStatus::cancelled:
      return TurnResult::End::cancelled;
    default:
      return TurnResult::End::failed;
  }
}

}  // namespace

// Members are set in the order in which the class declares them. The first four read from
// `kernel`, so they must stay declared before kernel_, which moves it away and leaves a null
// pointer.
LiveSession::LiveSession(std::unique_ptr<KernelSession> kernel,
                         std::shared_ptr<DaemonEventBridge> bridge, std::function<void()> idle)
    : directory_(kernel->directory()),
      queue_(kernel->queue()),
      accepted_(kernel->accepted()),
      late_limit_(kernel->late_limit()),
      kernel_(std::move(kernel)),
      bridge_(std::move(bridge)),
      idle_(std::move(idle)) {
  note_state(**kernel_.lock());
}

void LiveSession::note_state(const KernelSession& kernel) {
  const SessionTree& history = kernel.history();
  *summary_.lock() = {.session_id = kernel.id(),
                      .preset_id = kernel.mode().id,
                      .model = kernel.config().model,
                      .provider = kernel.config().provider,
                      .active_leaf_id = history.active_leaf(),
                      .entry_count = history.size()};
  std::set<std::string> compactions;
  for (const SessionEntry* entry : history.compactions()) {
    if (entry->turn_id) compactions.insert(*entry->turn_id);
  }
  // Swapped, so that the lock is brief and the old set is freed after it.
  compactions_.lock()->swap(compactions);
}

void LiveSession::keep_to(const AgentMode& mode) {
  // A turn that began in another mode asks nobody about the tools of servers.
  struct Limit final : KernelExtension {
    const std::shared_ptr<KernelExtension> guard;
    explicit Limit(const std::string& mode) : guard(read_only_guard(mode)) {}
    std::string_view id() const override { return guard->id(); }
    ToolCallDecision before_tool_call(std::string_view tool, std::string_view call,
                                      const Json& arguments) override {
      auto decision = guard->before_tool_call(tool, call, arguments);
      decision.needs_user = !is_builtin_tool(tool);
      return decision;
    }
  };
  const auto state = state_.lock();
  // Counted under the same lock as the limit is set. A turn accepted at count 2 that begins at
  // count 3 sees the difference, and leaves the limit chosen here alone.
  ++state->modes_chosen;
  late_limit_->set(mode.only_reads ? std::make_shared<Limit>(mode.id) : nullptr);
}

// Unlike cancel(), this leaves what waited in accepted_, for whoever opens the session next. The
// destructor calls it again, and then finds nothing left to drop or join.
void LiveSession::end() {
  queue_->close_steering();
  queue_->cancel();
  std::deque<Waiting> dropped;
  state_.lock()->waiting.swap(dropped);
  tell_dropped(dropped);
  // The lock goes at the end of this statement, the task at the closing brace. Joined under the
  // lock, the worker couldn't finish, as work() locks the state once more before it returns.
  const Task<> joined = std::exchange(state_.lock()->worker, {});
}

void LiveSession::submit(Turn turn) {
  const CancelShield shield;  // the turn outlives the request that brings it
  std::string id = turn.input.turn_id;
  // Who asks at once hears it, too.
  const bool is_free = is_idle();
  const bool is_behind_others = is_free && has_others_first(directory_);
  const bool is_from_user = !turn.input.is_news && !turn.input.is_awaited;
  std::uint64_t& written_at = turn.input.written_at;
  // A time that the input brings is kept. Otherwise it's noted just for what a user says, and just
  // when it has to wait.
  if (written_at == 0 && is_from_user && (!is_free || is_behind_others)) written_at = now_ms();
  auto limit = turn.mode.only_reads ? read_only_guard(turn.mode.id) : nullptr;
  // Stored before it's queued, so that no turn begins that isn't on disk. enqueue() takes it out
  // again when no worker can be started.
  accepted_.add(turn.input);
  const auto report = std::make_shared<TurnReport>(std::move(turn.result));
  // The count of modes and the cancel epoch are read now, not when the turn begins: what the user
  // chooses or stops in between has to show as a difference.
  auto run = [this, turn = std::move(turn), limit = std::move(limit),
              modes_chosen = state_.lock()->modes_chosen,
              epoch = queue_->cancel_epoch()](KernelSession& kernel) mutable {
    // Binds who still helps in an earlier turn. What the user has chosen since binds them all.
    if (const auto state = state_.lock(); state->modes_chosen == modes_chosen) {
      late_limit_->set(std::move(limit));
    }
    bridge_->expect(turn.input.turn_id, std::move(turn.metadata));
    kernel.set_config(std::move(turn.config));
    try {
      kernel.set_mode(std::move(turn.mode));
    } catch (const Cancelled&) {
      // The session stays in the old one, and notes what the user has said.
    }
    return kernel.run(std::move(turn.input), epoch);
  };
  // Declared before the lock, and so destroyed after it. It receives the previous worker, which
  // may still be in idle_() and may need the state there.
  Task<> finished;
  const auto state = state_.lock();
  if (is_behind_others) state->behind_others = id;
  enqueue(*state, {std::move(id), std::move(run), report}, finished);
}

bool LiveSession::compact(const std::string& turn_id, CompactionConfig settings,
                          const SessionModels& models) {
  const CancelShield shield;
  // Asking again for a compaction that waits or runs counts as success, and queues nothing twice.
  if (owns_turn(turn_id)) return true;
  // `models` is held by reference until the turn runs, so it has to outlive whatever is queued
  // here.
  const auto run = [turn_id, settings, &models,
                    epoch = queue_->cancel_epoch()](KernelSession& kernel) {
    EngineSettings config = kernel.config();
    models.require_model(config);
    config.compaction = settings;
    kernel.set_config(std::move(config));
    return kernel.compact(turn_id, epoch);
  };
  Task<> finished;
  const auto state = state_.lock();
  if (is_busy(*state)) {
    throw Failure("Session is busy; cannot compact during another operation");
  }
  if (compactions_.lock()->contains(turn_id)) return false;
  enqueue(*state, {turn_id, run}, finished);
  return true;
}

// `finished` has to be dropped when the state is locked no more.
void LiveSession::enqueue(State& state, Waiting next, Task<>& finished) {
  state.waiting.push_back(std::move(next));
  if (state.working) return;
  try {
    // The new worker first waits for the state that the caller has locked, so it can't look at
    // `working` before that is set below.
    finished = std::exchange(state.worker, spawn([this] { work(); }));
    state.working = true;
  } catch (const std::system_error& error) {
    // Nobody would get to it.
    if (const auto& id = state.waiting.back().turn_id; !id.empty()) accepted_.remove(id);
    state.waiting.pop_back();
    throw Failure(std::string("Too much runs on this machine to begin a turn: ") + error.what());
  }
}

void LiveSession::work() {
  for (;;) {
    std::optional<Waiting> next;
    // A token for each turn: cancelling it stops that turn, and the worker goes on with the next.
    const CancelToken token = CancelToken::current().child();
    const bool ending = CancelToken::current().cancelled();
    {
      const auto state = state_.lock();
      state->running.reset();
      // Decided under the lock that enqueue() needs. Either the worker still sees a new turn, or
      // enqueue() sees that nobody works and starts another worker.
      state->working = !state->waiting.empty() && !ending;
      if (state->working) {
        next = std::move(state->waiting.front());
        state->waiting.pop_front();
        state->running = next->turn_id;
        state->ended_before = bridge_->turns_ended();
        state->running_token = token;
        // Stopped while it waited for the worker. It's run all the same, with a token that is
        // cancelled already.
        if (next->is_stopped) token.cancel();
      }
    }
    if (!next) {
      if (!ending) idle_();
      return;
    }
    run(*next, token);
  }
}

// A turn that has told its end is over, also when its task still tidies up. One that waits for that
// of another process hasn't begun yet.
bool LiveSession::runs_turn(const State& state) const {
  // If 4 turns had ended when this one was taken, ended_before is 4. Its own end makes that 5, and
  // from then on it doesn't count, though `running` names it until work() comes round again.
  return !bridge_->active_turn().empty() ||
         (state.running && bridge_->turns_ended() == state.ended_before);
}

bool LiveSession::while_idle(const std::function<void(KernelSession&)>& work) {
  const CancelShield shield;
  // The state is free again after this check, so a turn may still slip in. It's the kernel's lock
  // that keeps `work` apart from it; if that can't be had in time, nothing is done.
  if (is_busy(*state_.lock())) return false;
  // The last turn may still tidy up.
  const auto kernel = within(std::chrono::seconds(5), [&] { return kernel_.lock(); });
  if (!kernel) return false;
  work(***kernel);
  note_state(***kernel);
  return true;
}

void LiveSession::run(const Waiting& next, const CancelToken& token) {
  // The shield covers just the wait for the kernel. It's gone when the turn runs, which has to
  // remain cancellable.
  const auto kernel = [&] {
    const CancelShield shield;
    return kernel_.lock();
  }();
  try {
    if (has_others_first(directory_)) state_.lock()->behind_others = next.turn_id;
    const UseToken use(token);
    TurnOutcome outcome = next.run(**kernel);
    if (next.report) next.report->tell({end_of(outcome.status), std::move(outcome.text)});
  } catch (const Cancelled&) {  // before the turn itself had begun
    bridge_->turn_dropped(next.turn_id);
  } catch (const std::exception& error) {
    log_warning("chat", "Turn " + next.turn_id + " could not run: " + error.what());
    bridge_->emit(kernel::TurnFinished{next.turn_id, "error", error.what()});
    if (next.report) next.report->tell({TurnResult::End::failed, error.what()});
  }
  // Also after a failure, since the config or mode may have been set before it.
  note_state(**kernel);
}

std::optional<std::string> LiveSession::active_turn(const State& state) const {
  // With A running and B waiting this gives A; once A has told its end, B. With nothing waiting
  // it's A until the worker lets go, so is_idle() can be false when is_busy() is, too.
  if (state.waiting.empty() || runs_turn(state)) return state.running;
  return state.waiting.front().turn_id;
}

bool LiveSession::is_at_work() const {
  const auto state = state_.lock();
  if (!bridge_->active_turn().empty()) return true;
  return is_busy(*state) && active_turn(*state) != state->behind_others;
}

bool LiveSession::owns_turn(const std::string& turn_id) const {
  const auto state = state_.lock();
  return state->running == turn_id || std::ranges::any_of(state->waiting, [&](const Waiting& it) {
           return it.turn_id == turn_id;
         });
}

bool LiveSession::is_waiting(const std::string& id) const {
  const auto active = active_turn();
  // An id that isn't the active one is taken to wait, so ask just for what the session has
  // accepted. The active one waits only when it's behind a turn of another process.
  return active && (*active != id || state_.lock()->behind_others == id);
}

void LiveSession::tell_dropped(const std::deque<Waiting>& dropped) const {
  for (const Waiting& it : dropped) bridge_->turn_dropped(it.turn_id);
}

// What the user stops is forgotten before it stops: so its turn knows that nobody else will begin
// it, and leaves his words in the history. A turn that only waits for the worker is as good as
// begun.
DialogCancelStatus LiveSession::cancel_turn(const std::string& turn_id) {
  std::deque<Waiting> dropped;
  CancelToken token;
  {
    const auto state = state_.lock();
    const auto found = std::ranges::find_if(
        state->waiting, [&](const Waiting& it) { return it.turn_id == turn_id; });
    // While A runs, a waiting B is simply taken out. If nothing runs and B is first, it stays,
    // marked as stopped, and the worker ends it. A second stop finds the mark and changes nothing.
    if (found != state->waiting.end() && (runs_turn(*state) || found != state->waiting.begin())) {
      dropped.push_back(std::move(*found));
      state->waiting.erase(found);
    } else if (found != state->waiting.end()) {
      if (std::exchange(found->is_stopped, true)) return DialogCancelStatus::already_settled;
    } else if (!state->running) {
      return DialogCancelStatus::already_settled;
    } else if (state->running != turn_id) {
      return DialogCancelStatus::stale_turn;
    } else {
      token = state->running_token;
      if (token.cancelled()) return DialogCancelStatus::already_settled;
    }
    accepted_.remove(turn_id);
  }
  token.cancel();
  tell_dropped(dropped);
  return DialogCancelStatus::cancelled;
}

void LiveSession::cancel() {
  std::deque<Waiting> dropped;
  {
    const auto state = state_.lock();
    if (state->running) accepted_.remove(*state->running);
    for (const Waiting& it : state->waiting) accepted_.remove(it.turn_id);
    dropped.swap(state->waiting);
    // With A, B and C waiting and none running, A stays to be ended by the worker, while B and C
    // are dropped. When a turn runs, all three are dropped.
    if (!runs_turn(*state) && !dropped.empty()) {
      state->waiting.push_back(std::move(dropped.front()));
      state->waiting.front().is_stopped = true;
      dropped.pop_front();
    }
    queue_->cancel();
  }
  tell_dropped(dropped);
}

std::optional<std::string> LiveSession::steer(UserInput input) {
  const std::string id = input.id.empty() ? new_hex_id() : input.id;
  // Stored before it's offered, as the running turn may take it at once. It's removed again when
  // no turn does.
  accepted_.add({.text = input.text, .images = input.images, .turn_id = id, .steers = true});
  auto taken = queue_->try_push_steering(std::move(input.text), std::move(input.images), id);
  if (!taken) accepted_.remove(id);
  return taken;
}

}  // namespace brask
