// What has changed in a git working tree since the last commit, as a commit message sees it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "agent/permission.h"
#include "base/json/record.h"

namespace brask {

enum class FileChangeType { modified, added, deleted, renamed };
constexpr auto words(FileChangeType) {
  return std::array{"Modified", "Added", "Deleted", "Renamed"};
}

struct StagedChange {
  std::string path;
  FileChangeType change_type{};
  std::uint64_t additions = 0;  // lines
  std::uint64_t deletions = 0;
  std::string file_type;  // the extension, or "file"
};

// In the order of git. Throws Failure.
std::vector<StagedChange> commit_changes(const std::string& repository);

// The staged changes themselves, or all when nothing is staged; cut when they are long. Empty
// when git can't show them. Of files that are `kept`, and of those that are called as secrets are,
// there are only the names, and keys in the text of others are masked.
std::string diff_for_commit(const std::string& repository, const PermissionPort::FileTest& kept);

}  // namespace brask
