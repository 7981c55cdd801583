// PathFilter: whether a file belongs to the scope of a search.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "search/files/file_types.h"
#include "search/files/ignore_list.h"

namespace brask::search {

// The scope as it is asked for. All of it may be empty.
struct PathScope {
  std::vector<std::filesystem::path> roots;  // files and directories, seen from the repository
  // As in .gitignore, but a plain glob names what is wanted, and one with `!` what isn't. The
  // last that matches decides, and wanted files may be of any type.
  std::vector<std::string> globs;
  std::vector<std::string> iglobs;  // the same for any case of letters; they come after `globs`
  // See file_types.h.
  std::vector<std::string> type_add;
  std::vector<std::string> type_clear;
  std::vector<std::string> types;
  std::vector<std::string> type_not;

  auto operator<=>(const PathScope&) const = default;

  static void fields(auto& f, auto& it) {
    f("roots", it.roots);
    f("globs", it.globs);
    f("iglobs", it.iglobs);
    f("type_add", it.type_add);
    f("type_clear", it.type_clear);
    f("types", it.types);
    f("type_not", it.type_not);
  }
};

class PathFilter {
 public:
  // Looks up once which roots are directories. Globs are seen from the directory that holds
  // all of the roots. Throws Failure, "ignore error: " and what is wrong.
  PathFilter(const PathScope& scope, const std::filesystem::path& repo_root);

  // For the path that a walk from the repository's root gives, or from one of the roots. Never
  // looks at the file itself.
  bool matches_file(std::string_view path) const;

 private:
  struct Root {
    std::string path;
    bool is_directory;
  };

  void add_globs(const std::vector<std::string>& globs, bool ignore_case);

  std::vector<Root> roots_;
  std::string globs_from_;
  IgnoreList globs_;
  bool only_wanted_ = false;  // some glob names what is wanted
  std::optional<FileTypes> types_;
};

}  // namespace brask::search
