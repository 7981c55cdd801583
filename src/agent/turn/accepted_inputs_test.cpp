/*
 * Plays several processes within one: each AcceptedInputs object has its own file and lock, so
 * destroying one stands for a process that has ended. The tests work in temporary session
 * directories and look at what other objects or the static methods can still find there.
 */
#include "agent/turn/accepted_inputs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <atomic>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(AcceptedInputs, AreLeftByThoseWhoAreGone) {
  const TemporaryDirectory session;
  std::vector<std::string> taken;
  const auto take_back = [&](std::string_view turn, bool keeps = true) {
    return AcceptedInputs::take_back(session.path(), turn, [&](const TurnInput& input) {
      if (keeps) taken.push_back(input.text);
      return keeps;
    });
  };
  std::optional<AcceptedInputs> first(session.path());
  first->add({"Hello", {}, "t1"});
  first->add({"Again", {}, "t2"});
  EXPECT_TRUE(AcceptedInputs::keeps(session.path(), "t1"));
  // `first` still holds the lock of its file, so t2 is found but not handed over.
  EXPECT_FALSE(take_back("t2")) << "it will get to it";
  first.reset();
  EXPECT_FALSE(take_back("t3"));
  EXPECT_FALSE(take_back("t2", false));
  EXPECT_TRUE(take_back("t2"));
  EXPECT_FALSE(take_back("t2"));
  EXPECT_EQ(std::exchange(taken, {}), std::vector<std::string>{"Again"});

  // Somebody else is to have it.
  AcceptedInputs(session.path()).take_left([](const TurnInput&) { return false; });
  // t1 was refused just above, so it is offered again. t2 isn't, since a line in the file tells
  // that it was taken.
  AcceptedInputs(session.path()).take_left([&](const TurnInput& input) {
    taken.push_back(input.text);
    return true;
  });
  EXPECT_EQ(taken, std::vector<std::string>{"Hello"});
  EXPECT_FALSE(AcceptedInputs::keeps(session.path(), "t1"));
}

// Devices show these as the user's words.
TEST(AcceptedInputs, TellWhatTheUserHasSaidForLaterTurns) {
  const TemporaryDirectory session;
  AcceptedInputs inputs(session.path());
  inputs.add({.text = "A job has ended", .turn_id = "t1", .is_news = true});
  inputs.add({.text = "Not so", .turn_id = "t2", .steers = true});
  inputs.add({.text = "Hello", .turn_id = "t3"});
  inputs.add({.text = "Think", .turn_id = "t4"});
  inputs.begin("t4");
  // Each of the others fails one condition: t1 is news, t2 steers, t4 has begun.
  const auto told = AcceptedInputs::turns(session.path());
  ASSERT_EQ(told.size(), 1);
  EXPECT_EQ(told[0].text, "Hello");
}

TEST(AcceptedInputs, AreNotTakenFromWhoIsJustWritingThem) {
  const TemporaryDirectory session;
  std::atomic<bool> is_over = false;
  const Task<> other = spawn([&] {
    // Adds nothing, so it only sweeps up files that it can lock. That may hit the moment between
    // creating and locking a file, which add() has to survive.
    AcceptedInputs theirs(session.path());
    while (!is_over) theirs.take_left([](const TurnInput&) { return true; });
  });
  std::size_t kept = 0;
  constexpr std::size_t kTurns = 300;
  for (std::size_t turn = 0; turn < kTurns; ++turn) {
    AcceptedInputs mine(session.path());
    mine.add({"Hello", {}, "t"});
    sleep_for(std::chrono::milliseconds(1));
    // Adds 1 in each round while `mine` is alive. A single input swept away would leave the sum
    // below 300.
    kept += AcceptedInputs::keeps(session.path(), "t");
    mine.remove("t");
  }
  is_over = true;
  EXPECT_EQ(kept, kTurns);
}

// A limit for the size of files stands in for a full disk.
TEST(AcceptedInputs, AreKeptAlsoAfterOneThatFoundNoRoom) {
  const TemporaryDirectory session;
  std::optional<AcceptedInputs> first(session.path());
  first->add({"Hello", {}, "t1"});
  rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  // Going over the limit sends SIGXFSZ, which would end the test process. When it is ignored, the
  // write fails with an error instead. The line of t1 fits into 1000 bytes, the one with 5000
  // characters doesn't.
  const auto handler = ::signal(SIGXFSZ, SIG_IGN);
  const rlimit little{1000, before.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &little);
  std::string refusal;
  try {
    first->add({std::string(5000, 'x'), {}, "t2"});
  } catch (const Failure& error) {
    refusal = error.what();
  }
  ::setrlimit(RLIMIT_FSIZE, &before);
  ::signal(SIGXFSZ, handler);
  EXPECT_THAT(refusal, testing::EndsWith(": File too large"));
  first->add({"Again", {}, "t3"});
  first.reset();

  std::vector<std::string> taken;
  AcceptedInputs(session.path()).take_left([&](const TurnInput& input) {
    taken.push_back(input.text);
    return true;
  });
  // "Again" can be read because the written part of t2 was cut off before. Otherwise both would
  // share one broken line.
  EXPECT_THAT(taken, testing::ElementsAre("Hello", "Again"));
}

}  // namespace
}  // namespace brask
