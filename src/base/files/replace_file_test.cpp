/*
 * Checks what replace_file() and its relatives leave on the disk: content, permissions, and the
 * number of entries in the directory, which shows any temporary file left behind. What would harm
 * the test process itself, such as giving up root, a deadly limit, chroot() or being killed,
 * happens in tests named OtherProcess.DISABLED_, which a plain run skips. The parent test starts
 * each by name, hands it a path, waits for its reports and then looks at the files.
 */
#include "base/files/replace_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iterator>

#include "base/async/wait.h"
#include "base/files/fresh_file.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

std::string content(const fs::path& path) { return read_file(path).value(); }

mode_t mode(const fs::path& path) {
  struct stat status {};
  EXPECT_EQ(::stat(path.c_str(), &status), 0) << path;
  return status.st_mode & 0777;
}

std::size_t files_in(const fs::path& path) {
  return std::distance(fs::directory_iterator(path), fs::directory_iterator());
}

TEST(ReplaceFile, KeepsTheModeOfAFileAndLeavesNothingElseBehind) {
  struct {
    std::optional<mode_t> before, asked;
    mode_t after;
  } const cases[] = {
      {{}, {}, 0644},   {{}, kOwnerOnly, 0600},
      {0600, {}, 0600}, {0666, {}, 0666},  // wider than the umask lets a new file be
      {0400, {}, 0400}, {0644, kOwnerOnly, 0600},
  };
  // The umask belongs to the whole process, so it is fixed for the first case, where 0666 less 022
  // gives 0644, and put back at the end.
  const mode_t umask_before = ::umask(022);
  for (const auto& it : cases) {
    const TemporaryDirectory directory;
    const auto path = directory / "state.json";
    if (it.before) {
      std::ofstream(path) << "old";
      ::chmod(path.c_str(), *it.before);
    }
    replace_file(path, "new", {.mode = it.asked});
    EXPECT_EQ(content(path), "new");
    EXPECT_EQ(mode(path), it.after);
    EXPECT_EQ(files_in(directory.path()), 1u);
  }
  ::umask(umask_before);
}

TEST(ReplaceFile, TakesThePlaceOfALinkOrRefusesIt) {
  const TemporaryDirectory directory;
  const auto target = directory / "target", link = directory / "link";
  replace_file(target, "mine");
  fs::create_symlink(target, link);

  EXPECT_THROW(replace_file(link, "new", {.refuse_link = true}), ReplaceError);
  EXPECT_TRUE(fs::is_symlink(link));
  // The rename replaces the link itself, so the target must still hold "mine".
  replace_file(link, "new");
  EXPECT_FALSE(fs::is_symlink(link));
  EXPECT_EQ(content(target), "mine");
}

TEST(ReplaceFile, SaysWhatFailedAndLeavesNoTemporaryFile) {
  const TemporaryDirectory directory;
  fs::create_directory(directory / "folder");
  struct {
    const char* name;
    ReplaceError::Step step;
    std::errc error;
  } const cases[] = {
      {"missing/state.json", ReplaceError::Step::write, std::errc::no_such_file_or_directory},
      {"folder", ReplaceError::Step::place, std::errc::is_a_directory},
  };
  // In a missing directory the new content can't even be written. Over "folder" it is written, and
  // the rename then fails with EISDIR, which isn't tried again. The one entry left is "folder"
  // itself.
  for (const auto& it : cases) {
    try {
      replace_file(directory / it.name, "new");
      ADD_FAILURE() << it.name;
    } catch (const ReplaceError& error) {
      EXPECT_EQ(error.step, it.step) << it.name;
      EXPECT_EQ(error.code(), it.error) << it.name;
    }
    EXPECT_EQ(files_in(directory.path()), 1u);
  }
}

