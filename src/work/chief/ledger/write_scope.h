// Where a worker may write, and whether two of them would get into each other's way.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// All working trees of a repository share one.
struct ScopeRepository {
  std::filesystem::path common_directory;
  bool ignores_case = false;
};
// Asks git. Throws Failure when the directory is in no working tree.
ScopeRepository resolve_git_common_dir(const std::string& workspace);

// Paths are relative to the root of the repository, which is "."; a directory stands for all in it.
class WriteScope {
 public:
  // Without allowed paths it is everything but the forbidden ones. Throws Failure for paths that
  // lead out of the repository, for patterns, and when nothing is left to write.
  WriteScope(const ScopeRepository& repository, const std::vector<std::string>& allowed,
             const std::vector<std::string>& forbidden);

  // The paths that both may write.
  std::vector<std::string> intersections(const WriteScope& other) const;
  // Those of the files that nobody was to write.
  std::vector<std::string> outside(const std::vector<std::string>& files) const;

 private:
  bool ignores_case_ = false;
  std::vector<std::string> allowed_;
  std::vector<std::string> forbidden_;
};

// "src/lib" for "./src//lib/**". Throws Failure.
std::string normalize_write_path(std::string_view path, bool ignores_case);

}  // namespace brask
