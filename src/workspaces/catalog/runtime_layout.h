// The directories outside of a workspace in which the daemon keeps what belongs to it: sessions,
// traces, snapshots, locks and settings.
#pragma once

#include <filesystem>

#include "settings/storage_roots.h"

namespace brask {

// Makes those that are missing, with a file that tells whose they are, and gives the one that
// holds them all. Throws Failure.
std::filesystem::path prepare_runtime_layout(const StorageRoots& roots,
                                             const std::filesystem::path& workspace);

}  // namespace brask
