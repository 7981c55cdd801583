// Comparing texts, and changing them by what was compared.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// The files may be on another machine. `routing` has to outlive the router.
void add_diff_commands(Router& router, const FileRouting& routing);

}  // namespace brask
