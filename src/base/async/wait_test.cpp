#include "base/async/wait.h"

#include <gtest/gtest.h>

#include "base/async/channel.h"
#include "base/async/descriptor.h"
#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "base/async/ticker.h"
#include "base/async/watched.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(WaitAny, LooksInTheOrderWrittenAndTakesFromTheWinnerOnly) {
  Channel<int> first, second;
  first.send(1);
  second.send(2);
  EXPECT_EQ(wait_any(first, second).index(), 0u);
  EXPECT_EQ(second.size(), 1u);
  const auto won = wait_any(first, second, at(Clock::now()));
  EXPECT_EQ(std::get<1>(won), 2);
  EXPECT_EQ(wait_any(first, second, at(after(5ms))).index(), 2u);
  second.close();
  EXPECT_EQ(std::get<1>(wait_any(first, second)), std::nullopt);
}

TEST(WaitAny, WakesForWhateverComesFirst) {
  Channel<int> values;
  Watched<int> watched;
  const auto pipe = make_pipe();
  const auto wait = [&] {
    return wait_any(values, watched.until([](int now) { return now > 3; }),
                    ready::to_read(pipe.read.get()), at(after(10s)))
        .index();
  };
  const std::vector<std::function<void()>> causes = {
      [&] { values.send(1); },
      [&] {
        watched.set(2);
        watched.set(4);
      },
      [&] { write_all(pipe.write.get(), "x"); },
  };
  for (std::size_t cause = 0; cause < causes.size(); ++cause) {
    const auto task = spawn([&] {
      sleep_for(5ms);
      causes[cause]();
    });
    EXPECT_EQ(wait(), cause);
    watched.set(0);
  }
}

// Everything a task can wait for lets go at once when it is cancelled.
TEST(Cancel, ReachesEveryWait) {
  Channel<int> channel;
  Watched<bool> watched;
  FairMutex mutex;
  const auto held = mutex.lock();
  const auto pipe = make_pipe();
  std::array<char, 1> byte;
  const std::vector<std::function<void()>> waits = {
      [&] { sleep_for(Duration::max()); },
      [&] { channel.take(); },
      [&] { wait_for(watched.until(true)); },
      [&] { (void)mutex.lock(); },
      [&] { read_some(pipe.read.get(), byte); },
      [&] { write_all(pipe.write.get(), std::string(1 << 20, 'x')); },
      [&] { spawn([] { sleep_for(Duration::max()); }).join(); },
      [&] { within(10s, [] { sleep_for(Duration::max()); }); },
  };
  for (std::size_t wait = 0; wait < waits.size(); ++wait) {
    auto task = spawn(waits[wait]);
    sleep_for(10ms);
    EXPECT_FALSE(task.finished()) << wait;
    const Deadline start = Clock::now();
    task.cancel();
    EXPECT_THROW(task.join(), TaskCancelled) << wait;
    EXPECT_LT(Clock::now() - start, 1s) << wait;
  }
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

TEST(Within, GivesUpAfterItsLimitAndNoOther) {
  EXPECT_EQ(within(10s, [] { return 7; }), 7);
  EXPECT_TRUE(within(10s, [] {}));
  EXPECT_FALSE(within(0s, [] { sleep_for(1ms); }));
  // The inner limit ends the inner work, the outer one both.
  EXPECT_TRUE(within(10s, [] { EXPECT_FALSE(within(5ms, [] { sleep_for(10s); })); }));
  bool went_on = false;
  EXPECT_FALSE(within(5ms, [&] {
    within(10s, [] { sleep_for(10s); });
    went_on = true;
  }));
  EXPECT_FALSE(went_on);
}

TEST(Ticker, DoesNotPileUpAfterAStall) {
  Ticker ticker(40ms);
  EXPECT_FALSE(ticker.try_take());
  sleep_for(130ms);
  EXPECT_TRUE(ticker.try_take());
  EXPECT_FALSE(ticker.try_take());
  const Deadline start = Clock::now();
  wait_for(ticker);
  EXPECT_GE(Clock::now() - start, 30ms);
}

}  // namespace
}  // namespace brask
