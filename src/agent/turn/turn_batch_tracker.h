// TurnBatchTracker: notices when a model repeats itself without getting on, and knows what
// to tell it then.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "agent/turn/batch_observation.h"

namespace brask {

// Watches one turn. When the user says something new, a new tracker begins.
class TurnBatchTracker {
 public:
  using Batch = std::span<const BatchObservation>;

  // Takes all calls of one reply, in their order. Gives what the model should be told, if
  // anything; nothing is said twice as long as nothing changes.
  std::optional<std::string> observe(Batch batch);

  // Whether the model has been told, and goes on to ask for what it knows.
  bool is_stuck() const;

 private:
  using Digests = std::vector<std::uint64_t>;

  void count_repetition(Batch batch);
  std::optional<std::string> feedback(Batch batch);
  std::optional<std::string> observe_progress(Batch batch);

  // What was seen and said since the workspace has changed.
  struct Known {
    std::set<std::uint64_t> seen;
    std::set<std::uint64_t> told_failures;
    std::vector<Digests> last_batches;  // three at most, the newest last
  };
  // What has happened since a call has shown anything new.
  struct Standstill {
    std::set<std::uint64_t> failures;
    int failing_rounds = 0;
    int reading_rounds = 0;
    bool told_of_failing = false;
    bool told_of_reading = false;
    bool told_of_cycle = false;
  };
  // How often a tool has failed in a row, and how urgently the model was told: 0 to 2.
  struct Streak {
    int failures = 0;
    int told = 0;
  };

  std::set<std::uint64_t> all_seen_;
  // What the repetitions of each batch weigh since a call has shown anything new, and the most.
  std::map<Digests, int> repetitions_;
  int most_repetitions_ = 0;
  Known known_;
  Standstill standstill_;
  std::map<std::string, Streak> streaks_;
  int rounds_ = 0;
  int told_of_rounds_ = 0;  // like that of a streak
};

}  // namespace brask
