/*
 * Posts a comment on an item together with its images. Each image, from a data URL or a file on
 * disk, is first written to a new file in the item's own directory, and only then is the comment
 * entered in the ledger with the paths. Until the ledger's answer shows that it took these very
 * files, they are temporary: an error at any step, or a comment that was already there, removes
 * them.
 */
#include "work/items/comment_attachments.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t kMostImages = 16;
constexpr std::size_t kLargest = 20 * 1024 * 1024;
// Base64 makes 4 characters of each 3 bytes begun, so 20971520 bytes give at most 27962028
// characters. A longer text can be refused before it is decoded.
constexpr std::size_t kLargestEncoded = (kLargest + 2) / 3 * 4;

// The complete list of what is accepted. The extension on disk comes from here, not from the name
// the user gave.
constexpr struct {
  std::string_view type, extension;
} kKinds[] = {{"image/png", ".png"},   {"image/jpeg", ".jpg"}, {"image/gif", ".gif"},
              {"image/webp", ".webp"}, {"image/bmp", ".bmp"},  {"text/plain", ".txt"}};

// Call it right after the system call that failed, since it reads errno.
[[noreturn]] void fail_with_system(const std::string& path) {
  throw Failure(path + ": " + os_error(errno));
}

// A file that goes again unless it is kept.
class StoredFile {
 public:
  // O_EXCL makes this fail if the file exists. The destructor doesn't run then, so somebody else's
  // file is neither overwritten nor removed.
  explicit StoredFile(const fs::path& path)
      : path_(path), file_(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)) {
    if (!file_) fail_with_system(path);
  }
  // Clearing the other path leaves one owner to remove the file when the vector grows. The size
  // isn't carried over, so a file has to be finished before it may move.
  StoredFile(StoredFile&& other) noexcept
      : path_(std::exchange(other.path_, {})), file_(std::move(other.file_)) {}
  ~StoredFile() {
    std::error_code ignored;
    if (!path_.empty()) fs::remove(path_, ignored);
  }

  void write(std::string_view bytes) {
    size_ += bytes.size();
    // Checked before writing and on the running total, so a source that grows while it is copied
    // is stopped as well.
    if (size_ > kLargest) throw Failure("Image exceeds 20 MB");
    write_all(file_.get(), bytes);
  }
  std::size_t finish() {
    if (size_ == 0) throw Failure("Image is empty");
    // Brings the bytes to disk before the ledger can mention the file.
    if (::fsync(file_.get()) != 0) fail_with_system(path_);
    file_.close();
    return size_;
  }
  void keep() { path_.clear(); }

 private:
  fs::path path_;
  Descriptor file_;
  std::size_t size_ = 0;
};

struct DataUrl {
  std::string_view type;
  std::string_view encoded;
};

// The result points into the given text, which has to outlive it. "data:image/png;base64,AAAA"
// gives "image/png" and "AAAA".
DataUrl read_data_url(std::string_view url) {
  constexpr std::string_view kBegin = "data:", kEnd = ";base64";
  const std::size_t comma = url.find(',');
  if (comma == url.npos) throw Failure("Invalid image data URL");
  const std::string_view head = url.substr(0, comma);
  if (head.size() < kBegin.size() + kEnd.size() || !head.starts_with(kBegin) ||
      !head.ends_with(kEnd)) {
    throw Failure("Expected a base64 image data URL");
  }
  const std::string_view encoded = url.substr(comma + 1);
  if (encoded.size() > kLargestEncoded) throw Failure("Image exceeds 20 MB");
  return {head.substr(kBegin.size(), head.size() - kBegin.size() - kEnd.size()), encoded};
}

void copy_image(const std::string& path, StoredFile& into) {
  if (!path.starts_with('/')) throw Failure("Stored image path must be absolute");
  // Opening a pipe must not wait for somebody at its other end.
  const Descriptor from(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  // Asks the opened descriptor, not the path, so that what is checked is what is read.
  struct stat about {};
  if (!from || ::fstat(from.get(), &about) != 0) fail_with_system(path);
  if (!S_ISREG(about.st_mode)) throw Failure("Stored image path must point to a file");
  std::array<char, 64 * 1024> some;
  while (const std::size_t size = read_some(from.get(), some)) into.write({some.data(), size});
}

// The first of the three members that holds text decides, even if it yields no file name; then the
// stored path is tried, then the new file's name. Directories are dropped: "/tmp/cat.png" shows as
// "cat.png".
std::string shown_name(const CommentImageInput& image, const fs::path& stored) {
  std::string name;
  for (const char* member : {"name", "imageName", "image_name"}) {
    const auto given = image.metadata ? (*image.metadata)[member].text() : std::nullopt;
    if (!given) continue;
    name = fs::path(*given).filename();
    break;
  }
  if (name.empty() && image.image_path) name = fs::path(*image.image_path).filename();
  return to_utf8(name.empty() ? stored.filename().native() : name);
}

CommentImage store(const CommentImageInput& image, const fs::path& directory,
                   std::vector<StoredFile>& stored) {
  // A data URL takes precedence over a path, and its type over the one stated beside it.
  const auto url = image.data_url ? std::optional(read_data_url(*image.data_url)) : std::nullopt;
  const std::string_view type = url ? url->type : image.mime_type;
  const auto* const kind = std::ranges::find_if(kKinds, [&](auto& it) { return it.type == type; });
  if (kind == std::end(kKinds)) {
    throw Failure("Unsupported comment image type: " + std::string(type));
  }
  if (!url && !image.image_path) throw Failure("Image requires a data URL or a stored path");

  const fs::path path = directory / (new_uuid() + std::string(kind->extension));
  if (!is_utf8(path.native())) throw Failure("Image path is not UTF-8");
  fs::create_directories(directory);
  // Put into the caller's list before anything is written, so that a failure from here on removes
  // it along with the earlier images.
  StoredFile& file = stored.emplace_back(path);
  if (url) {
    const auto bytes = from_base64(url->encoded);
    if (!bytes) throw Failure("Invalid base64 in the image data URL");
    file.write(*bytes);
  } else {
    copy_image(*image.image_path, file);
  }
  return {path, shown_name(image, path), file.finish(), std::string(type)};
}

}  // namespace

ItemEvent post_comment(const ItemLedger& ledger, const std::string& item_id, ItemComment comment,
                       const std::vector<CommentImageInput>& images, const std::string& author) {
  if (images.size() > kMostImages) throw Failure("Too many comment attachments");
  constexpr std::string_view kAuthors[] = {"owner", "agent", "worker", "system"};
  if (std::ranges::find(kAuthors, author) == std::end(kAuthors)) {
    throw Failure("Invalid item author");
  }
  if (images.empty()) return ledger.comment(item_id, comment, author);

  // A repeated request gets the event of the first one, before any file is written.
  if (comment.request_id) {
    if (auto made = ledger.find_comment(item_id, *comment.request_id)) return *std::move(made);
  }
  const auto item = ledger.find(item_id);
  if (!item) throw ItemNotFound(item_id);
  std::vector<StoredFile> stored;
  for (const CommentImageInput& image : images) {
    comment.images.push_back(store(image, ledger.attachments() / item->id, stored));
  }
  ItemEvent event = ledger.comment(item->id, comment, author);
  // Somebody else may have made the comment meanwhile, with files of his own.
  if (event.metadata && (*event.metadata)["images"] == to_json(comment.images)) {
    for (StoredFile& file : stored) file.keep();
  }
  return event;
}

}  // namespace brask
