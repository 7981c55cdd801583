/*
 * Folds a turn's stream of events into a short list. add first settles which turn the event
 * belongs to, then tries to join it to a text at the end of the list, then to replace the item
 * with the same subject, and otherwise appends it. states_ holds indices into items_, so items are
 * replaced in place and both are cleared together. Joined text waits in the item until events is
 * called, which writes it into a new copy, since the shared event is const.
 */
#include "sessions/events/turn_projection.h"

#include <algorithm>
#include <string_view>

#include "base/json/text_of.h"

namespace brask {

namespace {

constexpr std::string_view kText = "agentic://text-chunk";
constexpr std::string_view kTurnStarted = "agentic://dialog-turn-started";

bool ends_turn(std::string_view name) {
  return name == "agentic://dialog-turn-completed" || name == "agentic://dialog-turn-cancelled" ||
         name == "agentic://dialog-turn-failed";
}

// What an event tells the state of, or nothing: only the last one about a subject counts. Services
// repeat the ids of calls in each round.
std::string subject_of(const HostEvent& event) {
  constexpr std::string_view kStates[] = {kTurnStarted, "agentic://model-round-started",
                                          "agentic://model-round-completed",
                                          "agentic://token-usage-updated", "agentic://tool-event"};
  if (std::ranges::find(kStates, event.name) == std::end(kStates)) return "";
  // The step's type is part of the subject. Call c1 in round r1 gives the tool event's name, r1,
  // c1 and Started, one per line, so a later Progress of c1 replaces an earlier Progress but not
  // Started.
  const Json& step = event.payload["toolEvent"];
  return event.name + '\n' + text_or(event.payload["roundId"]) + '\n' + text_or(step["tool_id"]) +
         '\n' + text_or(step["event_type"]);
}

}  // namespace

void TurnProjection::clear() {
  items_.clear();
  states_.clear();
  turn_id_.reset();
}

void TurnProjection::add(const SharedEvent& event) {
  const std::string_view turn = event->payload["turnId"].text().value_or("");
  const bool is_end = ends_turn(event->name);
  if (turn_id_ != turn) {
    if (turn_id_ && !ended_ && is_end) return;
    clear();
    turn_id_ = turn;
    ended_ = false;
  }
  // The same turn may start again after its end, which reopens it and keeps its items.
  if (event->name == kTurnStarted) ended_ = false;
  if (is_end) ended_ = true;
  if (extend_last(*event)) return;
  if (std::string subject = subject_of(*event); !subject.empty()) {
    const auto [state, is_new] = states_.try_emplace(std::move(subject), items_.size());
    if (!is_new) {
      // A fresh Item at the old index keeps the place of the first arrival, and the indices in
      // states_ stay right.
      items_[state->second] = {event};
      return;
    }
  }
  items_.push_back({event});
}

std::vector<SharedEvent> TurnProjection::events() {
  std::vector<SharedEvent> events;
  events.reserve(items_.size());
  for (Item& item : items_) {
    if (!item.more.empty() || item.ends_thinking) {
      HostEvent whole = *item.event;
      whole.payload.set("text", text_or(whole.payload["text"]) + item.more);
      if (item.ends_thinking) whole.payload.set("isThinkingEnd", true);
      // The new Item has an empty more and no ends_thinking, so a second call doesn't add the same
      // text twice.
      item = {std::make_shared<const HostEvent>(std::move(whole))};
    }
    events.push_back(item.event);
  }
  return events;
}

bool TurnProjection::extend_last(const HostEvent& event) {
  if (items_.empty() || event.name != kText || items_.back().event->name != kText) return false;
  Item& last = items_.back();
  // Only neighbours of the same round and content type join: text, tool event, text stays three
  // items, which keeps the order of the turn.
  for (const char* member : {"roundId", "contentType"}) {
    if (event.payload[member] != last.event->payload[member]) return false;
  }
  last.more += event.payload["text"].text().value_or("");
  last.ends_thinking |= event.payload["isThinkingEnd"] == true;
  return true;
}

}  // namespace brask
