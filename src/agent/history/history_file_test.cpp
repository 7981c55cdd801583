#include "agent/history/history_file.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// Who waits for a file gets the one that has taken its place, and its lock.
TEST(HistoryFile, BelongsToOneAlsoWhenItIsReplaced) {
  const TemporaryDirectory files;
  const auto path = files / "session.jsonl";
  replace_file(path, "");
  std::optional<HistoryFile> first(path);
  std::optional<HistoryFile> second;
  Task<> waiting = spawn([&] { second.emplace(path); });
  sleep_for(std::chrono::milliseconds(30));
  replace_file(path, "imported\n");
  first.reset();
  waiting.join();
  EXPECT_EQ(second->read(0), "imported\n");
  EXPECT_FALSE(FileLock::try_acquire(path));
}

}  // namespace
}  // namespace brask
