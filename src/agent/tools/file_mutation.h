// What tools share that change files.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agent/tool.h"

namespace brask {

// The permission to write the file that a call names.
std::vector<PermissionIntent> write_intent(const Json& arguments);

// What is at a path now.
FileState file_state(const ToolCtx& context, const std::string& path);

// The model has read a file: as a whole, in which case this is its text, or a part of it.
void note_read(const ToolCtx& context, const std::string& path,
               std::optional<std::string_view> whole);

// Throws ToolError when somebody else has changed the file since the session has read it: that
// would be gone. With `only_known` also when the session has never read it.
void require_as_read(const ToolCtx& context, const std::string& path, const FileState& present,
                     bool only_known = false);

// Gives the file that content, and tells that it was changed. Gives what was there before. Throws
// WorkspaceError, and ToolError as above, or where the file is in another encoding than UTF-8.
FileState write_and_tell(const ToolCtx& context, const std::string& path, std::string_view content,
                         bool only_known = false);

// The same for tools with documents of their own, such as plans, which people edit as well. `path`
// begins at the root of the workspace; a ToolError where a link would have another file written.
void write_document(const ToolCtx& context, const std::string& path, std::string_view content);

}  // namespace brask
