/*
 * Compares one event with the triggers of automations. The constructor lays the event out as a
 * JSON object once, and matches() then lets the kind of trigger pick the check. That check
 * compares the source and where the event came from, and wants all conditions of the trigger to
 * hold. Each condition looks up its path in that object, then perhaps in the payload itself.
 */
#include "work/schedules/event_matching.h"

#include <algorithm>

#include "base/json/elements.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// "commits.0.author": members of objects and places in arrays.
const Json* lookup_dotted_path(const Json& value, std::string_view path) {
  const Json* found = &value;
  for (bool more = true; more && found;) {
    // Asked before take_until() shortens the path: in "commits.0.author" it is true twice, and
    // false for the last segment.
    more = path.find('.') != path.npos;
    const std::string_view segment = take_until('.', path);
    if (const JsonArray* array = found->array()) {
      const auto place = parse_number<std::uint64_t>(segment);
      found = place && *place < array->size() ? &(*array)[*place] : nullptr;
    } else {
      found = found->find(segment);
    }
  }
  return found;
}

bool is_one_of(const Json& value, const Json& list) {
  return std::ranges::find(elements(list), value) != elements(list).end();
}

// An object contains the names of its members, an array its elements as wholes, and a text each
// piece of it. A number contains nothing.
bool contains(const Json& value, const Json& part) {
  const auto text = part.text();
  if (value.object()) return text && value.find(*text);
  if (value.array()) return is_one_of(part, value);
  return text && value.text() && value.text()->find(*text) != value.text()->npos;
}

}  // namespace

MatchableEvent::MatchableEvent(const AutomationEvent& event)
    : event_(event), members_([&] {
        JsonObject members = {
            {"kind", event.kind}, {"source", event.source}, {"body", event.payload}};
        // Members that the event doesn't have are left out, so that `lacks` holds for them, unless
        // the payload has one of that name.
        if (event.action) members.set("action", *event.action);
        if (event.path) members.set("path", *event.path);
        if (event.repository) members.set("repository", *event.repository);
        if (event.delivery_id) members.set("delivery_id", *event.delivery_id);
        return members;
      }()) {}

bool MatchableEvent::matches(const EventTrigger& trigger) const {
  return std::visit([&](const auto& kind) { return fits(kind); }, trigger);
}

bool MatchableEvent::fits(const WebhookTrigger& trigger) const {
  return event_.source == "webhook" && event_.path == trigger.path &&
         std::ranges::all_of(trigger.where, [&](const auto& it) { return holds(it); });
}

bool MatchableEvent::fits(const GithubTrigger& trigger) const {
  const auto kind = from_word<GithubEvent>(trim(event_.kind));
  return event_.source == "github" && event_.repository &&
         equal_ignoring_case(*event_.repository, trigger.repository) && kind &&
         std::ranges::find(trigger.events, *kind) != trigger.events.end() &&
         std::ranges::all_of(trigger.where, [&](const auto& it) { return holds(it); });
}

const Json* MatchableEvent::find(std::string_view path) const {
  path = trim(path);
  // "body" itself and what is in it; all else may be there without that word as well.
  if (const Json* found = lookup_dotted_path(members_, path)) return found;
  // "ref" is looked up in the payload too. "body.ref" isn't when it has led nowhere, not even if
  // the payload has a member "body" of its own.
  return path.starts_with("body.") ? nullptr : lookup_dotted_path(event_.payload, path);
}

bool MatchableEvent::holds(const EventCondition& condition) const {
  const Json* const found = find(condition.path);
  const Json* const value = condition.value ? &*condition.value : nullptr;
  switch (condition.op) {
    case ConditionOp::equal:
      return found && value && *found == *value;
    case ConditionOp::unequal:
      // The exact opposite of `equal`: it holds as well when the path leads nowhere or the
      // condition has no value.
      return !(found && value && *found == *value);
    case ConditionOp::in:
      return found && value && is_one_of(*found, *value);
    case ConditionOp::contains:
      return found && value && contains(*found, *value);
    case ConditionOp::exists:
      return found;
    case ConditionOp::lacks:
      return !found;
  }
  return false;
}

}  // namespace brask
