/*
 * Feeds prepared pages to read_history_page and compares the ids it returns, or the fault it
 * throws, with one expected string. The helpers build pages that would pass, and each case then
 * spoils one thing, so a fault can be put down to that change. One table covers hosts that send
 * plain events, the other those that send turn snapshots. Pages are handed out in order whatever
 * was asked, so the requests themselves are compared separately at the end.
 */
#include "remote/peers/turn_history.h"

#include <gmock/gmock.h>

#include "base/failure.h"
#include "base/json/elements.h"

namespace brask {
namespace {

// A page of records, each of which is {"id", "turn", "members"}, at the numbers from `first` on.
StreamPage page(std::uint64_t first, std::string_view records, bool has_more = false) {
  // Cursor and revision are both 9, because a snapshot's records must have the cursor as their
  // revision.
  StreamPage page{.stream_id = "s", .epoch = 1, .has_more = has_more, .cursor = 9};
  const Json list = parse_json(records);
  for (const Json& it : elements(list)) {
    Json record = {{"id", it["id"]}, {"sessionId", "s"}, {"revision", 9}};
    // A record gets a turn or a member list only if the test text names one, so parts and roots
    // come from the same helper.
    if (it.find("turn")) record.member("turn").set("turnId", it["turn"]);
    if (it.find("members")) record.set("turnRecordIds", it["members"]);
    page.events.push_back({first++, "session-record", record});
  }
  return page;
}

StreamPage turn_page(std::string_view records, TurnHistoryPage turn) {
  // has_more follows before_turn, as the reader demands of snapshots, so a case can't fail on that
  // by accident.
  StreamPage it = page(1, records, turn.before_turn.has_value());
  it.turn_history = std::move(turn);
  return it;
}

StreamPage other_epoch(StreamPage page) {
  page.epoch = 2;
  return page;
}
StreamPage truncated(StreamPage page) {
  page.truncated = true;
  return page;
}

// What comes of pages that the host gives one after the other: ids, or the fault. With the requests
// that it took.
std::string read(std::vector<StreamPage> pages, std::string* requests = nullptr) {
  std::size_t next = 0;
  const auto give = [&](const StreamReadRequest& request) {
    if (requests) *requests += write_json(to_json(request));
    // A read beyond the prepared pages gives a fault of its own, which no case expects. Reading
    // too far therefore fails the test.
    if (next == pages.size()) throw Failure("asked too often");
    return pages[next++];
  };
  try {
    std::string ids;
    // The request has no epoch, so whatever epoch the first page has is accepted, and only later
    // pages can differ from it.
    const StreamPage read = read_history_page(give, {.stream_id = "s", .subscribe = true}, false);
    for (const HostStreamEvent& event : read.events) {
      ids += std::string(*event.payload["id"].text()) + " ";
    }
    return ids;
  } catch (const Failure& failure) {
    return failure.what();
  }
}

// The root lists itself and "a", so the turn is whole once both records were read, in whichever
// order.
const std::string kRoot = R"({"id":"turn/t","turn":"t","members":["turn/t","a"]})";
const std::string kPart = R"({"id":"a","turn":"t"})";

TEST(TurnHistory, BeginsWithAWholeTurn) {
  const std::string both = "[" + kPart + "," + kRoot + "]";
  // In the second case the root at 4 lacks "a", so a page before 4 is read and brings it at 2. In
  // the third that page begins at 4 again, which is no progress. A lone "a" passes, as no root
  // says that more belongs to it, unless the page is truncated.
  const std::tuple<std::vector<StreamPage>, const char*> cases[] = {
      {{page(4, both, true)}, "a turn/t "},
      {{page(4, "[" + kRoot + "]", true), page(2, "[" + kPart + "]", true)}, "a turn/t "},
      {{page(4, "[" + kRoot + "]", true), page(4, "[" + kPart + "]")},
       "History page did not advance"},
      {{page(4, "[" + kRoot + "]", true), other_epoch(page(2, "[" + kPart + "]"))},
       "Session history restarted while reading a Turn; reopen the session to retry"},
      {{page(4, "[" + kRoot + "]")},
       "The host could not provide a complete history Turn; reopen the session to retry"},
      {{page(4, "[" + kPart + "]")}, "a "},
      {{truncated(page(4, "[" + kPart + "]"))},
       "The host could not provide a complete history Turn; reopen the session to retry"},
      {{page(4, R"([{"id":"turn/t","turn":"t","members":["a"]}])")},
       "History Turn membership omitted its root"},
      {{page(4, R"([{"id":"turn/t","turn":"t","members":"x"}])")},
       "Invalid history Turn membership"}};
  for (const auto& [pages, expected] : cases) EXPECT_EQ(read(pages), expected);
}

TEST(TurnHistory, ChecksTheTurnsOfHostsThatKnowThem) {
  // Offset and next offset are left unset: unchanged, this describes a snapshot of two records
  // that fits in one part.
  const TurnHistoryPage first{.version = 1, .snapshot_id = "x", .turn_id = "t", .record_count = 2};
  const auto with = [&](auto change) {
    TurnHistoryPage turn = first;
    change(turn);
    return turn;
  };
  const std::string both = "[" + kPart + "," + kRoot + "]";
  // Two halves of one snapshot: the first holds record 0 and points to offset 1, the second starts
  // there and points no further.
  const StreamPage begin =
      turn_page("[" + kPart + "]", with([](auto& turn) { turn.next_offset = 1; }));
  const StreamPage end = turn_page("[" + kRoot + "]", with([](auto& turn) { turn.offset = 1; }));
  // The checks run part by part, and the records are looked at only when the count is right. Three
  // records therefore exceed the count of 2 before their repeated id matters, and two roots reach
  // the check for repeated ids. A next offset of 2 after one record skips one, and is refused
  // before another read.
  const std::tuple<std::vector<StreamPage>, const char*> cases[] = {
      {{turn_page(both, first)}, "a turn/t "},
      {{begin, end}, "a turn/t "},
      {{turn_page("[]", with([](auto& turn) {
                    // A session without turns: no turn id and no records, which gives an empty
                    // page and no fault.
                    turn.turn_id.reset();
                    turn.record_count = 0;
                  }))},
       ""},
      {{turn_page(both, with([](auto& turn) { turn.version = 2; }))},
       "Invalid Turn history acknowledgement"},
      {{begin, page(1, "[]")}, "Turn history continuation is unsupported"},
      {{begin, turn_page("[" + kRoot + "]", with([](auto& turn) {
                           turn.offset = 1;
                           turn.snapshot_id = "y";
                         }))},
       "Turn history snapshot changed during the read"},
      {{begin, other_epoch(end)},
       "Session history restarted while reading a Turn; reopen the session to retry"},
      {{turn_page("[" + kPart + "]", with([](auto& turn) { turn.next_offset = 2; }))},
       "Turn history continuation did not advance"},
      {{turn_page("[" + kPart + "]", first)}, "Incomplete Turn history snapshot"},
      {{turn_page("[" + kPart + "," + kPart + "," + kRoot + "]", first)},
       "Turn history exceeded its record count"},
      {{turn_page("[" + kRoot + "," + kRoot + "]", first)}, "Invalid Turn history snapshot record"},
      {{turn_page(R"([{"id":"a","turn":"t"},{"id":"b","turn":"t"}])", first)},
       "Turn history snapshot root missing"}};
  for (const auto& [pages, expected] : cases) EXPECT_EQ(read(pages), expected);
  std::string requests;
  read({begin, end}, &requests);
  // The first request names no epoch, so this can only match the second. It must repeat the
  // snapshot's id and ask for offset 1, with the limit of 4 * 1024 * 1024 bytes.
  EXPECT_THAT(requests, testing::HasSubstr(R"("epoch":1,"stream_id":"s","subscribe":true,)"
                                           R"("turn_history":{"max_bytes":4194304,"offset":1,)"
                                           R"("snapshot_id":"x","version":1}})"));
}

}  // namespace
}  // namespace brask
