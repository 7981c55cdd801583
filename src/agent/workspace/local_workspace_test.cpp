/*
 * Tries the local workspace on real files in a temporary directory, which holds the root "ws" and
 * leaves room beside it for things outside. Most tests write through the port and look at the
 * disk, or set up the disk and ask the port. Failures are compared by their text, where an empty
 * one means that nothing was thrown. Names are listed at the end of several tests to show that no
 * half-written files stay behind. Some tests change the environment or the user of the whole
 * process, so they can't run beside others in it.
 */
#include "agent/workspace/local_workspace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <random>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::ElementsAre;

// The port is made before its directory, so it takes the root for one that was never there and
// doesn't refuse writes when it goes missing. A test of that refusal needs a port of its own.
struct LocalWorkspace : testing::Test {
  // Has to stay ahead of the port, which takes its root from it.
  const TemporaryDirectory directory;
  LocalWorkspacePort port{directory / "ws"};

  LocalWorkspace() { std::filesystem::create_directory(port.root_path()); }

  // Keeps the order of read_dir(), so tests can rely on names sorted by bytes.
  std::vector<std::string> names(const std::string& path) {
    std::vector<std::string> names;
    for (const auto& entry : port.read_dir(path)) names.push_back(entry.name);
    return names;
  }
};

// Follows links, so for a link it gives the mode of the target.
mode_t mode_of(const std::filesystem::path& path) {
  struct stat status;
  EXPECT_EQ(::stat(path.c_str(), &status), 0) << path;
  return status.st_mode & 07777;
}

// As a keyboard writes them, and as files from a Mac have them.
TEST_F(LocalWorkspace, TakesNamesThatLookAlikeForTheSame) {
  // The same name twice: ü as one code point, and as u with a combining mark. They differ in
  // bytes, so the file system itself would keep them apart.
  const std::string typed = "M\u00FCller", from_mac = "Mu\u0308ller";
  std::filesystem::create_directory(port.root_path() / from_mac);
  port.write_file(from_mac + "/a", "1");
  EXPECT_EQ(port.read_file(typed + "/a"), "1");
  port.write_file(typed + "/\u00E4", "2");
  port.write_file(from_mac + "/a\u0308", "3");
  EXPECT_THAT(names(""), ElementsAre(from_mac));
  // The second write to ä, in the other form, went to the file that was there, which kept its
  // first name.
  EXPECT_THAT(names(typed), ElementsAre("a", "\u00E4"));
  EXPECT_EQ(port.glob("**/" + typed + "/*", {}, 9, BashPermissionPolicy::smart).paths.size(), 2);
  // Where both are there, each has its own name.
  std::filesystem::create_directory(port.root_path() / typed);
  // An exact match goes first: now the typed name finds the new, empty directory and no longer the
  // one from the Mac.
  EXPECT_THAT(names(typed), ElementsAre());
}

TEST_F(LocalWorkspace, ListsAndDescribesWhatIsThere) {
  port.write_file("b", "12");
  port.write_file("A/x", "");
  std::filesystem::create_directory_symlink("A", port.root_path() / "a");
  std::filesystem::create_symlink("nowhere", port.root_path() / "c");

  // The link that leads nowhere is listed too, though stat() below says that it doesn't exist.
  EXPECT_EQ(names(""), (std::vector<std::string>{"A", "a", "b", "c"}));
  const auto entries = port.read_dir("");
  EXPECT_TRUE(entries[0].is_dir);
  // A listing describes the link itself, while stat() follows it to the directory.
  EXPECT_FALSE(entries[1].is_dir);
  EXPECT_EQ(entries[2].size_bytes, 2u);
  EXPECT_EQ(entries[2].path, port.root_path() / "b");

  EXPECT_TRUE(port.stat("a").is_dir);
  EXPECT_FALSE(port.stat("c").exists);
  EXPECT_EQ(port.stat("A/../b").size_bytes, 2u);
  EXPECT_TRUE(port.stat(directory.path()).is_dir);
  EXPECT_EQ(failure_of([&] { port.read_file("c"); }), "I/O error: No such file or directory");
  // A file in the middle of the path is an error, not just a missing file.
  EXPECT_EQ(failure_of([&] { port.stat("b/x"); }), "I/O error: Not a directory");
  // The length of 6 is needed, as the text would otherwise end at the NUL and be a plain "b".
  EXPECT_EQ(failure_of([&] { port.read_file(std::string("b\0.txt", 6)); }),
            "I/O error: file name contained an unexpected NUL byte");
}

