// Events as the application hears them.
#pragma once

#include <optional>
#include <string>

#include "sessions/events/agentic_event.h"

namespace brask {

struct FrontendEvent {
  std::string name;  // "agentic://text-chunk"
  Json payload;      // an object
};

// What to tell the application when an event is played back to it. Nothing for a
// SystemError. A generated title carries the time of this call.
std::optional<FrontendEvent> project_agentic_frontend_event(const AgenticEvent& event);

}  // namespace brask
