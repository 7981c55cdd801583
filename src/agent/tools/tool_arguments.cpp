#include "agent/tools/tool_arguments.h"

#include <algorithm>

#include "agent/workspace/written_path.h"
#include "agent/workspace_port.h"
#include "base/text/trim.h"

namespace brask {

void refuse(const std::string& message) {
  throw ToolError(ToolError::Kind::invalid_arguments, message);
}

std::optional<std::string_view> path_argument(const Json& arguments) {
  return first_member(arguments, {"path", "file_path"}).text();
}

std::string required_path(const Json& arguments, std::string_view tool, const ToolCtx& context) {
  const std::string_view path = path_argument(arguments).value_or("");
  if (is_blank(path)) refuse(std::string(tool) + " requires a non-empty `path`");
  if (const auto root = context.workspace.root().here()) return meant_path(*root, path);
  const std::string plain(trim(path));
  if (plain == path) return plain;
  try {
    context.workspace.stat(std::string(path));
    return std::string(path);
  } catch (const WorkspaceError&) {
    return plain;
  }
}

std::uint64_t count_argument(const Json& arguments, std::string_view name, std::uint64_t usual,
                             std::uint64_t most) {
  return std::clamp<std::uint64_t>(arguments[name].natural().value_or(usual), 1, most);
}

}  // namespace brask
