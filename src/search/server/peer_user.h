// Whose process is at the other end of a connection within this machine.
#pragma once

#include <string>

#include "base/async/descriptor.h"

namespace brask::search {

// True for our own user and for root. False for everybody else, for connections from other
// machines, and when the other end is closed already.
bool is_from_own_user(const Descriptor& socket);

// Whether our own user, or root, listens at an address such as "127.0.0.1:40123". False for all
// addresses that other machines could have.
bool is_own_listener(const std::string& address);

}  // namespace brask::search
