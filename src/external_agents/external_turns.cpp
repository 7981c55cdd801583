// How turns of the ExternalSessions go, from their start to their end.
#include <system_error>
#include <utility>

#include "base/json/text_of.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "external_agents/external_chat.h"
#include "external_agents/external_sessions.h"
#include "external_agents/sessions/history_seed.h"
#include "external_agents/sessions/transcript.h"
#include "external_agents/turns/prompt_turn.h"
#include "external_agents/turns/tool_watches.h"
#include "external_agents/turns/turn_usage.h"
#include "sessions/store/session_turns.h"

namespace brask {

namespace {

constexpr const char* kLog = "acp";

}  // namespace

AcpSessionLaunchOverrides launch_wishes(const TurnTerms& terms) {
  return {.model_id = terms.model,
          .thought_level = terms.reasoning_preset,
          .fast_mode = terms.fast_mode};
}

void ExternalSessions::tell(std::string_view name, Json payload) const {
  // The session id in the payload chooses the journal, so each payload needs one. The journal
  // comes first, as the next line moves the payload away.
  parts_.journals.get_or_create(text_or(payload["sessionId"]))->record(name, payload);
  parts_.events.emit(name, std::move(payload));
}

// Gives true if the turn has begun and false if a turn with this id was taken before, so that a
// caller who got no answer can ask again. Throws AgentBusy if another turn is at work, here or in
// another holder of the session's lock. With t1 running, t1 gives false and t2 throws. The turn
// itself goes on in a task of its own, in run().
bool ExternalSessions::start(const std::string& session_id, const std::string& client_id,
                             const SessionScope& scope, AgentPrompt prompt) {
  if (is_blank(session_id) || is_blank(client_id) || is_blank(prompt.turn_id)) {
    throw AgentFailure(AgentFault::validation, "ACP session, turn and client ids are required");
  }
  // Held until start() returns, so two starts for one session can't mix. run() takes the same gate
  // when it stores the end of a turn.
  const auto alone = gates_.lock(session_id);
  check_client(parts_.store.find_metadata(session_id, scope), client_id);
  const std::shared_ptr<Chat> chat = this->chat(session_id, client_id);
  const auto running = chat->turn.get();
  // The same id goes on to admit(), which tells a repeated request from one that uses the id for
  // other words.
  if (running && running->id != prompt.turn_id) throw AgentBusy();
  std::optional<FileLock> alone_everywhere;
  if (!running) {
    // Keeps out others who have the same session open. If a turn runs here, its chat holds this
    // lock already.
    alone_everywhere = try_lock(session_id);
    // Whoever has the lock may be running this very turn. Then the request is a repetition and not
    // a conflict.
    if (!alone_everywhere && has_taken(session_id, prompt.turn_id)) return false;
    if (!alone_everywhere) throw AgentBusy();
  }
  // The end of the last turn couldn't be stored, and it has to come before the new one. If saving
  // fails again, this throws before the reset, so the turn is kept for the next try.
  if (chat->unsaved) {
    save(scope, *chat->unsaved);
    chat->unsaved.reset();
  }
  // Only when nothing runs here, or the turn at work would be settled as if it had been left
  // behind.
  if (!running) parts_.store.settle(session_id, scope);
  const AgentPlace place = place_of(session_id, scope);
  if (!running) settle_pending(session_id, scope, prompt.turn_id);
  parts_.restore_permissions(session_id, scope);
  // Without an admission the turn was taken before. The lock on the session then goes with its
  // local variable.
  auto admitted = admit(*chat, place, prompt);
  if (!admitted) return false;

  // From here on the turn runs, whoever is cancelled meanwhile.
  const CancelShield shield;
  chat->agent->prefer(launch_wishes(prompt.terms));
  chat->agent->expect_turn(prompt.turn_id, admitted->previous);
  // Set before the task begins, so the agent can't ask for a permission while the mode of its turn
  // is still unknown. end_turn() is called for it at the end of run(), and below if the task can't
  // be started.
  if (const auto mode = prompt.terms.permission) {
    parts_.permissions.give_turn_mode(session_id, prompt.turn_id, *mode);
  }
  if (prompt.terms.is_alone) parts_.permissions.leave_alone(session_id, prompt.turn_id);
  // The lock has to outlast this call. run() lets it go after it has tried to store the turn.
  chat->alone = std::move(alone_everywhere);
  // Must come before the look at stopped_early_. cancel() works the other way round: it notes the
  // stop and then looks for the turn. Whichever of the two is faster, either the note is found
  // here or the running turn is found there.
  chat->turn.set(std::make_shared<RunningTurn>(prompt.turn_id, prompt.result != nullptr));
  // Whoever stops it from now on sees it run.
  if (stopped_early_.lock()->erase({session_id, prompt.turn_id}) != 0) {
    stop(*chat, *chat->turn.get());
  }
  Json metadata = admitted->turn.user_message.metadata.value_or(JsonObject());
  // Metadata that is no object can't take the mark and is told as it is.
  if (metadata.object()) metadata.set("acpRuntimeOwnsHistory", true);
  // The index is null for a turn that has no place yet, since older turns that the agent tells of
  // may have to come before it.
  tell("agentic://dialog-turn-started",
       {{"sessionId", session_id},
        {"turnId", prompt.turn_id},
        {"turnIndex", admitted->has_place ? Json(admitted->turn.turn_index) : Json()},
        {"userInput", prompt.text},
        {"originalUserInput", prompt.shown},
        {"userMessageMetadata", std::move(metadata)}});
  tell("agentic://session-state-changed", {{"sessionId", session_id}, {"newState", "Processing"}});
  try {
    // The task shares the chat, so the chat stays alive until run() is through.
    chat->task = spawn(
        [this, chat, place, prompt = std::move(prompt), admitted = *std::move(admitted)]() mutable {
          run(chat, place, std::move(prompt), std::move(admitted));
        });
  } catch (const std::system_error&) {  // there is no thread left
    // The prompt has been moved into the task by now, so the id is taken from the chat. The lock
    // and the turn are given up too, or the session would stay busy for good.
    parts_.permissions.end_turn(session_id, chat->turn.get()->id);
    chat->alone.reset();
    chat->turn.set(nullptr);
    throw;
  }
  return true;
}

// Takes one turn from its launch to its end. PromptTurn drives it and calls back here to give the
// turn its place, to collect context, to note that the prompt was sent and to save progress.
// Afterwards the turn is stored under the gate, the chat is freed, and only then do the listeners
// and the caller hear of the end.
void ExternalSessions::run(const std::shared_ptr<Chat>& chat, const AgentPlace& place,
                           AgentPrompt prompt, Admitted admitted) {
  AgentSession& agent = *chat->agent;
  const std::shared_ptr<RunningTurn> running = chat->turn.get();
  TurnReport report(prompt.result);
  // There are no watches until settle_place has run, or if the place has no port for changes. The
  // pointer is copied, so its lock isn't held while the watches look at files.
  const auto see_edits = [&](ToolStep& step, const ToldWith& told) {
    if (const auto watches = *running->watches.lock()) watches->see(step, told);
  };
  TurnStream stream(std::move(admitted.turn), agent.client_id,
                    parts_.journals.get_or_create(agent.id), parts_.events, see_edits);
  const auto checkpoints = parts_.checkpoints(place.at, place.scope);
  bool has_place = admitted.has_place;
  bool carries_seed = false;
  // A crash costs no more than the last moments. A turn that has become long is stored less often.
  constexpr auto kOften = std::chrono::seconds(3);
  constexpr int kMostOfTime = 20;  // the part of it that storing may take
  Deadline next_save = after(kOften);
  PromptTurn turn{
      .session = agent,
      .place = place,
      .running = *running,
      .stream = stream,
      .prompt = prompt.blocks,
      .limit = prompt.limit,
      .settle_place =
          [&](const ReplayedUpdates& told) {
            // The agent may have replayed turns that we don't have yet. They go into the history
            // first, because the index of this turn, and so the number of its checkpoint, depends
            // on them.
            mend_history(agent, place.scope, told);
            // exchange() sets has_place for the end of the turn as well, and a second call can't
            // place the turn again.
            if (!std::exchange(has_place, true)) place_pending(place.scope, stream.turn());
            if (checkpoints) {
              // Checkpoints count turns from one and the index counts from zero, so the turn with
              // index 0 has number 1. The checkpoint after the turn uses the same sum.
              checkpoints->capture_boundary(agent.id, running->id, stream.turn().turn_index + 1,
                                            CheckpointPort::Boundary::before_turn);
            }
            auto changes = parts_.changes(place.at, place.scope);
            if (!changes) return;
            const TurnOfTool by{.session_id = agent.id,
                                .turn_id = running->id,
                                .turn_number = stream.turn().turn_index + 1};
            *running->watches.lock() = std::make_shared<ToolWatches>(std::move(changes), by);
          },
      .context =
          [&] {
            // Also sets carries_seed, which the next line and sent read later.
            auto parts = context(*chat, place, prompt, admitted.is_first, carries_seed);
            // The seed is made from the stored history, so the unheard words aren't added on top
            // of it.
            if (admitted.unheard && !carries_seed) parts.push_back(*admitted.unheard);
            return parts;
          },
      .sent =
          [&] {
            // The marks are cleared only once the prompt is out. If a turn is stopped or fails
            // before that, the next one still finds them and tells the agent everything again.
            // Other turns spare themselves the write.
            if (!carries_seed && !admitted.is_first) return;
            try {
              change_custom(parts_.store, agent.id, place.scope, [](JsonObject& custom) {
                custom.erase(kSeedPending);
                custom.erase(kNothingSent);
              });
            } catch (const Failure& failure) {  // the agent is at work all the same
              log_warning(kLog, fill_in("Failed to clear pending ACP history seed flag during "
                                        "prompt: session_id={} error={}",
                                        agent.id, failure.what()));
            }
          },
      .progress =
          [&] {
            // When it's too early, the caller learns when to ask again, so words that are followed
            // by a long silence are stored too. After a save nothing is left to wait for.
            const auto now = Clock::now();
            if (now < next_save) return next_save;
            save_progress(stream.turn(), place.scope);
            // The pause grows with the time that the save took. After 50 ms it is 3 s, as 20 times
            // 50 ms is less than that; after 400 ms it is 8 s.
            next_save = after(std::max<Duration>(kOften, kMostOfTime * (Clock::now() - now)));
            return kNever;
          }};

  // Runs on each way out, before the end of the turn is put into the stream or its progress is
  // saved. The shield keeps a cancel from cutting it off halfway.
  const auto end_tools = [&] {
    const CancelShield shield;
    if (const auto watches = *running->watches.lock()) watches->end();
  };
  TurnResult result;
  std::optional<std::uint64_t> captured;  // the number of a turn that gets a last checkpoint
  try {
    const bool completed = turn.run();
    end_tools();
    // Not reached when run() throws, so such a turn gets no checkpoint at its end. The number is
    // taken now because the turn is moved out of the stream before it is needed.
    if (checkpoints) captured = stream.turn().turn_index + 1;
    if (completed) {
      stream.complete();
      result.text = stream.final_text();
    } else {
      stream.cancel();
      result.end = TurnResult::End::cancelled;
    }
  } catch (const std::exception& failure) {
    end_tools();
    stream.fail(failure);
    result = {TurnResult::End::failed, failure.what()};
  } catch (const Cancelled&) {
    // The daemon ends. Whoever comes next finds the turn as far as it has come, and settles it.
    const CancelShield shield;
    end_tools();
    save_progress(stream.turn(), place.scope);
    throw;
  }

  // It has ended, and that must be told, whoever wants us to stop now.
  const CancelShield shield;
  running->end_questions();
  // Without an answer from the agent there is nothing to count. A turn that failed after its
  // answer is recorded as failed.
  if (turn.answer) {
    record_usage(*chat, place, prompt, *turn.answer, result.end == TurnResult::End::failed);
  }
  // In a large workspace the checkpoint takes its time, and the end of the turn doesn't wait for
  // it.
  const auto coming = captured ? checkpoints->announce(agent.id) : nullptr;
  std::optional<std::string> save_error;
  {
    // Until this block is left no start() can get in between, so the next turn finds this one
    // stored or kept in unsaved, and the chat free.
    const auto alone = gates_.lock(agent.id);
    Ended ended{std::move(stream.turn()), has_place};
    // Lets those who read the history tell that the agent never got these words.
    if (!running->was_sent()) ended.turn.finish_reason = kNotSent;
    try {
      save(place.scope, ended);
    } catch (const std::exception& failure) {
      log_error(kLog, fill_in("Failed to save ACP turn history: session_id={} error={}", agent.id,
                              failure.what()));
      save_error = failure.what();
      // The next start() stores it. Until then the turn counts as ended, and save_error tells the
      // listeners about the failure.
      chat->unsaved = std::move(ended);
    }
    // Only after the save, so that whoever gets the lock next finds the end of this turn in the
    // store, if it could be written.
    chat->alone.reset();
    chat->turn.set(nullptr);
    parts_.permissions.end_turn(agent.id, running->id);
  }
  stream.tell_end(save_error);
  tell("agentic://session-state-changed", {{"sessionId", agent.id}, {"newState", "Idle"}});
  tell("agentic://session-history-changed",
       {{"sessionId", agent.id}, {"settledTurnId", running->id}});
  agent.touch();
  // The chat is free by now, so a caller who waits for the result can begin the next turn at once.
  report.tell(std::move(result));
  parts_.idle.send(agent.id);
  if (!captured) return;
  // Outside the gate, so a large workspace doesn't keep the next turn waiting for this. There is a
  // number only if there are checkpoints, so the pointer isn't null here.
  checkpoints->capture_boundary(agent.id, running->id, *captured,
                                CheckpointPort::Boundary::after_turn);
}

// Gives the texts that go along with a prompt. An ordinary turn has none, a first turn gets those
// of parts_.context, and one that carries the seed gets the earlier conversation after them.
// carries_seed is set on each call, to false if the session has no metadata.
std::vector<std::string> ExternalSessions::context(const Chat& chat, const AgentPlace& place,
                                                   const AgentPrompt& prompt, bool is_first,
                                                   bool& carries_seed) {
  std::vector<std::string> parts;
  const std::string& id = chat.agent->id;
  const auto metadata = parts_.store.find_metadata(id, place.scope);
  carries_seed = metadata && AgentFields(*metadata).is(kSeedPending);
  if (!metadata || !(is_first || carries_seed)) return parts;
  for (const auto& add : parts_.context) {
    if (auto part = add(*metadata, place, prompt)) parts.push_back(*std::move(part));
  }
  if (!carries_seed) return parts;
  // There may be nothing to tell. carries_seed stays true even so, and the mark is cleared once
  // the prompt is sent.
  if (auto seed = seeded_history(parts_.turns.load_whole(id, place.scope))) {
    parts.push_back(*std::move(seed));
  }
  return parts;
}

// The try covers the whole body: the turn is over, and trouble with its usage is logged rather
// than allowed to spoil the end.
void ExternalSessions::record_usage(const Chat& chat, const AgentPlace& place,
                                    const AgentPrompt& prompt, const acp::PromptResponse& answer,
                                    bool failed) try {
  const auto metadata = parts_.store.find_metadata(chat.agent->id, place.scope);
  if (auto record = turn_usage(answer, chat.agent->client_id, chat.agent->options().get())) {
    record->session_id = chat.agent->id;
    record->turn_id = prompt.turn_id;
    // Made from client, session and turn, so the same turn gives the same id, such as
    // acp:["stub","chat","t1"]. As a JSON array it stays unambiguous whatever characters the three
    // contain.
    record->request_id = record->id =
        "acp:" + write_json(JsonArray{chat.agent->client_id, chat.agent->id, prompt.turn_id});
    record->workspace_id = metadata ? metadata->workspace_id : place.scope.workspace_id;
    record->assistant_id = prompt.assistant;  // else that of the workspace
    record->is_subagent = metadata && metadata->is_subagent();
    record->failed = failed;
    parts_.usage.record_soon(*std::move(record), parts_.events);
  }
} catch (const std::exception& failure) {
  log_warning(kLog,
              fill_in("Usage of a turn of {} not recorded: {}", chat.agent->id, failure.what()));
}

std::optional<std::string> ExternalSessions::active_turn(const std::string& session_id) const {
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  return running ? std::optional(running->id) : std::nullopt;
}

// Without a turn id it stops whatever is running. With one it stops that turn only: while t1 runs,
// a stop for t9 gives stale_turn and leaves t1 alone.
DialogCancelStatus ExternalSessions::cancel(const std::string& session_id,
                                            const std::optional<std::string>& turn_id) {
  constexpr auto kLatest = std::chrono::seconds(10);  // after its stop a turn may come
  // The stop may overtake the start of its turn. It is noted, and start() looks for the note as
  // soon as the turn can be seen.
  if (turn_id && active_turn(session_id) != turn_id) {
    const auto now = Clock::now();
    const auto early = stopped_early_.lock();
    // Clears away the notes of turns that never came, or they would pile up.
    std::erase_if(*early, [&](const auto& stop) { return stop.second < now; });
    early->insert_or_assign({session_id, *turn_id}, now + kLatest);
  }
  // Looks again after the note was made. A turn that began in between, too early to find the note,
  // is found here.
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  if (!running) return DialogCancelStatus::already_settled;
  if (turn_id && running->id != *turn_id) return DialogCancelStatus::stale_turn;
  stop(*chat, *running);
  return DialogCancelStatus::cancelled;
}

// start() also comes here for a turn that was stopped early, before the task of that turn exists.
void ExternalSessions::stop(Chat& chat, RunningTurn& turn) {
  std::shared_ptr<AgentConnection> told;  // goes when nobody holds the turn's state any more
  turn.cancel([&] {
    told = chat.agent->notify_cancel();
    // An agent that waits for an answer can't stop.
    questions_.cancel_session(chat.agent->id);
  });
}

// Gives true if the words have reached the agent and false if they have to be said in another way:
// no turn is running, the agent can't be steered, or it wants a prompt instead. If it isn't clear
// what became of them, this throws, because sending them again could say them twice.
bool ExternalSessions::steer(const std::string& session_id, const std::string& text,
                             const std::string& steering_id) {
  constexpr auto kPatience = std::chrono::seconds(5);
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  if (!running) return false;
  auto said = chat->agent->start_steering(
      text, [&](const RunningTurn::Ask& ask) { return running->steer(ask); });
  if (!said) return false;
  try {
    // Index 1 means that the five seconds ran out before the agent answered.
    auto won = wait_any(said->request, at(after(kPatience)));
    if (won.index() == 1) {
      throw AgentFailure(
          AgentFault::unknown_outcome,
          "The ACP agent did not confirm steering; check the active turn before resending.");
    }
    const auto outcome = std::get<0>(won)["outcome"].text();
    // Words that were sent as a prompt of their own need no known outcome; any answer will do.
    if (said->is_prompt || outcome == "injected" || outcome == "startedNewTurn") {
      if (steering_id.empty()) return true;
      tell("agentic://user-steering-injected", {{"sessionId", session_id},
                                                {"turnId", running->id},
                                                {"roundIndex", 0},
                                                {"steeringId", steering_id},
                                                {"content", text},
                                                {"displayContent", text}});
      return true;
    }
    if (outcome == "promptRequired") return false;
    throw AgentFailure(AgentFault::unknown_outcome,
                       "The ACP agent returned an unrecognized steering receipt.");
  } catch (const JsonRpcError& error) {
    // An agent that doesn't know the method has done nothing with the words, so this is a plain
    // no. Other errors leave that open and are thrown.
    if (error.code == JsonRpcError::kNoSuchMethod) return false;
    throw protocol_failure(error);
  } catch (const JsonRpcEnded& end) {
    throw protocol_failure(end.what());
  }
}

}  // namespace brask
