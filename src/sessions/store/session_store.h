// SessionStore: the chat sessions of every workspace, with their turns, on disk.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/rpc/event_bus.h"
#include "sessions/store/compaction_cards.h"
#include "sessions/store/deletion_notes.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_directories.h"
#include "sessions/store/session_view.h"
#include "sessions/store/turn_outlines.h"
#include "sessions/store/turn_repair.h"
#include "sessions/store/turn_writer.h"
#include "sessions/store/ui_metadata.h"
#include "ssh/saved_connections.h"

namespace brask {

class SessionTree;
struct EngineTurn;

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
  explicit SessionStore(const WorkspaceStore& workspaces)
      : directories_(workspaces),
        connections_(workspaces.roots()),
        engine_sessions_(workspaces.roots().user_root / "kernel_sessions"),
        deletions_(workspaces.roots().user_root / "sessions" / "deleted") {}

  // The workspaces that sessions may belong to.
  const WorkspaceStore& workspaces() const { return directories_.workspaces(); }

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
  const Watched<std::uint64_t>& revision() const { return metadata_.revision(); }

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

  // A new session that goes on from what was said in another: up to the turn of that id, or all
  // of it. The other stays as it is.
  SessionMetadata branch_session(const std::string& source_id, const SessionScope& scope,
                                 const std::optional<std::string>& last_turn_id,
                                 const EventBus& events);

  void set_archived(const std::string& session_id, const SessionScope& scope, bool archived);
  // These two take all that users see of a scope, and give how many there were.
  std::size_t archive_all(const SessionScope& scope);
  std::size_t delete_archived(const SessionScope& scope, const EventBus& events);

  // The session is in use now.
  void touch(const std::string& session_id, const SessionScope& scope);

  // The directory of a workspace's sessions, made when it is missing. With a `session_id`: the
  // directory of that session.
  std::filesystem::path storage_directory(const SessionScope& scope,
                                          const std::optional<std::string>& session_id);

  // The mode in which the session's agent works, whether that only reads, and what it says of
  // tools: who has described the mode may delete it. Throws Failure when there is no such session,
  // and leaves those of external agents as they are.
  void set_agent_type(const std::string& session_id, const SessionScope& scope,
                      const std::string& agent_type, bool only_reads, const Json& tools);

  // Replaces the metadata, or only `fields` of them. Makes the session if there is none.
  void save_metadata(SessionMetadata session, const std::optional<UiSessionMetadataFields>& fields,
                     SessionScope scope, const EventBus& events);

  // With all that the engine keeps of it, and with the agents that have helped there. It's no
  // failure when there is no such session.
  void delete_session(const std::string& session_id, const SessionScope& scope,
                      const EventBus& events);

  // Of a session that isn't there: whether it has been deleted, in whatever window, so that nothing
  // said there may begin it anew. That is for the one with which the user steers the application.
  bool was_deleted(const std::string& session_id) const;

  // Stores a turn as it is now, and keeps the metadata up to date. Makes the session if
  // there is none, but brings back none that was deleted since the turn began. A turn that has
  // ended stays so, however late an older state of it comes.
  void save_turn(DialogTurnData turn, SessionScope scope, const EventBus& events);

  // Removes what a crash has left of deleted sessions.
  void finish_deletions();

  // Our own engine begins a turn, and has ended one. It is stored as the user sees it, with what
  // the engine tells, until the application saves what it has shown. `history` is the engine's:
  // what nobody has stored of it comes first. Gives the place of the turn, which stays its own
  // until somebody takes the turn back. Both wait for a moment when somebody else has the session
  // open for writing.
  std::uint64_t begin_turn(DialogTurnData shown, const SessionTree& history, SessionScope scope,
                           const EventBus& events);
  void end_turn(const TurnReceipt& receipt, const SessionTree& history, const SessionScope& scope,
                const EventBus& events);

