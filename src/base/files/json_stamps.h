// JsonStamps: the stamps of many JSON files below one directory.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/async/descriptor.h"
#include "base/files/json_file.h"

namespace brask {

// Much quicker than json_file_stamp() for each: the way to the directory is gone once.
class JsonStamps {
 public:
  // A missing directory has no files.
  explicit JsonStamps(const std::filesystem::path& directory);

  // Nothing when there is no such file. Throws Failure.
  std::optional<JsonFileStamp> of(const std::string& file) const;

 private:
  const std::filesystem::path path_;
  const Descriptor directory_;
};

}  // namespace brask
