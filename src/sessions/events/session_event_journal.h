// SessionEventJournal: what happened lately in sessions, for windows that open in the
// middle of a turn or have missed a few events.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/guarded.h"
#include "base/json/json.h"
#include "sessions/events/turn_projection.h"

namespace brask {

// The events after a cursor, and the cursor behind them.
struct SessionEventTail {
  std::string stream_id;
  std::vector<SharedEvent> events;
  std::uint64_t sequence = 0;
};

// All it takes to draw the current turn, and the cursor behind it.
struct SessionEventSnapshot {
  std::string session_id;
  std::string stream_id;
  std::vector<SharedEvent> events;
  std::optional<std::string> turn_id;
  std::uint64_t sequence = 0;
};

// Lives in memory only, and may be used from any thread. Of each session it keeps the
// current turn and the last kMostRecent events; of turns that have ended only the
// kMostEnded that were heard of last.
class SessionEventJournal {
 public:
  static constexpr std::size_t kMostRecent = 1024;
  static constexpr std::size_t kMostEnded = 64;

  SessionEventJournal();

  // For every event of a session before it is told. Keeps one that belongs to a turn, as long as it
  // isn't a piece of a tool's output, and adds a cursor to its payload, so that the application can
  // ask for what came after it.
  void record(std::string_view name, Json& payload);

  // There is nothing to draw of the session any more. Cursors go on from where they were.
  void forget(std::string_view session_id);

  // Nothing when the cursor is another journal's, or too old: then take a snapshot.
  std::optional<SessionEventTail> events_since(std::string_view session_id,
                                               std::string_view stream_id,
                                               std::uint64_t sequence) const;
  SessionEventSnapshot snapshot(std::string_view session_id);

 private:
  struct Session {
    TurnProjection turn;
    std::deque<SharedEvent> recent;  // the last one has the number `sequence`
    std::uint64_t sequence = 0;
    std::uint64_t last_touched = 0;

    void clear();
  };
  struct State {
    std::map<std::string, Session, std::less<>> sessions;
    std::uint64_t touches = 0;

    void clear_oldest_ended();
  };

  const std::string stream_id_;
  Guarded<State> state_;
};

}  // namespace brask
