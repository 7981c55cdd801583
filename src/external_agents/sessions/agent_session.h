// AgentSession: a chat that the agent of another program answers in. Every chat has an agent of its
// own, so that one can't disturb another.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "external_agents/sessions/agent_talk.h"

namespace brask {

// For any task. Whoever speaks with the agent locks the `talk`; all else can be asked and done
// meanwhile.
class AgentSession {
 public:
  AgentSession(std::string id, std::string client_id, std::shared_ptr<const AgentHost> host);
  ~AgentSession();

  const std::string id;
  const std::string client_id;
  FairGuarded<AgentTalk> talk;

  // The latest that was published; nothing before the session was open once.
  const Watched<std::optional<AcpSessionOptions>>& options() const { return options_; }

  // How the agent is to be started the next time, for what nothing else is known.
  void prefer(const AcpSessionLaunchOverrides& overrides);

  // A turn is to begin behind the one that was stored last. When another window's agent has run
  // that one, this agent finds its session again before it goes on.
  void expect_turn(const std::string& turn_id, const std::string& previous);

  // As the talk has it. While a turn runs, the agent is asked at once, and does it when it likes.
  AcpSessionOptions choose_model(const AgentPlace& place, const std::string& model,
                                 const std::optional<std::string>& expected_model);
  AcpSessionOptions choose_option(const AgentPlace& place, const std::string& option,
                                  const Json& value,
                                  const std::optional<std::string>& expected_model);

  // Says something to the turn that runs there: `ask` sends the request, if the turn still takes
  // it. Nothing when it doesn't, or the agent can't be spoken to.
  using Steer = std::function<std::optional<JsonRpcPeer::Request>(
      const std::function<JsonRpcPeer::Request()>& ask)>;
  struct Steering {
    JsonRpcPeer::Request request;
    bool is_prompt = false;  // any answer says that it was taken
  };
  std::optional<Steering> start_steering(const std::string& text, const Steer& steer);

  // Asks the agent to stop what it does there, if there is one. Gives its connection, which may
  // have no other owner any more: let it go where one may wait.
  std::shared_ptr<AgentConnection> notify_cancel();
  // Ends the agent, also one that is just being started. What the session offered stays known.
  void stop(std::string_view reason);
  // The same, when it has been idle since then. Nothing, and false, while somebody speaks with it
  // or it has work in the background.
  bool stop_if_idle(Clock::time_point since);
  // Takes in what the agent has told since the last time, unless somebody speaks with it: one that
  // works in the background may tell a lot.
  void catch_up();
  // The agent is asked to close its session, and ended.
  void release();

  bool is_running() const;
  // Until it has answered for the first time.
  bool is_starting() const { return launching_.lock()->has_value(); }
  // Whether the agent runs with the account that it would be started with now.
  bool is_up_to_date() const;
  // Which account the agent works with, as long as it runs.
  std::optional<std::string> account() const;
  // Whether the agent runs, and on this machine.
  bool runs_here() const;
  // Once the agent has been started: whether it's Antigravity's, whatever its client is called.
  bool is_antigravity() const { return is_antigravity_; }
  // Whether the user lets the agent decide what it may do.
  bool is_on_auto() const { return is_on_auto_; }
  Clock::time_point last_used() const { return last_used_; }
  void touch() { last_used_ = Clock::now(); }

 private:
  friend class AgentTalk;

  // What the user has chosen.
  struct Choice {
    std::string option;  // empty for a model that no option stands for
    Json value;

    // The agent's answer, as if it had told by itself what has changed.
    acp::Update told(const Json& answer) const;
  };
  using Shows = std::function<bool(const std::optional<AcpSessionOptions>&)>;
  using Ask = std::function<AcpSessionOptions(AgentTalk&)>;
  // `ask` is for when no turn runs. `shows` whether the session's options have it.
  AcpSessionOptions choose(const Choice& choice, const std::optional<std::string>& expected_model,
                           const Shows& shows, const Ask& ask);

  AgentLaunch launch(const WorkPlace& place) const;
  void note_last_turn(const SessionMetadata& session);

  const std::shared_ptr<const AgentHost> host_;
  std::atomic<Clock::time_point> last_used_ = Clock::now();
  std::atomic<bool> is_antigravity_ = false;
  std::atomic<bool> is_on_auto_ = false;
  Guarded<AcpSessionLaunchOverrides> overrides_;
  struct Known {
    std::string last_turn;     // that the agent has run, or found in its session
    bool is_outdated = false;  // there were others since
  };
  Guarded<Known> known_;
  Watched<std::optional<AcpSessionOptions>> options_;
  // The talk's own, and for those who can't wait until that is theirs.
  struct Line {
    std::shared_ptr<AgentConnection> connection;
    std::string remote_id;
    bool is_here = false;

    bool is_open() const { return connection && connection->is_open(); }
    JsonRpcPeer::Request start(const Choice& choice) const;
  };
  Guarded<Line> line_;
  Guarded<std::optional<CancelToken>> launching_;  // while the agent is being started
};

}  // namespace brask
