#include "rooms/mentions/mention_runner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "rooms/mentions/mention_prompt.h"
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

TEST(MentionPrompt, TellsNobodyWhatWasSaidBeforeHim) {
  RoomDevice ann, bob, eve;
  const std::string room = ann.found("Garden");
  bob.join(ann, room, "Bob");
  post_message(ann.rooms, room, {.body_markdown = "The key is under the stone"}, true);
  eve.join(ann, room, "Eve", false);
  post_message(ann.rooms, room, {.body_markdown = "Welcome, Eve"}, true);
  const auto asked_by = [&](const RoomDevice& device) {
    return TriggeredMention{.room_id = room,
                            .event_id = "question",
                            .sender_device_id = device.id(),
                            .body_markdown = "Where is the key?",
                            .agent = {.room_agent_id = "cat"},
                            .epoch = 2};
  };
  EXPECT_THAT(mention_prompt(ann.rooms, asked_by(bob)), testing::HasSubstr("under the stone"));
  const std::string prompt = mention_prompt(ann.rooms, asked_by(eve));
  EXPECT_THAT(prompt, testing::HasSubstr("Welcome, Eve"));
  EXPECT_THAT(prompt, testing::Not(testing::HasSubstr("under the stone")));
  EXPECT_EQ(agent_session(ann.rooms, asked_by(bob)), agent_session(ann.rooms, asked_by(ann)));
  EXPECT_NE(agent_session(ann.rooms, asked_by(bob)), agent_session(ann.rooms, asked_by(eve)));
}

}  // namespace
}  // namespace brask
