// Where the daemon keeps its files.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace brask {

struct StorageRoots {
  std::filesystem::path user_root;         // settings, caches and data of the user
  std::filesystem::path user_data_dir;     // "data" inside it
  std::filesystem::path product_home_dir;  // projects, memory, assistant workspaces

  // What the environment says, else the usual places.
  static StorageRoots from_env();
  // Everything under one directory.
  static StorageRoots from_user_root(const std::filesystem::path& root);
};

// Those below a directory in which the daemon keeps its files, as from there. Who looks for
// something in the user's files leaves them out: what was said in all chats stands in them.
std::vector<std::string> own_directories_below(const std::filesystem::path& directory);

// The settings document: BRASK_CONFIG_PATH, else "config/app.json" in the user root.
std::filesystem::path config_path(const StorageRoots& roots);

// Who is signed in: BRASK_ACCOUNT_IDENTITY_PATH, else a file in the user root.
std::filesystem::path account_identity_path(const StorageRoots& roots);

// The directory with the keys that memories are searched with.
std::filesystem::path memory_vault(const StorageRoots& roots);
// The directory with the passwords of other machines.
std::filesystem::path ssh_vault(const StorageRoots& roots);
// The runtimes that the application has installed: BRASK_RUNTIME_DIR, else "runtimes" in the user
// root.
std::filesystem::path runtimes_root(const StorageRoots& roots);

// The files and directories with keys and passwords, which no agent gets to see. Who keeps
// such things at a new place adds it here.
std::vector<std::filesystem::path> secret_paths(const StorageRoots& roots);

// Tells every child process where the files are, unless the environment does so
// already. To be called while the process has one thread only.
void export_storage_roots(const StorageRoots& roots);

}  // namespace brask
