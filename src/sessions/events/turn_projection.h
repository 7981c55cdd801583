// TurnProjection: the events of a session's current turn, made so few that the turn can
// be drawn again from them. All of it: a window saves the turn as it has drawn it.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/rpc/event_bus.h"

namespace brask {

// As the application was told it. Shared between all who keep it, since results of tools can be
// large.
using SharedEvent = std::shared_ptr<const HostEvent>;

class TurnProjection {
 public:
  // Takes an event that names its turn. One of another turn starts anew, unless it only tells that
  // this was taken back while the current one runs. Pieces of one text become one event, and a
  // later state of a thing takes the place of the former.
  void add(const SharedEvent& event);

  // In the order in which they first came.
  std::vector<SharedEvent> events();

  const std::optional<std::string>& turn_id() const { return turn_id_; }
  // There is a turn, and it has ended.
  bool ended() const { return turn_id_ && ended_; }
  void clear();

 private:
  struct Item {
    SharedEvent event;
    std::string more = {};       // text that has come since, and isn't in the event yet
    bool ends_thinking = false;  // the same for the end of a thought
  };

  bool extend_last(const HostEvent& event);

  std::vector<Item> items_;
  std::unordered_map<std::string, std::size_t> states_;  // which item tells the state of what
  std::optional<std::string> turn_id_;
  bool ended_ = false;
};

}  // namespace brask
