// What tools share that change files.
#pragma once

#include <string>
#include <string_view>

#include "agent/tool.h"

namespace brask {

// The permission to write the file that a call names.
std::vector<PermissionIntent> write_intent(const Json& arguments);

// What is at a path now.
FileState file_state(const ToolCtx& context, const std::string& path);

// Gives the file that content, and tells that it was changed. Gives what was there before. Throws
// WorkspaceError.
FileState write_and_tell(const ToolCtx& context, const std::string& path, std::string_view content);

}  // namespace brask
