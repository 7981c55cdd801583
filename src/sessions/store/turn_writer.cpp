#include "sessions/store/turn_writer.h"

#include "base/crypto/random.h"
#include "base/failure.h"
#include "sessions/store/session_write_lock.h"

namespace brask {

TurnWriter::TurnWriter() : id_("writer-" + new_hex_id()) {}

const std::string& TurnWriter::sign_in(const std::filesystem::path& directory) {
  const auto leases = leases_.lock();
  if (leases->contains(directory)) return id_;
  try {
    // Nobody else has the id: when the lock is taken, it's through another path to here.
    if (auto lease = try_lock_session(directory, id_))
      leases->emplace(directory, *std::move(lease));
  } catch (const Failure& failure) {
    throw Failure(std::string("Cannot acquire turn writer lease: ") + failure.what());
  }
  return id_;
}

}  // namespace brask
