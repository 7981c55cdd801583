// Where the personal assistants have their workspaces.
#pragma once

#include <filesystem>
#include <string_view>

#include "settings/storage_roots.h"

namespace brask {

std::filesystem::path assistant_workspace_base_dir(const StorageRoots& roots);

// The workspace of an assistant, or the common one when the id is blank. Fails for an
// id that is no plain name, since it could lead anywhere.
std::filesystem::path resolve_assistant_workspace_dir(const StorageRoots& roots,
                                                      std::string_view assistant_id = {});

// Whether an absolute path is the base directory or lies below it, going by the names.
bool is_local_assistant_workspace_path(const StorageRoots& roots,
                                       const std::filesystem::path& path);

}  // namespace brask
