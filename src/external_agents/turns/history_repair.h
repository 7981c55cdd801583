// Brings what is stored of a conversation in line with what its agent remembers, after one of them
// has died in the middle of a turn. Turns are completed and added, and none is ever taken away.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/turns/replayed_history.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"

namespace brask {

enum class RepairOutcome {
  settled,       // nothing is missing any more
  unrepairable,  // the two can't be compared without doubt; there is no use in trying again
  inconclusive   // a part is missing still, and may turn up the next time
};

// While no turn of the session begins. Throws Failure.
RepairOutcome repair_history(SessionStore& store, SessionTurns& turns, const SessionScope& scope,
                             const std::string& session_id, const ReplayedHistory& replayed);

// Where the stored turns stand in what the agent has told. Apart, so that it can be tested.
struct HistoryMatch {
  struct Stored {
    std::string prompt;  // as the agent has got it
    std::string message_id;
    std::uint64_t turn_index = 0;
    TurnStatus status = TurnStatus::completed;
  };

  HistoryMatch(const std::vector<Stored>& stored, const ReplayedHistory& replayed,
               std::optional<std::uint64_t> runtime_from);

  // For each replayed turn the stored one that it completes.
  std::vector<std::optional<std::size_t>> places;
  std::optional<std::size_t> new_from;  // from there on replayed turns aren't stored yet
  std::size_t accounted = 0;            // stored turns that are a part of another's place
  bool clean = true;                    // nothing is in doubt
  RepairOutcome otherwise = RepairOutcome::inconclusive;  // when it isn't
  bool is_hopeless = false;  // nothing could be placed, and nothing is to be written

 private:
  // How stored prompts fit the replay from a place on.
  enum class Fit { inside, to_the_end, beyond, none };
  struct Place {
    std::size_t turn = 0;
    std::size_t chunk = 0;
  };
  struct Walk {  // what a fit has found on its way
    std::size_t next = 0;
    bool complete = false;
  };

  bool may_stand_for(std::size_t stored, std::size_t replayed) const;
  Fit fit_from(Place from, Walk* walk);
  void note_folded(std::size_t first, std::size_t end);
  std::optional<Place> only_place(RepairOutcome& failure);
  void place_in_chunks();
  void place_in_order();
  void place_by_text();

  const std::vector<Stored>& stored_;
  const std::vector<ReplayedHistory::Turn>& replayed_;
  const std::optional<std::uint64_t> runtime_from_;
  std::map<std::string, std::size_t> by_message_;
};

}  // namespace brask
