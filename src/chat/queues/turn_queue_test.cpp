/*
 * Runs queues on a queue.json in a temporary directory against a scripted conversation, and checks
 * which prompts start, in which order, and what the file says afterwards. A prompt starts in
 * drain(), or at once in enqueue() when the conversation is free; take_over() names the sessions
 * that its caller then has to drain. Several TurnQueue objects on one file act as several
 * processes, and destroying one acts as its death. A turn ends when a test clears chat->active,
 * and what waits starts only with a later call on a queue.
 */
#include "chat/queues/turn_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <functional>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/async/watched.h"
#include "base/files/temporary_directory.h"
#include "chat/queues/scripted_conversation.h"
#include "sessions/place/work_place.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct TurnQueueTest : testing::Test {
  const TemporaryDirectory files;
  const std::shared_ptr<ScriptedConversation> chat = std::make_shared<ScriptedConversation>();
  TurnQueue queue{files / "data" / "queue.json",
                  FindConversation([this](auto&, auto&) { return chat; }), EventBus(64)};

  TurnQueueTest() {
    // The queue is built before its directory exists, so this has to come before the first
    // enqueue(), which writes there. Both prompts are still pending when a test begins.
    std::filesystem::create_directory(files / "data");
    for (const char* text : {"one", "two"}) {
      queue.enqueue({.id = text, .session_id = "s", .content = text, .mode = "queue"});
    }
  }
  // As another process has it.
  std::unique_ptr<TurnQueue> another() {
    return std::make_unique<TurnQueue>(files / "data" / "queue.json",
                                       FindConversation([this](auto&, auto&) { return chat; }),
                                       EventBus(64));
  }
  // Clearing active alone starts nothing. One call starts at most one prompt, since the
  // conversation is busy again after it.
  void end_turn() {
    chat->active.reset();
    queue.drain("s");
  }
};

TEST_F(TurnQueueTest, GoesOnWhenTheDiskFailedAfterAStart) {
  // The directory vanishes after the prompt was marked as starting and before its end state can be
  // saved. A plain file in its place makes that write fail.
  chat->on_start = [&] {
    std::filesystem::rename(files / "data", files / "away");
    std::ofstream(files / "data") << "no directory";
  };
  end_turn();
  std::filesystem::remove(files / "data");
  std::filesystem::rename(files / "away", files / "data");
  chat->on_start = [] {};
  // The queue has to know by now that "one" has started, though the file couldn't be told.
  // Otherwise this would start it a second time instead of "two".
  end_turn();
  EXPECT_THAT(chat->started, ElementsAre("one", "two"));
  for (const auto& prompt : queue.list("s")) EXPECT_EQ(prompt.status, "dispatched");
}

// Nobody else would start them. A limit for the size of files stands in for a full disk.
TEST_F(TurnQueueTest, LooksAgainAtPromptsForWhichTheDiskHadNoRoom) {
  rlimit before{};
  ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &before), 0);
  // Only the soft limit is lowered, so that it can be raised again below. Ten bytes are too few
  // for the queue's file.
  const rlimit little{.rlim_cur = 10, .rlim_max = before.rlim_max};
  // By default this signal ends the process. Ignored, it lets the write fail with an error that
  // the queue can throw.
  const auto handler = ::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &little);
  EXPECT_THROW(end_turn(), std::exception);
  ::setrlimit(RLIMIT_FSIZE, &before);
  ::signal(SIGXFSZ, handler);
  // The failed drain has left the session to be looked at again, and it is named although this
  // same queue keeps its prompts. After a drain that worked, the list is empty.
  EXPECT_THAT(queue.take_over(), ElementsAre("s"));
  queue.drain("s");
  EXPECT_THAT(chat->started, ElementsAre("one"));
  EXPECT_THAT(queue.take_over(), IsEmpty());
}

TEST_F(TurnQueueTest, KeepsWhatCantReachItsMachineInItsOrder) {
  // An unreachable machine is no failure of the prompt: it stays pending at its place with the
  // reason, and "two" doesn't overtake it. The reason goes once the prompt has started.
  chat->on_start = [] { throw MachineUnreachable("box doesn't answer"); };
  end_turn();
  const auto waiting = queue.list("s");
  ASSERT_EQ(waiting.size(), 2);
  EXPECT_EQ(waiting[0].status, "pending");
  EXPECT_EQ(waiting[0].reason, "box doesn't answer");
  chat->on_start = [] {};
  end_turn();
  end_turn();
  EXPECT_THAT(chat->started, ElementsAre("one", "two"));
  EXPECT_EQ(queue.list("s")[0].reason, std::nullopt);
}

