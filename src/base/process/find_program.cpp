#include "base/process/find_program.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <system_error>

#include "base/process/run.h"
#include "base/text/trim.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

bool directory_exists(const fs::path& path) {
  std::error_code ignored;
  return fs::is_directory(path, ignored);
}

void add(Directories& directories, const Directories& more) {
  directories.insert(directories.end(), more.begin(), more.end());
}

// "node" and "node@20" of a package manager that keeps several versions.
Directories node_directories() {
  Directories found;
  for (const fs::path root : {"/opt/homebrew/opt", "/usr/local/opt"}) {
    found.push_back(root / "node" / "bin");
    std::error_code unreadable;
    for (const auto& entry : fs::directory_iterator(root, unreadable)) {
      if (entry.path().filename().string().starts_with("node@")) {
        found.push_back(entry.path() / "bin");
      }
    }
  }
  return existing_once(found);
}

Directories ask_login_shell() {
  std::vector<std::string> shells;
  if (const char* own = std::getenv("SHELL")) shells.emplace_back(trim(own));
  shells.insert(shells.end(), {"/bin/zsh", "/bin/bash"});
  for (auto shell = shells.begin(); shell != shells.end(); ++shell) {
    if (shell->empty() || std::find(shells.begin(), shell, *shell) != shell) continue;
    try {
      const Output output = run({.program = *shell, .arguments = {"-lc", "printf '%s' \"$PATH\""}},
                                {.time = std::chrono::seconds(5)});
      if (!output.status.success()) continue;
      auto directories = existing_once(split_search_path(trim(output.text)));
      if (!directories.empty()) return directories;
    } catch (const std::exception&) {
      // This shell can't tell; the next one may.
    }
  }
  return {};
}

}  // namespace

std::string own_search_path() {
  const char* path = std::getenv("PATH");
  return path ? path : "";
}

Directories split_search_path(std::string_view path) {
  Directories directories;
  while (!path.empty()) {
    const std::string_view entry = path.substr(0, path.find(':'));
    if (!entry.empty()) directories.emplace_back(entry);
    path.remove_prefix(std::min(path.size(), entry.size() + 1));
  }
  return directories;
}

std::string join_search_path(const Directories& directories) {
  std::string path;
  for (const auto& directory : directories) path += (path.empty() ? "" : ":") + directory.string();
  return path;
}

Directories existing_once(const Directories& directories) {
  Directories kept;
  for (const auto& directory : directories) {
    if (directory_exists(directory) && std::ranges::find(kept, directory) == kept.end()) {
      kept.push_back(directory);
    }
  }
  return kept;
}

bool is_program(const fs::path& file) {
  struct stat status;
  return ::stat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode) && (status.st_mode & 0111);
}

std::optional<fs::path> find_program(std::string_view name, const Directories& directories) {
  if (name.empty()) return std::nullopt;
  if (name.find('/') != std::string_view::npos) {
    return is_program(name) ? std::optional<fs::path>(name) : std::nullopt;
  }
  for (const auto& directory : directories) {
    if (is_program(directory / name)) return directory / name;
  }
  return std::nullopt;
}

Directories tool_directories() {
  static const Directories of_login_shell = ask_login_shell();
  Directories directories = {"/opt/homebrew/bin", "/opt/homebrew/sbin", "/usr/local/bin",
                             "/usr/local/sbin",   "/opt/local/bin",     "/opt/local/sbin"};
  add(directories, node_directories());
  add(directories, of_login_shell);
  return existing_once(directories);
}

const std::string& tool_search_path() {
  static const std::string path = [] {
    Directories directories = split_search_path(own_search_path());
    for (const auto& directory : tool_directories()) {
      if (std::ranges::find(directories, directory) == directories.end()) {
        directories.push_back(directory);
      }
    }
    return join_search_path(directories);
  }();
  return path;
}

}  // namespace brask
