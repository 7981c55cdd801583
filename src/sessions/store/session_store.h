// SessionStore: which chats there are, in every workspace, and whose they are.
//
// Their turns are with the SessionTurns.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/engine_session.h"
#include "base/async/watched.h"
#include "base/files/file_lock.h"
#include "sessions/records/session_metadata.h"
#include "sessions/store/session_scope.h"
#include "sessions/store/ui_metadata.h"

namespace brask {

class WorkspaceStore;
struct StoredSessions;

// All sessions of one workspace, in no order: drafts and those that users don't get to see as well.
struct SessionCatalog {
  std::string bucket;  // the name that tells its directory apart
  std::filesystem::path directory;
  SessionScope scope;  // as far as it is known
  std::vector<SessionRecord> sessions;
  std::map<std::string, std::filesystem::path> elsewhere;  // sessions in another directory, by ids

  const std::filesystem::path& directory_of(const std::string& session_id) const {
    const auto found = elsewhere.find(session_id);
    return found == elsewhere.end() ? directory : found->second;
  }
};

// A scope says where a session is looked for first; one that isn't there is found
// wherever it is. Changes are on disk when the call returns. Any number of processes
// may use the same directories. Every call may throw Failure.
class SessionStore {
 public:
  // Completes scopes from these workspaces, which have to outlive it, and lies below their roots.
  explicit SessionStore(const WorkspaceStore& workspaces);
  ~SessionStore();

  // The workspaces that sessions may belong to.
  const WorkspaceStore& workspaces() const;

  // Makes the session that `wanted` describes; its id, its name, its agent and its
  // workspace may be left open. One that has the id already is given back as it is.
  SessionMetadata create_session(SessionScope scope, SessionMetadata wanted,
                                 const EventBus& events);

  // Nothing when there is no such session.
  std::optional<SessionMetadata> find_metadata(const std::string& session_id,
                                               const SessionScope& scope = {});

  // Those of the scope that users get to see, the latest first.
  std::vector<SessionMetadata> list_sessions(SessionScope scope);

  // Rises with every change that this process makes to any session.
  const Watched<std::uint64_t>& revision() const;

  SessionCatalog catalog(SessionScope scope);
  // Of all workspaces, but for those that can't be read.
  std::vector<SessionCatalog> catalogs();
  // The one with that session. Nothing when there is no such session.
  std::optional<SessionCatalog> catalog_with(const std::string& session_id, SessionScope scope);

  // The user gives a session its title. Gives it as it is stored.
  std::string rename_session(const std::string& session_id, std::string_view title,
                             const SessionScope& scope);
  // The same for a title that the user hasn't thought of. One that he has stays, and is given back.
  std::string suggest_title(const std::string& session_id, std::string_view title,
                            const SessionScope& scope);

  void set_archived(const std::string& session_id, const SessionScope& scope, bool archived);
  // These two take all that users see of a scope, and give how many there were.
  std::size_t archive_all(const SessionScope& scope, const EventBus& events);
  std::size_t delete_archived(const SessionScope& scope, const EventBus& events);

  // Replaces the metadata, or only `fields` of them. Makes the session if there is none.
  void save_metadata(SessionMetadata session, const std::optional<UiSessionMetadataFields>& fields,
                     SessionScope scope, const EventBus& events);

  // Lets `change` work on a session as it is on disk, while nobody else can change it. It says
  // whether there is anything to save. Throws Failure when there is no such session.
  SessionMetadata change_session(const std::string& session_id, const SessionScope& scope,
                                 const std::function<bool(SessionMetadata&)>& change);

  // With all that the engine keeps of it, and with the agents that have helped there. It's no
  // failure when there is no such session.
  void delete_session(const std::string& session_id, const SessionScope& scope,
                      const EventBus& events);
  // Of a session that isn't there: whether it has been deleted, in whatever window, so that nothing
  // said there may begin it anew. That is for the one with which the user steers the application.
  bool was_deleted(const std::string& session_id) const;
  // Removes what a crash has left of deleted sessions.
  void finish_deletions();
  // Ends what one part of the program does in a session, which is about to be deleted. Nobody opens
  // it as long as the result exists. Who was added last may use the others, and closes first.
  using CloseSession = std::function<std::shared_ptr<void>(const std::string& session_id)>;
  void add_closer(CloseSession close) { closers_.push_back(std::move(close)); }
  // Forgets what is kept of a session that is gone, or of all that go at once, which comes first.
  // All these are to be given before the store is used.
  using ForgetSession = std::function<void(const std::string& session_id)>;
  void when_deleted(ForgetSession forget) { forgetters_.push_back(std::move(forget)); }
  using ForgetSessions = std::function<void(const std::vector<std::string>& session_ids)>;
  void when_all_deleted(ForgetSessions forget) { all_forgetters_.push_back(std::move(forget)); }

  // Whether a request that names a workspace can mean the session, as SessionHomes::fits() has it.
  bool belongs_to(const SessionMetadata& session, const SessionScope& scope) const;
  // For who is about to speak in a session. When its own directories are gone, or its connection,
  // or that leads to another host now, it goes over to the workspace of the scope, and so do its
  // files. Gives what its record says then; nothing when all stays as it was.
  std::optional<SessionMetadata> settle(const std::string& session_id, const SessionScope& scope);

  // The session, if it is one of our own engine's in the workspace of the scope, or in any when
  // that names none. Nothing when there is no such session; Failure when it is another's.
  std::optional<SessionMetadata> find_native(const std::string& session_id,
                                             const SessionScope& scope);
  // Lets `change` work on what the user has chosen for such a session, which has to exist.
  void change_native(const std::string& session_id, const SessionScope& scope,
                     const std::function<void(SessionMetadata&)>& change);

  // The directory of sessions that has it. Nothing when there is no such session.
  std::optional<std::filesystem::path> find_directory(const std::string& session_id,
                                                      const SessionScope& scope);
  // The directory of a workspace's sessions, made when it is missing. With a `session_id`: the
  // directory of that session.
  std::filesystem::path storage_directory(const SessionScope& scope,
                                          const std::optional<std::string>& session_id);
  // Where our own engine keeps each session.
  const EngineSessions& engine_sessions() const;

  // For those who work on the same files.
  StoredSessions& stored() { return *stored_; }

 private:
  std::vector<std::shared_ptr<void>> close(const std::string& session_id) const;
  void forget(const std::vector<std::string>& session_ids) const;
  // Nothing when the session is to stay, since another process is at work there.
  using KeepTurnsOut = std::function<std::optional<FileLock>(const EngineSession&)>;
  // With the agents that have helped there. Leaves out those that aren't `is_wanted` any more, and
  // gives how many sessions have gone, without the helpers.
  std::size_t delete_sessions(const std::filesystem::path& directory, std::vector<std::string> ids,
                              const KeepTurnsOut& keep_turns_out,
                              const std::function<bool(const SessionMetadata&)>& is_wanted,
                              const EventBus& events);

  const std::unique_ptr<StoredSessions> stored_;
  std::vector<CloseSession> closers_;
  std::vector<ForgetSession> forgetters_;
  std::vector<ForgetSessions> all_forgetters_;
};

}  // namespace brask
