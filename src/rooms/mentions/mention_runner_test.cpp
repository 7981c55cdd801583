#include "rooms/mentions/mention_runner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rooms/messages/mounted_agents.h"
#include "rooms/messages/room_devices.h"

namespace brask {
namespace {

// Anybody in a room can ask more than a machine can work on at once.
TEST(MentionRunner, AnswersAFloodBitByBit) {
  constexpr int kQuestions = 40;
  RoomDevice ann;
  const std::string room = ann.found("Garden");
  const std::string cat = ann.id().substr(0, 8) + ":cat";
  mount_agent(
      ann.rooms, room,
      {.assistant_id = "cat", .display_name = "Cat", .access_tier = RoomAccessTier::read_only}, {});
  for (int i = 0; i < kQuestions; ++i) {
    post_message(ann.rooms, room,
                 {.thread_id = std::to_string(i),
                  .body_markdown = "Mouse?",
                  .mentions = {{.room_agent_id = cat}}},
                 true);
  }
  const auto count = [&](const char* status) {
    return ann.rooms.in(room, [&](RoomJournal& it) {
      return it.database.number("SELECT COUNT(*) FROM mention_jobs WHERE status = ?", status);
    });
  };
  Watched<int> answered{0};
  std::atomic<std::int64_t> most = 0;
  MentionRunner runner(
      {.rooms = ann.rooms,
       .events = EventBus(1000),
       .is_owner_online = [] { return true; },
       .keep_owner_online = [] {},
       .answer =
           [&](const MentionInvocation&) {
             most = std::max<std::int64_t>(most, count("running").value_or(0));
             return std::string("Purr");
           },
       .posted = [&](const TimelineItem&) { answered.update([](int& number) { ++number; }); }});
  runner.dispatch(room);
  wait_for(answered.until([](int number) { return number == kQuestions; }));
  EXPECT_LE(most, 20);
  EXPECT_EQ(count("completed"), kQuestions);
  runner.close();
}

}  // namespace
}  // namespace brask
