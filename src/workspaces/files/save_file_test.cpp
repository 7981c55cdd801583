/*
 * Lets two processes save over the same hundred files at once, each expecting the old text. A save
 * that finds the new text ends in FileConflict and isn't counted.
 */
#include "workspaces/files/save_file.h"

#include <gtest/gtest.h>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/other_process.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

constexpr int kFiles = 100;

// Saves a text over the one that all files begin with. Gives how many took it.
int save_all(const std::filesystem::path& files) {
  int saved = 0;
  for (int at = 0; at < kFiles; ++at) {
    try {
      write_file_checked(files / std::to_string(at), "new", to_hex(sha256("old")));
      ++saved;
    } catch (const FileConflict&) {
    }
  }
  return saved;
}

// GoogleTest skips DISABLED_ tests in a normal run; this one is started by name as the second
// process.
TEST(OtherProcess, DISABLED_SavesAll) {
  OtherProcess::report("ready");
  OtherProcess::report(std::to_string(save_all(OtherProcess::argument())));
}

TEST(SaveFile, OfTwoProcessesASingleOneReplacesEachText) {
  const TemporaryDirectory files;
  for (int at = 0; at < kFiles; ++at) replace_file(files / std::to_string(at), "old");
  OtherProcess other("OtherProcess.DISABLED_SavesAll", files.path());
  EXPECT_EQ(other.next_report(), "ready");
  const int saved = save_all(files.path());
  // If 37 succeed here, 63 must succeed there. A higher sum would mean that both replaced one
  // file.
  EXPECT_EQ(saved + std::stoi(other.next_report()), kFiles);
}

}  // namespace
}  // namespace brask
