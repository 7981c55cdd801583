// SeenFiles: how a session has read or written files lately. What others have changed since then it
// doesn't know, so a whole new text would wipe that out.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "agent/tool.h"
#include "models/working_directory.h"

namespace brask {

// For any number of tasks and processes. Without a directory of the session nothing is known, and
// nothing is kept. Paths are as tools name them.
class SeenFiles {
 public:
  SeenFiles(const std::filesystem::path& session_directory, WorkingDirectory root)
      : directory_(session_directory), root_(std::move(root)) {}

  // Whether the session has seen the file like this, be it before the user has gone back. Nothing
  // when it has never read or written it.
  std::optional<bool> knows(const std::string& path, std::string_view content) const;

  // Whether the file is as the session has seen it last, by the time of its last change. Without
  // one it may not be.
  bool is_latest(const std::string& path, std::uint64_t changed_at_ms) const;

  // The model gets to read this content. Without one nobody knows what it has seen. Who is sure of
  // it says since when the file has had the content. None of these throws: a call doesn't fail for
  // them.
  void saw(const std::string& path, std::optional<std::string_view> content,
           std::uint64_t changed_at_ms = 0);
  // A tool of the session has changed the file. What others had changed before stays unknown.
  void changed(const FileMutation& mutation);

 private:
  std::string key(const std::string& path) const;

  const std::filesystem::path directory_;
  const WorkingDirectory root_;
};

}  // namespace brask
