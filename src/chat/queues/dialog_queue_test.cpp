/*
 * Drives the turn queue against a scripted conversation and checks what it starts, in which order,
 * and what stays behind. A test submits prompts while a turn is active, then clears that turn and
 * drains the queue, which starts the next prompt. The queue's state lies in a file of the
 * temporary directory, so a second daemon on the same directory sees what the first one has
 * queued.
 */
#include <gtest/gtest.h>

#include <mutex>
#include <utility>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/temporary_directory.h"
#include "chat/queues/scripted_conversation.h"
#include "chat/queues/turn_queue.h"
#include "sessions/place/work_place.h"

namespace brask {
namespace {

// A daemon. Several may share the file.
struct Daemon {
  Daemon(const TemporaryDirectory& files, const std::shared_ptr<ScriptedConversation>& chat)
      : turns(files / "queue.json", FindConversation([chat](auto&, auto&) { return chat; }),
              EventBus(64)) {}

  void submit(const std::string& turn) {
    turns.enqueue({.id = turn,
                   .session_id = "s",
                   .content = turn,
                   .mode = "queue",
                   .item = DialogQueueItem{.turn_id = turn}});
  }
  // One string for order and status together, such as "one blocked, two queued, " with the
  // trailing comma. Prompts without a dialog item don't show up here.
  std::string waiting() {
    std::string all;
    const Json now = turns.sorted("s");
    for (const Json& it : *now["items"].array()) {
      all += std::string(*it["turnId"].text()) + " " + std::string(*it["status"].text()) + ", ";
    }
    return all;
  }

  TurnQueue turns;
};

struct DialogQueueTest : testing::Test {
  const TemporaryDirectory files;
  const std::shared_ptr<ScriptedConversation> chat = std::make_shared<ScriptedConversation>();
  // Declared last because it is built from the two members above, and so destroyed before them.
  std::optional<Daemon> daemon{std::in_place, files, chat};

  void end_turn() {
    // The active turn has to go first: a drain that still finds one would start nothing.
    chat->active.reset();
    daemon->turns.drain("s");
  }
};

// Its machine may be out of reach, or the disk full: what comes behind it would fare no better.
TEST_F(DialogQueueTest, KeepsInSightWhatCantRunAndTriesItAgain) {
  for (const char* turn : {"one", "two"}) daemon->submit(turn);
  const std::function<void()> obstacles[] = {[] { throw MachineUnreachable("box doesn't answer"); },
                                             [] { throw Failure("box doesn't answer"); }};
  for (const auto& obstacle : obstacles) {
    chat->on_start = [&] {
      // The prompt is still first in the list while its start is being tried. Four characters are
      // compared, so its status at that moment is left open.
      EXPECT_EQ(daemon->waiting().substr(0, 4), "one ");
      obstacle();
    };
    end_turn();
    // "two" stays queued: the drain stops at the prompt that failed instead of passing over it.
    // The second obstacle runs because the next drain tries the blocked one again.
    EXPECT_EQ(daemon->waiting(), "one blocked, two queued, ");
    EXPECT_EQ(daemon->turns.sorted("s", "one")["receipt"]["reason"], "box doesn't answer");
  }
  EXPECT_EQ(daemon->turns.take_over(), std::set<std::string>{"s"});
  chat->on_start = [] {};
  end_turn();
  EXPECT_EQ(daemon->waiting(), "two queued, ");
  EXPECT_EQ(daemon->turns.sorted("s", "one")["receipt"]["status"], "started");
  // The reason of the earlier failure is gone once the start succeeds.
  EXPECT_EQ(daemon->turns.sorted("s", "one")["receipt"]["reason"], Json());
}

TEST_F(DialogQueueTest, OutlivesTheDaemonInItsOrder) {
  // Has no dialog item, so it stands in list() and not in sorted(), and starts last though it was
  // added first.
  daemon->turns.add({.id = "note", .session_id = "s", .content = "note", .mode = "queue"});
  for (const char* turn : {"one", "two", "three"}) daemon->submit(turn);
  daemon->turns.reorder("s", "three", "one", {});
  Daemon other(files, chat);
  EXPECT_EQ(other.waiting(), "three queued, one queued, two queued, ");
  EXPECT_EQ(other.turns.list("s").size(), 1);  // each stands in one list
  daemon.reset();
  EXPECT_EQ(other.turns.take_over(), std::set<std::string>{"s"});
  // Four prompts wait and one drain starts one of them, so the active turn is cleared before each.
  for (int turn = 0; turn < 4; ++turn) {
    chat->active.reset();
    other.turns.drain("s");
  }
  EXPECT_EQ(chat->started, (std::vector<std::string>{"three", "one", "two", "note"}));
}

TEST_F(DialogQueueTest, StopsOnlyTheTurnThatTheUserMeant) {
  for (const char* turn : {"one", "two"}) daemon->submit(turn);
  // The last argument names the turn to be stopped. It isn't the active one, so nothing is
  // cancelled, yet "two" still moves to the front.
  daemon->turns.set_mode("two", "queue", true, "an older one");
  EXPECT_EQ(chat->cancelled, std::vector<std::string>());
  EXPECT_EQ(daemon->waiting(), "two queued, one queued, ");
  daemon->turns.set_mode("one", "queue", true, "first");
  EXPECT_EQ(chat->cancelled, std::vector<std::string>{"first"});
}

// Nobody else would start it.
TEST_F(DialogQueueTest, StartsWhatComesInTheMomentWhenATurnEnds) {
  struct EndingConversation : ScriptedConversation {
    std::function<void()> on_end;
    mutable std::mutex alone;
    void start(ConversationPrompt prompt) override {
      const std::lock_guard turn(alone);
      ScriptedConversation::start(std::move(prompt));
    }
    std::optional<std::string> active_turn() const override {
      // The lock is released before on_end() runs. Otherwise the drain spawned there would be held
      // up at this lock for the whole sleep, and the moment under test wouldn't arise.
      const auto turn = [&] {
        const std::lock_guard now(alone);
        return active;
      }();
      if (turn == "first") on_end();
      // Still says "first", though on_end() has cleared it: submit() gets an answer that is
      // already out of date.
      return turn;
    }
  };
  const auto ending = std::make_shared<EndingConversation>();
  Daemon now(files, ending);
  Task<> draining;
  ending->on_end = [&] {
    ending->active.reset();
    draining = spawn([&] { now.turns.drain("s"); });
    // Gives the other drain time to run while submit() still waits for its answer.
    sleep_for(std::chrono::milliseconds(30));
  };
  now.submit("one");
  draining.join();
  // Started exactly once: neither forgotten by both drains nor begun by each.
  EXPECT_EQ(ending->started, std::vector<std::string>{"one"});
}

}  // namespace
}  // namespace brask
