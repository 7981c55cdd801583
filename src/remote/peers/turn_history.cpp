/*
 * Reads a page of session history and goes on reading until its oldest turn is whole or the host
 * proves unable to give it. The first answer decides the way. A page with turn data is one part of
 * a snapshot, whose further parts are fetched forward by offset and checked against the first. Any
 * other page is extended backward by sequence number, while the turns met so far are compared with
 * the member lists in their root records. Both ways stay within the epoch of the first page and
 * throw Failure when the host contradicts itself.
 */
#include "remote/peers/turn_history.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/failure.h"
#include "base/json/elements.h"

namespace brask {

namespace {

constexpr std::uint64_t kMostBytes = 4 * 1024 * 1024;
constexpr const char* kRecord = "session-record";
constexpr const char* kRestarted =
    "Session history restarted while reading a Turn; reopen the session to retry";

void require(bool holds, const char* fault) {
  if (!holds) throw Failure(fault);
}

std::string turn_root(std::string_view turn) { return "turn/" + std::string(turn); }

// Further reads keep the stream but not the first request's position, which the caller replaces
// with `before` or a snapshot offset. They name the epoch that the host answered with, even if the
// first request named none.
StreamReadRequest request_for(const StreamReadRequest& first, std::uint64_t epoch) {
  return {.stream_id = first.stream_id, .epoch = epoch, .subscribe = true};
}

// What the parts of one turn have in common.
bool belong_together(const TurnHistoryPage& a, const TurnHistoryPage& b) {
  return a.version == b.version && a.snapshot_id == b.snapshot_id && a.turn_id == b.turn_id &&
         a.record_count == b.record_count && a.before_turn == b.before_turn;
}

void check_records(const StreamPage& page, const std::string& session) {
  const auto& turn = page.turn_history->turn_id;
  // These views point into the payloads of `page`, so its events must stay as they are while the
  // set is in use.
  std::set<std::string_view> ids;
  for (const HostStreamEvent& event : page.events) {
    const Json& record = event.payload;
    const auto id = record["id"].text();
    const auto its_turn = record["turn"]["turnId"].text();
    // All records of a snapshot carry the page's cursor as their revision. The insert comes last
    // in the chain and turns down an id that occurs twice.
    require(event.event == kRecord && record["sessionId"].text() == session &&
                (turn ? its_turn == *turn : !its_turn) &&
                record["revision"].natural() == page.cursor && id && ids.insert(*id).second,
            "Invalid Turn history snapshot record");
  }
  if (turn) {
    require(ids.contains(turn_root(*turn)), "Turn history snapshot root missing");
  } else {
    // Without a turn id the snapshot stands for a session that has no turns, so it may hold no
    // records.
    require(ids.empty(), "Turn history snapshot identity missing");
  }
}

StreamPage read_turn(const ReadStreamPage& read, const StreamReadRequest& request,
                     StreamPage page) {
  // A copy, because `page` is replaced by each further part while all of them are compared with
  // the first.
  const TurnHistoryPage first = *page.turn_history;
  require(first.version == 1 && first.offset == 0, "Invalid Turn history acknowledgement");
  std::vector<HostStreamEvent> records;
  for (;;) {
    require(page.turn_history.has_value(), "Turn history continuation is unsupported");
    const TurnHistoryPage part = *page.turn_history;
    // The offset must be the number of records collected so far, which rules out gaps and
    // overlaps. Here has_more tells of an older turn, not of further parts, so it goes with
    // before_turn.
    require(belong_together(part, first) && part.offset == records.size() &&
                page.has_more == first.before_turn.has_value(),
            "Turn history snapshot changed during the read");
    std::ranges::move(page.events, std::back_inserter(records));
    require(records.size() <= first.record_count, "Turn history exceeded its record count");
    if (!part.next_offset) break;
    const std::uint64_t next_offset = *part.next_offset;
    // Each part that announces another must have brought a record and left at least one to come.
    // An empty part would repeat its own offset and fail, so the loop can't go on forever.
    require(next_offset == records.size() && next_offset > part.offset &&
                next_offset < first.record_count,
            "Turn history continuation did not advance");
    StreamReadRequest more = request_for(request, page.epoch);
    more.turn_history = turn_request();
    more.turn_history->snapshot_id = first.snapshot_id;
    more.turn_history->offset = next_offset;
    StreamPage next = read(more);
    // The cursor has to stay too: parts taken at different cursors would not be one snapshot.
    require(next.epoch == page.epoch && next.cursor == page.cursor, kRestarted);
    page = std::move(next);
  }
  require(records.size() == first.record_count, "Incomplete Turn history snapshot");
  page.events = std::move(records);
  // The result looks like a single part: offset 0 from the first one, and no next offset.
  page.turn_history = first;
  page.turn_history->next_offset.reset();
  check_records(page, request.stream_id);
  return page;
}

// The turns of which something was read, and whether that is all.
class SeenTurns {
 public:
  void add(const StreamPage& page) {
    for (const HostStreamEvent& event : page.events) {
      if (event.event == kRecord) add(event);
    }
  }

