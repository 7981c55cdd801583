/*
 * Brings a file in by steps: begin checks the target and opens a staged file beside it, append
 * adds chunks in order and hashes them, and finish compares length and digest before it publishes.
 * The lock of the map is held only for a lookup or a change, never while waiting for a transfer.
 * Each transfer has a fair lock of its own, under which its steps follow one another. A finished
 * transfer stays in the map until cancel or close, so that a repeated finish gets its answer.
 */
#include "workspaces/transfers/upload_transfers.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include "base/async/descriptor.h"
#include "base/crypto/encoding.h"
#include "base/failure.h"
#include "base/files/file_digest.h"
#include "base/files/is_within.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

constexpr const char* kUnavailable =
    "Upload transfer is unavailable; the owning runtime may have restarted";

bool is_digest(std::string_view text) { return text.size() == 64 && from_hex(text); }

// The destination without links on its way, which must not lead out of the workspace.
fs::path place_of(const UploadTarget& target) {
  const fs::path root = fs::canonical(target.root);
  if (!target.destination.has_parent_path()) throw Failure("Upload destination has no parent");
  // Only the directory is resolved, and it has to exist. The last name is kept as it is, because
  // the file may not exist yet and a link there must stay visible to the check below.
  const fs::path directory = fs::canonical(target.destination.parent_path());
  if (!is_within(directory, root)) {
    throw Failure("Upload is outside its workspace");
  }
  const fs::path place = directory / target.destination.filename();
  const fs::file_status status = fs::symlink_status(place);
  if (fs::exists(status) && !fs::is_regular_file(status)) {
    throw Failure("Upload destination is not a regular file");
  }
  const std::string name = target.destination.filename();
  if (name.empty() || name == "." || name == "..") {
    throw Failure("Upload destination has no file name");
  }
  return place;
}

// Nothing when there is no such file.
std::optional<std::string> digest_of(const fs::path& path) {
  // O_NOFOLLOW fails on a link that has taken the file's place, and O_NONBLOCK keeps the call from
  // hanging on a pipe.
  const Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file) {
    if (errno == ENOENT) return std::nullopt;
    throw std::system_error(errno, std::generic_category(), path);
  }
  return file_digest(file.get());
}

}  // namespace

// What begin settles is const and can be read without a lock; all that changes later lies in
// received.
struct UploadTransfers::Upload {
  struct Chunk {
    std::uint64_t offset = 0;
    std::size_t size = 0;
    std::string digest;
    bool operator==(const Chunk&) const = default;
  };
  // What has come until now.
  struct Received {
    // Staged in the directory of its destination, so that moving it there needn't cross file
    // systems.
    Received(const std::string& id, const fs::path& place)
        : file(std::in_place, place.parent_path() / (".marivex-upload-" + id + ".tmp"), place) {}

    // It may have been cancelled while somebody waited for his turn.
    void check_open() const {
      if (!file) throw Failure(kUnavailable);
    }

    std::optional<StagedFile> file;  // until it is complete or cancelled
    std::uint64_t size = 0;
    bool completed = false;
    Sha256 digest;
    // Tells a repeated chunk from one at a wrong offset.
    std::optional<Chunk> last;
  };

  // The parameter id has been moved from when received is made, hence this->id, which is ready
  // because it is declared earlier.
  Upload(std::string id, const UploadTarget& target, const fs::path& place,
         UploadDeclaration declared)
      : id(std::move(id)),
        scope(target.scope),
        root(target.root),
        place(place),
        declared(std::move(declared)),
        received(this->id, place) {}

  // Takes what the caller has locked, so that the numbers belong to one moment.
  Json status(const Received& now) const {
    return {{"transferId", id},
            {"nextOffset", now.size},
            {"totalBytes", declared.total_bytes},
            {"completed", now.completed}};
  }

  const std::string id;
  const std::string scope;
  const fs::path root;
  const fs::path place;
  const UploadDeclaration declared;
  FairGuarded<Received> received;
};

std::shared_ptr<UploadTransfers::Upload> UploadTransfers::find(const std::string& id,
                                                               const UploadTarget& target) const {
  // The shared pointer is copied out, so the map is free again before anybody waits for the
  // transfer, and a cancel meanwhile doesn't destroy it under its user.
  std::shared_ptr<Upload> upload;
  {
    const auto uploads = uploads_.lock();
    if (const auto found = uploads->find(id); found != uploads->end()) upload = found->second;
  }
  if (!upload) throw Failure(kUnavailable);
  if (upload->scope != target.scope || upload->root != target.root) {
    throw Failure("Upload belongs to a different account or workspace target");
  }
  return upload;
}

