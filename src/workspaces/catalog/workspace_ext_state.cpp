/*
 * Turns the leniently read form of the saved workspace state into the one the program works with,
 * and instantiates the JSON code for it.
 */
#include "workspaces/catalog/workspace_ext_state.h"

#include <utility>

#include "base/json/record_code.h"
#include "base/json/texts_in.h"

namespace brask {

WorkspaceExtPersistedState WorkspaceExtPersistedState::from(Stored stored) {
  WorkspaceExtPersistedState state{.opened_order = texts_in(stored.opened_order),
                                   .remote_workspaces = std::move(stored.remote_workspaces),
                                   .removed_recent_ids = texts_in(stored.removed_recent_ids),
                                   .others = std::move(stored.others)};
  // Anything but text leaves the id unset, and the rest of the document is still used.
  if (const auto id = stored.primary_assistant_workspace_id.text()) {
    state.primary_assistant_workspace_id = *id;
  }
  return state;
}

template struct RecordCode<WorkspaceExtPersistedState>;

}  // namespace brask
