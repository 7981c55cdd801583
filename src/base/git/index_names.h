// What git's index says of its files, read without git.
#pragma once

#include <filesystem>

namespace brask {

struct IndexNames {
  bool has_submodules = false;  // or may have some
  // Git believes the names in an index that it reads. It makes none such as "../.bashrc", but
  // whoever has packed one may.
  bool lead_out = false;
};

// Of the index that is there, and of those from which git takes a part of it. The repository has
// its `settings` in that file.
IndexNames names_in_index(const std::filesystem::path& index,
                          const std::filesystem::path& settings);

}  // namespace brask
