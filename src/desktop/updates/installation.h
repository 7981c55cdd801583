// Installation: the application that this daemon belongs to, by what its files say.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace brask {

struct Installation {
  std::filesystem::path directory;
  std::optional<std::string> release_tag;
  std::optional<std::string> mode;  // "portable", "unpacked-direct"
  std::optional<std::string> source_revision;
  std::optional<std::string> frontend_revision;
};

// `program` is the daemon's own file. What can't be read counts as missing.
Installation find_installation(const std::filesystem::path& program, const std::string& version);

}  // namespace brask
