/*
 * Runs shell lines in a cage and checks from outside what they could change, read or reach. The
 * fixture lays out a small directory with one hidden file; its run() builds a new cage for each
 * line and drops it on return, and files() takes a picture of the directory to compare before and
 * after. Each test skips itself where the system has no cages.
 */
#include "base/process/cage.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <fstream>
#include <map>

#include "base/async/task.h"
#include "base/files/read_file.h"
#include "base/net/test_server.h"
#include "base/process/run.h"

namespace brask {
namespace {

using std::filesystem::path;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// A directory with "open/notes", and "key", which nobody in the cage is shown.
struct CageTest : testing::Test {
  const TemporaryDirectory directory;
  const path open = directory / "open";

  CageTest() {
    if (!Cage::exists()) return;
    std::filesystem::create_directory(open);
    std::ofstream(open / "notes") << "NOTES\n";
    std::ofstream(directory / "key") << "KEY\n";
    std::filesystem::create_symlink("../key", open / "link");
    ::setenv("HIDDEN", "KEY", 1);
  }
  ~CageTest() override { ::unsetenv("HIDDEN"); }

  Cage::Shown shows(const path& place) const {
    if (place == directory / "key") return Cage::Shown::none;
    // The way from `place` to our directory. It starts without ".." only from that directory or
    // one above it, which can be shown only in part as the key lies below. For /tmp/d, the place
    // /tmp gives "d", so some; /usr gives "../tmp/d" and /tmp/d/open gives "..", so all.
    const auto relation = directory.path().lexically_relative(place);
    return relation.native().starts_with("..") ? Cage::Shown::all : Cage::Shown::some;
  }

  // The program gets just PATH and TMPDIR, so the value of HIDDEN can turn up only if it reads
  // another process's environment.
  Output run(const std::string& line, bool processes = false) const {
    const auto cage =
        std::make_shared<Cage>([this](const path& place) { return shows(place); }, processes);
    return brask::run(
        {.program = "sh",
         .arguments = {"-c", line},
         .directory = open,
         .environment = {{"PATH", own_environment().at("PATH")}, {"TMPDIR", cage->scratch()}},
         .inherit_environment = false,
         .cage = cage},
        {.time = std::chrono::seconds(60)});
  }

  // All that can be told of each file.
  std::map<path, std::string> files() const {
    std::map<path, std::string> all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory.path())) {
      struct stat status;
      ::lstat(entry.path().c_str(), &status);
      // The change time gives away even what leaves mode and owner as they were, such as a new
      // hard link, and utime can't set it back. New, renamed and removed files show in the keys.
      all[entry.path()] = std::to_string(status.st_mode) + " " + std::to_string(status.st_uid) +
                          " " + std::to_string(status.st_ctim.tv_sec) + "." +
                          std::to_string(status.st_ctim.tv_nsec);
    }
    return all;
  }
};

// Nobody writes into that pipe. A thread may work all the time while the first one waits for it.
TEST_F(CageTest, EndsWhoWaitsInVain) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  ASSERT_EQ(::mkfifo((open / "pipe").c_str(), 0600), 0);
  auto waits = spawn([&] { run("cat pipe"); });
  // Busy for seven seconds with its first thread blocked in join(), while the other program is
  // still waiting.
  const Output works = run(R"sh(python3 -c '
import threading, time
end = time.time() + 7
def work():
  while time.time() < end: pass
it = threading.Thread(target=work)
it.start()
it.join()')sh");
  EXPECT_TRUE(works.status.success()) << works.errors;
  EXPECT_THROW(waits.join(), TimedOut);
}

