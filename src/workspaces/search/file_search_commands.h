// The commands that search files by name and by content, without an index.
#pragma once

#include "base/async/background_tasks.h"
#include "base/rpc/router.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/search/running_searches.h"

namespace brask {

// All that is searched at the moment. Its end stops the searches.
struct FileSearches {
  RunningSearches running;
  // Those that tell of their hits by events.
  BackgroundTasks streamed;
};

void add_file_search_commands(Router& router, FileSearches& searches, const FileRouting& routing);

}  // namespace brask
