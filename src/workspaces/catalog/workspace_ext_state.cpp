#include "workspaces/catalog/workspace_ext_state.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::WorkspaceExtPersistedState>;
