// Files that are written once, then mapped and read at random. A sum of every block
// is kept beside them, and looked at when a block is read for the first time: what
// was damaged since is an error, never a wrong answer.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/async/descriptor.h"

namespace brask::search {

struct BlockSums {
  std::uint64_t size = 0;  // of the file, in bytes
  std::vector<std::uint64_t> sums;

  bool operator==(const BlockSums&) const = default;
};

inline constexpr std::size_t kBlockSize = 4096;
BlockSums sums_of(std::string_view bytes);

// The same as it is read again, without a copy.
class StoredSums {
 public:
  StoredSums(std::uint64_t size, std::string_view sums, std::shared_ptr<const void> holder)
      : size_(size), sums_(sums), holder_(std::move(holder)) {}

  std::uint64_t size() const { return size_; }
  std::uint64_t of(std::uint64_t block) const;
  // Whether these are all bytes of the file, as they were written.
  bool fit(std::string_view bytes) const;

 private:
  std::uint64_t size_;
  std::string_view sums_;
  std::shared_ptr<const void> holder_;
};

// Files whose bytes are on their way to the disk. Waiting for all of them at the end
// costs little more than waiting for one.
class FilesToSync {
 public:
  void add(const std::filesystem::path& path, Descriptor file);
  // Returns when everything is safe on the disk. Throws AppError.
  void wait();

 private:
  std::vector<std::pair<std::filesystem::path, Descriptor>> files_;
};

// The sums of the files of a directory, kept in its "checksums.bin".
void write_sums(const std::filesystem::path& directory, std::span<const BlockSums> sums,
                FilesToSync& files);
bool has_sums(const std::filesystem::path& directory);
// Nothing for each file when there are none: older directories are taken as they are. Throws
// AppError.
using FileSums = std::vector<std::optional<StoredSums>>;
FileSums read_sums(const std::filesystem::path& directory, std::size_t files);

// The whole of a file that has to be there. Throws AppError.
std::string read_needed(const std::filesystem::path& path);

// Makes a new file, or empties the one that is there. Throws AppError.
class FileWriter {
 public:
  explicit FileWriter(const std::filesystem::path& path);

  // What was written and isn't in the file yet; only ever append to it, and call
  // flush_if_full() now and then.
  std::string& buffer() { return buffer_; }
  void flush_if_full() {
    if (buffer_.size() >= kFull) flush();
  }
  void write(std::string_view bytes) {
    for (; !bytes.empty(); bytes.remove_prefix(std::min(kFull, bytes.size()))) {
      buffer_ += bytes.substr(0, kFull);
      flush_if_full();
    }
  }
  std::uint64_t size() const { return written_ + buffer_.size(); }

  // Replaces what stands there, within the first block.
  void replace(std::size_t offset, std::string_view bytes);

  BlockSums finish(FilesToSync& files);

 private:
  static constexpr std::size_t kFull = 64 * kBlockSize;

  void flush();

  std::filesystem::path path_;
  Descriptor file_;
  std::string buffer_;
  std::uint64_t written_ = 0;
  std::string first_block_;
  std::vector<std::uint64_t> sums_;
};

// The same for a file whose bytes are all there.
BlockSums write_whole(const std::filesystem::path& path, std::string_view bytes,
                      FilesToSync& files);

// A whole file in memory, for any number of threads. It must not change.
class MappedFile {
 public:
  explicit MappedFile(const std::filesystem::path& path);
  explicit MappedFile(int descriptor);
  MappedFile(MappedFile&& other) noexcept : bytes_(std::exchange(other.bytes_, {})) {}
  MappedFile& operator=(MappedFile&&) = delete;
  ~MappedFile();

  std::string_view bytes() const { return bytes_; }

 private:
  void map(int descriptor);
  std::string_view bytes_;
};

// Bytes that are needed for a while: in memory as long as they are few, else in a file
// without a name, which goes with its last user, whatever happens.
class ScratchFile {
 public:
  explicit ScratchFile(const std::filesystem::path& directory) : directory_(directory) {}

  // As for FileWriter.
  std::string& buffer() { return buffer_; }
  void flush_if_full() {
    if (buffer_.size() >= kFull) flush();
  }
  std::uint64_t size() const { return written_ + buffer_.size(); }

  // Everything; nothing may be added any more.
  std::string_view bytes();

 private:
  static constexpr std::size_t kFull = 1 << 20;

  void flush();

  const std::filesystem::path directory_;
  std::string buffer_;
  Descriptor file_;
  std::uint64_t written_ = 0;
  std::optional<MappedFile> mapped_;
};

class SummedFile {
 public:
  // Without sums the file is taken as it is.
  SummedFile(const std::filesystem::path& path, std::optional<StoredSums> sums);

  // The bytes as they are, for a first look at a header.
  std::string_view unchecked() const { return file_.bytes(); }
  std::uint64_t size() const { return file_.bytes().size(); }

  // The bytes as they were written; the range lies within the file. Throws AppError.
  std::string_view read(std::uint64_t offset, std::uint64_t length) const {
    if (checked_ && length > 0) check(offset / kBlockSize, (offset + length - 1) / kBlockSize);
    return {file_.bytes().data() + offset, length};
  }

 private:
  void check(std::uint64_t first, std::uint64_t last) const {
    for (; first <= last; ++first) {
      if (!(checked_[first / 64].load(std::memory_order_relaxed) >> first % 64 & 1)) look_at(first);
    }
  }
  void look_at(std::uint64_t block) const;

  std::string name_;
  MappedFile file_;
  std::optional<StoredSums> sums_;
  std::unique_ptr<std::atomic<std::uint64_t>[]> checked_;  // a bit for every block
};

}  // namespace brask::search
