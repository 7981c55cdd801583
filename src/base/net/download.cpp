/*
 * Downloads a file to disk, going on from what an earlier try left there if that is wanted. Target
 * holds the file and keeps its size and digest in step with its bytes; Downloading decides what to
 * keep, asks the server for the rest, and checks the result. Failures on the way, such as a broken
 * connection, leave the file for a later try, while a wrong size or digest removes it. Failures of
 * the network and the system reach the caller as DownloadError.
 */
#include "base/net/download.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/os_error.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
using Kind = DownloadError::Kind;

// Reads errno, so nothing may come between the failed call and this one.
[[noreturn]] void fail(const std::string& call) {
  throw std::system_error(errno, std::generic_category(), call);
}

// The file as it grows, with the digest of all that is in it.
class Target {
 public:
  Target(const fs::path& path, bool keep)
      : file_(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | (keep ? 0 : O_TRUNC), 0666)) {
    if (!file_) fail("open");
    std::array<char, 64 * 1024> buffer;
    // Reading what is there feeds the digest and also leaves the position at the end, where add
    // goes on writing.
    while (const std::size_t count = read_some(file_.get(), buffer)) {
      throw_if_cancelled();
      digest_.add({buffer.data(), count});
      size_ += count;
    }
  }

  void add(std::string_view bytes) {
    write_all(file_.get(), bytes);
    digest_.add(bytes);
    size_ += bytes.size();
  }
  void start_anew() {
    // Cutting the file doesn't move the position. Without the seek, the next bytes would land
    // behind a gap of zeros.
    if (::ftruncate(file_.get(), 0) != 0 || ::lseek(file_.get(), 0, SEEK_SET) != 0)
      fail("truncate");
    digest_ = Sha256();
    size_ = 0;
  }

  std::uint64_t size() const { return size_; }
  std::string digest() const { return to_hex(digest_.digest()); }

 private:
  const Descriptor file_;
  Sha256 digest_;
  std::uint64_t size_ = 0;
};

std::optional<std::uint64_t> number_in(const HttpHead& head, std::string_view header) {
  return parse_number<std::uint64_t>(head.header(header).value_or(""));
}

class Downloading {
 public:
  Downloading(const HttpClient& client, const Download& what, const fs::path& path)
      : client_(client), what_(what), path_(path), file_(path, what.resume) {}

  Downloaded run() {
    // With a size of 100, a file of 40 bytes is continued and one of 100 with the right digest is
    // kept without asking the server. One of 120, or of 100 with another digest, is emptied and
    // fetched anew.
    if (file_.size() > 0 && !may_grow() && !is_right()) file_.start_anew();
    if (file_.size() == 0 || may_grow()) fetch();
    if (what_.size && file_.size() != *what_.size) {
      refuse(Kind::wrong_size, "it has " + std::to_string(file_.size()) + " bytes instead of " +
                                   std::to_string(*what_.size));
    }
    if (!has_right_digest()) {
      refuse(Kind::wrong_digest,
             "its SHA-256 digest is " + file_.digest() + " instead of " + to_lower(*what_.sha256));
    }
    return {file_.size(), file_.digest()};
  }

 private:
  // Whether something may be missing behind what is there.
  bool may_grow() const { return !what_.size || file_.size() < *what_.size; }
  // Asked only when may_grow is false, which means that the size is known.
  bool is_right() const { return file_.size() == what_.size && has_right_digest(); }
  bool has_right_digest() const {
    return !what_.sha256 || file_.digest() == to_lower(*what_.sha256);
  }

  void fetch() {
    const std::uint64_t offset = file_.size();
    HttpRequest request{.url = what_.url,
                        .headers = what_.headers,
                        .follow_redirects = true,
                        .stay_encrypted = true};
    if (offset > 0) request.headers.emplace_back("Range", "bytes=" + std::to_string(offset) + "-");
    const HttpReply reply = client_.send(std::move(request));
    const HttpHead head = head_of(reply);
    const std::string range(head.header("Content-Range").value_or(""));
    if (offset > 0 && head.status == 416) {
      // The server has nothing behind that: all is here, or the file is of something else.
      if (range == "bytes */" + std::to_string(offset)) return;
      file_.start_anew();
      // Happens at most once: the file is empty now, so the next request has no Range and doesn't
      // come back to this branch.
      return fetch();
    }
    if (head.status / 100 != 2) {
      throw DownloadError(Kind::status, "HTTP " + std::to_string(head.status), head.status);
    }
    // For 500 bytes that are there, the range must begin with "bytes 500-"; anything else would be
    // put in the wrong place.
    const bool goes_on =
        head.status == 206 && range.starts_with("bytes " + std::to_string(offset) + "-");
    if (head.status == 206 && !goes_on) {
      throw DownloadError(Kind::interrupted, "the server sent another part than was asked for");
    }
    // A good status other than 206 brings the whole file, so what is there must go first.
    if (!goes_on) file_.start_anew();
    std::optional<std::uint64_t> total = number_in(head, "Content-Length");
    // Content-Length counts only what is sent now: 500 bytes there and 500 to come make 1000.
    if (total) *total += file_.size();
    // Refuses early when the length is announced. Without one, receive notices as the pieces
    // arrive.
    if (total.value_or(0) > what_.largest) refuse_size();
    receive(reply, total);
  }

  static HttpHead head_of(const HttpReply& reply) {
    try {
      return wait_for(reply.head());
    } catch (const HttpError& error) {
      throw DownloadError(Kind::no_reply, error.what());
    }
  }

  void receive(const HttpReply& reply, std::optional<std::uint64_t> total) {
    for (;;) {
      std::optional<std::string> piece;
      try {
        piece = wait_for(reply.body());
      } catch (const HttpError& error) {
        throw DownloadError(Kind::interrupted, error.what());
      }
      if (!piece) return;
      // Checked before writing, so the file doesn't grow beyond the limit.
      if (file_.size() + piece->size() > what_.largest) refuse_size();
      file_.add(*piece);
      if (what_.progress) what_.progress(file_.size(), total);
    }
  }

  [[noreturn]] void refuse_size() {
    refuse(Kind::too_large, "it is larger than " + std::to_string(what_.largest) + " bytes");
  }
  [[noreturn]] void refuse(Kind kind, const std::string& text) {
    std::error_code ignored;
    // An error in removing is passed over, so that the caller learns the actual reason. The digest
    // is still at hand, as it doesn't come from the disk.
    fs::remove(path_, ignored);
    throw DownloadError(kind, text, 0, file_.digest());
  }

  const HttpClient& client_;
  const Download& what_;
  const fs::path& path_;
  Target file_;
};

}  // namespace

Downloaded download(const HttpClient& client, const Download& what, const fs::path& file) {
  try {
    return Downloading(client, what, file).run();
  } catch (const std::system_error& error) {
    throw DownloadError(Kind::not_written, os_error(error.code()));
  }
}

}  // namespace brask