  // All turns, or the last ones, without what is too much to show of the results of tools.
  // Turns that a dead process left unfinished are settled first.
  std::vector<DialogTurnData> load_turns(const std::string& session_id, const SessionScope& scope,
                                         std::optional<std::uint64_t> limit = {});

  // All turns with everything that is stored of them.
  std::vector<DialogTurnData> load_whole_turns(const std::string& session_id,
                                               const SessionScope& scope);

  // The same for some of the turns, with what it takes to ask for others. Nothing when
  // there is no such session.
  std::optional<SessionViewWindow> load_window(const std::string& session_id,
                                               const SessionScope& scope,
                                               const TurnSelection& selection);

  // What else was set for the session when it was made; null when nothing was.
  Json session_config(const std::string& session_id, const SessionScope& scope);

  // Where that is, or would be. Nothing for sessions of rooms.
  std::optional<std::filesystem::path> state_file(const std::string& session_id,
                                                  SessionScope scope);

  // The word for what the agents of a session may do without asking; nothing when there is none.
  // Throws Failure when nobody can tell. It is saved only when there is such a session, or the
  // scope names the workspace.
  static std::optional<std::string> permission_mode(const std::filesystem::path& state_file);
  void save_permission_mode(const std::string& session_id, const SessionScope& scope,
                            std::optional<std::string_view> mode);

  // Whether a request that names a workspace can mean the session. On this machine the directory
  // decides, elsewhere the connection and the directory, whatever ids the workspace has had.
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

  // Lets `change` work on a session as it is on disk, while nobody else can change it. It says
  // whether there is anything to save. Throws Failure when there is no such session.
  SessionMetadata change_session(const std::string& session_id, const SessionScope& scope,
                                 const std::function<bool(SessionMetadata&)>& change);

  // For agents of other programs, whose turns nobody stores but those who run them.
  struct TurnPlace {
    std::uint64_t index = 0;               // where the turn of that id stands, or is to stand
    std::optional<DialogTurnData> stored;  // only what the outline of a turn has
  };
  // First stores what nobody has stored, and settles what a dead process has left unfinished.
  TurnPlace place_of_turn(const std::string& session_id, const SessionScope& scope,
                          const std::string& turn_id);
  // As save_turn, but for a session that exists, and not over what the user is taking back. Waits
  // for a moment when somebody else has the session open for writing.
  void save_external_turn(DialogTurnData turn, const SessionScope& scope);

  // The directory of sessions that has it. Nothing when there is no such session.
  std::optional<std::filesystem::path> find_directory(const std::string& session_id,
                                                      const SessionScope& scope);

  // Where the engine keeps its own files of each session, in a directory of that id.
  const std::filesystem::path& engine_sessions() const { return engine_sessions_; }

  // Says whether this process is at work on a turn: one function for each kind of agents that runs
  // any. To be given before anyone else uses the store.
  void add_turn_liveness(HistoryRepair::IsAlive is_alive) {
    is_alive_ = [before = std::move(is_alive_), is_alive = std::move(is_alive)](
                    const std::string& session_id, const std::string& turn_id) {
      return before(session_id, turn_id) || is_alive(session_id, turn_id);
    };
  }
  // Ends all that such a kind does in a session, which is about to be deleted. Nobody opens it as
  // long as the result exists. To be given as early.
  using CloseSession = std::function<std::shared_ptr<void>(const std::string& session_id)>;
  void add_closer(CloseSession close) { closers_.push_back(std::move(close)); }

 private:
  // Nobody else writes the session meanwhile.
  struct Alone {
    MetadataFiles::Lock directory;
    FileLock session;
  };

  // What was read of the engine's files when they had these stamps.
  struct KnownStory {
    std::array<std::optional<JsonFileStamp>, 2> stamps;
    std::shared_ptr<const EngineStory> story;
  };

