// GitBlobReader: contents of files as commits have them, from a git that stays for the next one.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "base/async/fair_guarded.h"

namespace brask::search {

// For any number of tasks, who get their turns in the order they come. Git is started for the
// first request, and anew for the one after a failure or a cancelled wait.
class GitBlobReader {
 public:
  static constexpr std::size_t kAll = std::string::npos;

  // `root` is the top folder of a working tree.
  explicit GitBlobReader(std::filesystem::path root);
  ~GitBlobReader();

  // At most the first `most` bytes of a file; nothing of one that the commit doesn't have.
  // Throws std::system_error when git can't be started or reached, and a Failure for
  // folders and answers that make no sense.
  std::string read_blob(std::string_view commit, std::string_view path, std::size_t most = kAll);

 private:
  class Batch;

  std::string read(const std::string& object, std::size_t most);

  const std::filesystem::path root_;
  FairGuarded<std::unique_ptr<Batch>> git_;
};

// How many readers a pool has. QUARRIX_GIT_BLOB_READER_POOL_SIZE says that: 4 of themselves, 16 at
// the most.
std::uint64_t git_blob_readers();

// Several readers, used in turn.
class GitBlobReaderPool {
 public:
  explicit GitBlobReaderPool(const std::filesystem::path& root);

  // As GitBlobReader does.
  std::string read_blob(std::string_view commit, std::string_view path,
                        std::size_t most = GitBlobReader::kAll) {
    return readers_[next_++ % readers_.size()].read_blob(commit, path, most);
  }

 private:
  std::deque<GitBlobReader> readers_;
  std::atomic<std::uint64_t> next_ = 0;
};

}  // namespace brask::search
