#include "sessions/events/turn_projection.h"

#include <algorithm>

#include "sessions/events/agentic_event.h"

namespace brask {

namespace {

using namespace events;

// What an event tells the state of: only the last one about a subject counts.
struct Subject {
  std::size_t kind;
  std::string_view round = {};
  std::string_view call = {};
  std::size_t step = 0;

  bool operator==(const Subject&) const = default;
};

std::optional<Subject> subject(const AgenticEvent& event) {
  const std::size_t kind = event.index();
  if (event.as<DialogTurnStarted>() || event.as<TokenUsageUpdated>()) return Subject{kind};
  if (const auto* round = event.as<ModelRoundStarted>()) return Subject{kind, round->round_id};
  if (const auto* round = event.as<ModelRoundCompleted>()) return Subject{kind, round->round_id};
  if (const auto* call = event.as<ToolEvent>()) {
    const ToolEventData& data = call->tool_event;
    return Subject{kind, call->round_id, data.tool().tool_id, data.index()};
  }
  return std::nullopt;
}

// Of the same attempt at the same round of the turn.
bool same_attempt(const auto& a, const auto& b) {
  return a.round_id == b.round_id && a.attempt_id == b.attempt_id &&
         a.attempt_index == b.attempt_index;
}

const tool_events::ParamsPartial* partial_params(const AgenticEvent& event) {
  const auto* call = event.as<ToolEvent>();
  return call ? call->tool_event.as<tool_events::ParamsPartial>() : nullptr;
}

// Tells something of a running call that its result makes worthless.
bool is_passing(const AgenticEvent& event) {
  const auto* call = event.as<ToolEvent>();
  return call && (call->tool_event.as<tool_events::GenUIStream>() ||
                  call->tool_event.as<tool_events::Progress>() ||
                  call->tool_event.as<tool_events::Streaming>());
}

}  // namespace

std::optional<std::string_view> drawn_turn(const AgenticEvent& event) {
  if (const auto* linked = event.as<SubagentSessionLinked>()) {
    return linked->subagent_dialog_turn_id;
  }
  return event.turn_id();
}

void TurnProjection::clear() {
  items_.clear();
  turn_id_.reset();
}

void TurnProjection::add(const SharedEvent& event) {
  const std::string_view turn = *drawn_turn(*event);
  if (turn_id_ != turn) {
    if (event->as<SubagentWakeup>()) return;  // of a turn that nobody looks at any more
    items_.clear();
    turn_id_ = turn;
    ended_ = false;
  }
  if (event->as<DialogTurnStarted>()) ended_ = false;
  if (!extend_last(*event) && !update(event)) {
    items_.push_back({event});
    drop_excess();
  }
  if (event->as<DialogTurnCompleted>() || event->as<DialogTurnCancelled>() ||
      event->as<DialogTurnFailed>()) {
    ended_ = true;
  }
}

std::vector<SharedEvent> TurnProjection::events() {
  std::vector<SharedEvent> events;
  events.reserve(items_.size());
  for (Item& item : items_) {
    events.push_back(item.event);
    item.own = nullptr;
  }
  return events;
}

AgenticEvent& TurnProjection::own(Item& item) {
  if (!item.own) {
    auto copy = std::make_shared<AgenticEvent>(*item.event);
    item.own = copy.get();
    item.event = std::move(copy);
  }
  return *item.own;
}

bool TurnProjection::extend_last(const AgenticEvent& event) {
  if (items_.empty()) return false;
  Item& last = items_.back();
  if (const auto* more = event.as<TextChunk>()) {
    const auto* text = last.event->as<TextChunk>();
    if (!text || !same_attempt(*text, *more)) return false;
    std::get<TextChunk>(own(last)).text += more->text;
    return true;
  }
  if (const auto* more = event.as<ThinkingChunk>()) {
    const auto* thought = last.event->as<ThinkingChunk>();
    if (!thought || !same_attempt(*thought, *more) ||
        thought->reasoning_kind != more->reasoning_kind) {
      return false;
    }
    auto& whole = std::get<ThinkingChunk>(own(last));
    whole.content += more->content;
    whole.is_end = whole.is_end || more->is_end;
    return true;
  }
  return false;
}

bool TurnProjection::update(const SharedEvent& event) {
  const auto about = subject(*event);
  if (!about) return false;
  const auto item = std::find_if(items_.rbegin(), items_.rend(), [&](const Item& before) {
    return subject(*before.event) == about;
  });
  if (item == items_.rend()) return false;
  if (const auto* more = partial_params(*event)) {
    auto& call = std::get<ToolEvent>(own(*item)).tool_event;
    std::get<tool_events::ParamsPartial>(call).params += more->params;
  } else {
    *item = {event};
  }
  return true;
}

// The first event stays: it tells how the turn began.
void TurnProjection::drop_excess() {
  if (items_.size() <= kMostEvents) return;
  const auto second = items_.begin() + 1;
  const auto passing =
      std::find_if(second, items_.end(), [](const Item& item) { return is_passing(*item.event); });
  items_.erase(passing == items_.end() ? second : passing);
}

}  // namespace brask
