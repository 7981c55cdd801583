// Events of the user's other devices, as the application here hears them.
#pragma once

#include <string>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// Whether another device may tell our application that. All else it hears only of sessions that it
// follows.
bool should_fanout_peer_ui_event(std::string_view name);

// What no other device may tell it at all, since it's about this machine.
bool is_host_event(std::string_view name);

// With the device that it comes from.
Json tag_peer_event_source(Json payload, std::string_view device_id);

}  // namespace brask
