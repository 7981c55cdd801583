// RememberedFolder: what the files of a folder held at one moment. Without git there are no
// checkpoints, and nobody knows which files a command writes.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "base/files/change_time.h"

namespace brask {

class RememberedFolder {
 public:
  // Reads the files now, those nearest to the top first. As many of them as a checkpoint takes
  // bytes, and only for a moment: the user waits for it. What no search looks at is left out.
  explicit RememberedFolder(const std::filesystem::path& folder);

  // Whatever was written later may be missing.
  std::uint64_t moment() const { return moment_; }

  // Whether no file was left out that anybody would miss.
  bool is_whole() const { return is_whole_; }

  // What a file held, also that there was none. Nothing when it was left out.
  struct File {
    FileState state;
    std::string identity = {};  // see file_identity()
  };
  std::optional<File> find(const std::filesystem::path& file) const;
  // Those that may have changed since, or are gone, but for what was left out.
  std::vector<std::filesystem::path> changed_since(std::uint64_t moment) const;

 private:
  const std::uint64_t moment_ = change_time_from_now();
  // Folders, and files that were left out, have no state.
  std::map<std::filesystem::path, std::optional<File>> entries_;
  std::set<std::filesystem::path> listed_;  // the folders whose entries are all known
  bool is_whole_ = false;
};

}  // namespace brask
