/*
 * Tests host calls from the outside, through call_host, with real files, programs and addresses in
 * a temporary directory. The fixture sets up a Spark "mine" beside a Spark "other" and grants the
 * first its own directory; the tests widen or remove permissions and compare the answer or the
 * failure text. They cover file work, a full disk, refused places, programs and how they end,
 * folders behind links, and network targets. A last test checks how command lines are split into
 * words.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/process_group.h"
#include "base/text/fill_in.h"
#include "sparks/host_calls/host_call.h"
#include "sparks/host_calls/shell_words.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// "other" holds a file that "mine" must not reach, and spark.json stands for what the store keeps.
// Tests change the caller between calls, which works because call_host reads it afresh each time.
class HostCalls : public testing::Test {
 protected:
  HostCalls() {
    fs::create_directories(home / "notes");
    fs::create_directories(root / "other");
    replace_file(root / "other" / "storage.json", "{\"secret\":1}");
    replace_file(home / "spark.json", "{}");
    caller.directory = home;
    caller.sparks_root = root;
    caller.permissions.fs = FsPermissions{.read = {{"{appdata}"}}, .write = {{"{appdata}"}}};
  }
  // Gives the answer as JSON text, or the message of the failure. A method that returns nothing is
  // thus seen as "null", and a text comes with its quotes.
  std::string call(std::string_view method, const Json& params) {
    std::string answer;
    const std::string fault =
        failure_of([&] { answer = write_json(call_host(caller, method, params)); });
    return fault.empty() ? answer : fault;
  }
  std::string at(const std::string& name) { return home / name; }

  // The order of these members matters: root is made from directory, and home from root. The path
  // is canonical because the temporary directory may itself lie behind a link, and then paths in
  // the tests would differ from resolved ones.
  const TemporaryDirectory directory;
  const fs::path root = fs::canonical(directory.path()) / "sparks";
  const fs::path home = root / "mine";
  HostCaller caller;
};

TEST_F(HostCalls, WorkOnFilesOfTheSpark) {
  // The Spark's own directory exists already and is refused for other changes, yet a recursive
  // mkdir of it has to succeed.
  EXPECT_EQ(call("fs.mkdir", {{"path", home.string()}, {"recursive", true}}), "null");
  EXPECT_EQ(call("fs.mkdir", {{"path", at("a/b")}, {"recursive", true}}), "null");
  EXPECT_EQ(call("fs.writeFile", {{"path", at("a/b/x.txt")}, {"data", "one"}}), "null");
  EXPECT_EQ(call("fs.appendFile", {{"path", at("a/b/x.txt")}, {"data", " two"}}), "null");
  EXPECT_EQ(call("fs.rename", {{"oldPath", at("a/b/x.txt")}, {"newPath", at("y.txt")}}), "null");
  EXPECT_EQ(call("fs.copyFile", {{"src", at("y.txt")}, {"dst", at("z.txt")}}), "null");
  // Copying a file onto itself must leave it whole, which the read below proves.
  EXPECT_EQ(call("fs.copyFile", {{"src", at("z.txt")}, {"dst", at("z.txt")}}), "null");
  // Also shows that "p" is taken where "path" is missing.
  EXPECT_EQ(call("fs.readFile", {{"p", at("z.txt")}}), "\"one two\"");
  EXPECT_EQ(call("fs.readFile", {{"path", at("z.txt")}, {"encoding", "base64"}}),
            "\"b25lIHR3bw==\"");
  const auto picture = [&](const char* data) -> Json {
    return {{"path", at("p.png")}, {"data", data}, {"encoding", "base64"}};
  };
  // The two pieces decode to 89 50 and FF, bytes that aren't UTF-8 together. They have to arrive
  // unchanged, and appended, not written over.
  call("fs.writeFile", picture("iVA="));
  call("fs.appendFile", picture("/w=="));
  EXPECT_EQ(read_file(home / "p.png"), "\x89P\xFF");
  // The failed write must not touch the file, so its content is compared once more.
  EXPECT_EQ(call("fs.writeFile", picture("no picture")), "The data isn't base64");
  EXPECT_EQ(read_file(home / "p.png"), "\x89P\xFF");
  // The directory still holds "b", so a plain rm fails. After the recursive one it is gone, and
  // "force" makes the third call succeed.
  EXPECT_THAT(call("fs.rm", {{"path", at("a")}}), StartsWith("Filesystem operation failed"));
  EXPECT_EQ(call("fs.rm", {{"path", at("a")}, {"recursive", true}}), "null");
  EXPECT_EQ(call("fs.rm", {{"path", at("a")}, {"force", true}}), "null");
}

// A limit on the file size plays the full disk: 100,000 bytes don't fit into 50,000. SIGXFSZ has
// to be ignored, or the signal would end the test where an error is wanted.
TEST_F(HostCalls, LoseNoFileOnAFullDisk) {
  replace_file(home / "notes/a", "mine");
  // Written before the limit is set, since it is longer than the limit allows.
  replace_file(home / "long", std::string(100'000, 'x'));
  ::signal(SIGXFSZ, SIG_IGN);
  struct rlimit before;
  ::getrlimit(RLIMIT_FSIZE, &before);
  const struct rlimit full = {50'000, before.rlim_max};
  ::setrlimit(RLIMIT_FSIZE, &full);
  const std::string written =
      call("fs.writeFile", {{"path", at("notes/a")}, {"data", std::string(100'000, 'x')}});
  const std::string copied = call("fs.copyFile", {{"src", at("long")}, {"dst", at("notes/a")}});
  ::setrlimit(RLIMIT_FSIZE, &before);
  // The limit is lifted before the first check, so it can't disturb what the test itself writes.
  // 27 is EFBIG on Linux.
  EXPECT_EQ(written, "Filesystem operation failed: File too large (os error 27)");
  EXPECT_EQ(copied, written);
  EXPECT_EQ(read_file(home / "notes/a"), "mine");
  // A shorter text needs no new room and has to leave nothing of the old one behind.
  call("fs.writeFile", {{"path", at("notes/a")}, {"data", "m"}});
  EXPECT_EQ(read_file(home / "notes/a"), "m");
}

TEST_F(HostCalls, NeverReachWhatASparkWasNotGiven) {
  fs::create_symlink("/etc", home / "etc");
  // Even with a grant for the whole disk the refusals have to hold, so none of them rests on a
  // missing permission.
  caller.permissions.fs->read->push_back("/");
  caller.permissions.fs->write->push_back("/");
  const std::string refused = "Filesystem path not allowed";
  // The names cover exact ones, another case, files inside kept directories, and beginnings such
  // as "spark.db" in "spark.db-shm".
  for (const auto name : {"spark.json", "MANIFEST.json", "source/worker.js", "versions", "drafts/x",
                          ".brask-json-7-1-0.tmp", "spark.db-shm", "schedules.json.lock"}) {
    EXPECT_EQ(call("fs.writeFile", {{"path", at(name)}}), refused) << name;
    EXPECT_EQ(call("fs.rm", {{"path", at(name)}, {"recursive", true}}), refused) << name;
    // "notes" may be moved, so it is the target that gets this refused.
    EXPECT_EQ(call("fs.rename", {{"oldPath", at("notes")}, {"newPath", at(name)}}), refused)
        << name;
  }
  // The Spark's directory, the sparks root and the folder above it: moving any of them would take
  // kept files along.
  for (const fs::path& holder : {home, root, root.parent_path()}) {
    EXPECT_EQ(call("fs.rename", {{"oldPath", holder.string()}, {"newPath", "/tmp/x"}}), refused);
  }
  // "Mine" differs from "mine" in its case alone. Some disks would take it for the same directory,
  // others for a neighbour, so it is refused.
  EXPECT_EQ(call("fs.writeFile", {{"path", (root / "Mine" / "x").string()}}), refused)
      << "another Spark";
  const std::string others = root / "other" / "storage.json";
  EXPECT_EQ(call("fs.readFile", {{"path", others}}), refused);
  EXPECT_EQ(call("fs.writeFile", {{"path", others}}), refused);
  EXPECT_EQ(call("fs.readFile", {{"path", fill_in("/proc/{}/environ", ::getpid())}}), refused)
      << "our keys are there";
  // The path passes the checks by name, as it lies in the Spark's directory. Opening it then fails
  // at the link, hence the other message.
  EXPECT_THAT(call("fs.readFile", {{"path", at("etc/passwd")}}), HasSubstr("Filesystem operation"));
  // ".." is refused as a form of path, before anyone asks where it leads.
  EXPECT_EQ(call("fs.readFile", {{"path", at("../other/storage.json")}}),
            "Invalid filesystem path");
  // Without permissions not even the Spark's own directory can be read.
  caller.permissions = {};
  EXPECT_EQ(call("fs.readFile", {{"path", at("notes")}}), refused);
}

TEST_F(HostCalls, RunAllowedProgramsOnly) {
  caller.permissions.shell = ShellPermissions{{{"ls", "cat", "sh", "sleep"}}};
  replace_file(home / "notes" / "a b", "");
  // The answer is JSON text, so the line break in the output appears as a backslash and an n.
  EXPECT_THAT(call("shell.exec", {{"command", "ls 'notes'"}}), HasSubstr("a b\\n"));
  // A relative cwd is taken from the Spark's directory.
  EXPECT_THAT(call("shell.exec", {{"args", JsonArray{"ls"}}, {"cwd", "notes"}}),
              HasSubstr("a b\\n"));
  EXPECT_EQ(call("shell.exec", {{"args", JsonArray{"id"}}}), "Command not in allowlist");
  // The name "ls" is allowed, but a path must lead to the program that the host has under it.
  // Otherwise a Spark could bring its own "ls".
  EXPECT_EQ(call("shell.exec", {{"args", JsonArray{at("ls")}}}),
            "Program path does not match host installation");
  EXPECT_EQ(call("shell.exec", {{"args", JsonArray{"ls"}}, {"cwd", "/etc"}}),
            "shell.exec cwd is outside permitted directories");
  EXPECT_THAT(call("shell.exec", {{"args", JsonArray{"cat", "missing"}}}),
              HasSubstr("cat: missing"));
  EXPECT_EQ(call("shell.exec", {{"args", JsonArray{"sleep", "60"}}, {"timeout", 20}}),
            "shell.exec timed out after 20ms");
  // From here on the stricter rules apply: "sh" is in the allowlist and is refused all the same,
  // and a command string isn't taken even for "ls".
  caller.is_isolated = true;
  EXPECT_THAT(call("shell.exec", {{"args", JsonArray{"/bin/sh", "-c", "id"}}}),
              StartsWith("Shells and general-purpose interpreters"));
  EXPECT_THAT(call("shell.exec", {{"command", "ls"}}), StartsWith("Isolated Sparks must use"));
}

TEST_F(HostCalls, RunProgramsAsTheyWereAskedFor) {
  caller.permissions.shell = ShellPermissions{{{"pkill", "env", "sh"}}};
  // pgrep and pkill can be one program that goes by the name it was started with. The usage text
  // shows that the name survives when the link is resolved.
  EXPECT_THAT(call("shell.exec", {{"args", JsonArray{"pkill", "--help"}}}), HasSubstr("pkill ["))
      << "it's a link to pgrep";
  ::setenv("HOST_CALLS_API_KEY", "a secret", 1);
  ::setenv("HOST_CALLS_PLACE", "here", 1);
  // The environment is passed on, but without the variable whose name marks it as a key.
  EXPECT_THAT(
      call("shell.exec", {{"command", "env"}}),
      testing::AllOf(HasSubstr("HOST_CALLS_PLACE=here"), testing::Not(HasSubstr("a secret"))));

  // A player, say, goes on.
  const Deadline end = after(std::chrono::seconds(30));
  // The shell ends at once and leaves a child that writes after a second. The call has to return
  // "started", and the child must live on to make the file.
  const std::string started = call(
      "shell.exec", {{"args", JsonArray{"sh", "-c", "(sleep 1; echo on > later) & echo started"}},
                     {"timeout", 60'000}});
  EXPECT_THAT(started, HasSubstr("started"));
  while (!read_file(home / "later") && Clock::now() < end) sleep_for(std::chrono::milliseconds(20));
  EXPECT_TRUE(read_file(home / "later"));
}

TEST_F(HostCalls, EndWithTheirSpark) {
  caller.permissions.shell = ShellPermissions{{{"sh"}}};
  // Leaves a sleep running and notes its process id in "left", so the test can ask for it later.
  const std::string line = "sleep 1000 >/dev/null 2>&1 & echo $! >left; ";
  call("shell.exec", {{"args", JsonArray{"sh", "-c", line}}});
  const pid_t left = std::stoi(read_file(home / "left").value());
  auto running = spawn([&] {
    // "begun" tells the test that the program is running. The ":" at the end gives the shell
    // something to do after sleep, so it stays its parent and isn't replaced by it.
    return call("shell.exec", {{"args", JsonArray{"sh", "-c", "touch begun; sleep 1000; :"}},
                               {"timeout", 600'000}});
  });
  while (!fs::exists(home / "begun")) sleep_for(std::chrono::milliseconds(5));
  // Ending another Spark's programs must leave this one alone. Only the second call, with its own
  // directory, ends it.
  end_shell_calls(root / "other");
  EXPECT_FALSE(running.finished());
  end_shell_calls(home);
  EXPECT_THAT(running.join(), StartsWith("shell.exec exit"));
  // The child of the earlier, finished call is not ended, so the test has to do that itself.
  EXPECT_TRUE(is_alive(left));
  ::kill(left, SIGKILL);
}

// Tries one slash at the end, two behind a workspace, and "/" alone, which must stay "/" when
// slashes are taken off: an empty place would be dropped.
TEST_F(HostCalls, KnowAFolderWithASlashAtItsEnd) {
  fs::create_directories(directory / "Docs");
  replace_file(directory / "Docs/a", "text");
  const std::string docs = fs::canonical(directory / "Docs");
  caller.permissions.fs->read = {{docs + "/"}};
  EXPECT_EQ(call("fs.readFile", {{"path", docs + "/a"}}), "\"text\"");
  caller.permissions.fs->read = {{"{workspace}"}};
  caller.workspace = docs + "//";
  EXPECT_EQ(call("fs.readFile", {{"path", docs + "/a"}}), "\"text\"");
  caller.permissions.fs->read = {{"/"}};
  EXPECT_EQ(call("fs.readFile", {{"path", docs + "/a"}}), "\"text\"");
}

// A folder of the user's may have any name, and lie behind a link. No link leads to another Spark,
// whoever has made it.
TEST_F(HostCalls, ReachTheUsersFoldersByHisNames) {
  // The space and the question mark are there to show that names are taken literally, not as
  // patterns.
  const fs::path disk = fs::canonical(directory.path()) / "disk", mine = disk / "What next?";
  for (const fs::path& folder : {mine, root / "other"}) fs::create_directories(folder);
  replace_file(mine / "a", "text");
  replace_file(root / "other/storage.json", "theirs");
  fs::create_directory_symlink(disk, directory / "link");
  fs::create_directory_symlink(root, directory / "sparks too");
  // One folder is granted under two names, its real one and one through a link, and both must
  // work. The link to the sparks root is granted as well, but resolves to a place of another
  // Spark.
  const std::string by_link = directory / "link/What next?", sparks = directory / "sparks too";
  caller.permissions.fs->read = {{mine.string(), by_link, sparks, at("shared")}};
  EXPECT_EQ(call("fs.readFile", {{"path", (mine / "a").string()}}), "\"text\"");
  EXPECT_EQ(call("fs.readFile", {{"path", by_link + "/a"}}), "\"text\"");
  EXPECT_EQ(call("fs.readFile", {{"path", sparks + "/other/storage.json"}}),
            "Filesystem path not allowed");
  // The grant names "shared" in the Spark's own directory, where the Spark could have put the link
  // itself. The scope is therefore that directory, and the link below it is refused when the file
  // is opened.
  fs::create_directory_symlink(mine, home / "shared");
  EXPECT_THAT(call("fs.readFile", {{"path", at("shared/a")}}), StartsWith("Filesystem operation"));
}

TEST_F(HostCalls, StayOutOfLocalNetworks) {
  // The local addresses are in the allowlist on purpose: being listed must not be enough to reach
  // them.
  caller.permissions.net = NetPermissions{{{"*.Example.com", "127.0.0.1", "localhost", "[::1]"}}};
  const auto fetch = [&](const char* url) { return call("net.fetch", {{"url", url}}); };
  const std::string local = "Network target resolves to a private or local address: ";
  EXPECT_EQ(fetch("http://127.1:1/"), local + "127.0.0.1");
  EXPECT_EQ(fetch("http://[::1]/"), local + "::1");
  EXPECT_THAT(fetch("http://localhost/"), StartsWith(local));
  // "*.Example.com" covers names before the dot. "notexample.com" merely ends in the same letters
  // and must not match.
  EXPECT_EQ(fetch("http://notexample.com/"), "Domain not in allowlist: notexample.com");
  EXPECT_EQ(fetch("file:///etc/passwd"), "Only http(s) URLs are allowed");
  EXPECT_EQ(fetch("http://u:p@example.com/"), "Credentials in network URLs are forbidden");
}

TEST(ShellWords, AreSplitAsShellsDo) {
  // Pieces without a space between them make one word. In double quotes a backslash frees the
  // quote but stays before "e"; outside it keeps the space in "f g". Two quotes with nothing in
  // them are an empty word, not nothing.
  EXPECT_THAT(*split_shell_words(R"( echo 'a b'"c\"d\e" f\ g '' )"),
              ElementsAre("echo", "a bc\"d\\e", "f g", ""));
  // An open quote or a backslash at the end gives no words at all, not a guess at what was meant.
  EXPECT_FALSE(split_shell_words("echo 'a"));
  EXPECT_FALSE(split_shell_words("echo \\"));
}

}  // namespace
}  // namespace brask
