// MemoryScopeLock: the right to change the memories of a scope, for as long as it lives. One at a
// time has it, in whatever process.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/files/file_lock.h"
#include "memory/records/memory_records.h"

namespace brask {

// Projects and assistants may come from anybody, with links: nothing is written where one leads,
// nor copied from there. Everything throws Failure.
class MemoryScopeLock {
 public:
  // Waits for ten seconds at most. What a process has begun to change that is dead by now is taken
  // back.
  MemoryScopeLock(MemoryScope scope, std::filesystem::path root);

  MemoryScope scope() const { return scope_; }
  const std::filesystem::path& root() const { return root_; }

  // What a file holds that is about to be replaced. Nothing when there is none.
  std::optional<std::string> read(const std::string& file) const;

  // Replaces the file by what `edit` makes of it. When somebody saves it at the same moment, that
  // is done again with what they have written. False when there is nothing to change.
  using Edit = std::function<std::optional<std::string>(const std::optional<std::string>& text)>;
  bool edit(const std::string& file, const Edit& edit) const;

 private:
  MemoryScope scope_;
  std::filesystem::path root_;
  FileLock lock_;
};

}  // namespace brask
