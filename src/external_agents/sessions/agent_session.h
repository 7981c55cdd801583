// AgentSession: a chat that the agent of another program answers in, with the session that this
// agent has for it. Every chat has an agent of its own, so that one can't disturb another.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "external_agents/client/agent_connection.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/session_options.h"
#include "external_agents/sessions/session_replay.h"
#include "sessions/place/work_place.h"
#include "sessions/store/session_store.h"

namespace brask {

// Which agent to start, and for what.
struct AgentLaunch {
  std::string client_id;
  std::string session_id;
  WorkPlace place;
  AcpSessionLaunchOverrides overrides;
};

// What these sessions need of the program around them. All is called by any task.
struct AgentHost {
  SessionStore& store;
  // Throws AgentFailure when there is no such client, or it can't be started.
  std::function<AgentTransport(const AgentLaunch&)> launch;
  // Hears of each session whose agent has been started.
  std::function<void(const std::string& session_id)> started;
  // What the options of its sessions say besides. Throws AgentFailure when it isn't the agent that
  // was meant, or too old.
  std::function<JsonObject(const AgentLaunch&, const acp::InitializeResponse&)> greet;
  // The model that a client's new sessions begin with, unless their agent is to decide.
  std::function<std::optional<std::string>(const std::string& client_id)> default_model;
  // What holds for the agents in a workspace, where their session doesn't say.
  std::function<AcpSessionLaunchOverrides(const SessionScope&)> workspace_wishes;
  // The account that an agent is to work with now; nothing for those without.
  std::function<std::optional<std::string>(const AgentLaunch&)> account;
  // Whether a conversation of the agent lies with another account than that one.
  std::function<bool(const AgentLaunch&, const std::string& remote_id, const std::string& account)>
      is_elsewhere;
  // Keeps what an agent on this machine offers, for when none runs.
  std::function<void(const std::string& client_id, const std::optional<std::string>& account,
                     const std::vector<AcpSessionModelOption>& models)>
      keep_models;
  // Servers that the agent may use there.
  std::function<std::vector<acp::McpServer>(const AgentLaunch&)> mcp_servers;
  std::function<acp::PermissionResponse(const std::string& session_id, const std::string& client_id,
                                        const acp::PermissionRequest&)>
      permit;
  // Answers "elicitation/create", which only Antigravity's agent may ask.
  std::function<Json(const std::string& session_id, const Json& params)> fill_in_form;
};

// Where a chat is stored, and where its agent works.
struct AgentPlace {
  SessionScope scope;
  WorkPlace at;
};

// Members that say so need the session's lock, which whoever speaks with the agent holds, a turn as
// long as it runs. All others are for any task.
class AgentSession {
 public:
  AgentSession(std::string id, std::string client_id, std::shared_ptr<const AgentHost> host);
  ~AgentSession();

  const std::string id;
  const std::string client_id;

  FairMutex& talking() { return talking_; }

  // With the lock: starts the agent, unless it runs. Throws AgentFailure.
  void start(const AgentPlace& place);
  // With the lock: starts the agent and opens its session, unless both are there. A conversation
  // that the agent knows goes on; for one that it has lost it gets a new session, and the next
  // prompt has to tell it what was said. Throws AgentFailure, also when the agent refuses the model
  // or the level of thinking that the chat was to begin with. When it's cancelled, the agent is
  // stopped: nobody knows what it has done.
  void open(const AgentPlace& place);
  // The same for those who want to know what there is instead: a refused wish is no failure yet.
  void open_to_choose(const AgentPlace& place);
  // With the lock: takes in what the agent has told since the last time. True if it was anything.
  bool take_updates();
  void apply(const acp::Update& update);

  // With the lock: throws AgentFailure when the agent has gone since the session was opened, as
  // take_updates() may have found out.
  void require_open() const;
  // With the lock, and open.
  AgentConnection& agent() { return *connection_; }
  std::shared_ptr<AgentConnection> connection() { return connection_; }
  SessionUpdates& updates() { return *updates_; }
  const std::string& remote_id() const { return remote_id_; }
  bool selection_unconfirmed() const { return selection_unconfirmed_; }
  bool advertises_command(std::string_view name) const;

  // With the lock: what the user chooses. Returns when the agent has confirmed it, and that is
  // stored. Until then no prompt is sent. `expected_model` is the one that the user saw meanwhile.
  AcpSessionOptions choose_model(const AgentPlace& place, const std::string& model,
                                 const std::optional<std::string>& expected_model);
  AcpSessionOptions choose_option(const AgentPlace& place, const std::string& option,
                                  const Json& value,
                                  const std::optional<std::string>& expected_model);

  // With the lock: tells whoever watches, and gives what it told.
  AcpSessionOptions publish();
  // Stores what the session offers now, for when its agent is gone. A new one begins with the same
  // choices.
  void save_options(const SessionScope& scope, const AcpSessionOptions& options, bool confirmed);

  // The latest that was published; nothing before the session was open once.
  const Watched<std::optional<AcpSessionOptions>>& options() const { return options_; }

  // How the agent is to be started the next time, for what nothing else is known.
  void prefer(const AcpSessionLaunchOverrides& overrides);

  // A turn is to begin behind the one that was stored last. When another window's agent has run
  // that one, this agent finds its session again before it goes on.
  void expect_turn(const std::string& turn_id, const std::string& previous);

