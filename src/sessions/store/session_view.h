// What the application needs to show a session: some of its turns, and a catalog of all.
#pragma once

#include <cstdint>
#include <string_view>
#include <variant>
#include <vector>

#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"

namespace brask {

// The last turns; 0 stands for all.
struct LastTurns {
  std::uint64_t count = 0;
};
// The turn that is stored with that index, and its neighbours. None when there is no such.
struct TurnsAround {
  std::uint64_t turn_index = 0;
  std::uint64_t before = 0;
  std::uint64_t after = 0;
};
using TurnSelection = std::variant<LastTurns, TurnsAround>;

// How often the context was made smaller during a turn: because the user wished it, or by itself.
struct Compactions {
  std::uint64_t manual = 0;
  std::uint64_t automatic = 0;
};
Compactions compactions_of(const DialogTurnData& turn);

struct SessionViewWindow {
  SessionMetadata metadata;
  std::vector<DialogTurnData> turns;  // those that were selected
  Json catalog;                       // of all turns
  std::uint64_t start = 0;            // how many turns there are before them
  std::uint64_t compaction_count = 0;
};

// Selects from all turns of a session.
SessionViewWindow view_window(SessionMetadata metadata, std::vector<DialogTurnData> turns,
                              const TurnSelection& selection);

// Every turn in short, in their order. The "revision" changes when turns are added or taken
// away, so that a window can tell whether its copy is still good.
Json build_turn_catalog(std::string_view session_id, const std::vector<DialogTurnData>& turns);

// The session in short. Its metadata may know less turns than there are.
Json session_view_header(const SessionMetadata& session, std::uint64_t turn_count = 0);

}  // namespace brask
