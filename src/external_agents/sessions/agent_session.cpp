/*
 * Looks after a chat's agent for tasks that may not hold the talk. Most methods copy the Line out
 * of its guard and work on the copy, so a turn that keeps the talk for minutes doesn't hold them
 * up. Where the talk itself is needed, its lock is only tried, and the method gives up when
 * somebody has it. Wishes for the next start and the turn that the agent knows last lie under
 * locks of their own.
 */
#include "external_agents/sessions/agent_session.h"

#include <chrono>
#include <utility>

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"

namespace brask {

AgentSession::AgentSession(std::string id, std::string client_id,
                           std::shared_ptr<const AgentHost> host)
    : id(std::move(id)),
      client_id(std::move(client_id)),
      talk(*this, host),
      host_(std::move(host)) {}

AgentSession::~AgentSession() {
  const CancelShield shield;
  stop("released");
}

AgentLaunch AgentSession::launch(const WorkPlace& place) const {
  // The wishes are copied as they are now: a start that is under way doesn't see later ones.
  return {client_id, id, place, *overrides_.lock()};
}

void AgentSession::stop(std::string_view reason) {
  // The token comes first, since the line is still empty while the agent is launched, and the
  // check below would return. During the first handshake both are there, and both are ended.
  if (const auto launching = *launching_.lock()) launching->cancel();
  const Line line = *line_.lock();
  if (!line.is_open()) return;
  log(LogLevel::info, "acp",
      fill_in("ACP connection stopping: client_id={} session_id={} reason={}", client_id, id,
              reason));
  line.connection->stop();
}

bool AgentSession::is_running() const {
  const Line line = *line_.lock();
  return line.is_open();
}

std::optional<std::string> AgentSession::account() const {
  const Line line = *line_.lock();
  return line.is_open() ? line.connection->account() : std::nullopt;
}

bool AgentSession::is_up_to_date() const {
  if (!is_running()) return false;
  const auto used = account();
  return !used || used == host_->setup.account(launch({}));
}

bool AgentSession::runs_here() const {
  const Line line = *line_.lock();
  return line.is_here && line.is_open();
}

bool AgentSession::stop_if_idle(Clock::time_point since) {
  // Held until the method returns, so no turn can begin between the check and the end.
  const auto mine = talk.try_lock();
  if (!mine || last_used() > since || !(*mine)->is_resting()) return false;
  (*mine)->end("idle");
  return true;
}

void AgentSession::catch_up() {
  if (const auto mine = talk.try_lock()) (*mine)->take_updates();
}

std::shared_ptr<AgentConnection> AgentSession::notify_cancel() {
  Line line = *line_.lock();
  // An agent without a session has nothing to cancel, but its connection is given out all the
  // same.
  if (line.connection && !line.remote_id.empty()) {
    line.connection->notify("session/cancel", to_json(acp::SessionRequest{line.remote_id}));
  }
  return std::move(line.connection);
}

std::optional<AgentSession::Steering> AgentSession::start_steering(const std::string& text,
                                                                   const Steer& steer) {
  const Line line = *line_.lock();
  if (!line.is_open() || line.remote_id.empty()) return std::nullopt;
  const Json meta = line.connection->agent().meta.value_or(Json());
  acp::PromptRequest request{.session_id = line.remote_id, .prompt = {acp::TextContent{text}}};
  const char* method = "_session/steering";
  // An agent that doesn't announce steering may still take a second prompt, if its published
  // options say so. With neither, the caller gets nothing.
  const bool is_prompt = meta["steering"]["supported"].boolean() != true;
  if (is_prompt) {
    const auto options = options_.get();
    const Json can = options ? Json(options->others) : Json();
    if (can["antigravityCapabilities"]["promptSteering"].boolean() != true) return std::nullopt;
    method = "session/prompt";
  } else {
    request.meta = Json{{"steering", {{"idleBehavior", "promptRequired"}}}};
  }
  auto asked = steer([&] { return line.connection->start(method, to_json(request)); });
  if (!asked) return std::nullopt;
  return Steering{*std::move(asked), is_prompt};
}

void AgentSession::release() {
  constexpr auto kPatience = std::chrono::seconds(5);
  const Line line = *line_.lock();
  if (line.is_open() && !line.remote_id.empty()) {
    const Json request = to_json(acp::SessionRequest{line.remote_id});
    // A Failure here is only logged, so that the agent is ended below even when it doesn't close
    // its session.
    attempt<Failure>("acp", "Failed to close ACP remote session", [&] {
      if (line.connection->agent().capabilities.session.close) {
        line.connection->request("session/close", request, kPatience);
      } else {
        line.connection->notify("session/cancel", request);
      }
    });
  }
  stop("session_released");
}

void AgentSession::prefer(const AcpSessionLaunchOverrides& overrides) {
  overrides_.lock()->complete(overrides.normalized());
}

void AgentSession::expect_turn(const std::string& turn_id, const std::string& previous) {
  const auto known = known_.lock();
  // If the agent last ran "a" and the new turn follows "b", then "b" ran elsewhere. The mark stays
  // over further calls, until note_last_turn() clears it.
  known->is_outdated |= known->last_turn != previous;
  known->last_turn = turn_id;
}

// What the agent finds in its session now. Of a turn that runs in another window it finds a part.
void AgentSession::note_last_turn(const SessionMetadata& session) {
  const auto known = known_.lock();
  known->is_outdated = false;
  if (session.custom(kPendingTurn).object()) return;  // the one that is about to begin
  const auto& last = session.last_turn;
  const bool is_at_work = last && last->status == TurnStatus::inprogress;
  // This agent's own running turn stays noted. For one of another window the id becomes empty, so
  // that the next expect_turn() behind it finds the session outdated.
  if (is_at_work && last->turn_id == known->last_turn) return;
  known->last_turn = last && !is_at_work ? last->turn_id : "";
}

}  // namespace brask
