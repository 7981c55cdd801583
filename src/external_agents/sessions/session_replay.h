// SessionReplay: what an agent tells while it loads a session.
#pragma once

#include <cstddef>
#include <deque>
#include <map>
#include <string>

#include "base/json/json.h"

namespace brask {

// The parameters of each "session/update", in the order they came.
using ReplayedUpdates = std::deque<Json>;

struct SessionReplay {
  // What is kept of the conversation, in bytes in memory. Of a longer one the end is kept: that is
  // what the two sides may know differently.
  static constexpr std::size_t kMostKept = std::size_t{64} << 20;

  std::map<std::string, Json> state;  // the last update of each kind that isn't about what was said
  ReplayedUpdates conversation;       // empty unless anybody wants it

  void take(Json params, bool wants_conversation);

 private:
  std::size_t kept_ = 0;
};

}  // namespace brask
