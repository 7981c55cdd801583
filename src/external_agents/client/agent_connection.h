// AgentConnection: the line to one agent that speaks the Agent Client Protocol, whether it is a
// program here, one on another machine, or our own agent in this process.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/async/channel.h"
#include "base/async/descriptor.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/process/child.h"
#include "base/rpc/json_rpc_peer.h"
#include "external_agents/client/acp_sessions.h"
#include "external_agents/client/acp_tools.h"
#include "external_agents/client/acp_turns.h"
#include "external_agents/client/agent_failure.h"
#include "external_agents/client/agent_work.h"
#include "external_agents/client/stderr_tail.h"
#include "external_agents/client/told_calls.h"

namespace brask {

// What carries the words. Whoever launches an agent hands this over, and has nothing to do with its
// end any more.
struct AgentTransport {
  Descriptor input;              // what the agent says
  Descriptor output;             // what it hears
  std::optional<Child> program;  // its `errors`, when piped, are read as well
  // An agent in this process: a task that serves the other end of a socket pair, and ends when this
  // one is closed or it is cancelled.
  std::optional<Task<>> server;

  bool is_antigravity = false;  // whatever its client is called
  // The status of a program that only leads to the agent's machine, when it has lost that.
  std::optional<int> status_when_lost = {};
  std::optional<std::string> account = {};  // that it works with, if we have chosen one
  // For an agent on another machine: looks there whether it has left something running.
  std::function<bool()> has_left_running = nullptr;
};

// The parameters of each "session/update" for one session, in the order they came. Closed when the
// connection is over. As a source it gives the same as a Channel. For any thread.
class SessionUpdates {
 public:
  // An agent that says more than that while nobody listens is out of its mind.
  static constexpr std::size_t kMostUnread = std::size_t{256} << 20;  // bytes in memory

  // Throws Failure when there is too much already.
  void send(Json params);
  void close() { updates_.close(); }

  std::size_t size() const { return updates_.size(); }
  std::optional<std::optional<Json>> try_take();
  Wake wake() { return updates_.wake(); }
  // When the one that was taken last had come, by the clock of files; for who takes them.
  std::uint64_t came_at_ms() const { return came_at_ms_; }

 private:
  struct Update {
    Json params;
    std::uint64_t came_at_ms;
  };
  Channel<Update> updates_;
  std::atomic<std::size_t> unread_ = 0;  // bytes in memory
  std::atomic<std::uint64_t> came_at_ms_ = 0;
};

// The source of an answer, for those who wait for updates as well: it gives nothing, and throws
// nothing, as long as there is an update to take. Else an answer that comes right behind an update
// would overtake it now and then, when both come while the sources are being looked at.
struct AnswerAfterUpdates {
  JsonRpcPeer::Request& answer;
  const SessionUpdates& updates;

  std::optional<Json> try_take() const {
    if (!answer.is_settled() || updates.size() > 0) return std::nullopt;
    return answer.try_take();
  }
  Wake wake() const { return answer.wake(); }
};

// For any thread.
class AgentConnection {
 public:
  struct Handlers {
    // Answers "session/request_permission", each time in a task of its own that the end of the
    // connection cancels.
    std::function<acp::PermissionResponse(const acp::PermissionRequest&)> permit;
    // Answers all else that the agent asks; missing, we know no method.
    std::function<Json(const std::string& method, const Json& params)> answer = nullptr;
    // Hears it once when the agent ends and nobody has asked for that; `failed` unless it meant to.
    std::function<void(bool failed)> fallen = nullptr;
  };

  AgentConnection(std::string client_id, AgentTransport transport, Handlers handlers);
  // Stops it.
  ~AgentConnection();

  // The agent has to answer this before anything else. Throws AgentFailure when it doesn't within
  // `limit`, or ends instead; the text says then what it told people. `elicitation` are the ways in
  // which it may ask the user something, if any.
  const acp::InitializeResponse& initialize(Duration limit, const Json& elicitation = {});
  // What initialize() has given.
  const acp::InitializeResponse& agent() const { return agent_; }

  // Asks, and waits for `limit` at the most. Throws JsonRpcError with the agent's own words,
  // JsonRpcEnded, or AgentFailure of the kind `timeout`; the agent may still do it then.
  Json request(std::string_view method, Json params, Duration limit);
  // For those who wait for more than the answer.
  [[nodiscard]] JsonRpcPeer::Request start(std::string_view method, Json params) {
    return peer_.start(method, std::move(params));
  }
  void notify(std::string_view method, Json params) { peer_.notify(method, std::move(params)); }

  // "session/new". The updates are heard from the first one on, also when it comes together with
  // the answer, or before.
  struct Opened {
    acp::OpenResponse answer;
    std::vector<Json> before;  // as SessionUpdates have them
    std::shared_ptr<SessionUpdates> updates;
  };
  Opened new_session(const acp::OpenRequest& request, Duration limit);
  // For a session that has an id: hears its updates from now on. Whoever did so before hears no
  // more.
  std::shared_ptr<SessionUpdates> hear(const std::string& session_id);
  void forget(const std::string& session_id);
  // Whoever hears the session gets the update, as if the agent had told it.
  void note_update(const acp::SessionUpdate& update) {
    take_notice("session/update", to_json(update));
  }

  // The source of the connection's end: gives the reason, and stays ready.
  auto ended() const { return peer_.ended(); }
  bool is_open() const { return !ended().try_take(); }

  // What the agent is at, also between turns.
  AgentWork& work() { return work_; }
  ToldCalls& told_calls() { return told_calls_; }
  // Whether a command of his has left something running, which would end with him.
  bool has_left_running() const;

  // As its transport has said.
  const std::optional<std::string>& account() const { return account_; }

  // Ends the agent and all it has started. Returns when nothing of it runs any more; several may
  // call it.
  void stop();

  // What to say of an agent that takes longer than `limit` for a step of its start.
  AgentFailure startup_timeout(Duration limit, std::string_view phase) const;

  // What has ended the agent, as a sentence for people; empty when it was asked to. Waits for its
  // end.
  std::string fall() const {
    wait_for(stopped_.until(true));
    return *fall_.lock();
  }

  // The last lines that the agent's program has told people.
  std::string last_words() const { return tail_.text(); }

 private:
  void attend();
  void note_fall();
  void read_errors();
  void take_notice(const std::string& method, const JsonRpcPeer::Params& params);
  Json answer(const std::string& method, const JsonRpcPeer::Params& params);

  const std::string client_id_;
  const std::optional<std::string> account_;
  const std::optional<int> status_when_lost_;
  const std::function<bool()> has_left_there_;
  const Handlers handlers_;
  acp::InitializeResponse agent_;
  StderrTail tail_;
  AgentWork work_;
  ToldCalls told_calls_;
  struct Listeners {
    bool closed = false;
    std::map<std::string, std::shared_ptr<SessionUpdates>> by_session;
    // What was told of sessions that nobody knows yet, while one is being made.
    std::optional<std::vector<Json>> early;
  };
  Guarded<Listeners> listeners_;
  Guarded<std::string> fall_;
  Watched<bool> stopping_;
  Watched<bool> stopped_;
  std::optional<Child> program_;
  std::optional<Task<>> server_;
  JsonRpcPeer peer_;
  Task<> attendant_;  // owns the program's end
};

}  // namespace brask
