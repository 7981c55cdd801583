/*
 * Checks that earlier contents end up as backups, counted for each document apart, and that a save
 * without its backup leaves the document alone. Contents are compared rather than names, which
 * depend on the clock.
 */
#include "base/files/save_with_backup.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "base/failure.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Sorted and with repeats, as a directory lists its files in no certain order.
std::multiset<std::string> contents_of(const fs::path& directory) {
  std::multiset<std::string> contents;
  for (const auto& entry : fs::directory_iterator(directory)) {
    contents.insert(read_file(entry).value());
  }
  return contents;
}

TEST(SaveWithBackup, KeepsTheNewestBackupsOfEachDocument) {
  const TemporaryDirectory directory;
  const fs::path base = directory / "new", backups = base / "backups";
  save_with_backup(base, "workspace_data", "other 1", 5);
  EXPECT_FALSE(fs::exists(backups));
  save_with_backup(base, "workspace_data", "other 2", 5);
  // Far more than one a second.
  for (int i = 1; i <= 13; ++i) save_with_backup(base, "data", std::to_string(i), 3);

  EXPECT_EQ(read_file(base / "data.json"), "13");
  // Save 13 backed up "12", and three were to stay. "other 2" is missing because it is still the
  // document itself.
  EXPECT_THAT(contents_of(backups), testing::ElementsAre("10", "11", "12", "other 1"));
}

TEST(SaveWithBackup, LeavesTheDocumentWhenNoBackupCanBeMade) {
  const TemporaryDirectory directory;
  save_with_backup(directory.path(), "data", "old", 5);
  // A plain file under this name keeps the directory from being made.
  std::ofstream(directory / "backups") << "in the way";
  EXPECT_EQ(failure_of([&] { save_with_backup(directory.path(), "data", "new", 5); }),
            "Failed to create backup directory: Not a directory");
  EXPECT_EQ(read_file(directory / "data.json"), "old");
}

}  // namespace
}  // namespace brask
