#include "settings/assistant_workspaces.h"

#include <string>

#include "base/failure.h"
#include "base/files/is_within.h"
#include "base/text/trim.h"

namespace brask {

using std::filesystem::path;

path assistant_workspace_base_dir(const StorageRoots& roots) {
  return roots.product_home_dir / "personal_assistant";
}

path resolve_assistant_workspace_dir(const StorageRoots& roots, std::string_view assistant_id) {
  const std::string id(trim(assistant_id));
  if (id.find_first_of(std::string_view("/\0", 2)) != id.npos) {
    throw Failure("Invalid assistant id: " + id);
  }
  return assistant_workspace_base_dir(roots) / (id.empty() ? "workspace" : "workspace-" + id);
}

bool is_local_assistant_workspace_path(const StorageRoots& roots, const path& path) {
  return path.is_absolute() &&
         is_within(path.lexically_normal(), assistant_workspace_base_dir(roots).lexically_normal());
}

}  // namespace brask
