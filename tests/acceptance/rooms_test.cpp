// Rooms of several people with their agents.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "model_server.h"
#include "relay/test_relay.h"
#include "running_daemon.h"

namespace brask {
namespace {

using testing::HasSubstr;

// Somebody with the application.
struct Person {
  const TemporaryDirectory files = {};
  std::optional<RunningDaemon> daemon = {};

  Person() { start(); }
  void start() {
    daemon.emplace(std::map<std::string, std::string>{{"BRASK_DATA_DIR", files / "data"},
                                                      {"BRASK_HOME_DIR", files / "home"}});
  }

  std::string create(const TestRelay& relay) {
    const Json room = daemon->result("collab_create_room",
                                     {{"name", "Garden"}, {"relayUrls", JsonArray{relay.url()}}});
    return std::string(room["roomId"].text().value());
  }
  Json invite(const std::string& room) {
    return daemon->result("collab_create_invite", {{"roomId", room}})["inviteUri"];
  }
  void join(const Json& invitation, const std::string& name) {
    daemon->result("collab_join_room", {{"inviteUri", invitation}, {"displayName", name}});
  }
  Json get(const std::string& room) {
    return daemon->result("collab_get_room", {{"roomId", room}});
  }
  // Until the room is as it should be.
  Json wait(const std::string& room, const std::function<bool(const Json&)>& wanted) {
    for (int tries = 0; tries < 600; ++tries) {
      Json now = get(room);
      if (wanted(now)) return now;
      sleep_for(std::chrono::milliseconds(50));
    }
    ADD_FAILURE() << "It stays so: " << write_json(get(room));
    return {};
  }
  void wait_for_members(const std::string& room, std::uint64_t count) {
    wait(room, [&](const Json& it) {
      return it["summary"]["status"] == "active" && it["summary"]["memberCount"] == Json(count);
    });
  }
  std::string device(const std::string& room) {
    return std::string(get(room)["summary"]["localDeviceId"].text().value());
  }
  Json say(const std::string& room, const std::string& text) {
    return daemon->result("collab_send_message", {{"roomId", room}, {"bodyMarkdown", text}});
  }
  static std::vector<std::string> messages(const Json& room) {
    std::vector<std::string> all;
    for (const Json& item : *room["timeline"].array()) {
      if (const auto text = item["payload"]["data"]["bodyMarkdown"].text()) all.emplace_back(*text);
    }
    return all;
  }
  void wait_for_messages(const std::string& room, const std::vector<std::string>& wanted) {
    wait(room, [&](const Json& it) { return messages(it) == wanted; });
  }
};

TEST(Rooms, BringPeopleTogetherWithoutTheRelayReadingAWord) {
  const TestRelay relay("room_relay/room_relay.py");
  Person ann, bob, eve;
  const std::string room = ann.create(relay);
  ann.say(room, "Before anybody came");
  bob.join(ann.invite(room), "Bob");
  bob.wait_for_members(room, 2);
  ann.say(room, "Water the roses");
  bob.wait_for_messages(room, {"Before anybody came", "Water the roses"});
  bob.say(room, "I have watered the roses");
  ann.wait_for_messages(room,
                        {"Before anybody came", "Water the roses", "I have watered the roses"});

  eve.join(ann.invite(room), "Eve");
  eve.wait_for_members(room, 3);
  bob.wait_for_members(room, 3);
  eve.wait_for_messages(room,
                        {"Before anybody came", "Water the roses", "I have watered the roses"});
  const std::string device = ann.device(room);
  relay("frames", {{"device", device}});
  ann.daemon->result("collab_remove_member",
                     {{"roomId", room}, {"targetDeviceId", eve.device(room)}});
  ann.say(room, "Eve is gone, the roses stay");
  bob.wait_for_messages(room, {"Before anybody came", "Water the roses", "I have watered the roses",
                               "Eve is gone, the roses stay"});
  bob.say(room, "Good");
  ann.wait(room, [](const Json& it) { return Person::messages(it).size() == 5; });
  EXPECT_EQ(Person::messages(eve.get(room)).size(), 3U);
  // Nobody gets to read an event before he has its key, or by the old way.
  const Json said = relay("frames", {{"device", device}})["kinds"];
  ASSERT_GE(said.array()->size(), 3U);
  EXPECT_EQ(said.array()->at(0), Json("direct_signal:key_envelope"));
  EXPECT_THAT(write_json(said), HasSubstr(R"("rotate_room_auth_tag","room_event")"));
  EXPECT_EQ(relay.passed("roses") + relay.passed("Garden"), 0U);
}

TEST(Rooms, LoseNothingWhenTheRelayAndTheDaemonDie) {
  const TestRelay relay("room_relay/room_relay.py");
  Person ann, bob;
  const std::string room = ann.create(relay);
  bob.join(ann.invite(room), "Bob");
  bob.wait_for_members(room, 2);
  relay("rest");
  ann.wait(room, [](const Json& it) { return it["connection"]["connected"] == Json(false); });
  for (const char* text : {"one", "two", "three"}) ann.say(room, text);
  ::kill(ann.daemon->id(), SIGKILL);
  ann.start();
  relay("wake");
  bob.wait_for_messages(room, {"one", "two", "three"});
  // The one who leaves says so first.
  bob.daemon->result("collab_leave_room", {{"roomId", room}});
  EXPECT_EQ(bob.get(room)["summary"]["status"], Json("left"));
  EXPECT_THAT(write_json(bob.daemon->answer(
                  bob.daemon->call("collab_connect_room", {{"roomId", room}}))["error"]),
              HasSubstr("cannot connect to a room the host has left"));
  bob.daemon->result("collab_delete_room", {{"roomId", room}});
  EXPECT_EQ(bob.daemon->result("collab_list_rooms"), Json(JsonArray()));
}

}  // namespace
}  // namespace brask