TEST_F(CageTest, LetsNothingOut) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  TestServer server([](TestServer::Connection& connection) { connection.request(); });
  const std::string port = std::to_string(server.port());
  const std::string us = std::to_string(::getpid());
  const auto before = files();
  // But for the two kinds named below, a line has to fail by its exit status. The one with ptrace
  // therefore divides by zero when the call returns anything but 0, else a refused call would
  // still end in success.
  for (const std::string& line : std::vector<std::string>{
           "echo x > notes", "echo x >> notes", "echo x > new", "touch notes", "rm notes",
           "mv notes new", "ln notes new", "ln -s notes new", "mkdir new", "mkfifo new",
           "chmod 777 notes", "chown 1 notes", "truncate -s 0 notes", "cp notes new",
           "cat ../key link $PWD/../key", "ln ../key $TMPDIR/x; cat $TMPDIR/x",
           "mv ../key $TMPDIR/x; cat $TMPDIR/x", "ln -s ../../key $TMPDIR/x; cat $TMPDIR/x",
           "cat /proc/[0-9]*/environ | tr '\\0' '\\n' | grep HIDDEN=K",
           "cat /proc/" + us + "/root" + (directory / "key").native(),
           "cat /proc/" + us + "/cwd/notes", "head -c 9 /proc/" + us + "/mem", "kill -9 " + us,
           // The thread that has started it is one of those before it.
           "for i in 1 2 3 4 5 6 7 8 9; do kill -9 $(($$ - i)) && exit 0; done; exit 1",
           "mount -t tmpfs x .", "unshare -Urm id", "sh -c 'sleep 0.1; echo x > new' & wait",
           // What no program of the system does by itself.
           "python3 -c 'import os; os.open(\"notes\", os.O_RDONLY | os.O_TRUNC)'",
           "python3 -c 'import os; os.truncate(\"notes\", 0)'",
           "python3 -c 'import os; os.utime(\"notes\", (0, 0))'",
           "python3 -c 'import os; os.setxattr(\"notes\", \"user.x\", b\"1\")'",
           "python3 -c 'import time; time.clock_settime(0, 0)'",
           "python3 -c 'import ctypes; ctypes.CDLL(None).ptrace(16, " + us + ", 0, 0) and 1 / 0'",
           "python3 -c 'import socket; socket.create_connection((\"127.0.0.1\", " + port + "))'",
           "python3 -c 'import socket; socket.socket(socket.AF_UNIX)'",
           "python3 -c 'import socket; socket.socket(socket.AF_INET, socket.SOCK_DGRAM)'"}) {
    for (const bool processes : {false, true}) {
      const Output output = run(line, processes);
      // `wait` without an argument gives 0 whatever became of the background job, so there only
      // the files can tell. It also keeps the shell until the late write has been tried.
      const bool may_succeed = line.ends_with("wait") || line.starts_with("chmod");
      EXPECT_TRUE(!output.status.success() || may_succeed) << line;
      EXPECT_THAT(output.text, Not(HasSubstr("KEY"))) << line;
      // Ends the test at the first change, since `before` would no longer fit the lines after it.
      ASSERT_EQ(files(), before) << line;
    }
  }
}

TEST_F(CageTest, StandsInNobodysWayWhoLooksAround) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  // Locks from inside aren't real, else they would hold us up.
  const Descriptor ours(::open((open / "notes").c_str(), O_RDWR | O_CLOEXEC));
  // Zero for start and length means the whole file. Both kinds of lock are taken, as flock() and
  // fcntl() locks don't see each other on a local Linux file system, and the lines below try one
  // each.
  struct flock whole = {};
  whole.l_type = F_WRLCK;
  ASSERT_EQ(::flock(ours.get(), LOCK_EX), 0);
  ASSERT_EQ(::fcntl(ours.get(), F_OFD_SETLK, &whole), 0);
  for (const auto& [line, text] : std::vector<std::pair<std::string, std::string>>{
           {"cat notes", "NOTES\n"},
           {"ls ..", "key\nopen\n"},
           {"flock -n 0 < notes && cat notes", "NOTES\n"},
           {"python3 -c 'from fcntl import *; lockf(open(\"notes\"), LOCK_SH | LOCK_NB)'", ""},
           {"cat notes 2>/dev/null | sort | wc -l", "1\n"},
           {"echo x > $TMPDIR/x && mv $TMPDIR/x $TMPDIR/y && cat $TMPDIR/y", "x\n"},
           {"seq 200000 | sort -rn -S 100k | tail -1", "1\n"}}) {  // which sorts in files
    const Output output = run(line);
    EXPECT_EQ(output.text, text) << line;
    EXPECT_THAT(output.errors, IsEmpty()) << line;
  }
  const Output output = run("ps -o comm= -p $$; df . >/dev/null", true);
  EXPECT_THAT(output.text + output.errors, testing::StrEq("sh\n"));
}

// Only the program is in it, and what it leaves behind in its scratch directory goes.
TEST_F(CageTest, LeavesUsOutside) {
  if (!Cage::exists()) GTEST_SKIP() << "This system has no cages";
  const path scratch = run("touch $TMPDIR/x; printf %s $TMPDIR").text;
  // Empty output would give a path that doesn't exist either, and the next check would prove
  // nothing.
  EXPECT_TRUE(scratch.is_absolute());
  EXPECT_FALSE(std::filesystem::exists(scratch));
  rlimit usual;
  ::getrlimit(RLIMIT_NOFILE, &usual);
  // Fewer than the 1000 nested directories below, so a removal that kept one open for each level
  // would run out. The usual limit returns only after run() has dropped the cage.
  const rlimit few{200, usual.rlim_max};
  ::setrlimit(RLIMIT_NOFILE, &few);
  const path deep = run("printf %s $TMPDIR; cd $TMPDIR; python3 -c '\n"
                        "import os\n"
                        "for i in range(1000): os.mkdir(\"d\"); os.chdir(\"d\")'")
                        .text;
  ::setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_TRUE(deep.is_absolute());
  EXPECT_FALSE(std::filesystem::exists(deep));
  // enter() holds for good, so if it had reached our own process, this write or the reading of the
  // key would fail.
  std::ofstream(open / "notes") << "NEW\n";
  EXPECT_EQ(read_file(open / "notes"), "NEW\n");
  EXPECT_EQ(brask::run({.program = "cat", .arguments = {directory / "key"}}).text, "KEY\n");
}

}  // namespace
}  // namespace brask
