// DualInputQueue: what a user says while a session works, and the user's stop.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/crypto/random.h"
#include "base/json/json.h"

namespace brask {

// What a turn begins with.
struct TurnInput {
  std::string text;
  std::vector<Json> images = {};
  std::string turn_id = {};   // made up when blank
  bool is_follow_up = false;  // it has waited behind another turn
  bool is_news = false;       // these two are as BeforeTurnCtx has them
  bool is_awaited = false;
};

struct QueuedInput {
  std::string id;
  std::string text;
  std::vector<Json> images = {};
};

// Steering goes into the running turn, a follow-up becomes a turn of its own. For any
// thread. A cancel empties both, and also stops turns that were accepted before it and
// haven't begun: they bring the epoch of their acceptance along.
class DualInputQueue {
 public:
  using Inputs = std::vector<QueuedInput>;

  // Both give the id of the new input, or nothing when no turn is running that would take it.
  std::optional<std::string> try_push_steering(std::string text, std::vector<Json> images = {},
                                               std::string id = new_hex_id());
  std::optional<std::string> try_push_follow_up(std::string text, std::vector<Json> images = {},
                                                std::string id = new_hex_id());

  // Gives what it has dropped.
  Inputs cancel();
  std::uint64_t cancel_epoch() const { return state_.lock()->epoch; }

  // The token of a turn that begins: a child of the current one, and cancelled already if
  // there was a cancel since that epoch.
  CancelToken begin_turn(std::uint64_t epoch);

  void open_steering() { state_.lock()->open = true; }
  Inputs drain_steering();
  // A child of the current token, which is cancelled as soon as there is steering.
  CancelToken until_steering();
  // The turn is over. What it didn't get to becomes the next follow-ups, if it may, or is dropped
  // and given back.
  Inputs close_steering(bool keep);
  // The next follow-up, unless there was a cancel since that epoch.
  std::optional<QueuedInput> pop_follow_up(std::uint64_t epoch);

  bool has_input() const;

 private:
  struct State {
    std::deque<QueuedInput> steering;
    std::deque<QueuedInput> follow_ups;
    bool open = false;
    std::uint64_t epoch = 0;
    CancelToken token;
    CancelToken until_steering;
  };
  Guarded<State> state_;
};

}  // namespace brask
