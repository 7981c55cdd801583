// The commands of the git panel.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// `routing` has to outlive the router.
void add_git_commands(Router& router, const FileRouting& routing);

}  // namespace brask
