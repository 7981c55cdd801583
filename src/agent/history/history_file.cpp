/*
 * Gives one process at a time a file of lines to read, cut and extend, and splits it into lines
 * piece by piece. The constructor holds the lock before it notes id and size; read and write go by
 * that size, and write brings it up to date once all is written. HistoryLines reads on from an
 * offset through HistoryFile::read and keeps an unfinished line for the next piece.
 */
#include "agent/history/history_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "base/files/read_at.h"

namespace brask {

namespace {

[[noreturn]] void fail(int error) { throw std::system_error(error, std::system_category()); }

Descriptor open_file(const std::filesystem::path& path, int flags) {
  Descriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC | flags, 0600));
  if (!file) fail(errno);
  return file;
}

struct stat status_of(const Descriptor& file) {
  struct stat status;
  if (::fstat(file.get(), &status) != 0) fail(errno);
  return status;
}

}  // namespace

HistoryFile::HistoryFile(const std::filesystem::path& path, Missing missing) {
  const int flags = missing == Missing::is_made ? O_CREAT : 0;
  // The lock belongs to the file opened first, but another may stand at the path by the time it is
  // granted. So the path is opened again, and unless both ids agree the lock is dropped and the
  // wait starts anew.
  for (ino_t locked = 0; !lock_ || locked != id_;) {
    lock_.reset();
    Descriptor file = open_file(path, flags);
    locked = status_of(file).st_ino;
    lock_ = FileLock::acquire(std::move(file), FileLockMode::exclusive);
    file_ = open_file(path, flags);
    const struct stat now = status_of(file_);
    id_ = now.st_ino;
    size_ = static_cast<std::uint64_t>(now.st_size);
  }
}

std::string HistoryFile::read(std::uint64_t begin, std::size_t most) const {
  // Less when somebody without our manners has cut it.
  return read_at(file_.get(), begin,
                 size_ > begin ? std::min<std::uint64_t>(size_ - begin, most) : 0);
}

void HistoryFile::write(std::uint64_t begin, std::string_view text) {
  const auto cut_to = [&](std::uint64_t size) {
    if (::ftruncate(file_.get(), static_cast<off_t>(size)) != 0) fail(errno);
  };
  if (begin != size_) cut_to(begin);
  for (std::size_t written = 0; written < text.size();) {
    const ssize_t more = ::pwrite(file_.get(), text.data() + written, text.size() - written,
                                  static_cast<off_t>(begin + written));
    if (more < 0 && errno == EINTR) continue;
    if (more <= 0) {
      // cut_to makes another system call, which may overwrite errno.
      const int reason = errno;
      cut_to(begin);
      fail(reason);
    }
    written += static_cast<std::size_t>(more);
  }
  size_ = begin + text.size();
}

std::optional<HistoryLines::Line> HistoryLines::next() {
  constexpr std::size_t kPiece = 256 * 1024;
  for (std::size_t searched = begin_;;) {
    if (const std::size_t end = text_.find('\n', searched); end != text_.npos) {
      const std::size_t begin = std::exchange(begin_, end + 1);
      return Line{std::string_view(text_).substr(begin, end - begin), true};
    }
    text_.erase(0, std::exchange(begin_, 0));
    // What is left holds no line break, so only the new piece is searched.
    searched = text_.size();
    // The pieces grow with an unfinished line: 256 KiB twice, then 512 KiB, then 1 MiB.
    const std::string more = file_.read(read_to_, std::max(kPiece, text_.size()));
    if (more.empty()) break;
    read_to_ += more.size();
    text_ += more;
  }
  if (text_.empty()) return std::nullopt;
  // The next call then drops this text, reads nothing more and gives nothing.
  begin_ = text_.size();
  return Line{text_, false};
}

}  // namespace brask