Json UploadTransfers::begin(const std::string& id, const UploadTarget& target,
                            UploadDeclaration declared) {
  if (!is_digest(declared.sha256) ||
      (!declared.expected_hash.empty() && !is_digest(declared.expected_hash))) {
    throw Failure("Upload digest must be SHA-256 hexadecimal");
  }
  // The id becomes part of a file name, and digits alone can't bring a slash into it.
  if (!is_digest(id)) {
    throw Failure("Upload transfer id must contain 32 random bytes encoded as hexadecimal");
  }
  // In one case, so that a repeated begin with capitals still equals the first declaration.
  declared.sha256 = to_lower(declared.sha256);
  declared.expected_hash = to_lower(declared.expected_hash);
  const fs::path place = place_of(target);

  // Two begins with the same id could otherwise both find nothing and open the same staged file.
  // Other ids don't wait.
  const auto alone = beginning_.lock(id);
  // The map is locked for this condition only, so find can lock it again.
  if (uploads_.lock()->contains(id)) {
    const auto known = find(id, target);
    if (known->place != place || known->declared != declared) {
      throw Failure("Upload transfer id was already used for a different request");
    }
    return known->status(*known->received.lock());
  }
  // Made before it is entered in the map: if the staged file can't be opened, no transfer remains.
  const auto upload = std::make_shared<Upload>(id, target, place, std::move(declared));
  uploads_.lock()->emplace(id, upload);
  return upload->status(*upload->received.lock());
}

Json UploadTransfers::append(const std::string& id, const UploadTarget& target,
                             std::uint64_t offset, std::string_view bytes) {
  if (bytes.empty() || bytes.size() > kLargestChunk) {
    throw Failure("Upload chunk must contain 1..=" + std::to_string(kLargestChunk) + " bytes");
  }
  const auto upload = find(id, target);
  const auto now = upload->received.lock();
  Upload::Chunk chunk{offset, bytes.size(), sha256(bytes)};
  // Comes before the other checks, so the last chunk may be repeated even after finish. With 3
  // bytes there, "one" at 0 again answers 3 and adds nothing.
  if (now->last == chunk) return upload->status(*now);
  if (now->completed) throw Failure("Upload is already completed");
  now->check_open();
  if (offset != now->size) {
    throw Failure("Upload offset mismatch: expected " + std::to_string(now->size));
  }
  // Subtracted rather than added, as a sum could overflow. The difference can't wrap, because
  // offset equals size here and size never exceeds the total.
  if (bytes.size() > upload->declared.total_bytes - offset) {
    throw Failure("Upload exceeds its declared length");
  }
  // Writing comes first: if it throws, size, digest and last still describe the state before, and
  // the same offset is expected again.
  now->file->append(bytes);
  now->digest.add(bytes);
  now->size += bytes.size();
  now->last = std::move(chunk);
  return upload->status(*now);
}

Json UploadTransfers::status(const std::string& id, const UploadTarget& target) {
  const auto upload = find(id, target);
  return upload->status(*upload->received.lock());
}

Json UploadTransfers::finish(const std::string& id, const UploadTarget& target) {
  const auto upload = find(id, target);
  const auto now = upload->received.lock();
  // Has to come before check_open, since a completed transfer has no staged file either.
  if (now->completed) return upload->status(*now);
  now->check_open();
  if (now->size != upload->declared.total_bytes) throw Failure("Upload is incomplete");
  if (to_hex(now->digest.digest()) != upload->declared.sha256) {
    throw Failure("Upload SHA-256 mismatch");
  }
  // Done before the directory is locked, so that the lock covers just the last checks and the
  // publishing.
  now->file->flush();
  const auto alone = lock_directory(upload->place.parent_path());
  // Links may have changed since begin, so the path is resolved again and must lead to the same
  // place.
  if (place_of(target) != upload->place) throw Failure("Upload is outside its workspace");
  const std::string& expected = upload->declared.expected_hash;
  const Failure conflict("FILE_CONFLICT: destination changed during upload");
  // A file that has vanished gives no digest, which differs from the expected one as well, so it
  // is also a conflict.
  if (!expected.empty() && digest_of(upload->place) != expected) throw conflict;
  try {
    // Without an expected hash nothing may be replaced, and a file that has appeared since begin
    // comes back as file_exists.
    now->file->publish(expected.empty());
  } catch (const std::system_error& error) {
    if (expected.empty() && error.code() == std::errc::file_exists) throw conflict;
    throw;
  }
  now->completed = true;
  now->file.reset();
  return upload->status(*now);
}

Json UploadTransfers::cancel(const std::string& id, const UploadTarget& target) {
  const auto upload = find(id, target);
  const auto now = upload->received.lock();
  // Whoever found the transfer earlier and waits for its lock gets it with no staged file, and
  // check_open refuses him. A file that was already published stays.
  uploads_.lock()->erase(id);
  Json status = upload->status(*now);
  now->file.reset();
  return status;
}

void UploadTransfers::close() {
  // The map is emptied in one step and unlocked before the loop, which may have to wait for steps
  // that are still running.
  const auto uploads = std::exchange(*uploads_.lock(), {});
  for (const auto& [id, upload] : uploads) upload->received.lock()->file.reset();
}

}  // namespace brask