  // The same as belongs_to() for a scope that is complete.
  bool fits(const SessionMetadata& session, const SessionScope& scope) const;
  bool takes_over(const SessionMetadata& session, const SessionScope& scope) const;
  bool is_claimed_by_several(const SessionMetadata& session) const;
  std::optional<std::string> host_of(const std::string& connection) const;
  // Those in a directory that belong to the scope.
  std::vector<SessionRecord> sessions_in(const std::filesystem::path& directory,
                                         const SessionScope& scope) const;

  SessionCatalog catalog_in(std::filesystem::path directory, SessionScope scope);
  std::string set_title(const std::string& session_id, const SessionScope& scope,
                        std::string_view title, bool by_user);
  static void write_permission_mode(const std::filesystem::path& state_file,
                                    std::optional<std::string_view> mode);
  std::filesystem::path directory_to_save(const std::string& session_id, const SessionScope& scope);
  // The directory to save the session in, locked. It may have moved while others had the lock.
  struct LockedDirectory {
    std::filesystem::path path;
    MetadataFiles::Lock lock;
  };
  LockedDirectory lock_to_save(const std::string& session_id, const SessionScope& scope);

  std::vector<std::shared_ptr<void>> close(const std::string& session_id) const;
  // With the agents that have helped there. Leaves out those that aren't `is_wanted` any more, and
  // gives how many sessions have gone, without the helpers.
  std::size_t delete_sessions(const std::filesystem::path& directory, std::vector<std::string> ids,
                              const std::function<bool(const SessionMetadata&)>& is_wanted,
                              const EventBus& events);
  Alone lock_for_writing(const std::filesystem::path& directory, const std::string& session_id);
  // The application knows whether the user has seen how a turn has ended. Of one that the daemon
  // stores by itself nobody does, so its end is marked as unread.
  enum class StoredBy { application, daemon };
  // These three are for whoever holds the locks of the directory and of the session. `known` has
  // the turns that are stored, if he has read them since.
  std::optional<ViewTurn> take_place(const std::filesystem::path& directory, DialogTurnData& turn,
                                     const std::vector<ViewTurn>* known);
  std::optional<SessionMetadata> write_turn(const std::filesystem::path& directory,
                                            DialogTurnData& turn, const SessionScope& scope,
                                            StoredBy by,
                                            const std::vector<ViewTurn>* known = nullptr);
  // Those of `told`, which are all that the engine knows, that aren't among the `known` ones, and
  // adds them there. Gives the metadata when users may see the session for the first time now.
  std::optional<SessionMetadata> write_engine_turns(const std::filesystem::path& directory,
                                                    const std::string& session_id,
                                                    const SessionScope& scope,
                                                    std::vector<EngineTurn> told,
                                                    std::vector<ViewTurn>& known);
  std::vector<DialogTurnData> read_turns(const std::filesystem::path& directory,
                                         const std::string& session_id);
  // `alone` is there when the caller holds the locks.
  void settle_turns(const std::filesystem::path& directory, const std::string& session_id,
                    std::vector<ViewTurn>& turns, const Alone* alone = nullptr);
  // Stores what was said where no window was open, behind the turns that are stored.
  void store_missing_turns(const std::filesystem::path& directory, const std::string& session_id);
  std::shared_ptr<const EngineStory> story_of(const SessionMetadata& session);
  void show_unsent_turn(const SessionMetadata& session, std::vector<ViewTurn>& turns) const;

  SessionDirectories directories_;
  const SavedConnections connections_;
  MetadataFiles metadata_;
  const std::filesystem::path engine_sessions_;
  const std::filesystem::file_time_type start_ = std::filesystem::file_time_type::clock::now();
  TurnWriter writer_;
  HistoryRepair::IsAlive is_alive_ = [](const auto&, const auto&) { return false; };
  std::vector<CloseSession> closers_;
  const DeletionNotes deletions_;
  TurnOutlines outlines_;
  using Stories = BoundedLruMap<std::string, KnownStory>;
  Guarded<Stories> stories_{Stories(16)};
};

}  // namespace brask
