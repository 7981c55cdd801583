#include "agent/tools/file_mutation.h"

#include "agent/tools/tool_arguments.h"
#include "base/text/fill_in.h"

namespace brask {

std::vector<PermissionIntent> write_intent(const Json& arguments) {
  return {WritePathIntent{std::string(path_argument(arguments).value_or(""))}};
}

FileState file_state(const ToolCtx& context, const std::string& path) {
  FileState state;
  try {
    const WorkspaceStat found = context.workspace.stat(path);
    state = {.exists = found.exists, .mode = found.mode, .changed_at_ms = found.changed_at_ms};
    if (found.exists) state.content = context.workspace.read_file(path);
  } catch (const WorkspaceError&) {
    state.exists = true;  // for all we know
  }
  return state;
}

FileState write_and_tell(const ToolCtx& context, const std::string& path,
                         std::string_view content) {
  FileState before;
  bool is_written = false;
  // What others save while this is written would be gone, and nobody could take it back.
  constexpr int kMostAttempts = 3;  // some files never stand still
  for (int attempt = 0; !is_written && attempt < kMostAttempts; ++attempt) {
    before = file_state(context, path);
    if (!before.content) break;
    is_written = context.workspace.write_file_if_unchanged(path, *before.content, content);
  }
  if (!is_written) context.workspace.write_file(path, content);
  context.changed_file({path, before, {true, before.mode, std::string(content)}});
  return before;
}

void require_own_file(const ToolCtx& context, const std::string& path) {
  // People may keep the directory of these files elsewhere.
  if (context.workspace.real_paths({path}).front().ends_with("/" + path)) return;
  throw ToolError(ToolError::Kind::permission_denied,
                  fill_in("`{}` is a link to another place, where nothing is written", path));
}

}  // namespace brask
