/*
 * Checks who may answer a question, how long its deadline holds and that no question outlives its
 * ask(). Because ask() blocks, the tests run it in tasks and play the user from outside. The
 * helpers return once revision() has changed, when the question can be found; joining the task
 * then gives the outcome.
 */
#include "agent/user_questions.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/failure_of.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

class UserQuestionsTest : public testing::Test {
 protected:
  // Asks in session "s", shown in "a" and "b" as well; returns once it is pending.
  Task<UserQuestions::Outcome> ask(const std::string& tool_id, Deadline deadline = kNever) {
    // Taken before the task starts, or the change could come before anybody listens and the wait
    // below would hang.
    auto changes = questions.revision().changes();
    auto task = spawn([this, tool_id, deadline] {
      return questions.ask({.tool_id = tool_id,
                            .session_id = "s",
                            .model_round_id = "r",
                            .questions = {{"responseDeadlineMs", 1}}},
                           {{"a", "turn"}, {"b", {}}, {"b", {}}}, deadline);
    });
    wait_for(changes);
    return task;
  }

  UserQuestions questions;
};

TEST_F(UserQuestionsTest, EverySessionThatShowsAQuestionMayAnswerIt) {
  auto first = ask("t1");
  auto second = ask("t2");
  // Session "b" was named twice for each question, yet two questions count as 2 there and not as
  // 4.
  EXPECT_EQ(questions.counts(), (std::map<std::string, std::size_t>{{"a", 2}, {"b", 2}, {"s", 2}}));
  const auto shown = questions.pending("a");
  ASSERT_EQ(shown.size(), 2u);
  EXPECT_EQ(shown[0].tool_id, "t1");
  EXPECT_EQ(shown[0].session_id, "a");
  EXPECT_EQ(shown[0].dialog_turn_id, "turn");
  EXPECT_EQ(shown[0].model_round_id, std::nullopt);
  EXPECT_NE(shown[0].questions.find("responseHostNowMs"), nullptr);

  // Session "x" doesn't show the question and so can't cancel it. Below, the id alone is enough,
  // as only one question fits it.
  EXPECT_FALSE(questions.cancel({"t1", "x"}));
  EXPECT_TRUE(questions.answer({"t1"}, 7));
  EXPECT_EQ(std::get<Json>(first.join()), Json(7));
  EXPECT_TRUE(questions.cancel({"t2", "b"}));
  EXPECT_TRUE(std::holds_alternative<UserQuestions::Withdrawn>(second.join()));
  // Both questions have ended, so nobody waits for these any more.
  EXPECT_FALSE(questions.answer({"t2"}, 7));
  EXPECT_FALSE(questions.cancel({"t2"}));
}

TEST_F(UserQuestionsTest, TheDeadlineHoldsUntilTheUserBegins) {
  auto unseen = ask("t1", after(20ms));
  EXPECT_TRUE(std::holds_alternative<UserQuestions::TimedOut>(unseen.join()));
  EXPECT_TRUE(questions.pending("s").empty());

  // He has begun by the time that it runs out.
  Watched<bool> begun;
  // The deadline has passed from the outset. The announcement still comes before ask() looks at
  // it, so the user has begun in time. Beginning again from "s" must do no harm.
  auto late = spawn([&] {
    return questions.ask(
        {.tool_id = "t2", .session_id = "s", .questions = {{"responseDeadlineMs", 1}}},
        {{"a", "turn"}}, Clock::now(), [&](const PendingUserQuestion&) {
          questions.start_interaction({"t2", "a"});
          questions.start_interaction({"t2", "s"});
          begun.set(true);
        });
  });
  wait_for(begun.until(true));
  EXPECT_EQ(questions.pending("s")[0].questions["responseDeadlineMs"], Json());
  // Index 1 means that 20 ms went by while the question was still open.
  EXPECT_EQ(wait_any(late.end(), at(after(20ms))).index(), 1u);
  questions.answer({"t2"}, "late");
  EXPECT_EQ(std::get<Json>(late.join()), Json("late"));
}

TEST_F(UserQuestionsTest, AnAnswerAtTheLastMomentIsNotLost) {
  for (int round = 0; round < 3000; ++round) {
    const Deadline deadline = after(150us);
    const std::string name = std::to_string(round);
    auto asked = ask(name, deadline);
    // Sweeps the answer over the 100 microseconds from the deadline on: round 0 answers right at
    // it, round 250 comes 50 microseconds later. That way some rounds may hit the gap between
    // timeout and removal.
    const Deadline answered = deadline + round % 100 * 1us;
    // Spins, because a sleep would be too coarse for steps of one microsecond.
    while (Clock::now() < answered) {
    }
    const bool taken = questions.answer({name}, 7);
    // Both sides have to agree: if answer() returned true, ask() must return the answer, and if it
    // returned false, a timeout.
    ASSERT_EQ(std::holds_alternative<Json>(asked.join()), taken);
  }
}

TEST_F(UserQuestionsTest, AQuestionGoesWithWhoeverAsked) {
  auto asked = ask("t");
  EXPECT_EQ(questions.pending("s").size(), 1u);
  // Dropping the task has to end the ask() inside it, for the next line expects the question gone
  // without any further wait.
  asked = {};
  EXPECT_TRUE(questions.pending("s").empty());
}

// Some services number the calls of each chat anew, or even those of each reply.
TEST(UserQuestionsOfOneId, AreAnsweredInTheSessionThatIsNamed) {
  UserQuestions questions;
  const auto ask = [&](const std::string& session) {
    auto changes = questions.revision().changes();
    auto asking = spawn([&, session] {
      return std::get<Json>(questions.ask({.tool_id = "call_0", .session_id = session}));
    });
    wait_for(changes);
    return asking;
  };
  auto first = ask("s1"), other = ask("s2"), second = ask("s1");
  // Three open questions come from "call_0", so without a session it isn't clear which is meant.
  EXPECT_NE(failure_of([&] { questions.answer({"call_0"}, "whose?"); }), "");
  EXPECT_TRUE(questions.answer({"call_0", "s2"}, "other"));
  EXPECT_TRUE(questions.answer({"call_0", "s1"}, "first"));
  // Must not reach the second question of "s1", which is still open and has the same call id.
  EXPECT_FALSE(questions.answer({"call_0", "s1"}, "a double click"));
  // The second question was given a name of its own, so the id to answer with is read from
  // pending(); call_id still holds what the service sent.
  const PendingUserQuestion last = questions.pending("s1").at(0);
  EXPECT_EQ(last.call_id, "call_0");
  EXPECT_TRUE(questions.answer({last.tool_id, "s1"}, "second"));
  EXPECT_EQ(first.join(), "first");
  EXPECT_EQ(other.join(), "other");
  EXPECT_EQ(second.join(), "second");
}

}  // namespace
}  // namespace brask
