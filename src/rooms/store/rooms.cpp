/*
 * Keeps the journals of recently used rooms open and hands them out by room id. Work in a room
 * goes from find(), which picks a shared slot under the lock of the map, to the slot's own lock,
 * and then to open(), which compares the slot with the file on disk. The map is thus locked
 * briefly, while a slot stays locked for as long as the work in its room takes.
 */
#include "rooms/store/rooms.h"

#include <sys/stat.h>

#include "base/sqlite/whole_database.h"
#include "rooms/protocol/room_ids.h"
#include "rooms/store/lasting_files.h"

namespace brask {

namespace {

// The last function accepts whatever text there is, so damage shows up in the parsing below, which
// throws and writes nothing.
IdentityKeyPair read_identity(const std::filesystem::path& directory) {
  const auto damaged = [](const std::string& what, const std::exception& error) {
    return RoomError(RoomError::Kind::invalid_state,
                     what + " (refusing to overwrite): " + error.what());
  };
  const std::string text = read_or_make(
      directory, "identity.json",
      [] { return write_record_pretty(IdentityKeyPair::generate().to_serialized_seeds()); },
      [](const std::string&) { return true; });
  try {
    return IdentityKeyPair::from_seed_hex(parse_record<IdentityKeySeeds>(text));
  } catch (const JsonError& error) {
    throw damaged("corrupted collab host identity file", error);
  } catch (const ProtocolError& error) {
    throw damaged("invalid collab host identity keys", error);
  }
}

// What is known of a file or directory of ours, if it is there. Links lead elsewhere, so they are
// refused.
std::optional<struct stat> stat_own(const std::filesystem::path& path, std::string_view what) {
  struct stat found;
  // lstat() looks at the link itself. stat() would follow it, and S_ISLNK could never hold.
  if (::lstat(path.c_str(), &found) != 0) {
    if (errno == ENOENT) return std::nullopt;
    throw std::system_error(errno, std::generic_category(), path.string());
  }
  if (S_ISLNK(found.st_mode)) {
    throw RoomError(RoomError::Kind::invalid_path,
                    "symlinked " + std::string(what) + " is forbidden");
  }
  return found;
}

}  // namespace

// The seal and the identity are read from root, so root has to stay the first member. The try
// block covers these initialisers too.
Rooms::Rooms(std::filesystem::path directory) try
    : root(std::move(directory)), seal(root), identity(read_identity(root)) {
  std::filesystem::create_directories(root / "rooms");
} catch (const std::exception&) {
  rethrow_as_room_error();
}

std::vector<std::string> Rooms::ids() const {
  return in_room_terms([&] { return room_ids(root); });
}

std::filesystem::path Rooms::directory(const std::string& room_id) const {
  validate_room_id(room_id);
  auto path = root / "rooms" / room_id;
  stat_own(path, "room directory");
  return path;
}

std::filesystem::path Rooms::memory_directory(const std::string& room_id) const {
  return in_room_terms([&] {
    auto path = directory(room_id) / "memory";
    stat_own(path, "room memory directory");
    return path;
  });
}

Rooms::SharedJournal Rooms::find(const std::string& room_id) {
  constexpr std::size_t kMost = 32;
  constexpr std::chrono::minutes kRest{1};
  // Locals are destroyed in reverse order, so this has to be declared before the lock.
  std::vector<SharedJournal> closing;  // closed when nothing is locked
  const auto rooms = rooms_.lock();
  const Deadline now = Clock::now();
  Room& room = (*rooms)[room_id];
  room.used = now;
  SharedJournal found = room.journal;
  for (auto other = rooms->begin(); other != rooms->end();) {
    // Slots are copied under the map's lock, so a count of 1 can't rise meanwhile. The room asked
    // for counts 2 because of `found`, and stays. With 33 rooms, one that rests is closed; when
    // none rests, the map stays larger than kMost.
    const bool rests = other->second.journal.use_count() == 1;
    if (rests && (rooms->size() > kMost || now - other->second.used > kRest)) {
      closing.push_back(std::move(other->second.journal));
      other = rooms->erase(other);
    } else {
      ++other;
    }
  }
  return found;
}

RoomJournal& Rooms::open(OpenJournal& it, const std::string& room_id, bool may_create) const {
  const auto path = directory(room_id) / "journal.sqlite3";
  auto file = stat_own(path, "journal file");
  // Another process may have deleted the room, and somebody may have made it again.
  if (it.journal && (!file || file->st_ino != it.file)) it.journal.reset();
  if (!may_create && (!file || !S_ISREG(file->st_mode))) {
    throw RoomError(RoomError::Kind::not_found, room_id);
  }
  if (!it.journal) {
    const auto connect = [&] { it.journal.emplace(path, room_id, seal, identity); };
    std::filesystem::create_directories(path.parent_path());
    // Who is invited anew gets from others what was in a damaged one.
    may_create ? open_whole(path, connect) : connect();
    // Connecting may have made or replaced the file, so its inode is taken afterwards.
    file = stat_own(path, "journal file");
    it.file = file ? file->st_ino : 0;
  }
  const auto meta = it.journal->find_meta();
  // A journal without a meta record passes only if the room may be new. One that names another
  // room is refused either way.
  if (meta ? meta->room_id != room_id : !may_create) {
    throw RoomError(RoomError::Kind::invalid_state, "room identity mismatch");
  }
  return *it.journal;
}

void Rooms::remove(const std::string& room_id) {
  in_room_terms([&] {
    const SharedJournal shared = find(room_id);
    const auto held = shared->lock();
    // The database is closed before its files go, and the lock keeps other tasks out until then.
    held->journal.reset();
    std::filesystem::remove_all(directory(room_id));
  });
}

}  // namespace brask