// As on a full disk, the system takes a part of the content and refuses the rest.
TEST(ReplaceFile, KeepsTheOldContentWhenTheNewDoesNotFit) {
  const TemporaryDirectory directory;
  const auto path = directory / "state.json";
  replace_file(path, "old");

  rlimit before{};
  ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &before), 0);
  // Only the soft limit goes down, so that it can be raised again below.
  const rlimit small{.rlim_cur = 5000, .rlim_max = before.rlim_max};
  // By default this signal would kill the test; ignored, it lets write() fail with EFBIG past byte
  // 5000.
  const auto handler = ::signal(SIGXFSZ, SIG_IGN);
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
  EXPECT_THROW(replace_file(path, std::string(10'000, 'x')), ReplaceError);
  ::setrlimit(RLIMIT_FSIZE, &before);
  ::signal(SIGXFSZ, handler);

  EXPECT_EQ(content(path), "old");
  EXPECT_EQ(files_in(directory.path()), 1u);
}

// Nobody may replace another's file in a sticky directory.
TEST(OtherProcess, DISABLED_IsRefusedAsNobody) {
  // There is no way back to root from here, so this needs its own process.
  ASSERT_EQ(::setuid(65534), 0);
  const auto path = OtherProcess::argument();
  // The pauses between attempts add up to 930 ms, so 40 ms end the call while it still waits for
  // another try.
  const bool finished = within(40ms, [&] { replace_file(path, "new"); });
  OtherProcess::report(finished ? "finished" : "cancelled");
  const auto start = Clock::now();
  try {
    replace_file(path, "new");
  } catch (const ReplaceError& error) {
    EXPECT_EQ(error.step, ReplaceError::Step::place);
    // Just under those 930 ms: an earlier error would mean that some attempts were left out.
    OtherProcess::report(Clock::now() - start > 900ms ? error.code().message() : "too early");
  }
  sleep_for(1h);
}

TEST(ReplaceFile, TriesAgainWhenItIsRefusedUnlessItIsCancelled) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can become somebody else";
  const TemporaryDirectory directory;
  const auto path = directory / "state.json";
  replace_file(path, "old");
  // With the sticky bit anybody may make files here, but only the owner of a file or of the
  // directory may replace it. The child can therefore write its temporary file, and fails at the
  // rename with EPERM.
  ASSERT_EQ(::chmod(directory.path().c_str(), 01777), 0);
  OtherProcess other("OtherProcess.DISABLED_IsRefusedAsNobody", path);
  EXPECT_EQ(other.next_report(), "cancelled");
  EXPECT_EQ(other.next_report(), "Operation not permitted");
  EXPECT_EQ(content(path), "old");
  // Neither the cancelled call nor the refused one has left its temporary file.
  EXPECT_EQ(files_in(directory.path()), 1u);
}

// A whole file of the storm is one letter over and over, as often as fits the letter.
std::string whole(char letter) { return std::string((letter - 'a' + 1) * 10'000, letter); }

TEST(OtherProcess, DISABLED_WritesAStorm) {
  // From 10,000 bytes of 'a' to 260,000 of 'z', then over again, so that both length and letter
  // give away which write a file came from.
  for (char letter = 'a';; letter = letter == 'z' ? 'a' : letter + 1) {
    replace_file(OtherProcess::argument(), whole(letter));
    if (letter == 'a') OtherProcess::report("a round");
  }
}

TEST(ReplaceFile, LeavesAWholeFileWhenItIsKilled) {
  const TemporaryDirectory directory;
  const auto path = directory / "state.json";
  for (int round = 0; round < 20; ++round) {
    OtherProcess other("OtherProcess.DISABLED_WritesAStorm", path);
    // The first report comes after the first file is in place, so there is something to read
    // however early the kill comes.
    other.next_report();
    // From 0 to 13.3 ms over the rounds, so that the kill meets the writer at different steps.
    sleep_for(700us * round);
    other.kill();
    const std::string left = content(path);
    ASSERT_FALSE(left.empty());
    // The first letter says how long the file must be: one that starts with 'c' has to be 30,000
    // times 'c'. A part or a mixture fails.
    ASSERT_EQ(left, whole(left[0]));
  }
}

// The system kills whoever writes more than he may.
TEST(OtherProcess, DISABLED_DiesWhileItWrites) {
  // The signal for a file that is too large also dumps core by default; a core limit of 0 keeps
  // that file from being written.
  const rlimit none{}, small{.rlim_cur = 5000, .rlim_max = 5000};
  ASSERT_EQ(::setrlimit(RLIMIT_CORE, &none), 0);
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &small), 0);
  OtherProcess::report("writes");
  replace_file(OtherProcess::argument(), std::string(10'000, 'x'));
  OtherProcess::report("lives on");
}

TEST(ReplaceFile, LeavesNothingBesideTheFileWhenItIsKilledWhileItWrites) {
  const TemporaryDirectory directory;
  // A file opened with O_TMPFILE has no name and vanishes with its process. Where the file system
  // lacks that, a killed writer may leave a named one, and the count below wouldn't hold.
  if (!Descriptor(::open(directory.path().c_str(), O_WRONLY | O_TMPFILE, 0600))) {
    GTEST_SKIP() << "this file system has no files without names";
  }
  const auto path = directory / "state.json";
  replace_file(path, "old");
  OtherProcess other("OtherProcess.DISABLED_DiesWhileItWrites", path);
  EXPECT_EQ(other.next_report(), "writes");
  // "lives on" here would mean that the limit hadn't stopped the child.
  EXPECT_EQ(other.next_report(), "");
  EXPECT_EQ(content(path), "old");
  EXPECT_EQ(files_in(directory.path()), 1u);
}

TEST(OtherProcess, DISABLED_WritesWhereNothingElseIs) {
  // The new root is an empty directory and so has no /proc, through which a file without a name is
  // often given one. The path below is absolute because chroot() doesn't change the working
  // directory.
  ASSERT_EQ(::chroot(OtherProcess::argument().c_str()), 0);
  replace_file("/state.json", "new", {.mode = kOwnerOnly});
  OtherProcess::report("written");
  sleep_for(1h);
}

TEST(ReplaceFile, NeedsNoProc) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can hide it";
  const TemporaryDirectory directory;
  OtherProcess other("OtherProcess.DISABLED_WritesWhereNothingElseIs", directory.path());
  EXPECT_EQ(other.next_report(), "written");
  EXPECT_EQ(content(directory / "state.json"), "new");
  EXPECT_EQ(mode(directory / "state.json"), kOwnerOnly);
  EXPECT_EQ(files_in(directory.path()), 1u);
}

TEST(ReplaceFile, ForgetsWhatACrashHasLeft) {
  const TemporaryDirectory directory;
  fs::create_directory(directory / "sub");
  // Each of the three differs in what counts: this one has the right name and is old, the next has
  // the name but is young, and the last is old but named otherwise. Only the first may go.
  const fs::path crashed = directory / "sub/.brask-json-1-2-3.tmp";
  const fs::path under_way = directory / ".brask-json-1-2-4.tmp";
  const fs::path others = directory / "notes.tmp";
  for (const fs::path& path : {crashed, under_way, others}) std::ofstream(path) << "half of it";
  for (const fs::path& path : {crashed, others}) {
    // Set after the writing, which would make them young again; two hours is past the limit of
    // one.
    fs::last_write_time(path, fs::file_time_type::clock::now() - 2h);
  }
  remove_unfinished_files(directory.path());
  EXPECT_FALSE(fs::exists(crashed));
  EXPECT_TRUE(fs::exists(under_way));
  EXPECT_TRUE(fs::exists(others));
  // A directory that doesn't exist must not throw.
  remove_unfinished_files(directory / "nowhere");
}

TEST(CreateFile, NeverReplacesWhatIsThere) {
  const TemporaryDirectory directory;
  const auto path = directory / "key";
  EXPECT_TRUE(create_file(path, "first", kOwnerOnly));
  EXPECT_FALSE(create_file(path, "second", kOwnerOnly));
  EXPECT_EQ(content(path), "first");
  EXPECT_EQ(mode(path), kOwnerOnly);
  // The refused second content is gone as well, not left under its temporary name.
  EXPECT_EQ(files_in(directory.path()), 1u);
}

}  // namespace
}  // namespace brask