TEST_F(LocalWorkspace, WritesInPlaceOfTheFileAndKeepsItsLinkAndMode) {
  port.write_file("x/y/z.txt", "old");
  const auto file = port.root_path() / "x/y/z.txt";
  // An unusual mode, so that it can't come about by the default for new files.
  ASSERT_EQ(::chmod(file.c_str(), 0640), 0);
  std::filesystem::create_symlink("x/y/z.txt", port.root_path() / "link");

  port.write_file("link", "new");
  EXPECT_EQ(port.read_file("x/y/z.txt"), "new");
  EXPECT_EQ(mode_of(file), 0640u);
  EXPECT_TRUE(std::filesystem::is_symlink(port.root_path() / "link"));

  // Writing through a link that leads nowhere is refused, rather than making the file it names.
  std::filesystem::create_symlink("nowhere", port.root_path() / "dangling");
  EXPECT_EQ(failure_of([&] { port.write_file("x", ""); }), "I/O error: not a regular file");
  EXPECT_EQ(failure_of([&] { port.write_file("dangling", ""); }),
            "I/O error: cannot resolve symlink " + (port.root_path() / "dangling").string() +
                ": No such file or directory");
  EXPECT_THAT(names("x/y"), ElementsAre("z.txt"));
  EXPECT_THAT(names(""), ElementsAre("dangling", "link", "x"));

  // Takes away the link alone; its target can still be read.
  port.remove_file("link");
  EXPECT_EQ(port.read_file("x/y/z.txt"), "new");
}

// The user has renamed his project, or removed the working tree, while an agent is at work there.
TEST_F(LocalWorkspace, MakesNothingWhereTheWorkspaceWas) {
  // Made while the directory exists, unlike the port of the fixture, so this one knows that its
  // root was there.
  LocalWorkspacePort port(this->port.root_path());
  const std::filesystem::path now = directory / "renamed";
  std::filesystem::rename(port.root_path(), now);
  const std::string gone = "I/O error: the directory " + port.root_path().string() + " is gone";
  EXPECT_EQ(failure_of([&] { port.write_file("src/a", "new"); }), gone);
  EXPECT_EQ(failure_of([&] { port.exec_command({.command = "touch a", .workdir = "src"}); }), gone);
  EXPECT_FALSE(std::filesystem::exists(port.root_path()));
  // The new place is outside the old root, so the write goes on and may make the folder "src".
  port.write_file(now / "src/a", "new");
  EXPECT_EQ(port.read_file(now / "src/a"), "new");
}

TEST_F(LocalWorkspace, KnowsTheHomeOfTheUser) {
  const TemporaryDirectory home;
  ::setenv("HOME", home.path().c_str(), 1);
  port.write_file("~/.rc", "mine");
  EXPECT_TRUE(std::filesystem::exists(home / ".rc"));
  EXPECT_EQ(port.read_file("~/.rc"), "mine");
  EXPECT_THAT(names("~"), ElementsAre(".rc"));
  // No directory with the name "~" was made in the workspace.
  EXPECT_THAT(names(""), ElementsAre());
}

// Whoever may write a file may edit it, also where no other file can take its place.
TEST_F(LocalWorkspace, LeavesFilesToTheirOwners) {
  constexpr uid_t kNobody = 65534, kColleague = 1;
  const auto folder = port.root_path() / "team", file = folder / "plan.txt";
  port.write_file("team/plan.txt", "a long old plan");
  ASSERT_EQ(::setxattr(file.c_str(), "user.note", "x", 1, 0), 0);
  // Replacing the content must not lose the extended attribute that was set on the file.
  port.write_file("team/plan.txt", "old");
  char note = 0;
  EXPECT_EQ(::getxattr(file.c_str(), "user.note", &note, 1), 1);
  EXPECT_EQ(note, 'x');

  const bool is_root = ::geteuid() == 0;
  // With 0555 no other file can be put into the folder, so the content has to be written into the
  // old one. With 0777 one could, but it would belong to the writer.
  for (const mode_t mode : {0555, 0777}) {
    // The user without rights has to get through the folders above to reach the file.
    for (const auto& path : {directory.path(), port.root_path()}) ::chmod(path.c_str(), 0755);
    ::chmod(folder.c_str(), mode);
    ::chmod(file.c_str(), 0666);
    // Root may write everywhere, which would prove nothing. So the file is given to one user and
    // written as another, who may do so only by its mode.
    if (is_root) {
      ASSERT_EQ(::chown(file.c_str(), kColleague, kColleague), 0);
      ASSERT_EQ(::seteuid(kNobody), 0);
    }
    const std::string failure =
        failure_of([&] { EXPECT_TRUE(port.write_file_if_unchanged("team/plan.txt", "old", "n")); });
    // Goes back to root before anything is checked, since a failed assertion would leave the test
    // with the wrong user.
    if (is_root) ASSERT_EQ(::seteuid(0), 0);
    EXPECT_EQ(failure, "");
    EXPECT_EQ(port.read_file("team/plan.txt"), "n");
    struct stat status;
    ASSERT_EQ(::stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, is_root ? kColleague : ::geteuid());
    EXPECT_THAT(names("team"), ElementsAre("plan.txt"));
    // Puts back what the next round expects to find.
    port.write_file("team/plan.txt", "old");
  }
}

