// Which processes are alive. Dead ones that wait for their parent to collect them don't
// count: in a container that may be never.
#pragma once

#include <sys/types.h>

namespace brask {

bool is_alive(pid_t process);
bool has_living_member(pid_t group);

}  // namespace brask
