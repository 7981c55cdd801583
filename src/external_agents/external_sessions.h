// ExternalSessions: all chats that the agents of other programs answer in.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/permission/judge.h"
#include "agent/tool.h"
#include "agent/user_questions.h"
#include "base/async/channel.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/files/file_lock.h"
#include "base/rpc/event_bus.h"
#include "chat/live/arriving_turns.h"
#include "chat/live/session_summary.h"
#include "chat/live/turn_result.h"
#include "chat/live/turn_terms.h"
#include "chat/requests/permission_broker.h"
#include "external_agents/client/acp_turns.h"
#include "external_agents/client/agent_question.h"
#include "external_agents/client/permission_requests.h"
#include "external_agents/sessions/agent_session.h"
#include "external_agents/turns/running_turn.h"
#include "sessions/events/journal_directory.h"
#include "sessions/records/dialog_turn.h"
#include "sessions/usage/token_usage.h"

namespace brask {

class SessionTurns;

// A turn that is to begin.
struct AgentPrompt {
  std::string turn_id;
  std::string text;   // for the agent
  std::string shown;  // to the user
  std::vector<acp::ContentBlock> blocks;
  std::optional<Json> metadata = {};  // of the message
  std::optional<std::chrono::seconds> limit = {};
  TurnTerms terms = {};
  std::optional<std::string> assistant = {};  // whom the user means, if not the workspace's own
  std::shared_ptr<WatchedTurn> result = {};
  std::uint64_t written_at = 0;  // as TurnInput has it
};

// What an agent that has yet to start is told of them.
AcpSessionLaunchOverrides launch_wishes(const TurnTerms& terms);

// A session that is to be made.
struct NewAgentSession {
  std::string client_id;
  SessionScope scope;
  std::optional<std::string> id = {};
  std::optional<std::string> name = {};
  AcpSessionLaunchOverrides overrides = {};
  std::optional<Json> execution_target = {};
};

// What the user has forbidden and allowed an agent, and where that counts.
struct AgentRules {
  PermissionRuleLists lists;
  std::shared_ptr<WorkspacePort> workspace;
};

// What the chats have of the program around them. All of it outlives them.
struct ExternalParts {
  SessionStore& store;
  SessionTurns& turns;
  KernelJournalDirectory& journals;
  Channel<std::string>& idle;  // names sessions that have nothing left to do
  DaemonPermissionBroker& permissions;
  UserQuestions& questions;
  TokenUsage& usage;
  const EventBus events;

  // Where a session's agent works. Throws Failure.
  std::function<WorkPlace(const SessionScope&, const std::optional<SessionMetadata>&,
                          const std::filesystem::path& scratch)>
      place;
  AgentSetup agents;
  // Those of the agent of a session that works there. Throws Failure when they can't be read.
  std::function<AgentRules(const std::string& session_id, const AgentPlace&)> rules;
  // What a client may do without asking, where the session doesn't say.
  std::function<AcpClientPermissionMode(const std::string& client_id)> usual_permission =
      [](const auto&) { return AcpClientPermissionMode::ask; };
  // Takes what the user has allowed and forbidden in a session, also in other processes.
  std::function<void(const std::string& session_id, const SessionScope&)> restore_permissions =
      [](const auto&...) {};
  // Finds the project again, as LiveSessions::find_project() does.
  std::function<SessionScope(const std::string& session_id, const SessionScope&)> find_project =
      [](const auto&, const auto& scope) { return scope; };
  // Keeps what the agent changes there; null where nobody does. Has the turn's checkpoints.
  std::function<std::shared_ptr<FileMutationPort>(const WorkPlace&, const SessionScope&,
                                                  const std::shared_ptr<CheckpointPort>&)>
      changes = [](const auto&...) { return nullptr; };
  // Keeps what the files there are like before and after a turn; null where nobody does.
  std::function<std::shared_ptr<CheckpointPort>(const WorkPlace&, const SessionScope&)>
      checkpoints = [](const auto&...) { return nullptr; };
  // What the user has to know before a session commits what it has edited.
  std::function<std::string(const std::string& session_id, const AgentPlace&)> said_of_commit =
      [](const auto&...) { return ""; };
  // Texts for the beginning of a conversation: who the agent is, and what is remembered.
  std::vector<std::function<std::optional<std::string>(const SessionMetadata&, const AgentPlace&,
                                                       const AgentPrompt&)>>
      context = {};

  // Tells the windows, and keeps it for those that open later.
  void tell(std::string_view name, Json payload) const;
};

// A call of one of the daemon's tools, as the user has to judge it.
struct DaemonToolCall {
  std::string tool;
  std::string title;  // of the question
  Json arguments;
  std::vector<PermissionIntent> intents;
  // It keeps to what the agent itself has begun: then only rules are about it.
  bool is_own_work = false;
};

// Another turn runs in the session, here or in another process.
struct AgentBusy : AgentFailure {
  AgentBusy()
      : AgentFailure(AgentFault::service, "ACP session is still executing its previous turn") {}
};

// For any thread.
class ExternalSessions {
 public:
  explicit ExternalSessions(ExternalParts parts);
  ~ExternalSessions() { end(); }

  // Ends all turns and all agents. What has been said stays; whoever comes next settles it.
  void end();

