// What the user's other devices tell this one, without waiting for an answer.
#pragma once

#include <span>
#include <string_view>

#include "base/json/json.h"
#include "remote/host/host_commands.h"

namespace brask {

// What becomes of their events here: most go to the application. Any other event reaches it only
// from a session that it follows.
std::span<const HostCommand> peer_events();

// Gives the application the prompt that another device has for it.
Json execute_on_device(const PeerCall& call);

// Whether only this machine itself may tell the application of such an event, since it's about it.
bool is_host_event(std::string_view name);

// The payload of an event, with the device that it comes from.
Json tag_peer_event_source(Json payload, std::string_view device_id);

}  // namespace brask
