// AgentTalk: speaking with the agent of a chat, in the session that this agent has for it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "external_agents/client/acp_turns.h"
#include "external_agents/sessions/agent_host.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/session_replay.h"

namespace brask {

class AgentSession;

// Where a chat is stored, and where its agent works.
struct AgentPlace {
  SessionScope scope;
  WorkPlace at;
};

// One task has it at a time, a turn for as long as it runs: `AgentSession::talk` gives it.
class AgentTalk {
 public:
  AgentTalk(AgentSession& chat, std::shared_ptr<const AgentHost> host)
      : chat_(chat), host_(std::move(host)) {}

  // Starts the agent, unless it runs. Throws AgentFailure.
  void start(const AgentPlace& place);
  // Starts the agent and opens its session, unless both are there. A conversation that the agent
  // knows goes on; for one that it has lost it gets a new session, and the next prompt has to tell
  // it what was said. Throws AgentFailure, also when the agent refuses the model or the level of
  // thinking that the chat was to begin with, or the mode in which it has worked. When opening is
  // cancelled, the agent is stopped: nobody knows what it has done. For a turn: the session becomes
  // the chat's.
  void open(const AgentPlace& place);
  // The same for those who want to know what there is instead: a refused wish is no failure yet,
  // and the session that the chat has stays its own, whatever becomes of it here.
  void open_to_choose(const AgentPlace& place);
  // Throws AgentFailure when the agent has gone since its session was opened, as take_updates() may
  // have found out.
  void require_open() const;

  // For an open session.
  AgentConnection& connection() const;
  SessionUpdates& updates() { return *updates_; }
  std::string remote_id() const;
  // Whether that session is the one that the chat's record names.
  bool is_bound() const { return opened_.is_bound; }

  // What the user has to know of how the session was opened; empty when there is nothing.
  std::string take_news() { return std::exchange(news_, ""); }

  // Takes in what the agent has told since the last time. True if it was anything.
  bool take_updates();
  void apply(const acp::Update& update);
  // The conversation as the agent told it when it loaded the session, for those who mend the
  // history. Empty when nothing is to be mended.
  ReplayedUpdates take_replay() { return std::exchange(replay_.conversation, {}); }
  bool advertises_command(std::string_view name) const;

  // What the user chooses. Returns when the agent has confirmed it, and that is stored. Until then
  // no prompt is sent. `expected_model` is the one that the user saw meanwhile.
  AcpSessionOptions choose_model(const AgentPlace& place, const std::string& model,
                                 const std::optional<std::string>& expected_model);
  AcpSessionOptions choose_option(const AgentPlace& place, const std::string& option,
                                  const Json& value,
                                  const std::optional<std::string>& expected_model);
  bool selection_unconfirmed() const { return selection_unconfirmed_; }

  // Gives what the session offers now, and tells whoever watches AgentSession::options().
  AcpSessionOptions publish();
  // Stores what the session offers now, for when its agent is gone. A new one begins with the same
  // choices.
  void save_options(const SessionScope& scope, const AcpSessionOptions& options, bool confirmed);

  // Whether the agent is there, and has nothing to do in the background.
  bool is_resting() const;
  // Ends the agent. What the session offered stays known.
  void end(std::string_view reason);
  // Ends the agent, and has the next opening find that session of its again, since a turn may go on
  // there.
  void require_restore(const SessionScope& scope);
  // Agents may not be the same after a cancelled turn. One that can find its session again begins
  // anew.
  void end_after_cancel();

 private:
  // Ways to a session of the agent.
  enum class Way { create, load, resume };
  enum class Purpose { turn, look };
  // What is written down of the session.
  struct Stored {
    RemoteBinding binding = {};
    bool has_history = false;
    bool has_gap = false;
    bool wants_repair = false;
    bool was_refused = false;  // at the last message, for no reason that would pass

    // Preferences are what the session had, and no wish of the user: something else will do.
    bool is_restored = false;

    // What the agent has confirmed at last.
    std::optional<std::string> model = {};
    std::optional<std::string> thought = {};
    std::optional<AcpSessionOptions> offer = {};  // among which that was chosen
  };

  void learn_wishes(const AgentPlace& place);
  void follow_account(const AgentPlace& place);
  AgentTransport launch(const AgentLaunch& wanted, const CancelToken& token);
  void connect(const AgentPlace& place);
  void do_whole(const std::function<void()>& work);
  void sign_in_as_machine();
  void open(const AgentPlace& place, Purpose purpose);
  Stored read_stored(const SessionScope& scope);
  std::optional<AcpSessionOptions> stored_options(const SessionMetadata& session) const;
  void follow_choices(const SessionMetadata& session);
  bool find_again(const Stored& stored, const AgentPlace& place, Purpose purpose);
  void begin_anew(const Stored& stored, const AgentPlace& place);
  [[noreturn]] void throw_ended(const JsonRpcEnded& end) const;
  acp::OpenResponse ask_for_session(Way way, const Stored& stored, const AgentPlace& place);
  void set_up(Way way, const Stored& stored, const AgentPlace& place, acp::OpenResponse answer);
  void begin_with_preferences(const Stored& stored);
  void begin_with_model(const Stored& stored);
  void begin_with_thought(const Stored& stored, const std::string& level);
  void choose_again(const Stored& stored);
  void choose_unheard(const Stored& stored);
  void work_as_before(const AcpSessionOptions& before, bool is_heard);
  void replace_refused_wish(const SessionScope& scope);
  void bind(const SessionScope& scope, Purpose purpose);
  void detach();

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
  bool prefers_options() const;
  static bool has_models(const AcpSessionOptions& options);
  const char* agent_name() const;

  // Whether the agent has a session for us.
  bool is_open() const { return !remote_id().empty(); }

  AgentSession& chat_;  // has the connection, which only the talk replaces
  const std::shared_ptr<const AgentHost> host_;
  std::shared_ptr<SessionUpdates> updates_;
  std::string directory_;  // that the agent works in
  // What the chat's record is to say of the session that is open.
  struct Opened {
    Way way = Way::create;
    bool is_bound = false;          // the record says it
    std::string last_failure = {};  // of another way
    bool seed = false;              // the agent has to be told what was said
    // What turned out not to be possible any more.
    std::optional<std::string> other_model = {};
    bool no_thought = false;
  };
  Opened opened_;
  std::string news_;
  std::optional<acp::ModelState> models_;
  std::vector<acp::ConfigOption> config_options_;
  JsonArray commands_;
  std::optional<AcpSessionContextUsage> usage_;
  JsonObject other_options_;
  bool selection_unconfirmed_ = false;
  std::optional<AgentFailure> refused_wish_;  // of the user, for the session that is open
  // The agent doesn't work as the user wants it to, until he has chosen another mode.
  struct RefusedMode {
    std::string option;
    Json value;
    AgentFailure why;
  };
  std::optional<RefusedMode> refused_mode_;
  AcpSessionOptions kept_options_;  // as this talk has stored or read them last
  SessionReplay replay_;
};

}  // namespace brask
