#include "external_agents/client/agent_connection.h"

#include <chrono>
#include <system_error>
#include <variant>

#include "base/files/change_time.h"
#include "base/json/memory_of.h"
#include "base/json/only_filled.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/process/process_group.h"
#include "base/rpc/line_reader.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// For an agent that is asked to end, and for the last words of one that has ended.
constexpr auto kGrace = std::chrono::milliseconds(750);
constexpr auto kLastWords = std::chrono::milliseconds(500);

// An agent has little to tell of a session that it hasn't named yet.
constexpr std::size_t kMostEarly = 64;

std::string seconds(Duration limit) {
  return std::to_string(std::chrono::duration_cast<std::chrono::seconds>(limit).count());
}

}  // namespace

void SessionUpdates::send(Json params) {
  if (unread_.fetch_add(memory_of(params)) > kMostUnread) {
    throw Failure("The agent sends more than anybody can read");
  }
  updates_.send({std::move(params), change_time_from_now()});
}

std::optional<std::optional<Json>> SessionUpdates::try_take() {
  auto next = updates_.try_take();
  if (!next) return std::nullopt;
  if (!*next) return std::optional<Json>();
  unread_ -= memory_of((*next)->params);
  came_at_ms_ = (*next)->came_at_ms;
  return std::move((*next)->params);
}

AgentConnection::AgentConnection(std::string client_id, AgentTransport transport, Handlers handlers)
    : client_id_(std::move(client_id)),
      account_(std::move(transport.account)),
      status_when_lost_(transport.status_when_lost),
      has_left_there_(std::move(transport.has_left_running)),
      handlers_(std::move(handlers)),
      work_(transport.is_antigravity),
      program_(std::move(transport.program)),
      server_(std::move(transport.server)),
      peer_(std::move(transport.input), std::move(transport.output),
            {.answer = [this](const std::string& method,
                              const JsonRpcPeer::Params& params) { return answer(method, params); },
             .notice = [this](const std::string& method,
                              const JsonRpcPeer::Params& params) { take_notice(method, params); },
             .stray = [this](std::string_view line) { tail_.add(client_id_, line); }}) {
  // It serves whoever comes, and not only the task that it was made in.
  const CancelShield shield;
  attendant_ = spawn([this] { attend(); });
}

AgentConnection::~AgentConnection() {
  const CancelShield shield;
  stop();
}

bool AgentConnection::has_left_running() const {
  return has_left_there_ ? has_left_there_() : program_ && has_orphan(program_->id());
}

void AgentConnection::stop() {
  stopping_.set(true);
  wait_for(stopped_.until(true));
}

// Sees to the agent's end, once it comes or is asked for.
void AgentConnection::attend() {
  const Task<> listener = spawn([this] { read_errors(); });
  const bool asked = wait_any(stopping_.until(true), peer_.ended()).index() == 0;
  if (asked) {
    peer_.close_output();
  } else {
    wait_any(listener.end(), at(after(kLastWords)));
    note_fall();
  }
  if (program_) {
    attempt("acp", fill_in("Failed to end the agent '{}'", client_id_),
            [&] { program_->terminate(kGrace); });
  }
  if (server_) {
    server_->cancel();
    wait_for(server_->end());
  }
  // What it has said before is still on its way. A program that it has left behind, in a session of
  // its own, may keep the pipe open.
  wait_any(peer_.ended(), at(after(kLastWords)));
  std::map<std::string, std::shared_ptr<SessionUpdates>> last;
  {
    const auto now = listeners_.lock();
    now->closed = true;
    last.swap(now->by_session);
  }
  for (const auto& [session, updates] : last) updates->close();
  stopped_.set(true);
}

void AgentConnection::note_fall() {
  std::optional<ExitStatus> status;
  if (program_ && wait_any(program_->end(), at(after(kLastWords))).index() == 0) {
    status = program_->wait();
  }
  const std::string how = status && status->code == status_when_lost_
                              ? "The connection to its machine was lost."
                              : "The agent has ended by itself: " +
                                    (status ? status->describe() : "it has closed its connection") +
                                    ".";
  const std::string said = last_words();
  log_warning("acp", fill_in("Agent '{}': {}{}", client_id_, how,
                             said.empty() ? "" : " It said:\n" + said));
  *fall_.lock() = how;
  if (handlers_.fallen) handlers_.fallen(!status || !status->success());
}

void AgentConnection::read_errors() {
  if (!program_ || !program_->errors) return;
  LineReader lines(program_->errors.get(), StderrTail::kLongestLine);
  try {
    for (;;) {
      const auto line = wait_for(lines);
      if (std::holds_alternative<LineReader::End>(line)) return;
      const auto* text = std::get_if<std::string>(&line);
      tail_.add(client_id_, text ? *text : StderrTail::kTooLong);
    }
  } catch (const std::system_error&) {
    // Nothing more can be read.
  }
}