TEST_F(LocalWorkspace, WritesOnlyWhatIsUnchanged) {
  port.write_file("a", "abcd");
  // One that is a beginning of the content, one that goes on after it, one of the same length and
  // an empty one: comparing only sizes or a prefix would let some pass.
  for (const char* expected : {"abc", "abcde", "abcx", ""}) {
    EXPECT_FALSE(port.atomic_write_file_if_unchanged("a", expected, "new")) << expected;
  }
  // A missing file isn't the same as an empty one.
  EXPECT_FALSE(port.write_file_if_unchanged("missing", "", "new"));
  EXPECT_EQ(failure_of([&] { port.write_file_if_unchanged("no/file", "", "new"); }),
            "I/O error: No such file or directory");
  EXPECT_EQ(port.read_file("a"), "abcd");
  EXPECT_TRUE(port.write_file_if_unchanged("a", "abcd", "new"));
  EXPECT_EQ(port.read_file("a"), "new");
  EXPECT_THAT(names(""), ElementsAre("a"));
}

// Four writers expect the same content and each adds its own digit. If 2 wins over "0", the file
// must hold "02", which is what the next round starts from. More than one winner would mean that a
// change was lost.
TEST_F(LocalWorkspace, LetsOneOfSeveralConditionalWritersWin) {
  for (std::string content = "0"; content.size() < 20;) {
    port.write_file("a", content);
    std::vector<Task<bool>> writers;
    for (int i = 0; i < 4; ++i) {
      // The content is shared by reference and changes only after all four have been joined; the
      // new text is a copy for each.
      writers.push_back(spawn([&, mine = content + std::to_string(i)] {
        return port.write_file_if_unchanged("a", content, mine);
      }));
    }
    std::string won;
    for (int i = 0; i < 4; ++i) {
      if (writers[i].join()) won += std::to_string(i);
    }
    ASSERT_EQ(won.size(), 1u);
    content += won;
    ASSERT_EQ(port.read_file("a"), content);
  }
}

// Others may change the file, or what its path leads to, while new content is on its way.
TEST_F(LocalWorkspace, SeesWhatHappensWhileItWrites) {
  // 16 MiB, so that writing takes long enough to be caught in the middle.
  const std::string large(16 << 20, 'x');
  const auto while_writing = [&](auto write, auto change) {
    auto writer = spawn(write);
    // The new content has no name yet, or one of its own.
    const auto staging = [&] {
      // The open files of this process show when the write has begun. A file without a name
      // appears there as "#" and a number in its directory.
      return std::ranges::any_of(
          std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& entry) {
            // A descriptor may be closed between listing and reading it; the path is then empty
            // and doesn't match.
            std::error_code closed;
            const auto file = std::filesystem::read_symlink(entry.path(), closed);
            const std::string name = file.filename();
            return file.parent_path() == port.root_path() &&
                   (name.starts_with("#") || name.starts_with(".brask-"));
          });
    };
    // Also ends when the writer is done, or a write that was never seen would keep the test here
    // forever.
    while (!writer.finished() && !staging()) {
    }
    change();
    return failure_of([&] { writer.join(); });
  };
  const auto link_to = [&](const char* file) {
    // Renaming over the old link switches it in one step, so the writer never finds it missing.
    std::filesystem::create_symlink(file, port.root_path() / "other");
    std::filesystem::rename(port.root_path() / "other", port.root_path() / "link");
  };
  std::string failure;
  for (int i = 0; i < 20 && failure.empty(); ++i) {  // the change may come too late
    // A round in which the change came too late has put the large text into "a", so both files are
    // set anew.
    port.write_file("a", "a");
    port.write_file("b", "b");
    link_to("a");
    failure = while_writing([&] { port.write_file("link", large); }, [&] { link_to("b"); });
  }
  EXPECT_EQ(failure, "I/O error: write conflict: target path changed before commit");
  // The refused write has touched neither the old target nor the new one.
  EXPECT_EQ(port.read_file("a") + port.read_file("b"), "ab");

  // The mode set during the write has to last, and no retries are needed: a change that comes too
  // late gives 0600 as well.
  EXPECT_EQ(while_writing([&] { port.write_file("a", large); },
                          [&] { ::chmod((port.root_path() / "a").c_str(), 0600); }),
            "");
  EXPECT_EQ(mode_of(port.root_path() / "a"), 0600u);
  EXPECT_THAT(names(""), ElementsAre("a", "b", "link"));
}

