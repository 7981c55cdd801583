// A room as the application shows it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "rooms/protocol/room_clock.h"
#include "rooms/store/room_journal.h"

namespace brask {

struct RoomSummaryView {
  RoomMetaRecord meta;
  std::uint64_t member_count = 0;
  std::string local_device_id;

  static void fields(auto& f, auto& it) {
    f("roomId", it.meta.room_id);
    f("name", it.meta.name);
    f("description", it.meta.description);
    f("projectSlug", it.meta.project_slug, null_when_absent);
    f("currentEpoch", it.meta.current_epoch);
    f("status", it.meta.status);
    f("relayUrls", it.meta.relay_urls);
    f("gitCollab", it.meta.git_collab, null_when_absent);
    f("memberCount", it.member_count);
    f("localDeviceId", it.local_device_id);
    f("createdAt", it.meta.created_at);
    f("updatedAt", it.meta.updated_at);
  }
};

struct TimelineItem {
  std::string event_id;
  std::string room_id;
  std::uint64_t epoch = 0;
  std::string sender_device_id;
  std::uint64_t sender_seq = 0;
  std::string hlc;
  std::string kind;
  std::optional<std::string> thread_id;
  std::uint32_t schema_version = 1;
  RoomEventPayload payload;
  bool degraded = false;  // a newer version has sent it, which means more by it
  std::int64_t received_at = 0;

  // Of an event that has just come.
  static TimelineItem of(const SignedRoomEnvelope& envelope, const RoomEventPayload& payload);

  static void fields(auto& f, auto& it) {
    f("eventId", it.event_id);
    f("roomId", it.room_id);
    f("epoch", it.epoch);
    f("senderDeviceId", it.sender_device_id);
    f("senderSeq", it.sender_seq);
    f("hlc", it.hlc);
    f("kind", it.kind);
    f("threadId", it.thread_id, null_when_absent);
    f("schemaVersion", it.schema_version);
    f("payload", it.payload);
    f("degraded", it.degraded);
    f("receivedAt", it.received_at);
  }
  // Of the table with all events, but for their payload.
  static void columns(auto& f, auto& it) { as_in_json(f, it, {{"payload", ""}, {"degraded", ""}}); }
};

// Messages that belong to no thread are in this one.
inline constexpr std::string_view kMainThread = "main";

struct RoomDetailView {
  RoomSummaryView summary;
  std::vector<MemberRecord> members;
  Json topics;  // each with how many messages it has, and its latest event
  std::vector<TimelineItem> timeline;
  SyncVector sync_vector;

  static void fields(auto& f, auto& it) {
    f("summary", it.summary);
    f("members", it.members);
    f("topics", it.topics);
    f("timeline", it.timeline);
    f("syncVector", it.sync_vector);
  }
};

RoomSummaryView room_summary(RoomJournal& room);

// The latest events of a thread, or of all, oldest first: 1 to 500 of them.
std::vector<TimelineItem> list_timeline(RoomJournal& room, const std::optional<std::string>& thread,
                                        std::uint64_t limit);

RoomDetailView room_detail(RoomJournal& room, const std::optional<std::string>& thread,
                           std::uint64_t limit);

}  // namespace brask
