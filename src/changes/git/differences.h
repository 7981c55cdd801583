// Differences between commits, the index and the working tree, as the git panel asks for them.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "changes/git/panel_git.h"

namespace brask {

enum class GitChangedFileStatus { added, modified, deleted, renamed, copied, unknown };
constexpr auto words(GitChangedFileStatus) {
  return std::array{"added", "modified", "deleted", "renamed", "copied", "unknown"};
}

struct GitChangedFile {
  std::string path;
  std::optional<std::string> old_path;  // of one that was renamed or copied
  GitChangedFileStatus status{};

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("old_path", it.old_path, null_when_absent);
    f("status", it.status);
  }
};

// The parameters of the commands say what is compared. With "reviewSafe" no program that the
// repository names has a part in it.
Json diff_text(const PanelGit& git, const Json& params);
std::vector<GitChangedFile> changed_files(const PanelGit& git, const Json& params);

// A file as it is in a commit.
Json file_content(const PanelGit& git, const Json& params);

}  // namespace brask