TEST_F(LocalWorkspace, ReadsWindowsAsIfTheTextWereRead) {
  // A fixed seed, so that a failure can be repeated.
  std::minstd_rand random(7);
  std::string text;
  while (text.size() < 40'000) {
    // Characters of one to four bytes, so that the ends of chunks can fall inside them. Over
    // 40,000 bytes make several chunks.
    constexpr const char* kPieces[] = {"a", "é", "€", "😀", "\n", "long enough to fill a chunk"};
    text += kPieces[random() % 6];
  }
  port.write_file("a", text);
  const auto lines = WorkspaceLineRead::from_text(text, {}, 0).total_lines;
  for (int i = 0; i < 300; ++i) {
    // Windows may start at 0, run backwards or lie past the end, and still have to give what the
    // whole text gives.
    const LineWindow window{random() % 4000, random() % 8000};
    const std::size_t budget = random() % 20'000;
    const auto whole = WorkspaceLineRead::from_text(text, window, budget);
    const auto read = port.read_lines("a", window, budget);
    ASSERT_EQ(read.content, whole.content) << window.first << "-" << window.last;
    ASSERT_EQ(read.truncated, whole.truncated) << window.first << "-" << window.last;
    // The number of lines may be left out, but when given it has to be right. It may be missing
    // only if the budget ran out or the window ended before the text did.
    ASSERT_EQ(read.total_lines.value_or(*lines), lines);
    ASSERT_TRUE(read.total_lines || read.truncated || window.last < *lines);
  }
}

