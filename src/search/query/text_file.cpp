/*
 * Opens a file once, fixes its size and then reads by offset with pread(), which moves no shared
 * file position, so threads don't disturb each other.
 */
#include "search/query/text_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "search/index/app_error.h"

namespace brask::search {

TextFile::TextFile(std::string path)
    // Opening a named pipe would block until somebody writes to it.
    : path_(std::move(path)), file_(::open(path_.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {
  if (!file_) {
    if (errno != ENOENT && errno != ENOTDIR) fail(errno);
    return;
  }
  struct stat status;
  if (::fstat(file_.get(), &status) != 0) fail(errno);
  // Folders, pipes and devices keep the size 0, so read() never touches them.
  if (S_ISREG(status.st_mode)) size_ = static_cast<std::uint64_t>(status.st_size);
}

std::size_t TextFile::read(std::uint64_t offset, std::span<char> into) const {
  // With 10 bytes, offset 8 and room for 5, this leaves 2. The inner min keeps an offset beyond
  // the end from wrapping round.
  into = into.first(std::min(into.size(), size_ - std::min(offset, size_)));
  std::size_t length = 0;
  while (length < into.size()) {
    const ssize_t count = ::pread(file_.get(), into.data() + length, into.size() - length,
                                  static_cast<off_t>(offset + length));
    if (count < 0 && errno != EINTR) fail(errno);
    if (count == 0) break;  // somebody has cut it off
    if (count > 0) length += static_cast<std::size_t>(count);
  }
  return length;
}

std::string_view TextFile::text(std::string& holder) const {
  // The returned view points into `holder`, and lasts until that changes.
  if (holder.size() < size_) holder.resize(size_);
  return {holder.data(), read(0, {holder.data(), size_})};
}

void TextFile::fail(int error) const { throw io_error(path_, error); }

}  // namespace brask::search
