/*
 * Puts wait_any() and wait_for() to the test with channels, watched values, pipes, deadlines and
 * hand-made sources, while tasks on other threads cause the wakes. A lost wake would show as a
 * hang or as the deadline winning, a wrong order of looks as a wrong index or letter. Some cases
 * depend on when a change lands relative to a look, so their pauses and loops are part of the
 * check.
 */
#include "base/async/wait.h"

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <functional>
#include <memory>
#include <vector>

#include "base/async/channel.h"
#include "base/async/descriptor.h"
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
  // The moment is ready as well, but second is written before it and wins with its 2.
  const auto won = wait_any(first, second, at(Clock::now()));
  EXPECT_EQ(std::get<1>(won), 2);
  EXPECT_EQ(wait_any(first, second, at(after(5ms))).index(), 2u);
  second.close();
  // A closed, drained channel counts as ready: what it gives is an empty optional, which is not
  // the same as having nothing to take.
  EXPECT_EQ(std::get<1>(wait_any(first, second)), std::nullopt);
}

// Also after a sleep, whatever did the waking.
TEST(WaitAny, LooksInTheOrderWrittenOnEveryWake) {
  struct Source {
    char name;
    std::string& looks;
    const Signal& signal;
    const std::atomic<bool>& is_ready;
    std::optional<char> try_take() const {
      looks += name;
      return is_ready ? std::make_optional(name) : std::nullopt;
    }
    Wake wake() const { return {.signal = &signal}; }
  };
  std::string looks;
  Signal signals[3];
  std::atomic<bool> never = false, soon = false;
  const auto waiting = spawn([&] {
    wait_any(Source{'a', looks, signals[0], never}, Source{'b', looks, signals[1], soon},
             Source{'c', looks, signals[2], never});
  });
  for (int i = 0; i < 300; ++i) {
    signals[i % 3].notify();
    sleep_for(10us);
  }
  // Changed before the notify, and announced on c's signal rather than b's own: the wake must
  // still lead to a look from a onwards.
  soon = true;
  signals[2].notify();
  wait_for(waiting.end());
  // Looks that find nothing add "abc", and the winning one stops at b. The number of wakes varies,
  // so whole rounds are put in front until the length is reached: "ab", "abcab", "abcabcab".
  std::string expected = "ab";
  while (expected.size() < looks.size()) expected = "abc" + expected;
  EXPECT_EQ(looks, expected);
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
        // 2 wakes the wait without satisfying it, so it has to go back to sleep and still hear of
        // the 4.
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
    // A 4 left over from cause 1 would win over the pipe in cause 2. The pipe comes last because
    // its byte is never read and would stay ready.
    watched.set(0);
  }
}

// Whoever has heard of the change may drop the source while it is still notifying.
TEST(Wait, SourcesMayGoAsSoonAsTheyHaveFired) {
  Channel<Watched<int>*> questions;
  const auto answering = spawn([&] {
    while (const auto question = questions.take()) (*question)->set(1);
  });
  for (int i = 0; i < 5'000; ++i) {
    const auto question = std::make_unique<Watched<int>>();
    questions.send(question.get());
    // Odd rounds spin until the value shows, so the wait succeeds at its first look and the source
    // can be destroyed while set() is still in notify().
    while (i % 2 && question->get() == 0) {
    }
    wait_for(question->until(1));
  }
  questions.close();
}

// A look at one source may have to wait for a moment; what happens to the others
// meanwhile still counts.
TEST(Wait, HearsWhatHappensDuringAWaitInsideIt) {
  Watched<int> looks;
  Watched<bool> done;
  struct Slow {
    Watched<int>& looks;
    std::optional<std::monostate> try_take() const {
      looks.update([](int& count) { ++count; });
      // By the second look the signals are already listed. done is set during this pause, after
      // its own look has failed, so only the remembered wake can end the wait.
      sleep_for(10ms);
      return std::nullopt;
    }
    Wake wake() const { return {}; }
  };
  const auto other = spawn([&] {
    wait_for(looks.until(2));  // the last one before it sleeps
    done.set(true);
  });
  EXPECT_TRUE(within(10s, [&] { wait_any(done.until(true), Slow{looks}); }));
}

// What has woken a thread out of poll() must not keep it awake from then on.
TEST(Wait, SleepsAgainAfterAWake) {
  const auto pipe = make_pipe();
  Watched<bool> woken;
  const auto other = spawn([&] {
    sleep_for(20ms);
    woken.set(true);
  });
  wait_any(woken.until(true), ready::to_read(pipe.read.get()));
  // Time spent asleep doesn't count here. A bell left ringing would make both waits below spin for
  // their 100 ms each, far above the limit of 20 ms.
  const auto processor_time = [] {
    timespec now;
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
  };
  const auto before = processor_time();
  wait_any(ready::to_read(pipe.read.get()), at(after(100ms)));
  wait_any(ready::to_read(pipe.read.get()), at(after(100ms)));
  EXPECT_LT(processor_time() - before, 20ms);
}

TEST(Wait, NoneOfACrowdIsForgotten) {
  constexpr int kCrowd = 300;
  Watched<int> round, seen;
  TaskGroup<> crowd;
  for (int i = 0; i < kCrowd; ++i) {
    crowd.spawn([&] {
      for (int last = 0; last < 10;) {
        last = wait_for(round.until([last](int now) { return now > last; }));
        seen.update([](int& count) { ++count; });
      }
    });
  }
  for (int i = 1; i <= 10; ++i) {
    round.set(i);
    // No new round starts before all have counted this one, 600 after the second, so nobody can
    // skip a value and the exact number is reached.
    wait_for(seen.until(i * kCrowd));
  }
}

TEST(Ticker, GivesOneBeatAfterAStallAndTheNextAPeriodLater) {
  Ticker ticker(20ms);
  const Deadline start = Clock::now();
  wait_for(ticker);
  // A little under the period, since the ticker began counting just before start was read.
  EXPECT_GE(Clock::now() - start, 19ms);
  sleep_for(70ms);
  const Deadline late = Clock::now();
  EXPECT_TRUE(ticker.try_take());
  wait_for(ticker);
  // The late beat set the next one a full period after late; a piled-up beat would have been ready
  // at once.
  EXPECT_GE(Clock::now() - late, 20ms);
}

}  // namespace
}  // namespace brask
