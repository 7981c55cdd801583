/*
 * Sends numbered values through two channels while the tasks that carry them are cancelled at
 * random, then counts where each number ended up. Producers send every value to the channel and to
 * the broadcast. The main thread stops them, joins the producers and carriers, and only then ends
 * the listener and drains both channels.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

#include "base/async/broadcast.h"
#include "base/async/channel.h"
#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// Values travel from producers through carriers, who are cancelled or run out of
// time at any moment, to the end. Each arrives once, and listeners account for all.
TEST(Async, LosesNothingDoublesNothingAndNeverSticksUnderLoad) {
  constexpr int kProducers = 4;
  Channel<int> sent, arrived;
  const Broadcast<int> news(32);
  FairMutex narrow;
  Watched<bool> stop;
  std::atomic<int> next = 0;

  auto listener = spawn([&, receiver = news.subscribe()]() mutable {
    std::uint64_t heard = 0;
    for (;;) {
      const auto received = wait_for(receiver);
      if (const auto* lagged = std::get_if<Broadcast<int>::Lagged>(&received)) {
        heard += lagged->lost;
      } else if (*std::get<0>(received) < 0) {
        return heard;
      } else {
        ++heard;
      }
    }
  });

  TaskGroup<> producers;
  for (int i = 0; i < kProducers; ++i) {
    producers.spawn([&] {
      while (!stop.get()) {
        for (int burst = 0; burst < 20; ++burst) {
          const int value = next++;
          sent.send(value);
          news.send(value);
        }
        sleep_for(200us);
      }
    });
  }
  const auto carry = [&](bool one_by_one) {
    for (;;) {
      // Index 0 is the stop, 1 a value, 2 the timeout, which just starts another round.
      auto won = wait_any(stop.until(true), sent, at(after(1ms)));
      if (won.index() == 0) return;
      if (won.index() == 2) continue;
      arrived.send(**std::get_if<1>(&won));
      if (!one_by_one) continue;
      const auto held = narrow.lock();
      // No wait lies between taking and sending on, so a cancel can't strike while a value is in
      // hand.
      if (const auto value = sent.try_take()) arrived.send(**value);
    }
  };
  std::mt19937 random(3);
  std::vector<Task<>> carriers(12);
  for (const Deadline end = after(1s); Clock::now() < end;) {
    // Dropping the one that was there cancels it.
    carriers[random() % carriers.size()] = spawn([&, kind = random() % 4] {
      if (kind == 0) {
        within(500us, [&] { carry(true); });
      } else {
        carry(kind == 1);
      }
    });
    sleep_for(random() % 300 * 1us);
  }
  stop.set(true);
  EXPECT_TRUE(within(60s, [&] {
    while (!producers.empty()) wait_for(producers.next()).join();
    for (auto& carrier : carriers) {
      if (carrier) carrier.join();
    }
    // The producers are done, so this comes after every value and `next` is final.
    news.send(-1);
    EXPECT_EQ(listener.join(), static_cast<std::uint64_t>(next));
  }));

  // Entry n counts how often n turned up. Values no carrier fetched are still in `sent`, so both
  // channels are drained; 0 would be a lost value, 2 a doubled one.
  std::vector<int> times(static_cast<std::size_t>(next));
  for (auto* channel : {&sent, &arrived}) {
    channel->close();
    while (const auto value = channel->take()) ++times[static_cast<std::size_t>(*value)];
  }
  EXPECT_EQ(std::ranges::count(times, 1), next);
}

}  // namespace
}  // namespace brask
