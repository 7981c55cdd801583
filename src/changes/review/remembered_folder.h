// RememberedFolder: what the files of a folder held at one moment. Without git there are no
// checkpoints, and nobody knows which files a command writes.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "agent/tool.h"

namespace brask {

class RememberedFolder {
 public:
  // Reads the files now, those nearest to the top first. As many of them as a checkpoint takes
  // bytes, and only for a moment: the user waits for it. What no search looks at is left out.
  // So are files that were written before `since`: somebody else has them.
  explicit RememberedFolder(const std::filesystem::path& folder, std::uint64_t since = 0);

  // Whether there is room and time for all that anybody would miss there. Looks no further than to
  // the first file for which there isn't.
  static bool has_room_for(const std::filesystem::path& folder);

  // What a file held, also that there was none. Nothing when it was left out.
  std::optional<FileState> find(const std::filesystem::path& file) const;

  struct File : FileState {
    std::string identity;  // see file_identity()
  };
  // Those that may have changed since, or are gone, but for what was left out.
  std::map<std::filesystem::path, File> changed_since(std::uint64_t moment) const;

 private:
  RememberedFolder() = default;
  void read(const std::filesystem::path& folder, std::uint64_t since, bool wants_all);

  // Folders, and files that were left out, have no state.
  std::map<std::filesystem::path, std::optional<File>> entries_;
  std::set<std::filesystem::path> listed_;  // the folders whose entries are all known
  bool is_whole_ = true;
};

}  // namespace brask
