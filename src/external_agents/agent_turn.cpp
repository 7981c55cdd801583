#include "external_agents/agent_turn.h"

#include <algorithm>
#include <utility>

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/history_seed.h"
#include "external_agents/turns/history_repair.h"
#include "external_agents/turns/tool_watches.h"
#include "external_agents/turns/turn_outcome.h"
#include "external_agents/turns/turn_usage.h"

namespace brask {

AgentTurn::AgentTurn(const ExternalParts& parts, KeyedMutex<std::string>& gates,
                     AgentSession& session, const AgentPlace& place,
                     const std::shared_ptr<RunningTurn>& running, AgentPrompt said, BegunTurn begun)
    : parts_(parts),
      gates_(gates),
      session_(session),
      place_(place),
      running_(running),
      said_(std::move(said)),
      begun_(std::move(begun)),
      stream_(std::move(begun_.turn), session.client_id, parts.journals.get_or_create(session.id),
              parts.events,
              [running](ToolStep& step, const ToldWith& told) {
                if (const auto watches = *running->watches.lock()) watches->see(step, told);
              }),
      checkpoints_(parts.checkpoints(place.at, place.scope)) {}

void AgentTurn::run(const std::function<std::optional<std::string>(DialogTurnData)>& keep) {
  TurnResult result = have_answered();
  // It has ended, and that must be told, whoever wants us to stop now.
  const CancelShield shield;
  running_->end_questions();
  record_usage(result.end == TurnResult::End::failed);
  // In a large workspace the checkpoint takes its time, and the end of the turn doesn't wait for
  // it.
  const std::uint64_t number = stream_.turn().turn_index + 1;
  const bool is_captured = checkpoints_ && result.end != TurnResult::End::failed;
  const auto coming = is_captured ? checkpoints_->announce(session_.id) : nullptr;
  if (!running_->was_sent()) stream_.turn().finish_reason = kNotSent;
  stream_.tell_end(keep(std::move(stream_.turn())));
  parts_.tell("agentic://session-state-changed",
              {{"sessionId", session_.id}, {"newState", "Idle"}});
  parts_.tell("agentic://session-history-changed",
              {{"sessionId", session_.id}, {"settledTurnId", running_->id}});
  session_.touch();
  report_.tell(std::move(result));
  parts_.idle.send(session_.id);
  if (!is_captured) return;
  checkpoints_->capture_boundary(session_.id, running_->id, number,
                                 CheckpointPort::Boundary::after_turn);
}

TurnResult AgentTurn::have_answered() {
  const auto end_tools = [&] {
    const CancelShield shield;
    if (const auto watches = *running_->watches.lock()) watches->end();
  };
  try {
    const bool completed = talk();
    end_tools();
    if (completed) {
      stream_.complete();
      return {TurnResult::End::completed, stream_.final_text()};
    }
    stream_.cancel();
    return {TurnResult::End::cancelled, {}};
  } catch (const std::exception& failure) {
    end_tools();
    stream_.fail(failure);
    return {TurnResult::End::failed, failure.what()};
  } catch (const Cancelled&) {
    const CancelShield shield;
    end_tools();
    if (running_->was_sent()) save_progress();
    throw;
  }
}

void AgentTurn::settle_place(const ReplayedUpdates& told) {
  mend_history(told);
  place_turn(parts_, place_.scope, stream_.turn());
  const std::uint64_t number = stream_.turn().turn_index + 1;
  if (checkpoints_) {
    checkpoints_->capture_boundary(session_.id, running_->id, number,
                                   CheckpointPort::Boundary::before_turn);
  }
  auto changes = parts_.changes(place_.at, place_.scope, checkpoints_);
  if (!changes) return;
  const TurnOfTool by{.session_id = session_.id, .turn_id = running_->id, .turn_number = number};
  *running_->watches.lock() = std::make_shared<ToolWatches>(std::move(changes), by);
}

// What the agent remembers, and isn't stored here, comes before the turn that is about to begin.
void AgentTurn::mend_history(const ReplayedUpdates& told) try {
  if (told.empty()) return;
  const auto alone = gates_.lock(session_.id);
  repair_history(parts_.store, parts_.turns, place_.scope, session_.id,
                 ReplayedHistory(session_.id, session_.client_id, session_.is_antigravity(), told));
} catch (const JsonError& error) {
  log_warning("acp", fill_in("The agent of {} tells its history in a way that nobody can read: {}",
                             session_.id, error.what()));
}

void AgentTurn::save_progress() {
  attempt("acp", fill_in("Turn of {} not stored", session_.id),
          [&] { parts_.turns.save_external(stream_.turn(), place_.scope); });
}

// A turn that has become long is stored less often.
Deadline AgentTurn::progress() {
  constexpr int kMostOfTime = 20;  // the part of it that storing may take
  const auto now = Clock::now();
  if (now < next_save_) return next_save_;
  save_progress();
  next_save_ = after(std::max<Duration>(kOften, kMostOfTime * (Clock::now() - now)));
  return kNever;
}

std::vector<std::string> AgentTurn::context() {
  std::vector<std::string> parts;
  const auto metadata = parts_.store.find_metadata(session_.id, place_.scope);
  carries_seed_ = metadata && AgentFields(*metadata).is(kSeedPending);
  if (metadata && (begun_.is_first || carries_seed_)) {
    for (const auto& add : parts_.context) {
      if (auto part = add(*metadata, place_, said_)) parts.push_back(*std::move(part));
    }
  }
  const auto before = carries_seed_
                          ? seeded_history(parts_.turns.load_whole(session_.id, place_.scope))
                          : begun_.unheard;
  if (before) parts.push_back(*before);
  if (const std::string& notice = begun_.notice; !notice.empty()) {
    parts.push_back("<brask_handoff>\n" + notice + "\n</brask_handoff>");
  }
  return parts;
}

void AgentTurn::note_sent() {
  if (!carries_seed_ && !begun_.is_first) return;
  attempt<Failure>(
      "acp",
      "Failed to clear pending ACP history seed flag during prompt: session_id=" + session_.id,
      [&] {
        change_custom(parts_.store, session_.id, place_.scope, [](JsonObject& custom) {
          custom.erase(kSeedPending);
          custom.erase(kNothingSent);
        });
      });  // the agent is at work all the same
}

void AgentTurn::record_usage(bool failed) try {
  if (!answer_) return;
  auto record = turn_usage(*answer_, session_.client_id, session_.options().get());
  if (!record) return;
  const auto metadata = parts_.store.find_metadata(session_.id, place_.scope);
  record->session_id = session_.id;
  record->turn_id = running_->id;
  record->request_id = record->id =
      "acp:" + write_json(JsonArray{session_.client_id, session_.id, running_->id});
  record->workspace_id = metadata ? metadata->workspace_id : place_.scope.workspace_id;
  record->assistant_id = said_.assistant;  // else that of the workspace
  record->is_subagent = metadata && metadata->is_subagent();
  record->failed = failed;
  parts_.usage.record_soon(*std::move(record), parts_.events);
} catch (const std::exception& failure) {
  log_warning("acp",
              fill_in("Usage of a turn of {} not recorded: {}", session_.id, failure.what()));
}

// Opens the session, and completes the prompt.
void AgentTurn::prepare(AgentTalk& agent) {
  agent.open(place_);
  if (session_.is_antigravity()) stream_.expect_antigravity();
  if (agent.selection_unconfirmed()) {
    throw AgentFailure(AgentFault::service,
                       "ACP reasoning is unconfirmed; select a model or reasoning value before "
                       "sending");
  }
  refuse_unreadable(agent.connection().agent().capabilities.prompt);
  settle_place(agent.take_replay());
  if (const std::string news = agent.take_news(); !news.empty()) stream_.add_note(news);
  agent.take_updates();
  if (!is_compaction()) {
    if (const std::vector<std::string> parts = context(); !parts.empty()) {
      prompt_.insert(prompt_.begin(), acp::TextContent{joined(parts, "\n\n")});
    }
  } else if (session_.client_id != "omp" && !agent.advertises_command("compact")) {
    throw AgentFailure(AgentFault::not_implemented,
                       fill_in("ACP agent '{}' does not advertise /compact", session_.client_id));
  }
  agent.require_open();
  agent.connection().told_calls().forget();
  save_progress();  // from now on the agent may have heard of it
}

bool AgentTurn::talk() {
  const Deadline deadline = said_.limit && said_.limit->count() > 0 ? after(*said_.limit) : kNever;
  std::optional<FairGuarded<AgentTalk>::Held> held;
  // What has been cancelled by the time it's prepared has done nothing.
  const CancelToken outer = CancelToken::current();
  const CancelToken setup = running_->begin_setup(deadline);
  try {
    const UseToken use(setup);
    held.emplace(session_.talk.lock());
    prepare(**held);
    throw_if_cancelled();
  } catch (const Cancelled&) {
    if (outer.cancelled()) throw;
    if (running_->cancelled().get() || Clock::now() < deadline) return false;
    throw AgentFailure(AgentFault::tool,
                       fill_in("ACP session setup timed out after {}s", said_.limit->count()));
  }

  AgentTalk& agent = **held;
  auto request = running_->submit([&] {
    return agent.connection().start(
        "session/prompt",
        to_json(acp::PromptRequest{agent.remote_id(), prompt_, stream_.turn().user_message.id}));
  });
  if (!request) return false;
  note_sent();
  try {
    answer_ = hear(agent, *request, deadline);
    running_->settle();
    hear_rest(agent);
    save_options(agent);
    if (answer_->stop_reason == acp::StopReason::cancelled) {
      agent.end_after_cancel();
      return false;
    }
    if (session_.client_id == "omp" && is_compaction()) take_compaction(agent);
    refuse_missing_model();
    if (const auto words = stream_.last_words()) {
      refuse_told_failure(*words, session_.is_antigravity() ? "antigravity" : session_.client_id);
    }
    return true;
  } catch (const JsonRpcError& error) {
    running_->settle();
    save_options(agent);
    // Some agents answer a cancelled prompt with an error.
    if (running_->cancelled().get()) return false;
    throw_prompt_failure(error, session_.client_id, agent.connection().agent().auth_methods);
  } catch (const JsonRpcEnded&) {
    lose_connection(agent);
  }
}

// The agent would answer that it can't read the message, or leave a part out without a word.
void AgentTurn::refuse_unreadable(const acp::PromptCapabilities& can) const {
  for (const acp::ContentBlock& block : prompt_) {
    const bool is_image = block.as<acp::ImageContent>();
    const bool is_sound = block.as<acp::AudioContent>();
    if ((!is_image || can.image) && (!is_sound || can.audio)) continue;
    throw AgentFailure(
        AgentFault::validation,
        fill_in("This agent takes no {}. Nothing was sent: remove them, and send the "
                "message again.",
                is_image ? "images" : "sounds"));
  }
}

bool AgentTurn::is_compaction() const {
  const auto* text = prompt_.size() == 1 ? prompt_.front().as<acp::TextContent>() : nullptr;
  const std::string_view said = text ? trim(text->text) : "";
  return equal_ignoring_case(said.substr(0, said.find_first_of(" \t\r\n")), "/compact");
}

void AgentTurn::take_compaction(AgentTalk& agent) {
  const auto tokens = read_compaction(stream_.final_text());
  if (!tokens) return;
  if (const auto usage = agent.publish().context_usage) {
    const acp::Update now = acp::UsageUpdate{tokens->after, usage->size, usage->cost};
    agent.apply(now);
    stream_.take(now);
    save_options(agent);
  }
  if (tokens->after >= tokens->before) {
    throw AgentFailure(AgentFault::service,
                       fill_in("OMP compaction did not reduce context ({} -> {} tokens)",
                               tokens->before, tokens->after));
  }
}

// The agent may still be at it, or have done it: its session is the only one that knows.
void AgentTurn::lose(AgentTalk& agent, const std::string& why) {
  running_->settle();
  attempt<Failure>("acp",
                   "Failed to persist required ACP session restore: session_id=" + session_.id,
                   [&] { agent.require_restore(place_.scope); });
  throw AgentFailure(AgentFault::unknown_outcome, why);
}

void AgentTurn::lose_connection(AgentTalk& agent) {
  const std::string fall = agent.connection().fall();
  lose(agent, "The ACP connection closed before the agent confirmed the turn outcome." +
                  (fall.empty() ? "" : " " + fall));
}

acp::PromptResponse AgentTurn::hear(AgentTalk& agent, JsonRpcPeer::Request& request,
                                    Deadline deadline) {
  constexpr auto kPatienceWhenStopped = std::chrono::seconds(5);
  constexpr auto kSilence = std::chrono::seconds(45);
  Deadline stopped = kNever;
  Deadline silent = after(kSilence);
  const auto is_stopped =
      running_->cancelled().until([&](bool cancelled) { return cancelled && stopped == kNever; });
  const auto read = [](const Json& response) {
    try {
      return acp::read_prompt_response(response);
    } catch (const JsonError& error) {
      throw protocol_failure(error.what());
    }
  };
  for (;;) {
    auto won = wait_any(at(stopped), is_stopped, agent.updates(), running_->errands,
                        AnswerAfterUpdates{request, agent.updates()}, at(deadline), at(silent),
                        at(std::min(next_progress_, stream_.next_change())));
    switch (won.index()) {
      case 0:
        lose(agent,
             "The ACP agent did not confirm the stop. Check the previous turn's work before "
             "sending it again.");
      case 1:
        stopped = after(kPatienceWhenStopped);
        break;
      case 2:
        if (auto& params = std::get<2>(won)) {
          take_update(agent, *params);
          silent = kNever;
          break;
        }
        // An agent may answer and go, while we still store what it has said.
        if (const auto response = request.try_take()) return read(*response);
        lose_connection(agent);
      case 3:
        std::get<3>(won).value()(stream_);
        next_progress_ = progress();
        break;
      case 4:
        return read(std::get<4>(won));
      case 5:
        lose(agent, "The ACP prompt timed out before the agent confirmed the turn outcome.");
      case 6:
        silent = kNever;
        log_warning("acp", fill_in("ACP prompt has received no events after 45s: client_id={}, "
                                   "session_id={}, remote_session_id={}",
                                   session_.client_id, session_.id, agent.remote_id()));
        break;
      default:
        stream_.tell_changes();
        next_progress_ = progress();
    }
  }
}

void AgentTurn::take_update(AgentTalk& agent, const Json& params) {
  const auto update = acp::read_session_update(params);
  if (!update) return;
  const auto* said = update->update.as<acp::MessageChunk>();
  const auto* words = said ? said->content.as<acp::TextContent>() : nullptr;
  lacks_model_ |= words && words->text.find("plan model not specified") != std::string::npos;
  agent.apply(update->update);
  keep_news(agent, update->update);
  stream_.take(update->update, agent.updates().came_at_ms());
  next_progress_ = progress();
}

// What the session offers is stored as it comes: the turn may never end.
void AgentTurn::keep_news(AgentTalk& agent, const acp::Update& update) {
  constexpr auto kOften = std::chrono::seconds(3);
  if (update.as<acp::UsageUpdate>()) {
    if (Clock::now() < next_usage_) return;
    next_usage_ = after(kOften);
  } else if (!update.as<acp::CommandsUpdate>() && !update.as<acp::OptionsUpdate>() &&
             !update.as<acp::ModelUpdate>()) {
    return;
  }
  save_options(agent);
}

// The turn has been answered, whether or not they can be stored.
void AgentTurn::save_options(AgentTalk& agent) {
  attempt<Failure>("acp", "Failed to persist final ACP session options: session_id=" + session_.id,
                   [&] { agent.save_options(place_.scope, agent.publish(), false); });
}

// Such a session won't get one any more.
void AgentTurn::refuse_missing_model() {
  if (!lacks_model_ || !session_.is_antigravity()) return;
  session_.stop("no_plan_model");
  throw AgentFailure(
      AgentFault::service,
      "Antigravity failed to start this turn because no plan model was configured by "
      "the agent. Retry the connection.");
}

// Some agents answer before they have said everything.
void AgentTurn::hear_rest(AgentTalk& agent) {
  constexpr auto kMoment = std::chrono::milliseconds(250);
  const Deadline last = after(std::chrono::seconds(2));
  // Ours doesn't.
  const auto moment = session_.client_id == "corvale" ? Duration::zero() : Duration(kMoment);
  while (Clock::now() < last) {
    auto won = wait_any(agent.updates(), at(after(moment)));
    if (won.index() == 1 || !std::get<0>(won)) return;
    take_update(agent, *std::get<0>(won));
  }
}

}  // namespace brask
