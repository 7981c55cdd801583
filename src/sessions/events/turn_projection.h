// TurnProjection: the events of a session's current turn, made so few that the turn can
// be drawn again from them.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct AgenticEvent;

// Events are shared between all who keep them, since results of tools can be large.
using SharedEvent = std::shared_ptr<const AgenticEvent>;

// The turn that an event helps to draw, if any.
std::optional<std::string_view> drawn_turn(const AgenticEvent& event);

class TurnProjection {
 public:
  static constexpr std::size_t kMostEvents = 2048;

  // Takes an event that has a drawn_turn. One of another turn starts anew. Pieces of one
  // text become one event, and a later state of a thing takes the place of the former.
  // Past kMostEvents the least useful ones go.
  void add(const SharedEvent& event);

  // In the order in which they first came.
  std::vector<SharedEvent> events();

  const std::optional<std::string>& turn_id() const { return turn_id_; }
  // There is a turn, and it has ended.
  bool ended() const { return ended_ && !items_.empty(); }
  void clear();

 private:
  struct Item {
    SharedEvent event;
    AgenticEvent* own = nullptr;  // the same, as long as nobody else has seen it
  };

  static AgenticEvent& own(Item& item);
  bool extend_last(const AgenticEvent& event);
  bool update(const SharedEvent& event);
  void drop_excess();

  std::vector<Item> items_;
  std::optional<std::string> turn_id_;
  bool ended_ = false;
};

}  // namespace brask
