// TurnKeeper: brings the turns of a chat in line with all that is known of them. Whoever has run
// them may have died before he could tell their ends, or store them.
#pragma once

#include <array>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/files/read_once.h"
#include "sessions/store/compaction_cards.h"
#include "sessions/store/turn_places.h"

namespace brask {

// `directory` is always one of sessions, and ids have been checked. For any task.
class TurnKeeper {
 public:
  TurnKeeper(StoredSessions& sessions, TurnPlaces& places) : sessions_(sessions), places_(places) {}

  // All turns in their order. What was said where no window was open is stored first, and what a
  // dead process has left unfinished is settled.
  std::vector<ViewTurn> read_outlines(const std::filesystem::path& directory,
                                      const std::string& session_id);
  // The same with all that is stored of them; with a `limit` only the last ones.
  std::vector<DialogTurnData> read_whole(const std::filesystem::path& directory,
                                         const std::string& session_id,
                                         std::optional<std::uint64_t> limit = {});

  // Whether the last turn of a session that says it is at work has ended now, since a dead process
  // had left it.
  bool end_left_turn(const std::filesystem::path& directory, const SessionMetadata& session);

  // Adds to the outlines what only the engine knows: its compactions, and what the user has said
  // last when nobody has begun with that yet.
  void add_engine_story(const std::filesystem::path& directory, SessionMetadata& session,
                        std::vector<ViewTurn>& turns);

  // When another turn is about to begin, `next` has the engine's history as it is now, and the
  // caller holds the locks of the directory and of the session; without it nobody holds them yet.
  // Gives the metadata when users may see the session for the first time now.
  struct Beginning {
    const SessionTree& history;
    const SessionScope& scope;
  };
  std::optional<SessionMetadata> catch_up(const std::filesystem::path& directory,
                                          const std::string& session_id,
                                          std::vector<ViewTurn>& turns, const Beginning* next);

 private:
  static void read_open_turns(const EngineSession& engine, const std::string& session_id,
                              std::vector<ViewTurn>& turns, OpenTurns& open);
  void catch_up_metadata(const std::filesystem::path& directory, const std::string& session_id,
                         const std::vector<ViewTurn>& turns, const std::vector<std::size_t>& ended);
  std::string last_told(const SessionMetadata& session);
  std::shared_ptr<const EngineStory> story_of(const SessionMetadata& session);
  void show_unsent_turn(const SessionMetadata& session, std::vector<ViewTurn>& turns) const;

  StoredSessions& sessions_;
  TurnPlaces& places_;
  using Stamps = std::array<std::optional<JsonFileStamp>, 2>;
  ReadOnce<std::shared_ptr<const EngineStory>, Stamps> stories_{16};
};

}  // namespace brask
