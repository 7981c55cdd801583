// The directories outside of a workspace in which the daemon keeps what belongs to it: sessions,
// traces, snapshots, locks and settings.
#pragma once

#include "settings/storage_roots.h"
#include "workspaces/catalog/workspace_record.h"

namespace brask {

// Makes those that are missing, with a file that tells whose they are. A workspace of another
// machine has them here, too, if its host is known. Throws Failure.
void prepare_runtime_layout(const StorageRoots& roots, const WorkspaceInfoDto& workspace);

}  // namespace brask