// A process has died, and nobody knows how far it had got with them.
TEST_F(TurnQueueTest, StartsWhatADeadProcessHasLeftAndNothingTwice) {
  SavedDocument<BraskTurnQueueFile> file(files / "data" / "queue.json");
  // Writes the state that a process leaves when it dies in the middle of a start, for both
  // prompts.
  file.change([](BraskTurnQueueFile& all) {
    for (BraskTurnQueuePrompt& it : all.prompts) it.status = "dispatching";
  });
  // The conversation knows of "one" only, and that decides below: what it has taken becomes
  // dispatched, what it hasn't becomes pending again.
  chat->taken = {"one"};
  const auto statuses = [&] {
    std::string all;
    for (const auto& prompt : queue.list("s")) all += prompt.status + " ";
    return all;
  };
  {
    // A shared lock on this file says that some process is still starting prompts. While it is
    // held, recover() can't tell a dead start from a living one and changes nothing. The block
    // ends before the second recover() so that the lock is gone.
    const auto alive =
        FileLock::acquire(files / "data" / "queue.json.starts", FileLockMode::shared);
    queue.recover();
    EXPECT_EQ(statuses(), "dispatching dispatching ");
  }
  queue.recover();
  EXPECT_EQ(statuses(), "dispatched pending ");
  end_turn();
  EXPECT_THAT(chat->started, ElementsAre("two"));
}

TEST_F(TurnQueueTest, TakesOverOnlyWhatNobodyKeeps) {
  auto first = another(), second = another(), third = another();
  first->enqueue({.id = "three", .session_id = "t", .content = "three", .mode = "queue"});
  EXPECT_THAT(second->take_over(), IsEmpty());
  first.reset();
  // Taking over makes second the new keeper, which is why third gets nothing until second is gone
  // as well.
  EXPECT_THAT(second->take_over(), ElementsAre("t"));
  EXPECT_THAT(third->take_over(), IsEmpty());
  second.reset();
  EXPECT_THAT(third->take_over(), ElementsAre("t"));
}

TEST_F(TurnQueueTest, GoesOnWithTurnsThatADeadProcessHadStartedAndNotBegun) {
  const Json image = {{"type", "input_image"}, {"image_url", "data:,"}};
  auto first = another(), second = another();
  // With the conversation free, enqueue() starts the prompt at once. So "three" and "four" have
  // both started before their process dies.
  chat->active.reset();
  first->enqueue({.id = "three", .session_id = "t", .content = "three", .mode = "queue"});
  chat->active.reset();
  first->enqueue({.id = "four", .session_id = "t", .content = "four", .mode = "queue"});
  chat->active.reset();
  EXPECT_THAT(second->take_over(), IsEmpty());
  first.reset();
  // An entry gives the words, the images and the id of the turn they came from. Only "four" is
  // left, so it starts twice in all, the second time with its image, and "three" doesn't.
  chat->left = {{"four", {image}, "four"}};
  EXPECT_THAT(second->take_over(), ElementsAre("t"));
  second->drain("t");
  EXPECT_THAT(chat->started, ElementsAre("three", "four", "four"));
  EXPECT_THAT(chat->images, ElementsAre(image));
  EXPECT_THAT(second->take_over(), IsEmpty());
}

// The session keeps the words itself, until it has time for them.
TEST_F(TurnQueueTest, BringsToLifeWhatABusySessionHadAccepted) {
  auto first = another(), second = another();
  chat->active = "first";
  first->note_accepted("t", "first");  // which has begun
  first->note_accepted("t", "later", {}, {.model = "large"});
  // A note only remembers that the session has accepted something. It isn't a prompt, so the user
  // isn't shown it.
  EXPECT_THAT(first->list("t"), IsEmpty());
  first->enqueue({.id = "sorted",
                  .session_id = "t",
                  .content = "sorted",
                  .mode = "queue",
                  .item = DialogQueueItem()});
  // Whoever awaited the result dies with first, so this prompt must not start later. It is missing
  // from what has started below.
  BraskTurnQueuePrompt awaited{.id = "lost", .session_id = "t", .content = "lost", .mode = "queue"};
  awaited.set_errand({.id = "e", .is_awaited = true});  // by a process that will be gone
  first->add(awaited);
  first->drain("t");
  EXPECT_THAT(second->take_over(), IsEmpty());
  first.reset();
  chat->active.reset();
  // Matches the note "later" by its id. These words were accepted before "sorted" was enqueued and
  // so start first.
  chat->left = {{"Then paint it", {}, "later"}};
  EXPECT_THAT(second->take_over(), ElementsAre("t"));
  second->drain("t");
  chat->active.reset();
  second->drain("t");
  EXPECT_THAT(chat->started, ElementsAre("Then paint it", "sorted")) << "as they were said";

  // A turn that is over leaves no note.
  chat->active = "busy";
  second->note_accepted("t", "last");
  chat->active.reset();
  second->drain("t");
  EXPECT_FALSE(second->has("last"));
}

