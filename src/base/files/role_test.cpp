/*
 * Checks a role on one path between two processes and between two objects in one. A waiter gets
 * the role once the holder's process is killed, and after stop() only when the holder's end step
 * has run.
 */
#include "base/files/role.h"

#include <gtest/gtest.h>

#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(OtherProcess, DISABLED_HasTheRole) {
  Role role(OtherProcess::argument());
  role.start([] { OtherProcess::report("working"); });
  // Keeps the role held until the other test kills this process, and for a minute at most.
  sleep_for(1min);
}

TEST(Role, IsTakenOverWhenItsHolderHasDied) {
  const TemporaryDirectory directory;
  const auto file = directory / "new directory" / "role";
  OtherProcess other("OtherProcess.DISABLED_HasTheRole", file);
  EXPECT_EQ(other.next_report(), "working");

  Watched<bool> works;
  Role role(file);
  role.start([&] { works.set(true); });
  // Longer than the second between two tries, so the role is refused at the start and once more
  // after it.
  sleep_for(1200ms);
  EXPECT_FALSE(works.get());
  EXPECT_FALSE(role.is_mine());
  other.kill();
  EXPECT_TRUE(within(30s, [&] { wait_for(works.until(true)); }));
  EXPECT_TRUE(role.is_mine());
}

TEST(Role, IsGivenAwayOnlyWhenAllHasEnded) {
  const TemporaryDirectory directory;
  Watched<int> connected;
  const auto connect = [&] { connected.update([](int& count) { ++count; }); };
  const auto disconnect = [&] {
    sleep_for(50ms);  // whoever was too early would be the second by now
    // If second got the role before this step had ended, its connect would have made this 2.
    EXPECT_EQ(connected.get(), 1);
    connected.update([](int& count) { --count; });
  };
  Role first(directory / "role"), second(directory / "role");
  first.start(
      [&] {
        connect();
        throw Failure("It fails later, and is connected all the same");
      },
      disconnect);
  EXPECT_TRUE(first.is_mine());
  second.start(connect, disconnect);
  EXPECT_FALSE(second.is_mine());
  EXPECT_TRUE(within(30s, [&] { wait_for(connected.until(1)); }));
  first.stop();
  EXPECT_FALSE(first.is_mine());
  // first's disconnect took the count to 0, so this 1 comes from second.
  EXPECT_TRUE(within(30s, [&] { wait_for(connected.until(1)); }));
}

}  // namespace
}  // namespace brask
