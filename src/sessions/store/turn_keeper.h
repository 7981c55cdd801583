// TurnKeeper: how turns come to their places on disk, and to their ends when nobody has told those.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/files/read_once.h"
#include "sessions/store/compaction_cards.h"
#include "sessions/store/merge_turns.h"
#include "sessions/store/stored_sessions.h"
#include "sessions/store/turn_outlines.h"
#include "sessions/store/turn_writer.h"

namespace brask {

// Behind `turns`, and the files that can't be read: these keep their places.
std::uint64_t next_index(const std::vector<ViewTurn>& turns, const std::vector<std::string>& files);

// The application knows whether the user has seen how a turn has ended. Of one that the daemon
// stores by itself nobody does, so its end is marked as unread.
enum class StoredBy { application, daemon };

// `directory` is always one of sessions, and ids have been checked. For any task.
class TurnKeeper {
 public:
  explicit TurnKeeper(StoredSessions& sessions) : sessions_(sessions) {}

  // All turns in their order. What was said where no window was open is stored first, and what a
  // dead process has left unfinished is settled.
  std::vector<ViewTurn> read_outlines(const std::filesystem::path& directory,
                                      const std::string& session_id);
  // The same with all that is stored of them; with a `limit` only the last ones.
  std::vector<DialogTurnData> read_whole(const std::filesystem::path& directory,
                                         const std::string& session_id,
                                         std::optional<std::uint64_t> limit = {});

  // Whether the last turn of a session that says it is at work has ended now, since a dead process
  // had left it. For all others this is a look at the files that are new.
  bool end_left_turn(const std::filesystem::path& directory, const SessionMetadata& session);

  // Adds to the outlines what only the engine knows: its compactions, and what the user has said
  // last when nobody has begun with that yet.
  void add_engine_story(const std::filesystem::path& directory, SessionMetadata& session,
                        std::vector<ViewTurn>& turns);

  // Nobody else writes the session meanwhile. Waits for whoever does: he is done in a moment. The
  // scope is complete.
  struct Alone {
    StoredSessions::LockedDirectory directory;
    FileLock session;
  };
  Alone lock(const std::string& session_id, const SessionScope& scope);

  // The others are for whoever holds the locks of the directory and of the session.

  // What is stored now.
  std::vector<ViewTurn> stored(const std::filesystem::path& directory,
                               const std::string& session_id) {
    return outlines_.read(directory, session_id);
  }
  // Brings the turns in line with all that is known of them. When another one is about to begin,
  // `next` has the engine's history as it is now; without it nobody holds the locks yet. Gives the
  // metadata when users may see the session for the first time now.
  struct Beginning {
    const SessionTree& history;
    const SessionScope& scope;
  };
  std::optional<SessionMetadata> catch_up(const std::filesystem::path& directory,
                                          const std::string& session_id,
                                          std::vector<ViewTurn>& turns, const Beginning* next);
  // Stores a turn, and brings the metadata up to date. `known` has the turns that are stored, if
  // the caller has read them since. Gives the metadata as catch_up() does.
  std::optional<SessionMetadata> write(const std::filesystem::path& directory, DialogTurnData& turn,
                                       const SessionScope& scope, StoredBy by,
                                       const std::vector<ViewTurn>* known = nullptr);
  // Whether this process is at work on a turn says any of these. To be given before anyone asks.
  using IsAlive = std::function<bool(const std::string& session_id, const std::string& turn_id)>;
  void add_liveness(IsAlive is_alive) {
    is_alive_ = [before = std::move(is_alive_), is_alive = std::move(is_alive)](
                    const std::string& session_id, const std::string& turn_id) {
      return before(session_id, turn_id) || is_alive(session_id, turn_id);
    };
  }

 private:
  std::optional<ViewTurn> take_place(const std::filesystem::path& directory, DialogTurnData& turn,
                                     const std::vector<ViewTurn>* known);
  OpenTurns open_turns(const std::filesystem::path& directory, const std::string& session_id,
                       const std::vector<ViewTurn>& turns) const;
  static void read_open_turns(const EngineSession& engine, const std::string& session_id,
                              std::vector<ViewTurn>& turns, OpenTurns& open);
  void catch_up_metadata(const std::filesystem::path& directory, const std::string& session_id,
                         const std::vector<ViewTurn>& turns, const std::vector<std::size_t>& ended);
  bool is_older(const std::filesystem::path& file) const;
  std::string last_told(const SessionMetadata& session);
  std::shared_ptr<const EngineStory> story_of(const SessionMetadata& session);
  void show_unsent_turn(const SessionMetadata& session, std::vector<ViewTurn>& turns) const;

  StoredSessions& sessions_;
  using Stamps = std::array<std::optional<JsonFileStamp>, 2>;
  ReadOnce<std::shared_ptr<const EngineStory>, Stamps> stories_{16};
  TurnOutlines outlines_;
  TurnWriter writer_;
  const std::filesystem::file_time_type start_ = std::filesystem::file_time_type::clock::now();
  IsAlive is_alive_ = [](const auto&, const auto&) { return false; };
};

}  // namespace brask