  // Says something to the turn that runs there: `ask` sends the request, if the turn still takes
  // it. Nothing when it doesn't, or the agent can't be spoken to.
  using Steer = std::function<std::optional<JsonRpcPeer::Request>(
      const std::function<JsonRpcPeer::Request()>& ask)>;
  struct Steering {
    JsonRpcPeer::Request request;
    bool is_prompt = false;  // any answer says that it was taken
  };
  std::optional<Steering> start_steering(const std::string& text, const Steer& steer);

  // Asks the agent to stop what it does there. Nothing happens when there is none.
  void notify_cancel();
  // Ends the agent. What the session offered stays known.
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
  // Whether it runs with the account that it would be started with now.
  bool is_up_to_date() const;
  // Which account it works with, as long as it runs.
  std::optional<std::string> account() const;
  // Whether it runs, and on this machine.
  bool runs_here() const;
  // Once it has been started: whether it's Antigravity's, whatever its client is called.
  bool is_antigravity() const { return is_antigravity_; }
  // The user lets it decide what it may do.
  bool is_on_auto() const { return is_on_auto_; }
  Clock::time_point last_used() const { return last_used_; }
  void touch() { last_used_ = Clock::now(); }

  // With the lock: ends the agent, and has the next opening find that session of its again, since a
  // turn may go on there.
  void require_restore(const SessionScope& scope);
  // With the lock: agents may not be the same after a cancelled turn. One that can find its session
  // again begins anew.
  void stop_after_cancel();

  // With the lock: the conversation as the agent told it when it loaded the session, for those who
  // mend the history. Empty when nothing is to be mended.
  ReplayedUpdates take_replay() { return std::exchange(replay_.conversation, {}); }

 private:
  // Ways to a session of the agent.
  enum class Way { create, load, resume };
  struct Stored;
  struct Corrections;
  class Attempt;

  void learn_wishes(const AgentPlace& place);
  void follow_account(const AgentPlace& place);
  void connect(const AgentPlace& place);
  void sign_in_as_machine();
  void open_remote(const AgentPlace& place);
  void note_last_turn(const SessionMetadata& session);
  acp::OpenResponse ask_for_session(Way way, const Stored& stored, const AgentPlace& place);
  void set_up(Way way, const Stored& stored, const AgentPlace& place, acp::OpenResponse answer);
  Corrections begin_with_preferences(const Stored& stored);
  void begin_with_model(const Stored& stored, Corrections& corrections);
  void begin_with_thought(const Stored& stored, const std::string& level, Corrections& corrections);
  void choose_again(const Stored& stored, Corrections& corrections);
  void choose_unheard(const Stored& stored, Corrections& corrections);
  void replace_refused_wish(const SessionScope& scope);
  void record_binding(Way way, const Stored& stored, const Corrections& corrections,
                      const SessionScope& scope);
  AgentLaunch launch(const AgentPlace& place) const;
  void detach();
  void end_connection(std::string_view reason);

  void take_options(std::vector<acp::ConfigOption> options);
  // Some agents take only the models that they offer.
  void require_offered(const std::string& model) const;
  void apply_model(const std::string& model);
  std::vector<acp::ConfigOption> set_option(const std::string& option, const Json& value,
                                            std::string_view what);
  void confirm_thought(std::vector<acp::ConfigOption> options, const std::string& option,
                       const std::string& value);
  void require_model(const std::optional<std::string>& expected) const;
  void select(const SessionScope& scope, const std::function<void()>& ask);
  AcpSessionOptions confirm_selection(const SessionScope& scope);
  AcpSessionOptions offered() const;
  bool prefers_options() const { return client_id == "omp" || is_antigravity_; }
  static bool has_models(const AcpSessionOptions& options);
  const char* agent_name() const;

  const std::shared_ptr<const AgentHost> host_;
  FairMutex talking_;
  std::atomic<Clock::time_point> last_used_ = Clock::now();
  std::atomic<bool> is_antigravity_ = false;
  std::atomic<bool> is_on_auto_ = false;

  // For those who hold the lock.
  std::shared_ptr<AgentConnection> connection_;
  std::shared_ptr<SessionUpdates> updates_;
  std::string remote_id_;  // empty when the agent has no session open
  std::string directory_;  // that it works in
  std::optional<acp::ModelState> models_;
  std::vector<acp::ConfigOption> config_options_;
  std::vector<AcpAvailableCommand> commands_;
  std::optional<AcpSessionContextUsage> usage_;
  JsonObject other_options_;
  bool selection_unconfirmed_ = false;
  std::optional<AgentFailure> refused_wish_;  // of the user, for the session that is open
  SessionReplay replay_;

  Guarded<AcpSessionLaunchOverrides> overrides_;
  struct Known {
    std::string last_turn;     // that the agent has run, or found in its session
    bool is_outdated = false;  // there were others since
  };
  Guarded<Known> known_;
  Watched<std::optional<AcpSessionOptions>> options_;
  // The same connection, for those who can't wait for the lock.
  struct Line {
    std::shared_ptr<AgentConnection> connection;
    std::string remote_id;
    bool is_here = false;
  };
  Guarded<Line> line_;
};

}  // namespace brask
