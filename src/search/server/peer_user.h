// Whose process is at the other end of a connection within this machine.
#pragma once

#include "base/async/descriptor.h"

namespace brask::search {

// True for our own user and for root. False for everybody else, for connections from other
// machines, and when the other end is closed already.
bool is_from_own_user(const Descriptor& socket);

}  // namespace brask::search
