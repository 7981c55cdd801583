/*
 * Runs the room store on real files in a temporary directory. The fixture makes one room with a
 * key for epoch 1 and one event, and open() puts a new store over the same directory, so that
 * tests see what was kept on disk. Several tests change files or tables behind the store's back,
 * with the store closed where a file is replaced. Failures come back from failure_of() as text,
 * which is empty when nothing was thrown.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "rooms/store/room_sync.h"
#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

RoomEventPayload message(const std::string& text) {
  return RoomEventPayload::of(ChatMessagePayload{.body_markdown = text});
}

struct StoreTest : testing::Test {
  const TemporaryDirectory files = {};
  const std::string id = "garden";
  // One repeated byte is easy to find in a file, whether it is stored raw or encoded.
  const std::string key = std::string(32, 'k');
  std::optional<Rooms> rooms;

  StoreTest() {
    open();
    rooms->in_new(id, [&](RoomJournal& room) {
      room.save(RoomMetaRecord{.room_id = id, .name = "Garden", .routing_key_b64u = "the-way-in"});
      room.put_epoch_key(1, key, "me");
      room.author(1, message("Water the roses"), "first");
    });
  }
  void open() {
    // The old store has to be gone before the new one opens the same files.
    rooms.reset();
    rooms.emplace(files / "collab");
  }
  std::vector<std::string> events() {
    return rooms->in(id, [](RoomJournal& room) {
      std::vector<std::string> ids;
      for (const TimelineItem& it : list_timeline(room, {}, 100)) ids.push_back(it.event_id);
      return ids;
    });
  }
};

TEST_F(StoreTest, KeepsKeysOutOfItsFiles) {
  // A new store has no open journal, so what follows is read from the disk.
  open();
  EXPECT_EQ(rooms->in(id, [](RoomJournal& room) { return room.epoch_key(1); }), key);
  EXPECT_EQ(rooms->in(id, [](RoomJournal& room) { return room.meta().routing_key_b64u; }),
            "the-way-in");
  for (const auto& it : std::filesystem::recursive_directory_iterator(files.path())) {
    if (!it.is_regular_file()) continue;
    const std::string bytes = read_file(it.path()).value_or("");
    // "a2tr" is the base64 of "kkk", so the key would be found both raw and encoded.
    for (const char* secret : {"kkkkkkkk", "a2tra2tr", "the-way-in"}) {
      EXPECT_THAT(bytes, Not(HasSubstr(secret))) << it.path();
    }
  }
  // Epoch 1 has a key already. A different one is refused, and doesn't replace it.
  EXPECT_THAT(failure_of([&] {
                rooms->in(id,
                          [](RoomJournal& it) { it.put_epoch_key(1, std::string(32, 'x'), "me"); });
              }),
              Not(testing::IsEmpty()));
}

// As after a power failure, or a backup that was restored in part. A new key, or a new identity,
// would fit no room.
TEST_F(StoreTest, WantsBackWhatItsRoomsCannotDoWithout) {
  for (const std::string name : {"identity.json", "journal_seal.key"}) {
    const auto file = files / "collab" / name;
    const std::string content = read_file(file).value();
    // The file is either full of zeros at its old length, as when its blocks were never written,
    // or missing: for the empty text nothing is written after the removal.
    for (const std::string& lost : {std::string(content.size(), '\0'), std::string()}) {
      std::filesystem::remove(file);
      if (!lost.empty()) std::ofstream(file) << lost;
      EXPECT_THAT(failure_of([&] { open(); }), HasSubstr(file.string()));
      // The refusal must not have made a new file, nor touched the zeros.
      EXPECT_EQ(read_file(file).value_or(""), lost);
    }
    // With the old content back, the room opens as before and still has its event.
    std::ofstream(file) << content;
    open();
    EXPECT_THAT(events(), testing::ElementsAre("first"));
    // Nobody misses it when there are no rooms.
    const TemporaryDirectory elsewhere;
    // Here no room depends on the file, so the zeros are replaced. The second store must then find
    // the identity that the first one made.
    std::ofstream(elsewhere / name) << std::string(content.size(), '\0');
    const std::string made = Rooms(elsewhere.path()).identity.device_id();
    EXPECT_EQ(Rooms(elsewhere.path()).identity.device_id(), made);
    EXPECT_THAT(read_file(elsewhere / name).value(), Not(HasSubstr(std::string(8, '\0'))));
  }
}

TEST_F(StoreTest, OpensWhatOlderVersionsHaveStored) {
  // Takes the journal back to an older form: keys in plain text, and tables without the columns
  // that came later. Opening it again has to add these.
  rooms->in(id, [&](RoomJournal& room) {
    room.database.run("UPDATE room_meta SET routing_key_b64u = 'in the clear'");
    room.database.run("UPDATE epoch_keys SET key_b64u = ?1", to_base64url(key));
    for (const char* column :
         {"mention_jobs DROP COLUMN claim", "mention_jobs DROP COLUMN lease_until",
          "room_meta DROP COLUMN relay_generation", "room_meta DROP COLUMN routing_generation",
          "room_meta DROP COLUMN is_refused", "pending_invites DROP COLUMN revoked_at",
          "local_rotations DROP COLUMN rotation_seq",
          "pending_key_deliveries DROP COLUMN envelope_digest",
          "local_agent_grants DROP COLUMN endpoint_slug"}) {
      room.database.run("ALTER TABLE " + std::string(column));
    }
  });
  // They had no key for what they stored.
  rooms.reset();
  // VACUUM rebuilds the file, so no remains of sealed values stay in its free pages. The store is
  // closed by then.
  Database(files / "collab/rooms" / id / "journal.sqlite3").run("VACUUM");
  // In the test above, a missing seal key kept the store from opening. Now nothing in the room is
  // sealed, so open() has to get by without it.
  std::filesystem::remove(files / "collab/journal_seal.key");
  open();
  EXPECT_EQ(rooms->in(id, [](RoomJournal& room) { return room.epoch_key(1); }), key);
  const RoomMetaRecord meta = rooms->in(id, [](RoomJournal& room) { return room.meta(); });
  EXPECT_EQ(meta.name, "Garden");
  EXPECT_EQ(meta.routing_key_b64u, "in the clear");
  // Its column was dropped, so this 1 comes from opening the journal and not from the old file.
  EXPECT_EQ(meta.routing_generation, 1U);
  EXPECT_THAT(events(), testing::ElementsAre("first"));
}

// Two events with one number of a sender would never be told apart by those who lack one.
TEST_F(StoreTest, TakesEachEventOnce) {
  // Gives the failure as text. The event is sealed with the room's own identity, so its number
  // competes with those of the events authored here, of which "first" has 1.
  const auto insert = [&](const std::string& event_id, std::uint64_t seq) {
    return failure_of([&] {
      rooms->in(id, [&](RoomJournal& room) {
        const auto payload = message("Again");
        room.insert_event(seal_room_event(room.identity, key,
                                          {.room_id = id,
                                           .epoch = 1,
                                           .event_id = event_id,
                                           .sender_seq = seq,
                                           .hlc = "1700000000000:0000:x"},
                                          payload),
                          payload);
      });
    });
  };
  EXPECT_EQ(insert("second", 2), "");
  // The id is new, but number 2 of this sender is taken by "second".
  EXPECT_THAT(insert("third", 2), Not(testing::IsEmpty()));
  EXPECT_EQ(events().size(), 2U);
  // A change that fails leaves nothing behind.
  EXPECT_THAT(failure_of([&] {
                rooms->in(id, [&](RoomJournal& room) {
                  room.author(1, message("Gone"));
                  throw Failure("no");
                });
              }),
              HasSubstr("no"));
  EXPECT_EQ(events().size(), 2U);
  // The entry is for the one event that was authored and kept. The inserted event adds none, and
  // the one that was rolled back leaves none.
  EXPECT_EQ(rooms->in(id, pending_broadcasts).size(), 1U);
}

// One damaged row costs what stood in it, and another program that writes keeps nobody from
// reading.
TEST_F(StoreTest, ShowsTheRoomWhateverOthersDoToItsFile) {
  Database other(files / "collab" / "rooms" / id / "journal.sqlite3");
  // These are an object without its fields, text that is no JSON, and a field of the wrong type.
  // The text also fills the first column, so the three rows differ there.
  for (const char* damaged : {"{}", "nonsense", R"({"senderDeviceId":7,"senderSeq":1})"}) {
    other.run("INSERT INTO deferred_envelopes VALUES (?1, 1, ?1, NULL, 0)", damaged);
  }
  open();
  // This transaction stays open until the test ends, so the room has to be shown beside it. That
  // is why read() is used below and not in().
  const Transaction writing(other);
  EXPECT_EQ(
      rooms->read(id, [](RoomJournal& it) { return room_detail(it, {}, 10).timeline.size(); }), 1U);
}

// Others have all that was in it, and give that to who is invited once more.
TEST_F(StoreTest, TakesARoomAnewWhoseFileIsDamaged) {
  // The store must not hold the file open while it is overwritten.
  rooms.reset();
  const auto file = files / "collab/rooms" / id / "journal.sqlite3";
  std::ofstream(file) << "nonsense, and enough of it to be no empty database";
  open();
  const auto find_meta = [](RoomJournal& room) { return room.find_meta().has_value(); };
  // in() reports the damage and leaves the room as it is. in_new() starts an empty journal in its
  // place, which has no meta record yet.
  EXPECT_THAT(failure_of([&] { rooms->in(id, find_meta); }), HasSubstr("not a database"));
  EXPECT_FALSE(rooms->in_new(id, find_meta));
}

TEST_F(StoreTest, GoesOnBesideDamagedRows) {
  rooms->in(id, [](RoomJournal& room) {
    room.database.run("INSERT INTO deferred_envelopes VALUES ('a', 1, 'nonsense', NULL, 0)");
    SignedRoomEnvelope envelope = room.author(1, message("More water"));
    EXPECT_EQ(envelope.sender_seq, 2U);
    // Under another sender's name the envelope is no longer one of our own events, so it can be
    // put aside.
    envelope.sender_device_id = "bob";
    EXPECT_TRUE(defer_envelope(room, envelope, {}));
    // The table has two rows now, and the damaged one is passed over.
    EXPECT_EQ(deferred_envelopes(room).size(), 1U);
  });
}

// Whoever lacks something gets it in pages, none of which is too large, and nothing is left out.
TEST_F(StoreTest, GivesWhatIsMissingInPages) {
  // The fixture has authored one event. The count goes on from round to round: the first adds 19
  // events, the second 1180.
  std::size_t there = 1;
  for (const std::size_t events : {20, 1200}) {
    rooms->in(id, [&](RoomJournal& room) {
      for (; there < events; ++there) room.author(1, message(std::string(500, 'r')));
    });
    SyncVector theirs;
    // They have number 3 but not 1 and 2, so there is a gap before it and not just a missing end.
    theirs.observe(rooms->identity.device_id(), 3);
    std::set<std::uint64_t> seqs;
    std::optional<std::string> cursor;
    std::size_t pages = 0;
    for (bool goes_on = true; goes_on; ++pages) {
      const MissingEnvelopes page = rooms->in(id, [&](RoomJournal& room) {
        // The limit allows 300 bytes for each event, while a text alone has 500, so one page can't
        // hold them. For 20 events it is 6000 bytes.
        return missing_envelopes(room, theirs, events * 300, cursor);
      });
      std::size_t size = 0;
      for (const SignedRoomEnvelope& it : page.envelopes) {
        // The insertion fails if a number has already come on this page or an earlier one.
        EXPECT_TRUE(seqs.insert(it.sender_seq).second);
        size += it.ciphertext.size();
      }
      EXPECT_LT(size, events * 300);
      cursor = page.next_cursor;
      goes_on = page.has_more;
    }
    EXPECT_GT(pages, 2U);
    // Number 3 is the one they had, so of 1200 events 1199 have to come.
    EXPECT_EQ(seqs.size(), events - 1);
    EXPECT_FALSE(seqs.contains(3));
  }
}

}  // namespace
}  // namespace brask