  // For a turn that is about to begin: the scope with the place where the project is by now.
  SessionScope find_project(const std::string& session_id, const SessionScope& scope) const {
    return parts_.find_project(session_id, scope);
  }
  // Returns when the turn is accepted, and will survive a crash. False when that very turn was
  // accepted before. Throws Failure when it can't run.
  bool start(const std::string& session_id, const std::string& client_id, const SessionScope& scope,
             AgentPrompt prompt);
  // Whether it was accepted, also by a process that is gone.
  bool has_taken(const std::string& session_id, const std::string& turn_id);

  // Says something to the running turn. False when no turn takes it. Throws AgentFailure when
  // nobody knows whether it does. Windows hear of it under `steering_id`, if there is one.
  bool steer(const std::string& session_id, const std::string& text,
             const std::string& steering_id = {});
  // Stops a turn or, without its id, whatever runs there or is just being accepted.
  DialogCancelStatus cancel(const std::string& session_id,
                            const std::optional<std::string>& turn_id);
  std::optional<std::string> active_turn(const std::string& session_id) const;

  // No turn begins there as long as the result exists. Null, and nothing done, while one runs.
  std::shared_ptr<void> hold(const std::string& session_id);
  // The same for a session that is about to be deleted: what runs there is ended.
  std::shared_ptr<void> close(const std::string& session_id);

  // Makes the record of a new session. Gives its metadata. Throws Failure when there is one.
  SessionMetadata create(NewAgentSession wanted);
  // Also starts its agent. When that can't be done there is no session either.
  SessionMetadata create_with_agent(const NewAgentSession& wanted);

  // The agent of a session, for those who ask what it offers. Throws AgentFailure when the session
  // is another client's, or isn't there and has to be.
  std::shared_ptr<AgentSession> agent(const std::string& session_id, const std::string& client_id,
                                      const SessionScope& scope, bool has_to_exist);
  // The agents of all sessions that were open since the start.
  std::vector<std::shared_ptr<AgentSession>> agents() const;
  AgentPlace place_of(const std::string& session_id, const SessionScope& scope) const;
  // Where relative paths begin that come with a prompt. Nothing for sessions on other machines.
  std::optional<std::filesystem::path> root_of(const std::string& session_id,
                                               const SessionScope& scope) const;

  // What has become of a client's agents: "failed" or "stopped" when the last one has ended by
  // itself, and none was started since.
  std::optional<std::string> fate(const std::string& client_id) const;

  PermissionRequests& questions() { return questions_; }
  // Whether the user lets the session's agent look at things, and do no more.
  bool may_only_read(const std::string& session_id) const;
  // Whether its agent may call a tool of the daemon. Asks the user where a tool of the agent's own
  // would.
  ApprovalDecision may_call(const std::string& session_id, const DaemonToolCall& call);

  // Ends the agents of a client, or all; side by side, so that it takes no longer for many.
  void stop_agents(const std::optional<std::string>& client_id, std::string_view reason);
  // Ends agents that nobody has spoken with for a while, and more if there are too many; but not
  // that of the session `spared`.
  void stop_idle_agents(const std::string& spared = {});
  // Does so whenever an agent has been started, and every minute, until it's cancelled.
  void tend_agents();

 private:
  struct Chat;

  SessionMetadata create(NewAgentSession wanted, const EventBus& events);
  std::shared_ptr<Chat> find(const std::string& session_id) const;
  // For a client that was checked.
  std::shared_ptr<Chat> chat(const std::string& session_id, const std::string& client_id);
  // Nothing while another process runs a turn there.
  std::optional<FileLock> try_lock(const std::string& session_id) const;
  void stop(Chat& chat, RunningTurn& turn);
  // Stores a turn that is over, and lets others begin. Gives what went wrong, if anything.
  std::optional<std::string> keep(Chat& chat, const SessionScope& scope, DialogTurnData ended);
  // What the session's agent may do now without asking.
  AcpClientPermissionMode permission_mode(const std::string& session_id,
                                          const std::string& client_id) const;
  acp::PermissionResponse permit(const std::string& session_id, const std::string& client_id,
                                 const acp::PermissionRequest& request);
  // `ask` where the user has to be asked.
  Verdict decide(const std::string& session_id, const std::string& client_id,
                 const std::vector<AskedPart>& parts) const;
  // The first thing that the user has to hear of whatever he has allowed, if there is any.
  std::string said_of_published(const std::string& session_id,
                                const std::vector<ExecShellIntent>& commands) const;
  acp::PermissionResponse ask(const std::string& session_id, const Chat* chat,
                              const acp::PermissionRequest& request);
  std::optional<JsonObject> ask(const std::string& session_id, const AgentQuestion& question);

  const ExternalParts parts_;
  PermissionRequests questions_;
  Channel<std::string> started_;  // names sessions whose agent has been started
  Guarded<std::map<std::string, std::string>> fates_;  // by client
  const std::shared_ptr<const AgentHost> host_;
  KeyedMutex<std::string> gates_;  // held while a turn of the session begins or ends
  Guarded<std::map<std::string, std::shared_ptr<Chat>>> chats_;
  ArrivingTurns arriving_;
};

}  // namespace brask