TEST_F(LocalWorkspace, ReadsNoFurtherThanTheWindow) {
  std::string text;
  while (text.size() < 100'000) text += "line\n";
  // The byte that isn't UTF-8 comes after 20,000 lines, far behind the first chunk, so only a read
  // that goes on to there can notice it.
  port.write_file("a", text + "\xff\n");
  const auto first = port.read_lines("a", {1, 1}, 100);
  EXPECT_EQ(first.content, "line\n");
  EXPECT_EQ(first.total_lines, std::nullopt);
  // The budget is larger than the text, so it doesn't stop the read before the bad byte.
  EXPECT_EQ(failure_of([&] {
              port.read_lines("a", {1, 100'000}, 1'000'000);
            }),
            "I/O error: file is not valid UTF-8");

  port.write_file("half", "a\n€");
  // A last line without a line break counts.
  EXPECT_EQ(port.read_lines("half", {1, 9}, 100).total_lines, 2u);
  // Two of the three bytes of a character: nothing follows that could complete it.
  port.write_file("half", "a\n\xe2\x82");
  EXPECT_EQ(failure_of([&] {
              port.read_lines("half", {1, 9}, 100);
            }),
            "I/O error: file is not valid UTF-8");

  const CancelToken token = CancelToken().child();
  token.cancel();
  // The token holds until the end of the scope, so this part has to come last. The cancellation
  // isn't turned into an error of the workspace.
  const UseToken use(token);
  EXPECT_THROW(port.read_lines("a", {1, 1}, 100), Cancelled);
}

TEST_F(LocalWorkspace, KeepsGlobsInTheWorkspace) {
  port.write_file("src/a.txt", "");
  port.write_file("../other/b.txt", "");
  std::filesystem::create_directory_symlink("../other", port.root_path() / "link");
  // Lies within the workspace, but is refused for the backslash in its name.
  std::filesystem::create_directory(port.root_path() / "a\\b");
  const std::string outside = directory / "other";

  const auto glob = [&](const std::string& path, BashPermissionPolicy policy) {
    return port.glob("*.txt", path, 9, policy).paths;
  };
  // Each is refused in its own way: two for "..", the link only after it has been followed, one
  // for its backslash and one as an absolute path elsewhere.
  for (const std::string& path : {std::string("../other"), std::string("src/../../other"),
                                  std::string("link"), std::string("a\\b"), outside}) {
    EXPECT_EQ(failure_of([&] { glob(path, BashPermissionPolicy::smart); }),
              "invalid path: Glob `path` must stay within the authorized workspace")
        << path;
    // With everything allowed the same paths are searched; the one with the backslash is just
    // empty.
    EXPECT_EQ(glob(path, BashPermissionPolicy::auto_approve).size(), path == "a\\b" ? 0u : 1u);
  }
  // What is found is named from the root, even when the start was absolute; outside of it, names
  // are absolute.
  for (const std::string& path : {std::string("./src/"), (port.root_path() / "src").string()}) {
    EXPECT_THAT(glob(path, BashPermissionPolicy::always_ask), ElementsAre("src/a.txt"));
  }
  EXPECT_THAT(glob(outside, BashPermissionPolicy::auto_approve), ElementsAre(outside + "/b.txt"));
  EXPECT_EQ(failure_of([&] { glob("missing", BashPermissionPolicy::smart); }),
            "I/O error: No such file or directory");
}

TEST_F(LocalWorkspace, ReadsNothingThatHasNoEnd) {
  port.write_file("text", "a");
  std::filesystem::create_symlink("/dev/zero", port.root_path() / "zero");
  ASSERT_EQ(::mkfifo((port.root_path() / "pipe").c_str(), 0600), 0);
  // Over the limit of 256 MiB. Growing the file this way writes no data.
  std::filesystem::resize_file(port.root_path() / "text", 300 << 20);
  const std::string refusal = "I/O error: not a regular file";
  for (const char* name : {"zero", "pipe"}) {
    // Without the check of the type, the first would fill memory until the limit and the second
    // could wait for a writer.
    EXPECT_EQ(failure_of([&] { port.read_file(name); }), refusal);
    EXPECT_EQ(failure_of([&] { port.read_lines(name, {2, 3}, 10); }), refusal);
  }
  EXPECT_EQ(failure_of([&] { port.read_file("text"); }), "I/O error: File too large");
}

TEST_F(LocalWorkspace, KeepsKeysToItself) {
  const auto data = directory / "data";
  // Written before the variable makes this directory the data directory, after which the port
  // refuses to write there.
  port.write_file("../data/config/app.json", "find-me");
  port.write_file("../data/logs", "find-me");
  ::setenv("BRASK_DATA_DIR", data.c_str(), 1);
  ::setenv("TEST_KEY", "find-me", 1);
  std::filesystem::create_directory_symlink("../data", port.root_path() / "link");
  // Directly, through a link with a detour, and by two names for the environment of the process.
  for (const char* path : {"../data/config/app.json", "link/config/../config/app.json",
                           "/proc/self/environ", "/proc/thread-self/environ"}) {
    const std::string refusal =
        "I/O error: this file holds keys or passwords, which agents don't get to see";
    EXPECT_EQ(failure_of([&] { port.read_file(path); }), refusal);
    EXPECT_EQ(failure_of([&] { port.read_lines(path, {1, 3}, 10); }), refusal);
    EXPECT_EQ(failure_of([&] { port.write_file(path, "{}"); }), refusal);
    EXPECT_THAT(failure_of([&] { port.grep("find-me", path, 9); }),
                testing::HasSubstr("keys or passwords"));
  }
  // A search of the whole directory passes over the secret file without failing, so only the log
  // is found.
  const auto found = port.grep("find-me", data, 9).matches;
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].path, data / "logs");
  // The same link leads to the log, which isn't secret: being in the data directory alone doesn't
  // keep a file back.
  EXPECT_EQ(port.read_file("link/logs"), "find-me");
  ::unsetenv("BRASK_DATA_DIR");
  ::unsetenv("TEST_KEY");
}

}  // namespace
}  // namespace brask
