/*
 * Carries one prompt to an external agent and feeds what comes back into the turn's stream. run()
 * prepares the session under a setup token, submits the prompt, and leaves the waiting to hear(),
 * a loop over updates, errands, the answer and several deadlines. After an answer hear_rest()
 * takes the updates that come late, and the session's options are saved before the outcome is
 * judged. run() holds the lock on the session's talk from the preparation until it returns, so
 * whoever else wants that lock has to wait for the whole turn.
 */
#include "external_agents/turns/prompt_turn.h"

#include <algorithm>
#include <chrono>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "external_agents/turns/turn_outcome.h"

namespace brask {

namespace {

constexpr const char* kLog = "acp";

}  // namespace

// Opens the session, and completes the prompt.
void PromptTurn::prepare(AgentTalk& agent) {
  agent.open(place);
  if (session.is_antigravity()) stream.expect_antigravity();
  if (agent.selection_unconfirmed()) {
    throw AgentFailure(AgentFault::service,
                       "ACP reasoning is unconfirmed; select a model or reasoning value before "
                       "sending");
  }
  // The capabilities come from the connection, so the session has to be open by now. A message
  // refused here hasn't been given its place in the history yet, as that happens in the next step.
  refuse_unreadable(agent.connection().agent().capabilities.prompt);
  settle_place(agent.take_replay());
  if (const std::string news = agent.take_news(); !news.empty()) stream.add_note(news);
  agent.take_updates();
  // A compaction goes out without context. Another block in front would also make is_compaction()
  // false when run() asks again after the answer.
  if (!is_compaction()) {
    if (const std::vector<std::string> parts = context(); !parts.empty()) {
      prompt.insert(prompt.begin(), acp::TextContent{joined(parts, "\n\n")});
    }
  } else if (session.client_id != "omp" && !agent.advertises_command("compact")) {
    throw AgentFailure(AgentFault::not_implemented,
                       fill_in("ACP agent '{}' does not advertise /compact", session.client_id));
  }
  agent.require_open();
}

bool PromptTurn::run() {
  // A limit of zero or less counts as none. The deadline is fixed before the lock is waited for,
  // so the time spent behind another turn counts as well.
  const Deadline deadline = limit && limit->count() > 0 ? after(*limit) : kNever;
  std::optional<FairGuarded<AgentTalk>::Held> talk;
  // What has been cancelled by the time it's prepared has done nothing.
  const CancelToken outer = CancelToken::current();
  const CancelToken setup = running.begin_setup(deadline);
  try {
    const UseToken use(setup);
    talk.emplace(session.talk.lock());
    prepare(**talk);
    // A cancellation during the last step of the preparation may have gone unnoticed there, so
    // it's asked for once more before anything is sent.
    throw_if_cancelled();
  } catch (const Cancelled&) {
    // A cancellation from outside is passed on, one of this turn gives false, and only a deadline
    // that has passed is a failure. The turn's own is asked first, so a user who stops it just
    // before the timeout gets no error. Without a limit the deadline is kNever, so `limit` isn't
    // read below when it's empty.
    if (outer.cancelled()) throw;
    if (running.cancelled().get() || Clock::now() < deadline) return false;
    throw AgentFailure(AgentFault::tool,
                       fill_in("ACP session setup timed out after {}s", limit->count()));
  }

  AgentTalk& agent = **talk;
  // submit() calls this while it holds the turn's state. So a cancel() either comes first, and
  // nothing is sent, or it finds the prompt sent and tells the agent.
  auto request = running.submit([&] {
    return agent.connection().start(
        "session/prompt",
        to_json(acp::PromptRequest{agent.remote_id(), prompt, stream.turn().user_message.id}));
  });
  if (!request) return false;
  sent();
  try {
    answer = hear(agent, *request, deadline);
    // From here on steer() sends nothing more, although late updates are still taken.
    running.settle();
    hear_rest(agent);
    // Saved after the late updates, which may change what the agent publishes, and before the
    // checks below, which may throw.
    save_options(agent);
    if (answer->stop_reason == acp::StopReason::cancelled) {
      agent.end_after_cancel();
      return false;
    }
    if (session.client_id == "omp" && is_compaction()) take_compaction(agent);
    refuse_missing_model();
    if (const auto words = stream.last_words()) {
      refuse_told_failure(*words, session.is_antigravity() ? "antigravity" : session.client_id);
    }
    return true;
  } catch (const JsonRpcError& error) {
    // An error settles the turn as an answer does, and the options are kept whether it turns out
    // to be a cancellation or a failure.
    running.settle();
    save_options(agent);
    // Some agents answer a cancelled prompt with an error.
    if (running.cancelled().get()) return false;
    throw_prompt_failure(error, session.client_id, agent.connection().agent().auth_methods);
  } catch (const JsonRpcEnded&) {
    lose_connection(agent);
  }
}

// The agent would answer that it can't read the message, or leave a part out without a word.
void PromptTurn::refuse_unreadable(const acp::PromptCapabilities& can) const {
  // The first block that can't be taken decides the words: with text, a sound and an image for an
  // agent that takes neither, the failure speaks of sounds.
  for (const acp::ContentBlock& block : prompt) {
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

bool PromptTurn::is_compaction() const {
  // The command has to be the only block, and its first word has to match as a whole, in upper or
  // lower case: " /Compact now" is a compaction, "/compacted" isn't.
  const auto* text = prompt.size() == 1 ? prompt.front().as<acp::TextContent>() : nullptr;
  const std::string_view said = text ? trim(text->text) : "";
  return equal_ignoring_case(said.substr(0, said.find_first_of(" \t\r\n")), "/compact");
}

void PromptTurn::take_compaction(AgentTalk& agent) {
  const auto tokens = read_compaction(stream.final_text());
  // Without figures in the final text there is nothing to compare, and the compaction passes.
  if (!tokens) return;
  if (const auto usage = agent.publish().context_usage) {
    // Only the tokens in use change; size and cost stay as last published. It's saved directly,
    // since keep_news() might hold a usage back.
    const acp::Update now = acp::UsageUpdate{tokens->after, usage->size, usage->cost};
    agent.apply(now);
    stream.take(now);
    save_options(agent);
  }
  // No change fails too: 100 -> 100 throws, 100 -> 99 passes. The new usage has been handed on by
  // then.
  if (tokens->after >= tokens->before) {
    throw AgentFailure(AgentFault::service,
                       fill_in("OMP compaction did not reduce context ({} -> {} tokens)",
                               tokens->before, tokens->after));
  }
}

// The agent may still be at it, or have done it: its session is the only one that knows.
void PromptTurn::lose(AgentTalk& agent, const std::string& why) {
  running.settle();
  // A failure to store this is only logged, so that the caller still learns that the outcome is
  // unknown.
  try {
    agent.require_restore(place.scope);
  } catch (const Failure& failure) {
    log_warning(kLog, fill_in("Failed to persist required ACP session restore: session_id={} "
                              "error={}",
                              session.id, failure.what()));
  }
  throw AgentFailure(AgentFault::unknown_outcome, why);
}

void PromptTurn::lose_connection(AgentTalk& agent) {
  const std::string fall = agent.connection().fall();
  lose(agent, "The ACP connection closed before the agent confirmed the turn outcome." +
                  (fall.empty() ? "" : " " + fall));
}

acp::PromptResponse PromptTurn::hear(AgentTalk& agent, JsonRpcPeer::Request& request,
                                     Deadline deadline) {
  constexpr auto kPatienceWhenStopped = std::chrono::seconds(5);
  constexpr auto kSilence = std::chrono::seconds(45);
  Deadline stopped = kNever;
  // Ends with the first update, or once it has been reported, so the warning comes at most once in
  // a turn.
  Deadline silent = after(kSilence);
  // The flag stays true after a cancellation. Without the look at `stopped` this would win again
  // at once, and each time put off the five seconds that the agent has to confirm.
  const auto is_stopped =
      running.cancelled().until([&](bool cancelled) { return cancelled && stopped == kNever; });
  const auto read = [](const Json& response) {
    try {
      return acp::read_prompt_response(response);
    } catch (const JsonError& error) {
      throw protocol_failure(error.what());
    }
  };
  for (;;) {
    // The cases below are the positions in this list, so a new entry has to keep both in step. The
    // deadlines are handed over anew in each round, which is how a change of `stopped` or `silent`
    // takes effect.
    auto won = wait_any(at(stopped), is_stopped, agent.updates(), running.errands,
                        AnswerAfterUpdates{request, agent.updates()}, at(deadline), at(silent),
                        at(std::min(next_progress, stream.next_change())));
    switch (won.index()) {
      case 0:
        // lose() and lose_connection() throw in any case, which is why no break follows them.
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
        std::get<3>(won).value()(stream);
        next_progress = progress();
        break;
      case 4:
        return read(std::get<4>(won));
      case 5:
        lose(agent, "The ACP prompt timed out before the agent confirmed the turn outcome.");
      case 6:
        silent = kNever;
        log_warning(kLog, fill_in("ACP prompt has received no events after 45s: client_id={}, "
                                  "session_id={}, remote_session_id={}",
                                  session.client_id, session.id, agent.remote_id()));
        break;
      default:
        // Reached when the earlier of two moments has come, the one progress() asked for or the
        // next change of the stream; both are served, whichever it was.
        stream.tell_changes();
        next_progress = progress();
    }
  }
}

void PromptTurn::take_update(AgentTalk& agent, const Json& params) {
  const auto update = acp::read_session_update(params);
  if (!update) return;
  const auto* said = update->update.as<acp::MessageChunk>();
  const auto* words = said ? said->content.as<acp::TextContent>() : nullptr;
  // Remembered for refuse_missing_model(), which looks only after the answer; later chunks without
  // these words don't clear it.
  lacks_model |= words && words->text.find("plan model not specified") != std::string::npos;
  // Has to come before keep_news(), which saves what the agent publishes: the other way round, the
  // store would miss this very update.
  agent.apply(update->update);
  keep_news(agent, update->update);
  stream.take(update->update, agent.updates().came_at_ms());
  next_progress = progress();
}

// What the session offers is stored as it comes: the turn may never end.
void PromptTurn::keep_news(AgentTalk& agent, const acp::Update& update) {
  constexpr auto kOften = std::chrono::seconds(3);
  if (update.as<acp::UsageUpdate>()) {
    // A usage that is held back isn't stored on its own: the next save takes the latest, at the
    // end the one in run() after the answer. Commands, options and models are saved without such a
    // pause.
    if (Clock::now() < next_usage) return;
    next_usage = after(kOften);
  } else if (!update.as<acp::CommandsUpdate>() && !update.as<acp::OptionsUpdate>() &&
             !update.as<acp::ModelUpdate>()) {
    return;
  }
  save_options(agent);
}

// The turn has been answered, whether or not they can be stored.
void PromptTurn::save_options(AgentTalk& agent) try {
  agent.save_options(place.scope, agent.publish(), false);
} catch (const Failure& failure) {
  log_warning(kLog, fill_in("Failed to persist final ACP session options: session_id={}, error={}",
                            session.id, failure.what()));
}

// Such a session won't get one any more.
void PromptTurn::refuse_missing_model() {
  if (!lacks_model || !session.is_antigravity()) return;
  session.stop("no_plan_model");
  throw AgentFailure(
      AgentFault::service,
      "Antigravity failed to start this turn because no plan model was configured by "
      "the agent. Retry the connection.");
}

// Some agents answer before they have said everything.
void PromptTurn::hear_rest(AgentTalk& agent) {
  constexpr auto kMoment = std::chrono::milliseconds(250);
  const Deadline last = after(std::chrono::seconds(2));
  // Ours doesn't.
  const auto moment = session.client_id == "corvale" ? Duration::zero() : Duration(kMoment);
  // Each update gives the agent another moment, but no new round begins after two seconds: updates
  // every 100 ms are followed until then, while a pause of 250 ms ends it at once. An empty update
  // means that no more will come.
  while (Clock::now() < last) {
    auto won = wait_any(agent.updates(), at(after(moment)));
    if (won.index() == 1 || !std::get<0>(won)) return;
    take_update(agent, *std::get<0>(won));
  }
}

}  // namespace brask
