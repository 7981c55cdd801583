// The commands of the git panel.
#pragma once

#include <filesystem>
#include <string>

#include "base/rpc/router.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// The directory in which such a command works. Throws Failure.
std::filesystem::path git_directory(const std::string& command, const Json& params,
                                    const FileRouting& routing);

// `routing` has to outlive the router.
void add_git_commands(Router& router, const FileRouting& routing);

}  // namespace brask
