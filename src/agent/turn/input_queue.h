// DualInputQueue: what a user says while a session works, and the user's stop.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/async/laps.h"
#include "base/crypto/random.h"
#include "base/json/json.h"

namespace brask {

// What a turn begins with.
struct TurnInput {
  std::string text;
  std::vector<Json> images = {};
  std::string turn_id = {};  // made up when blank
  bool is_news = false;      // these two are as BeforeTurnCtx has them
  bool is_awaited = false;
  bool steers = false;  // the running turn, and begins none
  // When the user has written it, in milliseconds since 1970, if it had to wait for another turn.
  std::uint64_t written_at = 0;
  bool has_begun = false;  // its turn: the history has it, and the model hasn't answered
  Laps laps = {};          // from the moment when it was said
};

struct QueuedInput {
  std::string id;
  std::string text;
  std::vector<Json> images = {};
};

// What goes into the running turn belongs to that, however it ends. For any thread. A cancel also
// stops turns that were accepted before it and haven't begun: they bring the epoch of their
// acceptance along.
class DualInputQueue {
 public:
  using Inputs = std::vector<QueuedInput>;

  // Gives the id of the new input, or nothing when no turn is running that would take it.
  std::optional<std::string> try_push_steering(std::string text, std::vector<Json> images = {},
                                               std::string id = new_hex_id());

  void cancel();
  std::uint64_t cancel_epoch() const { return state_.lock()->epoch; }

  // The token of a turn that begins: a child of the current one, and cancelled already if
  // there was a cancel since that epoch.
  CancelToken begin_turn(std::uint64_t epoch);

  void open_steering() { state_.lock()->open = true; }
  // When there is none, a turn that `may_end` takes no more.
  Inputs drain_steering(bool may_end = false);
  // A child of the current token, which is cancelled as soon as there is steering.
  CancelToken until_steering();
  // The turn is over. Gives what it didn't get to.
  Inputs close_steering();

 private:
  struct State {
    Inputs steering;
    bool open = false;
    std::uint64_t epoch = 0;
    CancelToken token;
    CancelToken until_steering;
  };
  Guarded<State> state_;
};

}  // namespace brask