// It was said before, and nobody has looked yet whether anything is left.
TEST_F(TurnQueueTest, GoesOnWithWhatIsLeftBeforeAnythingNew) {
  const BraskTurnQueuePrompt next{
      .id = "next", .session_id = "t", .content = "next", .mode = "queue"};
  BraskTurnQueuePrompt sorted = next;
  sorted.item = DialogQueueItem();
  // Both kinds of prompt, with an item and without, have to let the left words go first. Neither
  // round calls take_over(): enqueue() itself must look for what is left.
  const std::function<void(TurnQueue&)> ways[] = {[&](TurnQueue& it) { it.enqueue(next); },
                                                  [&](TurnQueue& it) { it.enqueue(sorted); }};
  for (const auto& say : ways) {
    auto first = another(), second = another();
    chat->active = "words";  // has just begun
    first->note_accepted("t", "words");
    first.reset();
    chat->active.reset();
    chat->left = {{"left", {}, "words"}};
    say(*second);
    EXPECT_THAT(chat->started, ElementsAre("left"));
    chat->active.reset();
    second->drain("t");
    // Empties the list for the next round, as forget() does with the session, since both rounds
    // use the same ids.
    EXPECT_THAT(std::exchange(chat->started, {}), ElementsAre("left", "next"));
    second->forget("t");
  }
}

// Otherwise what is said now would come first, or in between.
TEST_F(TurnQueueTest, WaitsForWhoeverBeginsWithWhatIsLeft) {
  auto first = another(), second = another();
  chat->active = "busy";
  first->note_accepted("t", "words");
  first.reset();
  chat->active.reset();
  chat->left = {{"left", {}, "words"}};
  second->take_over();
  Watched<bool> begins;
  std::atomic<bool> has_begun = false;
  // The pause keeps the start open long enough for the other queue to come in. If
  // go_on_with_left() didn't wait for it, has_begun would still be false when it returns.
  chat->on_start = [&] {
    begins.set(true);
    sleep_for(std::chrono::milliseconds(50));
    has_begun = true;
  };
  const Task<> starts = spawn([&] { second->drain("t"); });
  wait_for(begins.until(std::identity()));
  another()->go_on_with_left("t");
  EXPECT_TRUE(has_begun);
}

TEST_F(TurnQueueTest, ShowsWhatItCantBringToLife) {
  auto first = another(), second = another();
  chat->active = "busy";
  first->note_accepted("t", "words");
  first.reset();
  chat->active.reset();
  chat->left = {{"Paint it", {}, "words"}};
  // Unlike an unreachable machine this is a final failure. The note then turns into a prompt that
  // the user can see, with the words and the reason, and a second take_over() doesn't add another.
  chat->on_start = [] { throw Failure("The project is gone"); };
  EXPECT_THAT(second->take_over(), ElementsAre("t"));
  second->drain("t");
  second->take_over();
  const auto shown = second->list("t");
  ASSERT_EQ(shown.size(), 1);
  EXPECT_EQ(shown[0].content, "Paint it");
  EXPECT_EQ(shown[0].reason, "The project is gone");
}

// These didn't say who keeps a prompt, and the user may have forgotten it long ago.
TEST_F(TurnQueueTest, LeavesWhatEarlierVersionsHaveLeftUntilTheUserGoesOn) {
  SavedDocument<BraskTurnQueueFile>(files / "data" / "queue.json")
      .change([](BraskTurnQueueFile& all) {
        // Written straight into the file, the prompt has no keeper, as enqueue() would have given
        // it one.
        all.prompts.push_back({.id = "old", .session_id = "o", .content = "old", .mode = "queue"});
      });
  const auto now = another();
  EXPECT_THAT(now->take_over(), IsEmpty());
  EXPECT_EQ(now->list("o")[0].status, "pending");
  // A scheduled run that comes into the chat isn't the user.
  chat->active.reset();
  now->add({.id = "run", .session_id = "o", .content = "run", .mode = "queue", .errand = "run"});
  // The first round starts "run". The second finds the conversation free and still must not start
  // "old".
  for (int turn = 0; turn < 2; ++turn) {
    now->drain("o");
    chat->active.reset();
  }
  EXPECT_THAT(chat->started, ElementsAre("run"));
  // This comes from the user and wakes the session: "old" starts first, and "new" waits behind it
  // for the next turn.
  now->enqueue({.id = "new", .session_id = "o", .content = "new", .mode = "queue"});
  EXPECT_THAT(chat->started, ElementsAre("run", "old"));
}

