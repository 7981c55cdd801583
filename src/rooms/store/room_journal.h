// RoomJournal: all that this device knows of one room, in a database of its own.
#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/devices/device_identity.h"
#include "base/sqlite/database.h"
#include "rooms/protocol/room_envelope.h"
#include "rooms/store/column_seal.h"
#include "rooms/store/room_records.h"

namespace brask {

// A number from the database. One that is too small to be true becomes the least.
inline std::uint64_t at_least(std::int64_t least, std::int64_t number) {
  return static_cast<std::uint64_t>(std::max(least, number));
}

// Used by one task at a time. The seal and the identity have to outlive it. Everything throws what
// in_room_terms() makes a RoomError of.
class RoomJournal {
 public:
  // An older database gets the columns that it lacks.
  RoomJournal(const std::filesystem::path& path, std::string room_id, const ColumnSeal& seal,
              const IdentityKeyPair& identity);

  Database database;
  const std::string room_id;
  const ColumnSeal& seal;
  const IdentityKeyPair& identity;
  const std::string& device_id() const { return identity.device_id(); }

  std::optional<RoomMetaRecord> find_meta();
  RoomMetaRecord meta();  // or RoomError
  // Keeps the time when it was made.
  void save(const RoomMetaRecord& meta);

  std::optional<MemberRecord> member(const std::string& device_id);
  std::vector<MemberRecord> members();  // active ones first
  // An empty name or key leaves the one that is known.
  void save(const MemberRecord& member);

  std::optional<std::string> find_epoch_key(std::uint64_t epoch);
  std::string epoch_key(std::uint64_t epoch);  // or RoomError
  // A key never changes: another one for the same epoch is a RoomError.
  void put_epoch_key(std::uint64_t epoch, const std::string& key, const std::string& creator);
  std::vector<EpochKeyEntry> epoch_keys();

  // Gives the event as it stands here, or nothing when it was there already. RoomError when its
  // sender has given its number to another one. Nobody can push aside what others say: an id that
  // somebody else has used, and a time that can't be true, are replaced by our own.
  std::optional<SignedRoomEnvelope> insert_event(const SignedRoomEnvelope& envelope,
                                                 const RoomEventPayload& payload);
  // Others have an event of this device that isn't known here any more, as after a backup was
  // restored. What this device has said under the same number since goes out again, under a free
  // one.
  void free_number_of(const SignedRoomEnvelope& ours);
  // Makes an event of this device's own, and keeps it until the relay has it.
  SignedRoomEnvelope author(std::uint64_t epoch, const RoomEventPayload& payload,
                            std::string event_id = new_event_id());
  static std::string new_event_id();
  void forget_unsent();  // what waits for the relay

  void end_joining();
  // Nobody waits any more for the agents that were mentioned, by that device or by all.
  void revoke_mentions(const std::optional<std::string>& sender = {});

  // How much waits to be readable, in bytes: of all, and of those who aren't known as members.
  // Nothing when that has to be counted anew. What other processes have added isn't in it.
  struct WaitingBytes {
    std::int64_t all = 0, of_strangers = 0;
  };
  std::optional<WaitingBytes> waiting;

  // The agents that this device has brought into the room.
  std::vector<MountedAgentInfo> local_agents();
  std::optional<MountedAgentInfo> local_agent(const std::string& room_agent_id);

 private:
  std::uint64_t next_sender_seq();
  std::string next_hlc(std::string_view sender);
  std::string place_of(const SignedRoomEnvelope& envelope);
};

}  // namespace brask
