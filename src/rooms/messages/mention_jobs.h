// Mention jobs: what the agents of this device owe to those who have mentioned them. Whoever works
// on one has a lease, so that a job goes on elsewhere when its worker has died.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/record.h"
#include "rooms/store/room_view.h"
#include "rooms/store/rooms.h"

namespace brask {

struct TriggeredMention {
  std::string room_id;
  std::string event_id;
  std::optional<std::string> thread_id;
  std::string sender_device_id;
  std::string sender_display_name;
  SenderRole sender_role{};
  std::optional<std::string> sender_agent_id;
  std::string body_markdown;
  MountedAgentInfo agent;
  RoomAccessTier effective_tier{};
  std::uint64_t epoch = 0;
  std::int64_t grant_version = 0;

  std::string thread_key() const { return thread_id.value_or(std::string(kMainThread)); }

  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id, required);
    f("eventId", it.event_id, required);
    f("threadId", it.thread_id, null_when_absent);
    f("senderDeviceId", it.sender_device_id, required);
    f("senderDisplayName", it.sender_display_name, required);
    f("senderRole", it.sender_role, required);
    f("senderAgentId", it.sender_agent_id, null_when_absent);
    f("bodyMarkdown", it.body_markdown, required);
    f("agent", it.agent, required);
    f("effectiveTier", it.effective_tier, required);
    f("epoch", it.epoch, required);
    f("grantVersion", it.grant_version, required);
  }
};

// Within the change that stores a message: makes a job for each agent of this device that it
// mentions, and that may answer, be it only beside its owner. Gives how many may do so now.
std::size_t trigger_mentions(RoomJournal& room, const SignedRoomEnvelope& envelope,
                             const ChatMessagePayload& message, bool owner_online);

// The epoch in which an agent posts its answer to what it was asked in an older one. All who could
// read the question and are still in the room have its key, and nobody else. Where there is no such
// key, the answer becomes a request in the present epoch to ask again.
std::uint64_t address_answer(RoomJournal& room, std::uint64_t asked_in, ChatMessagePayload& answer);

struct MentionLease {
  TriggeredMention mention;
  std::string claim;
  bool owner_online = false;  // when the work began, which may then be finished
};

// All throw RoomError. The oldest job that may be done now; those that have to wait until their
// owner is there stay as they are.
std::optional<MentionLease> claim_mention(Rooms& rooms, const std::string& room_id,
                                          bool owner_online);
// Within somebody's change: ends what an agent owes, or all of them, since their owner wants that.
// Whoever has asked hears it. Gives how much it was.
std::size_t revoke_mentions(RoomJournal& room, const std::optional<std::string>& room_agent_id);
// When the next lease of anybody ends, in seconds since 1970.
std::optional<std::int64_t> next_lease_end(RoomJournal& room);

// Keeps the job for another while. Gives the agent's project, which may be none. Throws when the
// agent may no longer answer.
std::string renew_lease(Rooms& rooms, const MentionLease& lease);

// Posts the answer and ends the job, both or neither.
TimelineItem commit_mention_reply(Rooms& rooms, const MentionLease& lease, const std::string& body,
                                  const std::string& display_name,
                                  std::string_view status = "completed");
// "completed", "failed" or "revoked".
void end_lease(Rooms& rooms, const MentionLease& lease, std::string_view status);

// The session in which the agent answers in that thread: always the same for those who have come
// in the same epoch. Others may not know what was said in it.
std::string agent_session(Rooms& rooms, const TriggeredMention& mention);

}  // namespace brask
