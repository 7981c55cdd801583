#include "settings/storage_roots.h"

#include <cerrno>
#include <cstdlib>
#include <initializer_list>
#include <optional>
#include <system_error>

namespace brask {

namespace {

using std::filesystem::path;

// The first of the variables that is set to something.
std::optional<path> from_environment(std::initializer_list<const char*> names) {
  for (const char* name : names) {
    if (const char* value = std::getenv(name); value && *value) return path(value);
  }
  return std::nullopt;
}

path find_user_root() {
  if (const auto root = from_environment({"BRASK_DATA_DIR", "MARIVEX_USER_ROOT"})) return *root;
  if (const auto home = from_environment({"HOME"})) {
    return *home / "Library" / "Application Support" / "brask";
  }
  return from_environment({"TMPDIR"}).value_or("/tmp") / "brask";
}

path find_product_home(const path& user_root) {
  if (const auto home = from_environment({"BRASK_HOME_DIR", "MARIVEX_HOME", "MARIVEX_E2E_HOME"})) {
    return *home;
  }
  return from_environment({"HOME"}).value_or(user_root) / ".brask";
}

void set_if_missing(const char* name, const path& value) {
  if (from_environment({name})) return;
  if (::setenv(name, value.c_str(), 1) != 0) {
    throw std::system_error(errno, std::generic_category(),
                            "Can't set " + std::string(name) + " to " + value.string());
  }
}

}  // namespace

StorageRoots StorageRoots::from_env() {
  const path root = find_user_root();
  return {root, root / "data", find_product_home(root)};
}

StorageRoots StorageRoots::from_user_root(const path& root) {
  return {root, root / "data", root / "brask-home"};
}

std::vector<std::string> own_directories_below(const path& directory) {
  const StorageRoots roots = StorageRoots::from_env();
  std::error_code unseen;
  const path around = std::filesystem::weakly_canonical(directory, unseen);
  std::vector<std::string> found;
  for (const path& root : {roots.user_root, roots.product_home_dir}) {
    const path below = std::filesystem::weakly_canonical(root, unseen).lexically_relative(around);
    if (!below.empty() && below != "." && *below.begin() != "..") found.push_back(below);
  }
  return found;
}

path config_path(const StorageRoots& roots) {
  return from_environment({"BRASK_CONFIG_PATH"}).value_or(roots.user_root / "config" / "app.json");
}

path account_identity_path(const StorageRoots& roots) {
  return from_environment({"BRASK_ACCOUNT_IDENTITY_PATH"})
      .value_or(roots.user_root / "account_identity.json");
}

path ssh_vault(const StorageRoots& roots) { return roots.user_root / "ssh-vault"; }
path memory_vault(const StorageRoots& roots) { return roots.user_data_dir / "memory"; }
path runtimes_root(const StorageRoots& roots) {
  return from_environment({"BRASK_RUNTIME_DIR"}).value_or(roots.user_root / "runtimes");
}

std::vector<path> secret_paths(const StorageRoots& roots) {
  const path settings = config_path(roots);
  // Keys go to other agents, if the user wishes so, in files that we keep for them.
  const path profiles =
      from_environment({"HOME"}).value_or(roots.user_root) / ".brask/acp-profiles";
  // Shared with the application, which signs the user in.
  const path signed_in = from_environment({"HOME"}).value_or(roots.user_root) / "Library" /
                         "Application Support" / "brask" / "data";
  return {profiles, signed_in / ".market_credentials_vault.key",
          signed_in / "market_credentials_vault.json", roots.product_home_dir / "relay-v1.0.0",
          roots.user_root / "config", settings, settings.parent_path() / "backups",
          account_identity_path(roots), roots.user_root / "chat_ai" / "credentials.json",
          roots.user_root / "chat_ai" / "subscriptions.json",
          // Sign-ins, and passwords of proxies.
          roots.user_data_dir / "fingerprint-browser", roots.user_data_dir / "antigravity_accounts",
          roots.user_root / "desktop_external_control.json",
          // Keys, and what other people have said.
          roots.user_root / "collab", roots.user_root / "kernel_sessions" / "_collab_isolated",
          roots.user_root / "mobile_gateway", ssh_vault(roots), memory_vault(roots),
          // What git may open: whoever writes there lets it start any program.
          roots.user_data_dir / "trusted_repositories", roots.user_data_dir / "unfinished_trees"};
}

void export_storage_roots(const StorageRoots& roots) {
  set_if_missing("MARIVEX_USER_ROOT", roots.user_root);
  set_if_missing("MARIVEX_HOME", roots.product_home_dir);
}

}  // namespace brask
