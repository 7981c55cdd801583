// What phones hear of the host's own events.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/rpc/event_bus.h"
#include "phones/event_hub.h"

namespace brask {

// What phones are told of a session beside its id.
struct SessionForPhones {
  std::optional<std::string> assistant = {};  // by the id under which phones know him
  std::string place = {};                     // how the user knows it: chat, project and machine
};
using KnowSession = std::function<SessionForPhones(const std::string& session_id)>;

// Makes events for phones, and questions that they may answer, of those few that matter to them.
// Everything else is passed over.
void project_host_event(MobileEventHub& hub, const HostEvent& event, const KnowSession& know = {});

// Whether it's one of those, and of a turn: only the daemon that runs the turn tells of it.
bool tells_phones_of_turn(const HostEvent& event);

}  // namespace brask
