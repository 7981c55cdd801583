// LiveSessions: every conversation with an agent that is open in this process.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "agent/user_questions.h"
#include "base/async/channel.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/rpc/event_bus.h"
#include "chat/events/turn_metadata.h"
#include "chat/live/arriving_turns.h"
#include "chat/live/assistant_context.h"
#include "chat/live/running_helpers.h"
#include "chat/live/session_summary.h"
#include "chat/live/stored_histories.h"
#include "chat/live/turn_result.h"
#include "chat/live/turn_terms.h"
#include "chat/live/user_input.h"
#include "chat/requests/permission_broker.h"
#include "models/working_directory.h"
#include "sessions/events/journal_directory.h"
#include "sessions/store/session_scope.h"

namespace brask {

class BindingRules;
class ConfigStore;
class DaemonModelCatalog;
class FileRouting;
class LiveSession;
class PermissionModes;
class SessionModels;
class SessionModes;
class SessionStore;
class SessionTurns;
class TokenUsage;
class WorkspacePort;
struct EngineSettings;
struct EngineModel;
struct WorkPlace;
struct ModelSelected;
struct ModelWish;
struct SessionParts;

// Which session, and what the caller wants of it. What isn't said is taken from what is
// stored of the session.
struct OpenSessionRequest {
  std::string session_id;
  SessionScope scope = {};
  TurnTerms terms = {};
  // What its agent may do without asking, as a word. Counts when the session is opened.
  std::optional<std::string> permission_policy = {};
  AssistantWish assistant = {};
  // An older chat that a new session goes on with: where its turns are stored.
  std::optional<std::string> legacy_directory = {};

  // Whether it says where the session belongs.
  bool names_place() const { return scope.names_workspace() || assistant.id; }
};

// A turn that is to begin.
struct NewTurn {
  std::string id = {};  // made up when blank
  UserInput input;
  TurnMetadata metadata = {};
  bool is_news = false;                      // as BeforeTurnCtx has it
  std::shared_ptr<WatchedTurn> result = {};  // is set when the turn is over
};

// A session is opened by its first turn, and closed again when too many others were used
// since, or when it is deleted. Otherwise its history outlives it.
class LiveSessions {
 public:
  // All have to outlive it.
  LiveSessions(ConfigStore& config, SessionStore& store, SessionTurns& turns,
               const DaemonModelCatalog& models, TokenUsage& usage, const FileRouting& files,
               const BindingRules& rules, const SessionParts& parts);
  ~LiveSessions();

  // That machine can be reached. Sessions that couldn't do so are idle() then, and those that an
  // earlier process has left waiting for it.
  void answers_again(const std::string& connection);
  void wait_for_machine(const std::string& connection, const std::string& session_id) {
    unreached_.lock()->emplace(connection, session_id);
  }

  // On which machine files are that somebody names.
  const FileRouting& files() const { return files_; }
  // The files where a session works. Throws Failure when its machine can't be reached.
  std::shared_ptr<WorkspacePort> workspace_at(const WorkPlace& place,
                                              const std::string& session_id);

  // Names each session that has nothing left to do, whoever answers there: who runs turns of others
  // sends theirs as well.
  Channel<std::string>& idle() { return idle_; }

  // Opens the session, and tells how it stands. One that is open takes the mode and the model at
  // once, or after its running turn. Throws Failure.
  KernelSessionSummary open_session(const OpenSessionRequest& request, const EventBus& events);

  // Returns the id of the turn when that is accepted; it tells by events how it goes on. Turns of
  // one session run one after the other. Throws Failure when it can't be run.
  std::string start_turn(OpenSessionRequest request, NewTurn turn, const EventBus& events);

  struct Compaction {
    std::string turn_id;
    bool already_applied = false;
  };
  // Has the older part of the conversation summed up, as a turn of that id or a new one. Returns
  // when it begins. Throws Failure while the session does anything else.
  Compaction compact(const OpenSessionRequest& request, const std::string& turn_id,
                     const EventBus& events);

  DialogCancelStatus cancel_turn(const std::string& session_id, const std::string& turn_id);

  // For a turn that is about to begin, whoever answers there: nobody may have opened the project
  // since its folder was renamed. Gives the scope with the place where that is now.
  SessionScope find_project(const std::string& session_id, SessionScope scope) const;

  // Stops whatever the session does or is about to do, and the agents that help it in the
  // background. Gives the turn that was active.
  std::optional<std::string> cancel_session(const std::string& session_id);

  // For the running turn, or for one that begins with it. Gives the id of the input. Throws Failure
  // when there is no such session.
  std::string steer(const std::string& session_id, UserInput input, const EventBus& events);
  // The same for a running turn only; nothing when there is none.
  std::optional<std::string> try_steer(const std::string& session_id, UserInput input);

  // How the agent of a session works from now on: a mode's id. It's kept with the session, and
  // holds where a turn doesn't name another. Throws UnknownMode when there is no such mode.
  void choose_mode(const std::string& session_id, const SessionScope& scope,
                   const std::string& mode, const EventBus& events);
  // The same for an open session, which takes the mode at once, or after its running turn.
  KernelSessionSummary switch_mode(const std::string& session_id, const std::string& mode,
                                   const EventBus& events);

