/*
 * Turns an AgenticEvent into the name and JSON object that the application hears. The visitor in
 * project_agentic_frontend_event lets the event's own fields() drive a PayloadWriter, which writes
 * the members under camel case names. The finished object then goes to the adapt() overload for
 * that event type, which may change the name or the members in place.
 */
#include "sessions/events/frontend_event.h"

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/camel_case.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

// "TextChunk" becomes "agentic://text-chunk".
std::string channel(std::string_view tag) {
  std::string result = "agentic://";
  for (const char c : tag) {
    // A capital begins a new word. Before the first letter the result still ends with the '/' of
    // the prefix, so no dash is put there.
    if (c != to_lower(c) && !result.ends_with('/')) result += '-';
    result += to_lower(c);
  }
  return result;
}

// Writes every member of an event, null when there is nothing.
struct PayloadWriter {
  JsonOutput& out;

  // The trailing pack swallows marks such as `required`, which have no effect on writing.
  template <class T>
  void operator()(std::string_view name, const T& member, auto...) {
    out.name(camel_case(name));
    JsonForm<T>::write(out, member);
  }
  // Passes itself on as the visitor, so the nested members get camel case names too.
  void operator()(std::string_view name, const DeepReviewQueueState& state, auto...) {
    out.name(camel_case(name));
    out.begin(Json::Kind::object);
    DeepReviewQueueState::fields(*this, state);
    out.end();
  }
  // Its members stand among those of the event, as far as there are any.
  void operator()(std::string_view, const std::optional<SessionWorkspaceBinding>& binding,
                  auto...) {
    // Empty members are left out here and not written as null. No object is begun, so the rest
    // land in the one that is already open.
    const auto write = [&](std::string_view name, const auto& member) {
      if (member) (*this)(name, member);
    };
    if (binding) SessionWorkspaceBinding::fields(write, *binding);
  }
};

// `from` has to be present, since the result of find() is dereferenced unchecked.
void rename(JsonObject& payload, std::string_view from, std::string_view to) {
  payload.set(to, std::move(*payload.find(from)));
  payload.erase(from);
}

// A resource without a case of its own, one added later included, is told as "budget_exhausted".
std::string_view reason_of(TurnBudgetResource resource) {
  switch (resource) {
    case TurnBudgetResource::steps:
      return "max_steps_reached";
    case TurnBudgetResource::tokens:
      return "budget_exceeded";
    default:
      return "budget_exhausted";
  }
}

// Where the application hears other members than the event has.
void adapt(const auto&, FrontendEvent&) {}
// For its own event type a plain overload wins over the template above, which leaves other events
// as they are.
void adapt(const events::SessionTitleGenerated&, FrontendEvent& heard) {
  heard.name = "session_title_generated";
  heard.payload.set("timestamp", unix_milliseconds());
}
void adapt(const events::PromptSuggestionGenerated&, FrontendEvent& heard) {
  heard.name = "agentic://prompt-suggestion";
  rename(*heard.payload.object(), "turnId", "sourceTurnId");
}
void adapt(const events::DialogTurnCompleted&, FrontendEvent& heard) {
  heard.payload.object()->erase("totalRounds");
  heard.payload.object()->erase("totalTools");
}
void adapt(const events::TurnBudgetStopped& event, FrontendEvent& heard) {
  heard.payload.set("reason", reason_of(event.budget.resource));
}
void adapt(const events::ThinkingChunk&, FrontendEvent& heard) {
  heard.name = channel(events::TextChunk::tag);
  heard.payload.set("contentType", "thinking");
  rename(*heard.payload.object(), "content", "text");
  rename(*heard.payload.object(), "isEnd", "isThinkingEnd");
}

}  // namespace

std::optional<FrontendEvent> project_agentic_frontend_event(const AgenticEvent& event) {
  if (event.as<events::SystemError>()) return std::nullopt;
  return std::visit(
      []<class Event>(const Event& it) {
        ValueOutput out;
        out.begin(Json::Kind::object);
        PayloadWriter writer{out};
        Event::fields(writer, it);
        out.end();
        // The payload has to be complete before adapt() runs, because the overloads rename and
        // erase members that fields() wrote.
        FrontendEvent heard{channel(Event::tag), out.take()};
        adapt(it, heard);
        return heard;
      },
      static_cast<const AgenticEvent::variant&>(event));
}

}  // namespace brask
