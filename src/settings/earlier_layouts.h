// Earlier versions had the data of workspaces elsewhere. They are brought to their place when
// somebody needs them; what can't be moved stays in use where it is.
#pragma once

#include <filesystem>
#include <string_view>

#include "settings/storage_roots.h"

namespace brask {

// Moves what lies elsewhere, also when the project itself has moved, and says where it is then.
std::filesystem::path settle_project_data(const StorageRoots& roots,
                                          const std::filesystem::path& workspace);
std::filesystem::path settle_remote_data(const StorageRoots& roots, std::string_view host,
                                         std::string_view workspace);
std::filesystem::path settle_sparks(const StorageRoots& roots);

// For those who look at both places and move nothing.
std::filesystem::path older_project_data(const StorageRoots& roots,
                                         const std::filesystem::path& workspace);
std::filesystem::path older_remote_data(const StorageRoots& roots, std::string_view host,
                                        std::string_view workspace);
// Whether the sessions of other workspaces lie there, too: settle_project_data() tells them apart.
bool shares_legacy_sessions(const StorageRoots& roots, const std::filesystem::path& workspace);

}  // namespace brask
