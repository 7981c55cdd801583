/*
 * Gathers what is shown of a room: its summary, members, topics and the latest part of its
 * timeline. room_detail calls the other functions and adds the sync vector. The results are copies
 * that don't follow later changes. TimelineItem::of makes an item from an event whose payload is
 * already at hand, while list_timeline reads items from the database.
 */
#include "rooms/store/room_view.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/sqlite/columns.h"
#include "base/time/wall_clock.h"
#include "rooms/store/room_sync.h"

namespace brask {

template struct RecordCode<RoomSummaryView>;
template struct RecordCode<TimelineItem>;
template struct RecordCode<RoomDetailView>;
template struct RecordCode<MemberRecord>;

namespace {

JsonArray list_topics(RoomJournal& room) {
  // Events without a thread count as 'main' in the grouping and in the lookup alike. When several
  // share the latest hlc, the greatest event_id wins, which is also the last in list_timeline's
  // order.
  Query rows(room.database,
             "SELECT thread, count, latest, (SELECT event_id FROM events WHERE hlc = latest "
             "AND COALESCE(thread_id, 'main') = thread ORDER BY event_id DESC LIMIT 1) "
             "FROM (SELECT COALESCE(thread_id, 'main') AS thread, COUNT(*) AS count, "
             "MAX(hlc) AS latest FROM events WHERE kind = 'chat.message' GROUP BY thread) "
             "ORDER BY latest DESC");
  return all_rows(rows, [](Query& row) {
    return Json{{"threadId", row.text(0)},
                {"messageCount", at_least(0, row.integer(1))},
                {"latestHlc", row.text(2)},
                {"latestEventId", row.text(3)}};
  });
}

}  // namespace

TimelineItem TimelineItem::of(const SignedRoomEnvelope& envelope, const RoomEventPayload& payload) {
  return {.event_id = envelope.event_id,
          .room_id = envelope.room_id,
          .epoch = envelope.epoch,
          .sender_device_id = envelope.sender_device_id,
          .sender_seq = envelope.sender_seq,
          .hlc = envelope.hlc,
          .kind = payload.kind,
          .thread_id = payload.thread_id(),
          .schema_version = payload.schema_version,
          .payload = payload,
          .degraded = !payload.is_understood(),
          .received_at = unix_seconds()};
}

RoomSummaryView room_summary(RoomJournal& room) {
  return {.meta = room.meta(),
          .member_count = at_least(
              0, room.database.number("SELECT COUNT(*) FROM members WHERE active = 1").value_or(0)),
          .local_device_id = room.device_id()};
}

std::vector<TimelineItem> list_timeline(RoomJournal& room, const std::optional<std::string>& thread,
                                        std::uint64_t limit) {
  constexpr std::uint64_t kMost = 500;
  std::string sql =
      "SELECT decrypted_payload_json, " + columns_of<TimelineItem>() + " FROM events ";
  if (thread) {
    sql += *thread == kMainThread ? "WHERE thread_id IS NULL OR thread_id = ?2 "
                                  : "WHERE thread_id = ?2 ";
  } else {
    // The thread is bound as ?2 in each case, so this one has to mention it too. It is NULL here,
    // which lets every row through.
    sql += "WHERE ?2 IS NULL ";
  }
  std::vector<TimelineItem> items;
  // Newest first, so that LIMIT cuts off the old events; the reversal below then puts the oldest
  // first. A limit of 0 becomes 1, and 9000 becomes 500.
  for (Query row(room.database, sql + "ORDER BY hlc DESC, event_id DESC LIMIT ?1",
                 std::clamp<std::uint64_t>(limit, 1, kMost), thread);
       row.next();) {
    auto item = read_row<TimelineItem>(row, 1);
    item.schema_version = std::max(item.schema_version, 1U);
    // An event whose payload is absent or unreadable stays in the list, with a placeholder of the
    // same kind and version. That version has to be raised to 1 before the placeholder takes it
    // over.
    item.payload = column_as<std::optional<RoomEventPayload>>(row, 0).value_or(
        RoomEventPayload{item.schema_version, item.kind, {{"degraded", true}}});
    item.degraded = !item.payload.is_understood();
    items.push_back(std::move(item));
  }
  std::ranges::reverse(items);
  return items;
}

RoomDetailView room_detail(RoomJournal& room, const std::optional<std::string>& thread,
                           std::uint64_t limit) {
  RoomDetailView detail{.summary = room_summary(room),
                        .members = room.members(),
                        .topics = list_topics(room),
                        .timeline = list_timeline(room, thread, limit),
                        .sync_vector = sync_vector(room)};
  for (MemberRecord& member : detail.members) {
    // This device's own agents come from local_agents(), whatever its member record says.
    if (member.device_id == room.device_id()) member.mounted_agents = room.local_agents();
  }
  return detail;
}

}  // namespace brask
