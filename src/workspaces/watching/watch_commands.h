// The commands by which the application has files watched.
#pragma once

#include "base/rpc/router.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/watching/file_watch.h"

namespace brask {

void add_watch_commands(Router& router, FileWatch& watch, const FileRouting& routing);

}  // namespace brask
