/*
 * Checks who may hold a FileLock together, within one process and between two. For a second
 * process, OtherProcess runs a test of this file by its name; these are DISABLED_ so that an
 * ordinary run leaves them out. The two sides keep in step by the reports that the other process
 * sends.
 */
#include "base/files/file_lock.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

TEST(FileLock, OnlySharedLocksGetAlong) {
  const TemporaryDirectory directory;
  const auto path = directory / "lock";
  constexpr auto shared = FileLockMode::shared, exclusive = FileLockMode::exclusive;
  for (const auto first : {shared, exclusive}) {
    for (const auto second : {shared, exclusive}) {
      // Dropped at the end of each round, so every pair of modes begins with a free file.
      const auto held = FileLock::acquire(path, first);
      EXPECT_EQ(FileLock::try_acquire(path, second).has_value(),
                first == shared && second == shared);
    }
  }
  EXPECT_TRUE(FileLock::try_acquire(path));
}

TEST(FileLock, WaitingEndsWithTheOtherHolderOrACancel) {
  const TemporaryDirectory directory;
  const auto path = directory / "lock";
  std::optional held = FileLock::acquire(path);
  // The lock is still held, so only the cancel can end this wait.
  EXPECT_FALSE(within(20ms, [&] { (void)FileLock::acquire(path); }));

  auto waiting = spawn([&] { return FileLock::acquire(path); });
  sleep_for(20ms);
  EXPECT_FALSE(waiting.finished());
  // Has to come before the join, which would otherwise wait for a lock that this task holds
  // itself.
  held.reset();
  held = waiting.join();
  EXPECT_FALSE(FileLock::try_acquire(path));
}

// Adds to the size of a file in steps that only a lock makes one.
void count_up(const std::filesystem::path& directory) {
  for (int i = 0; i < 200; ++i) {
    const auto lock = FileLock::acquire(directory / "lock");
    const auto size = std::filesystem::file_size(directory / "count");
    // Widens the gap between reading the size and setting it, so that without exclusion a step
    // would soon be lost.
    sleep_for(20us);
    std::filesystem::resize_file(directory / "count", size + 1);
  }
}

// Other users of the machine could keep us waiting for ever.
TEST(FileLock, CanBeHeldOnlyByThoseWhoMayWriteTheFile) {
  const TemporaryDirectory directory;
  const mode_t old = ::umask(0);
  // The file is made with 0622 less the mask, then whoever may write may also read. With 002 that
  // leaves 0620, and the group's 020 shifted by one adds 040: 0660. With 027 nobody else may
  // write, so it stays 0600.
  for (const auto& [mask, mode] : {std::pair(022, 0600), {002, 0660}, {027, 0600}, {0, 0666}}) {
    const auto file = directory / std::to_string(mask);
    ::umask(static_cast<mode_t>(mask));
    const FileLock lock = FileLock::acquire(file);
    EXPECT_EQ(static_cast<int>(std::filesystem::status(file).permissions()), mode) << mask;
  }
  ::umask(old);
}

TEST(OtherProcess, DISABLED_CountsUp) {
  OtherProcess::report("ready");
  count_up(OtherProcess::argument());
  OtherProcess::report("done");
}

TEST(FileLock, IsNeverHeldByTwoProcesses) {
  const TemporaryDirectory directory;
  // count_up() asks for the size of this file, which throws if it is missing.
  std::ofstream(directory / "count").close();
  OtherProcess other("OtherProcess.DISABLED_CountsUp", directory.path());
  EXPECT_EQ(other.next_report(), "ready");
  count_up(directory.path());
  EXPECT_EQ(other.next_report(), "done");
  // 200 steps from each process; a lost one would make it fewer.
  EXPECT_EQ(std::filesystem::file_size(directory / "count"), 400u);
}

TEST(OtherProcess, DISABLED_LocksAndStartsAChild) {
  const auto lock = FileLock::acquire(OtherProcess::argument());
  char program[] = "/bin/sleep", time[] = "600";
  char* arguments[] = {program, time, nullptr};
  pid_t child;
  ASSERT_EQ(::posix_spawn(&child, program, nullptr, nullptr, arguments, nullptr), 0);
  OtherProcess::report(std::to_string(child));
  // Keeps the lock until the other side kills this process.
  sleep_for(1h);
}

TEST(FileLock, IsFreeAtOnceWhenItsHolderDiesAndAChildLivesOn) {
  const TemporaryDirectory directory;
  const auto path = directory / "lock";
  OtherProcess other("OtherProcess.DISABLED_LocksAndStartsAChild", path);
  const pid_t child = std::stoi(other.next_report());
  EXPECT_FALSE(FileLock::try_acquire(path));
  other.kill();
  EXPECT_TRUE(FileLock::try_acquire(path));
  // Succeeds only while the child is there, and also ends it before its 600 seconds are over.
  EXPECT_EQ(::kill(child, SIGKILL), 0) << "the child was to outlive its parent";
}

}  // namespace
}  // namespace brask
