// WorkingDirectory: where an agent works. On another machine it's a text and nothing else, so that
// nobody looks by mistake at what has the same name on this one.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <utility>

namespace brask {

struct WorkingDirectory {
  std::string text;
  bool is_remote = false;

  WorkingDirectory() = default;
  WorkingDirectory(std::string path, bool is_remote = false)
      : text(std::move(path)), is_remote(is_remote) {}
  WorkingDirectory(const char* path) : text(path) {}
  WorkingDirectory(const std::filesystem::path& path) : text(path.native()) {}

  // Nothing when it's on another machine.
  std::optional<std::filesystem::path> here() const {
    return is_remote ? std::nullopt : std::optional<std::filesystem::path>(text);
  }
};

}  // namespace brask
