/*
 * Checks who counts as alive, with a second process that gets killed and with several objects in
 * one process, each of which has a name and a lock of its own.
 */
#include "base/files/living_processes.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <system_error>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

TEST(OtherProcess, DISABLED_Lives) {
  LivingProcesses processes(OtherProcess::argument());
  // mine() returns once the file is locked, so whoever reads the report can already see this
  // process.
  OtherProcess::report(processes.mine());
  sleep_for(std::chrono::minutes(1));
}

TEST(LivingProcesses, AreThoseThatHaveNotEnded) {
  const TemporaryDirectory directory;
  const auto place = directory / "new directory";
  const LivingProcesses here(place);
  // Its own name is there without a file, and the missing directory is no error.
  EXPECT_THAT(here.all(), ElementsAre(here.name()));
  OtherProcess other("OtherProcess.DISABLED_Lives", place);
  const std::string name = other.next_report();
  EXPECT_THAT(here.all(), UnorderedElementsAre(here.name(), name));
  other.kill();
  EXPECT_THAT(here.all(), ElementsAre(here.name()));
  // all() has removed the file of the dead process, and `here` never made one, since it didn't
  // call mine().
  EXPECT_TRUE(std::filesystem::is_empty(place));
}

// Else the work of all others would be taken over while they do it.
TEST(LivingProcesses, AreNotTakenForDeadWhereNobodyCanLook) {
  const TemporaryDirectory directory;
  const LivingProcesses here(directory.path());
  LivingProcesses other(directory.path());
  other.mine();
  rlimit usual;
  ::getrlimit(RLIMIT_NOFILE, &usual);
  // With no descriptor to be had, the directory can't be opened. The hard limit stays, so that the
  // usual one can be restored.
  const rlimit none{.rlim_cur = 0, .rlim_max = usual.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_THROW(here.all(), std::system_error);
  ::setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_THAT(here.all(), Contains(other.name()));
}

// Who looks removes the files of the dead, and may find one that nobody has locked yet.
TEST(LivingProcesses, AreSeenFromTheirBeginningWhoeverLooks) {
  const TemporaryDirectory directory;
  const LivingProcesses here(directory.path());
  // Looks without a pause, to get between the making of a file and its locking in mine(). That
  // seldom happens, hence the many runs below.
  const Task<> looking = spawn([&] {
    for (;; sleep_for(Duration(0))) here.all();
  });
  for (int run = 0; run < 300; ++run) {
    LivingProcesses next(directory.path());
    const std::string& name = next.mine();
    ASSERT_THAT(here.all(), Contains(name)) << run;
  }
}

}  // namespace
}  // namespace brask
