// connect_to: the way to another program over TCP.
#pragma once

#include <string>

#include "base/async/descriptor.h"

namespace brask {

// `address` is a host and a port: "127.0.0.1:4597". All addresses of the host are tried.
// Throws std::system_error, with the last one's failure.
Descriptor connect_to(const std::string& address);

}  // namespace brask
