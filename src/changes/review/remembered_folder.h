// RememberedFolder: what the files of a folder held at one moment. Without git there are no
// checkpoints, and an agent of another program may say of an edit no more than which file it was.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "agent/tool.h"
#include "base/files/change_time.h"

namespace brask {

// All paths are without links.
class RememberedFolder {
 public:
  // Reads the files now, those nearest to the top first. As many of them as a checkpoint takes
  // bytes, and only for a moment: the user waits for it. What no search looks at is left out.
  explicit RememberedFolder(const std::filesystem::path& folder);

  // Whatever was written later may be missing.
  std::uint64_t moment() const { return moment_; }

  // What a file held, also that there was none. Nothing when it was left out.
  std::optional<FileState> find(const std::filesystem::path& file) const;
  std::vector<std::filesystem::path> files() const;  // but for those

 private:
  const std::uint64_t moment_ = change_time_from_now();
  // Folders, and files that were left out, have no state.
  std::map<std::filesystem::path, std::optional<FileState>> entries_;
  std::set<std::filesystem::path> listed_;  // the folders whose entries are all known
};

}  // namespace brask
