#include "search/repositories/keep_out_of_git.h"

#include <string>

#include "base/git/ignore_line.h"
#include "search/files/repository_paths.h"

namespace brask::search {

void keep_out_of_git(const std::filesystem::path& repo_root, const std::filesystem::path& folder) {
  const std::string root = normalize_path(repo_root);
  const std::string place = normalize_path(folder);
  const auto within = path_within(root, place);
  if (!within || within->empty()) return;
  ignore_folder(repo_root, "/" + std::string(*within) + "/");
  // The user's own rules, such as "!*.json", would win over that line, but not over this one.
  std::filesystem::create_directories(folder);
  if (!std::filesystem::exists(folder / ".gitignore")) add_ignore_line(folder, ".gitignore", "*");
}

}  // namespace brask::search