  // False while no turn was seen, so a page without turn records leads to an older one. A turn
  // whose root is still to come has no member list and isn't whole either.
  bool all_whole() const {
    return !members_.empty() && std::ranges::all_of(members_, [&](const auto& turn) {
      return turn.second && has_all(*turn.second);
    });
  }
  // Not the opposite of all_whole: a turn without a root counts there as unfinished, but here
  // nothing is known to be missing from it.
  bool lack_known_records() const {
    return std::ranges::any_of(
        members_, [&](const auto& turn) { return turn.second && !has_all(*turn.second); });
  }

 private:
  struct Members {
    std::uint64_t revision;
    std::vector<std::string> ids;
  };

  void add(const HostStreamEvent& event) {
    const Json& record = event.payload;
    const auto id = record["id"].text();
    if (!id) return;
    ids_.emplace(*id);
    const auto turn = record["turn"]["turnId"].text();
    if (!turn) return;
    // This makes an entry even for a record that isn't the root, which keeps all_whole false until
    // the root is found.
    auto& known = members_[std::string(*turn)];
    const Json* const list = record.find("turnRecordIds");
    if (*id != turn_root(*turn) || !list) return;
    Members members{record["revision"].natural().value_or(event.seq), {}};
    require(list->array(), "Invalid history Turn membership");
    for (const Json& member : elements(*list)) {
      require(member.text().has_value(), "Invalid history Turn membership");
      members.ids.emplace_back(*member.text());
    }
    require(std::ranges::count(members.ids, *id) > 0, "History Turn membership omitted its root");
    // Pages come newest first but run upward inside, so the order of arrival doesn't tell which
    // list is newer. The higher revision wins, and of equal ones the first that was added.
    if (!known || known->revision < members.revision) known = std::move(members);
  }

  bool has_all(const Members& members) const {
    return std::ranges::all_of(members.ids, [&](const auto& id) { return ids_.contains(id); });
  }

  std::set<std::string> ids_;
  std::map<std::string, std::optional<Members>> members_;
};

StreamPage read_events(const ReadStreamPage& read, const StreamReadRequest& request,
                       StreamPage page) {
  SeenTurns turns;
  turns.add(page);
  while (!turns.all_whole() && page.has_more) {
    require(!page.events.empty(), "History page did not advance");
    StreamReadRequest more = request_for(request, page.epoch);
    more.before = page.events.front().seq;
    StreamPage older = read(more);
    require(older.epoch == page.epoch, kRestarted);
    // An empty older page is accepted only as the end of history. Otherwise it must begin below
    // the number asked for, or the same page could come back endlessly.
    require(older.events.empty() ? !older.has_more : older.events.front().seq < *more.before,
            "History page did not advance");
    turns.add(older);
    // The joined page keeps the newest cursor, while has_more and truncated are those of its
    // oldest part. The newer events go behind the older ones, so the numbers keep rising.
    older.cursor = page.cursor;
    std::ranges::move(page.events, std::back_inserter(older.events));
    page = std::move(older);
  }
  // When history ends early, a record "a" whose root never came is let through, but a root that
  // lists "a" without "a" being there is a fault. On a truncated page both are.
  require(turns.all_whole() || !(turns.lack_known_records() || page.truncated),
          "The host could not provide a complete history Turn; reopen the session to retry");
  return page;
}

}  // namespace

TurnHistoryRequest turn_request(std::optional<std::uint64_t> before_turn) {
  return {.before_turn = before_turn, .max_bytes = kMostBytes};
}

StreamPage read_history_page(const ReadStreamPage& read, const StreamReadRequest& request,
                             bool knows_turns) {
  StreamPage page = read(request);
  // Nothing is checked or completed here, since the caller has to deal with the new epoch first.
  if (request.epoch && *request.epoch != page.epoch) return page;
  if (page.turn_history) return read_turn(read, request, std::move(page));
  // Only a request that continues an epoch is held to this; one without an epoch may find a host
  // that doesn't know turns.
  require(!request.epoch || !knows_turns,
          "The host stopped supporting Turn history; reopen the session to retry");
  return read_events(read, request, std::move(page));
}

}  // namespace brask
