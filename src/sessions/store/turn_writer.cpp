#include "sessions/store/turn_writer.h"

#include "base/crypto/random.h"
#include "base/or_say.h"
#include "sessions/store/session_write_lock.h"

namespace brask {

TurnWriter::TurnWriter() : id_("writer-" + new_hex_id()) {}

const std::string& TurnWriter::sign_in(const std::filesystem::path& directory) {
  const auto leases = leases_.lock();
  if (leases->contains(directory)) return id_;
  auto lease =
      or_say("Cannot acquire turn writer lease", [&] { return try_lock_session(directory, id_); });
  // Nobody else has the id: when the lock is taken, it's through another path to here.
  if (lease) leases->emplace(directory, *std::move(lease));
  return id_;
}

}  // namespace brask
