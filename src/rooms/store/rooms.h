// Rooms: the rooms of this device, and who it is in them.
//
//   const std::string name = rooms.read(id, [](RoomJournal& room) { return room.meta().name; });
//
// Everything that is done in a room is a function on its RoomJournal, which runs whole or not at
// all. What changes nothing needn't wait for other programs that write into the same room.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/devices/device_identity.h"
#include "base/sqlite/in_transaction.h"
#include "rooms/store/column_seal.h"
#include "rooms/store/room_error.h"
#include "rooms/store/room_journal.h"

namespace brask {

// For any number of tasks, and several processes. All of it throws RoomError.
class Rooms {
 public:
  // Makes what is missing in that directory, unless its rooms need it. An identity that can't be
  // read is left as it is.
  explicit Rooms(std::filesystem::path root);

  const std::filesystem::path root;
  const ColumnSeal seal;
  const IdentityKeyPair identity;

  std::vector<std::string> ids() const;

  // Runs `work` as one transaction, alone in the room. No wait for anything else in it.
  auto in(const std::string& room_id, auto work) {
    return run(room_id, false, Transaction::Kind::write, std::move(work));
  }
  // Runs `work` that changes nothing.
  auto read(const std::string& room_id, auto work) {
    return run(room_id, false, Transaction::Kind::snapshot, std::move(work));
  }
  // As in(), in a room that may not be there yet.
  auto in_new(const std::string& room_id, auto work) {
    return run(room_id, true, Transaction::Kind::write, std::move(work));
  }

  // Removes a room with all that is in its directory. No failure when there is none.
  void remove(const std::string& room_id);

  // What is remembered for the room, which need not be there.
  std::filesystem::path memory_directory(const std::string& room_id) const;

 private:
  struct OpenJournal {
    std::optional<RoomJournal> journal;
    std::uint64_t file = 0;  // which one it was
  };
  using SharedJournal = std::shared_ptr<FairGuarded<OpenJournal>>;
  struct Room {
    SharedJournal journal = std::make_shared<FairGuarded<OpenJournal>>();
    Deadline used = Clock::now();
  };

  auto run(const std::string& room_id, bool may_create, Transaction::Kind kind, auto work) {
    return in_room_terms([&] {
      const SharedJournal shared = find(room_id);
      const auto held = shared->lock();
      RoomJournal& journal = open(*held, room_id, may_create);
      return in_transaction(journal.database, kind, [&] { return work(journal); });
    });
  }

  std::filesystem::path directory(const std::string& room_id) const;
  SharedJournal find(const std::string& room_id);
  RoomJournal& open(OpenJournal& it, const std::string& room_id, bool may_create) const;

  Guarded<std::map<std::string, Room>> rooms_;  // that were used a moment ago
};

}  // namespace brask
