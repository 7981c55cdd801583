#include "chat/queues/dialog_queue.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "chat/queues/scripted_conversation.h"
#include "sessions/place/work_place.h"

namespace brask {
namespace {

TEST(DialogQueue, KeepsInSightWhatCantReachItsMachine) {
  const auto chat = std::make_shared<ScriptedConversation>();
  DialogQueue queue(FindConversation([&](auto&, auto&) { return chat; }), EventBus(64));
  for (const char* turn : {"one", "two"}) {
    queue.submit("s", {{.turn_id = turn}, {.turn_id = turn, .input = {turn}}});
  }
  const auto waiting = [&] {
    std::string all;
    const Json now = queue.list("s");
    for (const Json& it : *now["items"].array()) {
      all += std::string(*it["turnId"].text()) + " " + std::string(*it["status"].text()) + ", ";
    }
    return all;
  };
  chat->on_start = [&] {
    EXPECT_EQ(waiting(), "one queued, two queued, ");
    throw MachineUnreachable("box doesn't answer");
  };
  chat->active.reset();
  queue.drain("s");
  EXPECT_EQ(waiting(), "one blocked, two queued, ");
  EXPECT_EQ(queue.get("s", "one")["receipt"]["reason"], "box doesn't answer");

  chat->on_start = [] {};
  queue.drain("s");
  EXPECT_EQ(waiting(), "two queued, ");
  EXPECT_EQ(queue.get("s", "one")["receipt"]["status"], "started");
  EXPECT_EQ(queue.get("s", "one")["receipt"]["reason"], Json());
}

// The disk may be full, for example.
TEST(DialogQueue, TriesOnlyOneMessageWhenItCantRun) {
  const auto chat = std::make_shared<ScriptedConversation>();
  DialogQueue queue(FindConversation([&](auto&, auto&) { return chat; }), EventBus(64));
  for (const char* turn : {"one", "two", "three"}) {
    queue.submit("s", {{.turn_id = turn}, {.turn_id = turn, .input = {turn}}});
  }
  chat->on_start = [] { throw Failure("No space left on device"); };
  chat->active.reset();
  queue.drain("s");
  EXPECT_EQ(queue.list("s")["used"], 2);
  EXPECT_EQ(queue.get("s", "one")["receipt"]["reason"], "No space left on device");
  chat->on_start = [] {};
  queue.drain("s");
  EXPECT_EQ(chat->started, std::vector<std::string>{"two"});
}

// Nobody else would start it.
TEST(DialogQueue, StartsWhatComesInTheMomentWhenATurnEnds) {
  struct EndingConversation : ScriptedConversation {
    std::function<void()> on_end;
    std::optional<std::string> active_turn() const override {
      const auto turn = active;
      if (turn == "first") on_end();
      return turn;
    }
  };
  const auto chat = std::make_shared<EndingConversation>();
  DialogQueue queue(FindConversation([&](auto&, auto&) { return chat; }), EventBus(64));
  Task<> draining;
  chat->on_end = [&] {
    chat->active.reset();
    draining = spawn([&] { queue.drain("s"); });
    sleep_for(std::chrono::milliseconds(30));
  };
  queue.submit("s", {{.turn_id = "one"}, {.turn_id = "one", .input = {"one"}}});
  draining.join();
  EXPECT_EQ(chat->started, std::vector<std::string>{"one"});
}

}  // namespace
}  // namespace brask