// Nobody else has told its machine to call when it answers.
TEST_F(TurnQueueTest, TriesAMachineAgainForWhoeverHasDiedWaitingForIt) {
  auto first = another(), second = another();
  chat->active.reset();
  chat->on_start = [] { throw MachineUnreachable("box doesn't answer"); };
  first->add({.id = "three", .session_id = "t", .content = "three", .mode = "queue"});
  first->drain("t");
  // Read through the other queue, which shows that the reason is in the shared file.
  EXPECT_EQ(second->list("t")[0].reason, "box doesn't answer");
  first.reset();
  EXPECT_THAT(second->take_over(), ElementsAre("t"));
}

// Which goes on with them at its end, if it lives that long.
TEST_F(TurnQueueTest, LetsPromptsWaitForATurnInAnotherProcess) {
  // A busy conversation leaves the prompt pending, and neither drain() nor enqueue() throws.
  chat->on_start = [] { throw ConversationBusy("It works"); };
  end_turn();
  EXPECT_EQ(queue.enqueue({.id = "three", .session_id = "t", .content = "three"}).status,
            "pending");
  EXPECT_THAT(queue.take_over(), ElementsAre("s", "t"));
  chat->on_start = [] {};
  for (int turn = 0; turn < 2; ++turn) end_turn();
  EXPECT_THAT(chat->started, ElementsAre("one", "two"));
  // Only "s" was drained, so "three" still waits in "t".
  EXPECT_THAT(queue.take_over(), ElementsAre("t"));
}

// At each start of the daemon it is read.
TEST_F(TurnQueueTest, StartsAnewWhereSomethingElseLies) {
  const std::filesystem::path file = files / "data" / "queue.json";
  // In turn: a byte that can't be UTF-8, a directory in the file's place and a link that leads to
  // itself. Each must be read as an empty queue and then give way to a new file.
  const std::function<void()> damages[] = {
      [&] { std::ofstream(file) << "{\"prompts\": [\xff]}"; },
      [&] { std::filesystem::create_directory(file); },
      [&] { std::filesystem::create_symlink("queue.json", file); }};
  for (const auto& damage : damages) {
    std::filesystem::remove_all(file);
    damage();
    queue.recover();
    EXPECT_THAT(queue.list("s"), IsEmpty());
    queue.enqueue({.id = "new", .session_id = "s", .content = "new", .mode = "queue"});
    EXPECT_EQ(queue.list("s").size(), 1);
  }
}

TEST_F(TurnQueueTest, SaysWhenTheUserHasWrittenWhatHadToWait) {
  const auto written_at = [&](bool waits, std::optional<std::string> origin) {
    chat->active.reset();
    if (waits) chat->active = "another";
    // Each call starts one more prompt, so the number of those started makes a new id every time.
    const std::string id = std::to_string(chat->started.size());
    queue.enqueue({.id = id,
                   .session_id = "t",
                   .content = id,
                   .mode = "queue",
                   .created_at = "1970-01-01T00:00:01.5Z",
                   .origin = std::move(origin)});
    chat->active.reset();
    queue.drain("t");
    EXPECT_EQ(chat->started.back(), id);
    return chat->written_at;
  };
  // The time of writing is passed on in milliseconds, 1.5 s as 1500, and only for a user's prompt
  // that had to wait. One that starts at once and a job's note give 0.
  EXPECT_EQ(written_at(true, {}), 1500);
  EXPECT_EQ(written_at(false, {}), 0);
  EXPECT_EQ(written_at(true, std::string(kJobOrigin)), 0);
}

// Else the turn would begin in a session that is deleted already.
TEST_F(TurnQueueTest, IsHeldOnlyWhenNothingIsBeingStarted) {
  Task<> forgetting;
  std::atomic<bool> forgotten = false;
  // forget() is asked for from another thread in the middle of a start. hold() has to block it
  // there, and the pause gives it time to get through if it didn't.
  chat->on_start = [&] {
    forgetting = spawn([&] {
      const auto held = queue.hold("s");
      queue.forget("s");
      forgotten = true;
    });
    sleep_for(std::chrono::milliseconds(30));
    EXPECT_FALSE(forgotten);
  };
  end_turn();
  // Without the join, "two" could start before the session is forgotten.
  forgetting.join();
  end_turn();
  EXPECT_THAT(chat->started, ElementsAre("one"));
  EXPECT_THAT(queue.list("s"), IsEmpty());
}

}  // namespace
}  // namespace brask
