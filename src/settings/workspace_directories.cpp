/*
 * Works out where the data of workspaces lie, from the storage roots and a key made of the
 * workspace's path. A local path is resolved on disk before it is hashed, a remote one is only
 * tidied as text, and nothing is created or moved here.
 */
#include "settings/workspace_directories.h"

#include <algorithm>
#include <system_error>

#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

fs::path projects_root(const StorageRoots& roots) { return roots.product_home_dir / "projects"; }

fs::path worktrees_root(const StorageRoots& roots) { return roots.product_home_dir / "worktrees"; }

fs::path sparks_dir(const StorageRoots& roots) {
  const fs::path now = roots.user_data_dir / "sparks", older = roots.user_data_dir / "miniapps";
  std::error_code ignored;
  // The older directory counts only until the new one exists. With neither there, the answer is
  // the new name.
  return !fs::exists(now, ignored) && fs::is_directory(older, ignored) ? older : now;
}

fs::path project_data(const StorageRoots& roots, const fs::path& workspace) {
  return projects_root(roots) /
         local_workspace_runtime_key(canonical_workspace_root_norm(workspace));
}

fs::path data_named_after(const StorageRoots& roots, const fs::path& path) {
  // Goes by the text alone: "/a/link/../app/" becomes "/a/app", whereas project_data would follow
  // the link first.
  const std::string written = to_utf8(path.lexically_normal().native());
  return projects_root(roots) / local_workspace_runtime_key(directory_without_slashes(written));
}

fs::path remote_project_data(const StorageRoots& roots, std::string_view host,
                             std::string_view workspace) {
  return projects_root(roots) /
         remote_workspace_runtime_key(host, normalize_remote_workspace_path(workspace));
}

fs::path local_workspace_sessions_dir(const StorageRoots& roots, const fs::path& workspace) {
  return project_data(roots, workspace) / "sessions";
}

}  // namespace brask
