/*
 * Runs errands on a conversation whose turns the test ends by hand, and checks when run() returns,
 * with which result, and what is cancelled with it. begin() runs the errand "t" in a task of its
 * own; the list of jobs stands for background work that keeps it alive. wake() plays the end of
 * such a job, which queues a prompt for the session. Turns are counted from 1 in the order in
 * which they start.
 */
#include "chat/queues/errands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/temporary_directory.h"
#include "chat/queues/stepped_conversation.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using End = TurnResult::End;

struct ErrandsTest : testing::Test {
  const TemporaryDirectory files;
  const std::shared_ptr<SteppedConversation> chat = std::make_shared<SteppedConversation>();
  const FindConversation find{[this](auto&, auto&) { return chat; }};
  TurnQueue queue{files / "queue.json", find, EventBus(64)};
  // Declared after the queue, which it refers to and which has to outlive it.
  Errands errands{find, queue};
  Guarded<std::vector<std::string>> jobs;  // of the errand "t"

  ErrandsTest() {
    errands.connect({.expected =
                         [this](const auto& errand) {
                           return errand == "t" ? *jobs.lock() : std::vector<std::string>();
                         },
                     .stop =
                         [this](const auto& errand, bool) {
                           if (errand == "t") jobs.lock()->clear();
                         }});
  }

  Task<TurnResult> begin(const ErrandListener& listener = {}) {
    // The listener is captured by value, since the task runs on after the caller's temporary is
    // gone.
    return spawn([this, listener] {
      return errands.run(
          "s",
          {.turn_id = "t",
           .input = {"Build it"},
           .terms = {.model = "small", .permission = DaemonPermissionMode::full_access}},
          listener);
    });
  }
  // A job has ended that somebody has begun.
  void wake(const std::string& text, const std::optional<Errand>& errand) {
    BraskTurnQueuePrompt prompt{.id = text, .session_id = "s", .content = text, .mode = "queue"};
    if (errand) prompt.set_errand(*errand);
    // The prompt is queued before the job disappears from the list. The other way round, the
    // errand could find neither of them and end in between.
    queue.add(prompt);
    if (errand) jobs.lock()->clear();
    // Without this, the errand would notice the shorter list only at its next regular look.
    errands.look_again();
    queue.drain("s");
  }
};

TEST_F(ErrandsTest, EndWithTheLastOfAllThatTheyHaveBegun) {
  Watched<std::string> heard;
  const auto hear = [&](const std::string& what) {
    heard.update([&](std::string& all) { all += what + " "; });
  };
  auto errand =
      begin({.accepted = [&] { hear("accepted"); },
             .waits = [&](const TurnResult& last, const auto& all) { hear(last.text + all.at(0)); },
             .goes_on = [&] { hear("goes on"); }});
  EXPECT_TRUE(chat->turn(1).terms.is_passing);
  *jobs.lock() = {"job"};
  // The job was listed before this turn ends, or the errand would be over here. waits() then adds
  // the turn's text and the first job: "Started:" and "job".
  chat->end(1, {End::completed, "Started:"});
  wait_for(heard.until("accepted Started:job "));

  // The user's own work there is no part of it.
  wake("The user's server has ended", std::nullopt);
  EXPECT_EQ(chat->turn(2).terms.permission, std::nullopt);
  EXPECT_EQ(errands.active_in("s"), std::nullopt);
  chat->end(2, {End::completed, "Yours"});
  // Still no "goes on": the user's turn has come and gone without counting as one of the errand's.
  EXPECT_EQ(heard.get(), "accepted Started:job ");

  wake("The build has ended", errands.find("t"));
  const ConversationPrompt woken = chat->turn(3);
  EXPECT_EQ(woken.terms.permission, DaemonPermissionMode::full_access);
  // The woken prompt named no model itself; it has the terms of the errand, which were given to
  // the first turn.
  EXPECT_EQ(woken.terms.model, "small");
  EXPECT_EQ(errands.active_in("s")->id, "t");
  wait_for(heard.until("accepted Started:job goes on "));
  EXPECT_FALSE(errand.finished());
  chat->end(3, {End::failed, "It doesn't compile"});
  const TurnResult result = errand.join();
  // The outcome is that of the third turn, the errand's last, and not of the first, which
  // completed.
  EXPECT_EQ(result.end, End::failed);
  EXPECT_EQ(result.text, "It doesn't compile");
  EXPECT_FALSE(errands.tell("t", {"Go on"}));
}

