#include "base/async/cancel.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <vector>

#include "base/async/channel.h"
#include "base/async/descriptor.h"
#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// Everything a task can wait for lets go at once when it is cancelled.
TEST(Cancel, ReachesEveryWait) {
  Channel<int> channel;
  Watched<bool> watched;
  FairMutex mutex;
  const auto held = mutex.lock();
  const auto pipe = make_pipe();
  std::array<char, 1> byte;
  const std::string more_than_fits(1 << 20, 'x');  // it takes a while to make
  const std::vector<std::function<void()>> waits = {
      [&] { sleep_for(Duration::max()); },
      [&] { channel.take(); },
      [&] { wait_for(watched.until(true)); },
      [&] { (void)mutex.lock(); },
      [&] { read_some(pipe.read.get(), byte); },
      [&] { write_all(pipe.write.get(), more_than_fits); },
      [&] { spawn([] { sleep_for(Duration::max()); }).join(); },
      [&] { within(10s, [] { sleep_for(Duration::max()); }); },
  };
  for (std::size_t wait = 0; wait < waits.size(); ++wait) {
    // The quickest of some: the machine may be busy.
    Duration quickest = Duration::max();
    for (int i = 0; i < 30 && (i < 3 || quickest > 50ms); ++i) {
      auto task = spawn(waits[wait]);
      sleep_for(5ms);
      EXPECT_FALSE(task.finished()) << wait;
      const Deadline start = Clock::now();
      task.cancel();
      EXPECT_THROW(task.join(), TaskCancelled) << wait;
      quickest = std::min<Duration>(quickest, Clock::now() - start);
    }
    EXPECT_LT(quickest, 50ms) << wait;
  }
}

TEST(Cancel, ComesBeforeWhatIsReady) {
  const CancelToken token = CancelToken().child();
  token.cancel();
  Channel<int> channel;
  channel.send(1);
  FairMutex mutex;
  {
    const UseToken use(token);
    EXPECT_THROW(channel.take(), Cancelled);
    EXPECT_THROW((void)mutex.lock(), Cancelled);
  }
  EXPECT_EQ(channel.take(), 1);
  (void)mutex.lock();  // the one that was cancelled doesn't keep it
}

TEST(Cancel, ShieldedWorkGoesOnToItsEnd) {
  Watched<bool> started, go_on;
  bool finished = false;
  {
    const auto task = spawn([&] {
      {
        const CancelShield shield;
        started.set(true);
        wait_for(go_on.until(true));
        finished = true;
      }
      sleep_for(Duration::max());
    });
    wait_for(started.until(true));
    task.cancel();
    go_on.set(true);
  }
  EXPECT_TRUE(finished);
}

TEST(CancelToken, CancelsAllBelowItAndNothingElse) {
  const CancelToken root = CancelToken().child();
  const CancelToken other = root.child();
  auto middle = std::make_optional(root.child());
  const CancelToken leaf = middle->child();
  other.cancel();
  EXPECT_FALSE(root.cancelled());
  EXPECT_FALSE(leaf.cancelled());
  // Whoever made the leaf's token may be long gone.
  middle.reset();
  root.cancel();
  EXPECT_TRUE(leaf.cancelled());
  EXPECT_TRUE(leaf.child().cancelled());
}

TEST(CancelToken, ReachesChildrenThatAreBornMeanwhile) {
  for (int round = 0; round < 500; ++round) {
    const CancelToken root = CancelToken().child();
    auto family = spawn([&root] {
      std::vector<CancelToken> tokens = {root.child()};
      while (!root.cancelled()) tokens.push_back(tokens[tokens.size() / 2].child());
      return tokens;
    });
    root.cancel();
    for (const auto& token : family.join()) ASSERT_TRUE(token.cancelled());
  }
}

TEST(Within, GivesUpAfterItsLimitAndNoOther) {
  EXPECT_EQ(within(10s, [] { return 7; }), 7);
  EXPECT_TRUE(within(10s, [] {}));
  // Work without a wait ends before a limit that has passed, any other does not.
  EXPECT_TRUE(within(-1s, [] {}));
  EXPECT_FALSE(within(0s, [] { sleep_for(1ms); }));
  // The inner limit ends the inner work, the outer one both.
  EXPECT_TRUE(within(10s, [] { EXPECT_FALSE(within(5ms, [] { sleep_for(10s); })); }));
  bool went_on = false;
  EXPECT_FALSE(within(5ms, [&] {
    within(10s, [] { sleep_for(10s); });
    went_on = true;
  }));
  EXPECT_FALSE(went_on);
  // What ended by a token of its own did not run out of time.
  const CancelToken token = CancelToken().child();
  token.cancel();
  EXPECT_THROW(within(10s,
                      [&] {
                        const UseToken use(token);
                        sleep_for(1ms);
                      }),
               Cancelled);
}

TEST(After, TakesWhateverTheClockCantHold) {
  EXPECT_EQ(after(Duration::max()), kNever);
  EXPECT_EQ(after(std::chrono::seconds::max()), kNever);
  EXPECT_EQ(after(std::chrono::hours::max()), kNever);
  const Deadline past = std::max(after(std::chrono::seconds::min()), after(-1ns));
  EXPECT_LE(past, Clock::now());
  EXPECT_GT(after(24h * 365), Clock::now() + 24h * 364);
}

}  // namespace
}  // namespace brask
