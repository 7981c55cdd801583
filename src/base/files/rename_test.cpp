/*
 * Runs the same moves three times in a child process, taking one more system call away before each
 * new round, so that rename_to_new() has to use its fallbacks. The child reports the outcome, and
 * the parent compares it.
 */
#include "base/files/rename.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <cerrno>
#include <system_error>

#include "base/async/wait.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// From now on the system answers a call as a file system does that doesn't know it.
void refuse(unsigned call, unsigned error) {
  // Loads the number of the call, at offset 0 of seccomp_data. If it is `call`, the jump skips
  // nothing and the error is returned; otherwise it skips one rule, to the one that allows.
  sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, 0),
                         BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error),
                         BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
  const sock_fprog program{.len = std::size(rules), .filter = rules};
  // Without this, a process that isn't privileged may not install a filter.
  ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
  ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
}

int error_of(const fs::path& from, const fs::path& to) {
  try {
    rename_to_new(from, to);
    return 0;
  } catch (const std::system_error& error) {
    return error.code().value();
  }
}

void make_and_move(const fs::path& directory) {
  fs::create_directories(directory / "folder/inner");
  EXPECT_TRUE(create_file(directory / "file", "first"));
  EXPECT_FALSE(create_file(directory / "file", "second"));
  EXPECT_EQ(error_of(directory / "folder", directory / "file"), EEXIST);
  EXPECT_EQ(error_of(directory / "file", directory / "folder"), EEXIST);
  // The system answers EINVAL here even when it knows the flag, so this goes through the fallback
  // in each round: it makes "self", fails to rename, and must remove it again. The check for an
  // empty "inner" below would find it.
  EXPECT_EQ(error_of(directory / "folder", directory / "folder/inner/self"), EINVAL);
  EXPECT_EQ(error_of(directory / "file", directory / "moved"), 0);
  EXPECT_EQ(error_of(directory / "folder", directory / "moved folder"), 0);
  EXPECT_EQ(read_file(directory / "moved"), "first");
  EXPECT_TRUE(fs::is_empty(directory / "moved folder/inner"));
  EXPECT_EQ(std::distance(fs::directory_iterator(directory), fs::directory_iterator()), 2);
}

// A seccomp filter can't be taken off again, hence the process of its own. The prefix keeps it out
// of plain test runs.
TEST(OtherProcess, DISABLED_MovesOnPoorFileSystems) {
  const fs::path directory = OtherProcess::argument();
  make_and_move(directory / "all");
  refuse(SYS_linkat, EPERM);
  make_and_move(directory / "no links");
  refuse(SYS_renameat2, EINVAL);
  make_and_move(directory / "neither");
  OtherProcess::report(::testing::Test::HasFailure() ? "failed" : "moved");
  sleep_for(1h);
}

TEST(RenameToNew, ReplacesNothingOnAnyFileSystem) {
  const TemporaryDirectory directory;
  OtherProcess other("OtherProcess.DISABLED_MovesOnPoorFileSystems", directory.path());
  EXPECT_EQ(other.next_report(), "moved");
}

}  // namespace
}  // namespace brask
