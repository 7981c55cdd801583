/*
 * Writes files with a 64-bit sum for every block of 4096 bytes, stores the sums in one file per
 * directory, and checks mapped files against them. FileWriter sums bytes on their way out and
 * hands its descriptor to FilesToSync, so nothing counts as being on the disk before wait()
 * returns. Its BlockSums go to write_sums; read_sums gives them back in the same order, and
 * SummedFile compares each block when it is first read.
 */
#include "search/index/summed_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cassert>
#include <cerrno>
#include <cstring>

#include "base/files/read_file.h"
#include "search/index/app_error.h"
#include "search/index/bytes.h"

namespace brask::search {

namespace {

constexpr const char* kSumsName = "checksums.bin";

// Every step can be undone when the input is known, so a change of one word always changes
// the sum, and a word counts differently in each step. Lanes that don't wait for each other
// keep up with the memory.
std::uint64_t sum_of(std::string_view block) {
  using Lanes [[gnu::vector_size(64)]] = std::uint64_t;
  Lanes sums = {1, 2, 3, 4, 5, 6, 7, 8}, words;
  // Rotating before adding makes the order count: the first lane starts at 1, so the words 5, 0
  // end at 14 and 0, 5 at 9.
  const auto step = [&] { sums = (sums << 1 | sums >> 63) + words; };
  const std::size_t size = block.size();
  for (; block.size() >= sizeof words; block.remove_prefix(sizeof words)) {
    std::memcpy(&words, block.data(), sizeof words);
    step();
  }
  words = Lanes{};
  std::memcpy(&words, block.data(), block.size());
  step();
  // Zeros fill up the last step, so a short block and the same one with a zero behind it can have
  // equal lanes; starting from the size tells them apart.
  std::uint64_t sum = size;
  for (int lane = 0; lane < 8; ++lane) {
    sum = (sum ^ sums[lane]) * 0x9E3779B97F4A7C15;
    sum ^= sum >> 32;
  }
  return sum;
}

// Continues the list, so what came before must have ended at a block's end. 10000 bytes give three
// sums, the last over 1808 bytes.
void append_sums(std::vector<std::uint64_t>& sums, std::string_view bytes) {
  for (; !bytes.empty(); bytes.remove_prefix(std::min(kBlockSize, bytes.size()))) {
    sums.push_back(sum_of(bytes.substr(0, kBlockSize)));
  }
}

}  // namespace

BlockSums sums_of(std::string_view bytes) {
  BlockSums sums{bytes.size(), {}};
  append_sums(sums.sums, bytes);
  return sums;
}

void FilesToSync::add(const std::filesystem::path& path, Descriptor file) {
  // Only a hint, to have them all written at once.
  ::sync_file_range(file.get(), 0, 0, SYNC_FILE_RANGE_WRITE);
  files_.emplace_back(path, std::move(file));
}

void FilesToSync::wait() {
  for (const auto& [path, file] : files_) {
    while (::fdatasync(file.get()) != 0) {
      if (errno != EINTR) throw io_error(path, errno);
    }
  }
  files_.clear();
}

// Neither names nor the number of sums are stored: files are told apart by their order, and how
// many sums each has follows from its size.
void write_sums(const std::filesystem::path& directory, std::span<const BlockSums> sums,
                FilesToSync& files) {
  std::string bytes;
  append_header(bytes, kBlockSums, static_cast<std::uint32_t>(sums.size()));
  for (const BlockSums& file : sums) {
    append_number(bytes, file.size);
    for (const std::uint64_t sum : file.sums) append_number(bytes, sum);
  }
  // The range is worked out before the loop appends, so these last sums cover all that stands
  // before them and not themselves.
  for (const std::uint64_t sum : sums_of(bytes).sums) append_number(bytes, sum);
  write_whole(directory / kSumsName, bytes, files);
}

bool has_sums(const std::filesystem::path& directory) {
  return std::filesystem::exists(directory / kSumsName);
}

std::string read_needed(const std::filesystem::path& path) {
  auto bytes = with_io_errors([&] { return read_file(path, kAnySize); });
  if (!bytes) throw io_error(path, ENOENT);
  return *std::move(bytes);
}

FileSums read_sums(const std::filesystem::path& directory, std::size_t files) {
  const std::filesystem::path path = directory / kSumsName;
  if (!with_io_errors([&] { return has_sums(directory); })) return FileSums(files);
  const auto file = std::make_shared<const MappedFile>(path);
  const AppError damaged = bad_index(path.string() + " is damaged");
  ByteReader in{file->bytes()};
  if (take_header(in, kBlockSums) != files) throw damaged;
  FileSums sums;
  for (; files > 0; --files) {
    const auto size = in.number<std::uint64_t>();
    // Rounds up without adding to size first, which could wrap for a damaged one: 10000 gives 2 +
    // 1.
    const std::uint64_t blocks = size / kBlockSize + (size % kBlockSize != 0);
    sums.push_back(StoredSums(size, in.bytes(blocks * sizeof(std::uint64_t)), file));
  }
  // Where the sums of this file itself begin is known only now, after the walk over all sizes;
  // nothing is returned before they fit.
  const std::size_t size = file->bytes().size() - in.left.size();
  if (!StoredSums(size, in.left, nullptr).fit(file->bytes().substr(0, size))) throw damaged;
  return sums;
}

std::uint64_t StoredSums::of(std::uint64_t block) const {
  return number_at<std::uint64_t>(sums_, block * sizeof(std::uint64_t));
}

bool StoredSums::fit(std::string_view bytes) const {
  std::string sums;
  for (const std::uint64_t sum : sums_of(bytes).sums) append_number(sums, sum);
  return bytes.size() == size_ && sums == sums_;
}

FileWriter::FileWriter(const std::filesystem::path& path)
    : path_(path), file_(::open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666)) {
  if (!file_) throw io_error(path, errno);
}