TEST_F(ErrandsTest, HearWhatTheyAreToldWhileTheyWait) {
  auto errand = begin();
  *jobs.lock() = {"job"};
  chat->end(1, {End::completed, "Started"});
  // No turn is active and the job keeps the errand open, so these words become a turn of their
  // own.
  ASSERT_TRUE(errands.tell("t", {"Use the other compiler"}));
  EXPECT_EQ(chat->turn(2).input.text, "Use the other compiler");
  // Has to be empty before turn 2 ends, otherwise the errand would go on waiting for the job.
  jobs.lock()->clear();
  chat->end(2, {End::completed, "Done"});
  EXPECT_EQ(errand.join().text, "Done");
}

TEST_F(ErrandsTest, TakeAllThatTheyHaveBegunWithThem) {
  // Cancels once during the first turn, and once during a woken turn with another prompt in line
  // and a new job.
  for (const bool is_woken : {false, true}) {
    // Both rounds share one conversation, so turns are counted from those already there: the first
    // round begins turn 1, the second turns 2 and 3.
    const std::size_t before = chat->turns.get().size();
    auto errand = begin();
    chat->turn(before + 1);
    *jobs.lock() = {"job"};
    if (is_woken) {
      chat->end(before + 1, {End::completed, "Started"});
      wake("The build has ended", errands.find("t"));
      chat->turn(before + 2);
      wake("Another has ended", errands.find("t"));  // which waits for its turn
      *jobs.lock() = {"job of the second turn"};
    }
    // Dropping the task cancels run(). The checks below count on its cleanup being done by then.
    errand = {};
    EXPECT_THAT(*jobs.lock(), IsEmpty());
    EXPECT_EQ(chat->active_turn(), std::nullopt);
    EXPECT_FALSE(queue.has_prompts_of("t"));
  }
}

TEST_F(ErrandsTest, WaitInLineForABusySession) {
  const auto begin_later = [&] {
    *chat->active.lock() = "busy";
    Watched<bool> accepted;
    auto errand = begin({.accepted = [&] { accepted.set(true); }});
    // The listener refers to a local variable, so accepted() must have been called before this
    // returns. It is called once per run.
    wait_for(accepted.until(true));
    return errand;
  };
  queue.add({.id = "u", .session_id = "s", .content = "Before", .mode = "queue"});
  auto errand = begin_later();
  // The active turn "busy" isn't part of the errand, so the words line up behind its first turn
  // instead of going into that one.
  ASSERT_TRUE(errands.tell("t", {"After"}));
  EXPECT_THAT(chat->turns.get(), IsEmpty());
  chat->active.lock()->reset();
  std::size_t turns = 0;
  for (const char* text : {"Before", "Build it", "After"}) {
    queue.drain("s");
    EXPECT_EQ(chat->turn(++turns).input.text, text);
    // "Before" carries no terms; the two prompts of the errand, turns 2 and 3, carry its
    // permission.
    EXPECT_EQ(chat->turn(turns).terms.permission.has_value(), turns > 1);
    chat->end(turns, {End::completed, text});
  }
  EXPECT_EQ(errand.join().text, "After");

  // Whoever takes it out of the queue has cancelled it. It may begin again.
  errand = begin_later();
  EXPECT_TRUE(queue.cancel("t"));
  // No turn has ended and no prompt is left, so the errand reports itself as cancelled.
  EXPECT_EQ(errand.join().end, End::cancelled);
  errand = begin_later();
  chat->active.lock()->reset();
  queue.drain("s");
  // This is turn 4: the errand taken out of the queue never started one.
  chat->end(++turns, {End::completed, "Done"});
  EXPECT_EQ(errand.join().text, "Done");
}

}  // namespace
}  // namespace brask