  // The model of a session, also after a restart. An open one takes it at once, or after its
  // running turn. Throws Failure when it can't be used.
  ModelSelected choose_model(const ModelWish& wish, const EventBus& events);
  SessionModels& models() { return *models_; }
  // The same for an open session, as long as it's open.
  KernelSessionSummary switch_model(const std::string& session_id, const std::string& model,
                                    const EventBus& events);

  // Lets the conversation go on from another entry of its history. Opens the session if need be.
  // Throws Failure, also while it does anything.
  KernelSessionSummary switch_branch(const std::string& session_id, const std::string& entry_id,
                                     const std::string& summary, const EventBus& events);

  // All that users have, open or not, by their ids.
  std::vector<KernelSessionSummary> list_sessions();
  const StoredHistories& histories() const { return histories_; }

  bool is_open(const std::string& session_id) const;
  // For what is said to an open session: when it's meant for another machine, and the session isn't
  // there, this throws Failure.
  void require_machine(const std::string& session_id, const Json& request) const;
  // The same for what has waited in a queue, and need not say how that machine is reached.
  void require_machine(const std::string& session_id, const SessionScope& scope) const;
  std::optional<std::string> active_turn(const std::string& session_id) const;
  bool owns_turn(const std::string& session_id, const std::string& turn_id) const;
  bool is_at_work(const std::string& session_id) const;
  // As Conversation has it.
  bool is_waiting(const std::string& session_id, const std::string& id) const;

  // Both wait until the last turn has ended. Closing one that isn't open does nothing.
  void close(const std::string& session_id);
  void close_all();
  // Closes the session, and what was noted for its windows. Nothing, and all as before, while it
  // does anything. Nobody opens it as long as the result exists.
  using Closed = KeyedMutex<std::string>::Held;
  std::optional<Closed> close_if_idle(const std::string& session_id);

  DaemonPermissionBroker& permissions() { return *permissions_; }
  // Every turn restores that of its session.
  PermissionModes& permission_modes() { return *permission_modes_; }
  UserQuestions& questions() { return *questions_; }
  KernelJournalDirectory& journals() { return journals_; }
  RunningHelpers& helpers() { return helpers_; }

 private:
  struct Entry {
    std::shared_ptr<LiveSession> session;
    SessionScope scope;  // that it was opened with
    WorkingDirectory workdir;
    std::string connection;  // to the machine that has it, unless that is this one
    std::optional<BashPermissionPolicy> permission_policy;  // where it isn't that of the settings
    AssistantContext assistant;
    std::uint64_t used = 0;  // rises with every use of any session
    // The number of the directory: another project may get the name of one that was renamed.
    std::uint64_t directory = 0;
  };
  struct Setup;
  using Entries = std::map<std::string, Entry>;

  std::filesystem::path scratch_of(const std::string& session_id) const;
  WorkingDirectory place_of(const std::string& session_id, const SessionScope& scope);
  std::shared_ptr<LiveSession> find(const std::string& session_id) const;
  std::shared_ptr<LiveSession> find_open(const std::string& session_id) const;
  Entry ensure_open(const OpenSessionRequest& request, const Setup& setup, const EventBus& events);
  std::shared_ptr<LiveSession> open(const OpenSessionRequest& request, const Setup& setup,
                                    const EventBus& events);
  Setup setup(const OpenSessionRequest& request, const EventBus& events);
  SessionScope scope_of(const OpenSessionRequest& request,
                        const std::optional<SessionMetadata>& metadata) const;
  static void keep_place(const Entry& entry, const OpenSessionRequest& request, Setup& setup);
  KernelSessionSummary use(LiveSession& session, const EngineModel& model);
  void import_history(const OpenSessionRequest& request, const Setup& setup);
  void end(const std::string& session_id);
  void close_idle(const std::string& except);

  ConfigStore& config_;
  SessionStore& store_;
  SessionTurns& turns_;
  const std::unique_ptr<SessionModels> models_;
  const std::unique_ptr<SessionModes> modes_;
  TokenUsage& usage_;
  const FileRouting& files_;
  const BindingRules& rules_;
  const SessionParts& parts_;
  const std::shared_ptr<DaemonPermissionBroker> permissions_;
  const std::unique_ptr<PermissionModes> permission_modes_;
  const std::shared_ptr<UserQuestions> questions_;
  StoredHistories histories_;
  KernelJournalDirectory journals_;
  RunningHelpers helpers_;
  KeyedMutex<std::string> opening_;  // held while a session is opened, closed or given a mode
  Guarded<std::set<std::pair<std::string, std::string>>> unreached_;  // connections, with sessions
  Channel<std::string> idle_;
  Guarded<Entries> sessions_;
  ArrivingTurns arriving_;
  std::atomic<std::uint64_t> uses_ = 0;
};

}  // namespace brask
