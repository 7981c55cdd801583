/*
 * Reads single values out of a tool's JSON arguments and turns those that can't be used into a
 * ToolError. A path is taken as text, then settled by meant_path() where the workspace is on this
 * machine, or else by asking the workspace.
 */
#include "agent/tools/tool_arguments.h"

#include <algorithm>
#include <filesystem>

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
  const std::string exact(path), plain(trim(path));
  if (plain == exact) return plain;
  return in_workspace(std::string(tool) + " " + plain, [&] {
    if (!context.workspace.stat(exact).exists) return plain;
    // The rules look at the plain name, so no link may lead to another place.
    const auto real = context.workspace.real_paths({exact, plain});
    const std::filesystem::path file = real[0];
    // Take "f " beside "f": the spaced name holds if it resolves to something still called "f " in
    // the directory where "f" resolves. If it is a link to "other", the name differs and "f" is
    // used.
    const bool is_itself = file.filename() == std::filesystem::path(exact).filename() &&
                           file.parent_path() == std::filesystem::path(real[1]).parent_path();
    return is_itself ? exact : plain;
  });
}

std::uint64_t count_argument(const Json& arguments, std::string_view name, std::uint64_t usual,
                             std::uint64_t most) {
  // A 0 is raised to 1, and 500 with a `most` of 100 becomes 100. `most` must be at least 1 for
  // clamp().
  return std::clamp<std::uint64_t>(arguments[name].natural().value_or(usual), 1, most);
}

}  // namespace brask
