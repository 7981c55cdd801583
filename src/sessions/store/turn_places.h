// TurnPlaces: puts turns into their places on disk, and knows who is at work on those without an
// end.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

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
class TurnPlaces {
 public:
  explicit TurnPlaces(StoredSessions& sessions) : sessions_(sessions) {}

  // What is stored now.
  std::vector<ViewTurn> outlines(const std::filesystem::path& directory,
                                 const std::string& session_id) {
    return outlines_.read(directory, session_id);
  }

  // Nobody else writes the session meanwhile. Waits for whoever does: he is done in a moment. The
  // scope is complete.
  struct Alone {
    StoredSessions::LockedDirectory directory;
    FileLock session;
  };
  Alone lock(const std::string& session_id, const SessionScope& scope);

  // For whoever holds the locks of the directory and of the session: stores a turn, and brings the
  // metadata up to date. `known` has the turns that are stored, if the caller has read them since.
  // Gives the metadata when users may see the session for the first time now.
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
  bool is_alive(const std::string& session_id, const std::string& turn_id) const {
    return is_alive_(session_id, turn_id);
  }
  // Who works on those of the turns that have no end.
  OpenTurns open_turns(const std::filesystem::path& directory, const std::string& session_id,
                       const std::vector<ViewTurn>& turns) const;
  // Whether nobody has written the file since this process began.
  bool is_older(const std::filesystem::path& file) const;

 private:
  std::optional<ViewTurn> take_place(const std::filesystem::path& directory, DialogTurnData& turn,
                                     const std::vector<ViewTurn>* known);

  StoredSessions& sessions_;
  TurnOutlines outlines_;
  TurnWriter writer_;
  const std::filesystem::file_time_type start_ = std::filesystem::file_time_type::clock::now();
  IsAlive is_alive_ = [](const auto&, const auto&) { return false; };
};

}  // namespace brask