const acp::InitializeResponse& AgentConnection::initialize(Duration limit,
                                                           const Json& elicitation) {
  const JsonObject can = only_filled({{"fs", {{"readTextFile", false}, {"writeTextFile", false}}},
                                      {"terminal", false},
                                      {"elicitation", elicitation}});
  try {
    auto answer =
        start("initialize", {{"protocolVersion", acp::kProtocolVersion},
                             {"clientCapabilities", can},
                             {"clientInfo", {{"name", "marivex-desktop"}, {"version", "1.2.0"}}}});
    auto won = wait_any(answer, at(after(limit)));
    if (won.index() == 1) throw startup_timeout(limit, "initialize");
    agent_ = from_json<acp::InitializeResponse>(std::get<0>(won));
    return agent_;
  } catch (const JsonRpcError& error) {
    throw protocol_failure(error);
  } catch (const JsonError& error) {
    throw protocol_failure(error.what());
  } catch (const JsonRpcEnded&) {
    wait_for(stopped_.until(true));  // soon, and it has said all by then
    const std::string said = last_words();
    throw AgentFailure(
        AgentFault::service,
        fill_in("ACP client '{}' exited before initialization completed", client_id_) +
            (said.empty() ? "" : ". It said:\n" + said));
  }
}

AgentFailure AgentConnection::startup_timeout(Duration limit, std::string_view phase) const {
  return {AgentFault::service,
          fill_in("ACP startup timed out: client '{}' exceeded {}s during {} and was terminated. "
                  "Please try again after the client is ready.",
                  client_id_, seconds(limit), phase)};
}

Json AgentConnection::request(std::string_view method, Json params, Duration limit) {
  auto answer = start(method, std::move(params));
  auto won = wait_any(answer, at(after(limit)));
  if (won.index() == 0) return std::get<0>(std::move(won));
  throw AgentFailure(AgentFault::timeout,
                     fill_in("ACP {} timed out after {}s", method, seconds(limit)));
}

AgentConnection::Opened AgentConnection::new_session(const acp::OpenRequest& request,
                                                     Duration limit) {
  Opened opened;
  listeners_.lock()->early.emplace();
  const std::shared_ptr<void> until_then(nullptr, [&](void*) { listeners_.lock()->early.reset(); });
  auto answer = peer_.start("session/new", to_json(request), [&](const Json& result) {
    auto early = std::exchange(listeners_.lock()->early, std::nullopt);
    opened.answer = from_json<acp::OpenResponse>(result);
    if (!opened.answer.session_id) throw JsonError("missing field `sessionId`");
    opened.updates = hear(*opened.answer.session_id);
    for (Json& params : *early) {
      if (std::as_const(params)["sessionId"].text() == *opened.answer.session_id) {
        opened.before.push_back(std::move(params));
      }
    }
  });
  if (wait_any(answer, at(after(limit))).index() == 1) {
    throw startup_timeout(limit, "session creation");
  }
  return opened;
}

std::shared_ptr<SessionUpdates> AgentConnection::hear(const std::string& session_id) {
  auto updates = std::make_shared<SessionUpdates>();
  std::shared_ptr<SessionUpdates> before = updates;
  {
    const auto now = listeners_.lock();
    if (!now->closed) std::swap(now->by_session[session_id], before);
  }
  if (before) before->close();  // ours, when the connection is over
  return updates;
}

void AgentConnection::forget(const std::string& session_id) {
  const auto now = listeners_.lock();
  now->by_session.erase(session_id);
}

void AgentConnection::take_notice(const std::string& method, const JsonRpcPeer::Params& params) {
  if (method != "session/update" || !params) return;
  work_.see((*params)["update"]);
  told_calls_.see((*params)["update"]);
  const auto session = (*params)["sessionId"].text();
  std::shared_ptr<SessionUpdates> updates;
  {
    const auto now = listeners_.lock();
    const auto found = now->by_session.find(std::string(session.value_or("")));
    if (found != now->by_session.end()) {
      updates = found->second;
    } else if (now->early && now->early->size() < kMostEarly) {
      now->early->push_back(*params);
    }
  }
  if (updates) updates->send(*params);
}

Json AgentConnection::answer(const std::string& method, const JsonRpcPeer::Params& params) {
  if (method == "session/request_permission") {
    auto request = [&] {
      try {
        return from_json<acp::PermissionRequest>(params.value_or(Json()));
      } catch (const JsonError& error) {
        throw JsonRpcError(JsonRpcError::kInvalidParams, "Invalid params", Json(error.what()));
      }
    }();
    told_calls_.complete(request);
    const acp::PermissionResponse answer = handlers_.permit(request);
    told_calls_.note_answer(request.tool_call.id);
    return to_json(answer);
  }
  if (handlers_.answer) return handlers_.answer(method, params.value_or(Json()));
  throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found");
}

}  // namespace brask
