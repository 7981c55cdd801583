/*
 * Kills a process amid its work and checks that a later one removes what it left, but nothing
 * else. Both are DISABLED_ tests that OtherProcess starts by name, and they share the directory
 * "records" in the project.
 */
#include "base/files/half_written.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/async/wait.h"
#include "base/files/fresh_file.h"
#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"
#include "base/files/unfinished_path.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

constexpr const char *kFile = ".brask-write-1.tmp", *kFolder = ".brask-copy-1.tmp",
                     *kOver = ".brask-write-2.tmp";

TEST(OtherProcess, DISABLED_IsHalfDone) {
  const fs::path project = OtherProcess::argument();
  record_half_written(project / "records");
  const FreshFile file(project / kFile, "text", 0600);
  const UnfinishedPath folder(project / kFolder);
  // Gives the folder some content, so that removing it has to include what is in it.
  fs::create_directories(folder.path() / "sub");
  { const FreshFile over(project / kOver, "text", 0600); }
  OtherProcess::report("half done");
  sleep_for(std::chrono::hours(1));
}

TEST(OtherProcess, DISABLED_BeginsLater) {
  record_half_written(OtherProcess::argument() / "records");
  remove_half_written();
  OtherProcess::report("tidy");
}

TEST(HalfWritten, GoesWhenItsWriterWasKilled) {
  const TemporaryDirectory project;
  const auto begin_later = [&] {
    OtherProcess next("OtherProcess.DISABLED_BeginsLater", project.path());
    EXPECT_EQ(next.next_report(), "tidy");
  };
  OtherProcess writer("OtherProcess.DISABLED_IsHalfDone", project.path());
  EXPECT_EQ(writer.next_report(), "half done");
  // The writer has dropped its own file of this name, which cleared its line in the record, so
  // this one has to stay.
  std::ofstream(project / kOver) << "somebody else's";
  begin_later();
  // The writer still lives and holds the lock on its record, so that was passed over.
  EXPECT_TRUE(fs::exists(project / kFile) && fs::exists(project / kFolder));
  writer.kill();
  begin_later();
  EXPECT_FALSE(fs::exists(project / kFile));
  EXPECT_FALSE(fs::exists(project / kFolder));
  EXPECT_TRUE(fs::exists(project / kOver));
}

}  // namespace
}  // namespace brask
