// What the file commands of the application do when the files are on another machine.
#pragma once

#include <functional>
#include <string>

#include "base/json/json.h"
#include "workspaces/files/remote_host.h"

namespace brask {

// Gives what the command answers. Throws Failure.
using RemoteOperation = std::function<Json(const RemoteHost& host)>;

// Reads the parameters of a command; relative paths in them are below its "workspacePath". Throws
// Failure, also when the command is for files of this machine only.
RemoteOperation remote_operation(const std::string& command, const Json& request);

}  // namespace brask
