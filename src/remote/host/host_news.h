// What is new on this host, for the user's other devices.
#pragma once

#include <functional>
#include <string>

#include "remote/host/host_commands.h"

namespace brask {

// Notes in the stream what changes on the host, and has `notify` let the readers of the stream
// know, until it's cancelled. `notify` may throw when one can't be reached.
void publish_host_news(
    const PeerHost& host, HostCatalogStream& stream,
    const std::function<void(const std::string& device_id, const Json& notice)>& notify);

}  // namespace brask
