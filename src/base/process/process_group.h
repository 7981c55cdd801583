// What a process group is doing.
#pragma once

#include <sys/types.h>

namespace brask {

// Whether any process of the group still runs. Dead ones that wait for their parent
// to collect them don't count: in a container that may be never.
bool has_living_member(pid_t group);

}  // namespace brask