void FileWriter::flush() {
  // Whole blocks, but for the last time.
  const std::string_view whole =
      std::string_view(buffer_).substr(0, buffer_.size() / kBlockSize * kBlockSize);
  // Of 270000 bytes, 266240 go out and 3760 wait, so that sums stay on block borders. A shorter
  // piece is written only from finish(), when less than a block is left.
  const std::string_view bytes = whole.empty() ? std::string_view(buffer_) : whole;
  if (written_ == 0) first_block_ = bytes.substr(0, kBlockSize);
  append_sums(sums_, bytes);
  with_io_errors([&] { write_all(file_.get(), bytes); });
  written_ += bytes.size();
  buffer_.erase(0, bytes.size());
}

// Before the first flush the bytes are still in the buffer; later only the kept copy changes, and
// finish() writes it to the file. The length stays, so nothing behind it moves.
void FileWriter::replace(std::size_t offset, std::string_view bytes) {
  std::string& holder = written_ == 0 ? buffer_ : first_block_;
  assert(offset + bytes.size() <= std::min(holder.size(), kBlockSize));
  holder.replace(offset, bytes.size(), bytes);
}

BlockSums FileWriter::finish(FilesToSync& files) {
  while (!buffer_.empty()) flush();
  // A different sum shows that replace() changed the block after the first flush. An empty file
  // has no sums_[0] to look at.
  if (!first_block_.empty() && sums_[0] != sum_of(first_block_)) {
    sums_[0] = sum_of(first_block_);
    const auto size = static_cast<ssize_t>(first_block_.size());
    if (::pwrite(file_.get(), first_block_.data(), first_block_.size(), 0) != size) {
      throw io_error(path_, errno);
    }
  }
  files.add(path_, std::move(file_));
  return {written_, std::move(sums_)};
}

BlockSums write_whole(const std::filesystem::path& path, std::string_view bytes,
                      FilesToSync& files) {
  FileWriter file(path);
  file.write(bytes);
  return file.finish(files);
}

MappedFile::MappedFile(const std::filesystem::path& path) {
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw io_error(path, errno);
  map(file.get());
}

MappedFile::MappedFile(int descriptor) { map(descriptor); }

void MappedFile::map(int descriptor) {
  struct stat status;
  if (::fstat(descriptor, &status) != 0) throw io_error("index file", errno);
  const auto size = static_cast<std::size_t>(status.st_size);
  // mmap refuses a length of zero; the empty view also tells the destructor that there is nothing
  // to unmap.
  if (size == 0) return;
  void* const start = ::mmap(nullptr, size, PROT_READ, MAP_SHARED, descriptor, 0);
  if (start == MAP_FAILED) throw io_error("index file", errno);
  bytes_ = {static_cast<const char*>(start), size};
}

MappedFile::~MappedFile() {
  if (!bytes_.empty()) ::munmap(const_cast<char*>(bytes_.data()), bytes_.size());
}

void ScratchFile::flush() {
  if (!file_) {
    const std::filesystem::path path = directory_ / "scratch.tmp";
    file_ = Descriptor(::open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    if (!file_ || ::unlink(path.c_str()) != 0) throw io_error(path, errno);
  }
  with_io_errors([&] { write_all(file_.get(), buffer_); });
  written_ += buffer_.size();
  buffer_.clear();
}

std::string_view ScratchFile::bytes() {
  if (!file_) return buffer_;
  flush();
  // Mapped once, at the size of this moment: bytes added later would not be seen.
  if (!mapped_) mapped_.emplace(file_.get());
  return mapped_->bytes();
}

SummedFile::SummedFile(const std::filesystem::path& path, std::optional<StoredSums> sums)
    : name_(path.filename()), file_(path), sums_(std::move(sums)) {
  if (sums_) {
    checked_ = std::make_unique<std::atomic<std::uint64_t>[]>(size() / kBlockSize / 64 + 1);
  }
}

void SummedFile::look_at(std::uint64_t block) const {
  // Comparing the whole size finds a file that was cut even when this block is intact, and keeps
  // the block's number within the sums.
  if (size() != sums_->size() ||
      sum_of(file_.bytes().substr(block * kBlockSize, kBlockSize)) != sums_->of(block)) {
    throw bad_index(name_ + " is damaged");
  }
  // fetch_or keeps the bits of the 63 neighbours. Relaxed is enough, since the bit carries no
  // other data; at worst two threads check the same block. After a throw the bit stays clear, so
  // the next read looks again.
  checked_[block / 64].fetch_or(std::uint64_t(1) << block % 64, std::memory_order_relaxed);
}

}  // namespace brask::search
