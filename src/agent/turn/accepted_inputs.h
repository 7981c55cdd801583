// AcceptedInputs: what the user has said to a session, until its history has it, and for a turn the
// first words of the answer. Kept beside the history, so that no crash loses it.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/turn/input_queue.h"
#include "base/async/guarded.h"
#include "base/files/file_lock.h"

namespace brask {

// For any thread. Several processes may have the session open: each has a file of its own.
class AcceptedInputs {
 public:
  explicit AcceptedInputs(const std::filesystem::path& session);
  // What is still there then is for whoever opens the session next.
  ~AcceptedInputs();

  // It is on disk when this returns. Throws Failure.
  void add(const TurnInput& input);
  // The history has it, and only the answer is missing: if this process dies before that, the turn
  // begins again.
  void begin(const std::string& turn_id);
  // Nobody has to begin with it any more, or the user has taken it back.
  void remove(const std::string& turn_id);
  // The turn that is to have it may fail before the history has it, as on a full disk: take_left()
  // hands it over as well from now on, unless it is removed.
  void leave(const std::string& turn_id);
  // Whether this process keeps the input of that turn.
  bool has(const std::string& turn_id) const { return state_.lock()->turns.contains(turn_id); }

  // What the user has said for turns that are still to begin, of all processes that keep it for the
  // session in that directory, each in its order.
  static std::vector<TurnInput> turns(const std::filesystem::path& session);
  // Whether any process keeps the input of that turn for the session in that directory.
  static bool keeps(const std::filesystem::path& session, std::string_view turn_id);
  // Hands over the input of that turn, if a process has kept it that is gone, and forgets it when
  // `keep` says that it has it. Whether it has.
  static bool take_back(const std::filesystem::path& session, std::string_view turn_id,
                        const std::function<bool(TurnInput)>& keep);

  // Hands over, in their order, the inputs of processes that are gone, and those that were left
  // here. Forgets those of which `keep` says that it has them.
  void take_left(const std::function<bool(TurnInput)>& keep);

 private:
  struct State {
    std::optional<FileLock> lock;  // tells that this process is alive
    std::set<std::string> turns, left;
  };

  const std::filesystem::path directory_;
  const std::filesystem::path file_;
  Guarded<State> state_;
};

}  // namespace brask
