// What the server says of itself when a client begins.
#pragma once

#include "search/protocol/responses.h"

namespace brask::search {

inline constexpr const char* kVersion = "0.2.16";

// The same for every client, whatever its Initialize said. Nothing ties these flags to the
// handlers in Answering: who adds or removes one there has to adjust them by hand.
inline protocol::response::InitializeResult handshake() {
  using enum protocol::SearchModeConfig;
  // Designated initializers must follow the order in which the struct declares its members, so a
  // new flag has to go in its declared place.
  return {.protocol_version = 1,
          .server_info = {"quarrix", kVersion},
          .capabilities = {.workspace_open = true,
                           .workspace_ensure = true,
                           .workspace_refresh = true,
                           .base_snapshot_build = true,
                           .base_snapshot_rebuild = true,
                           .task_status = true,
                           .task_cancel = true,
                           .search_query = true,
                           .glob_query = true,
                           .progress_notifications = true,
                           .status_notifications = true},
          .search = {{files_with_matches, line_matches, count_only, count_matches}}};
}

}  // namespace brask::search
