#include "changes/rewind/restore_plan.h"

#include <sys/stat.h>

#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "changes/checkpoints/capture.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Every file outside of ".git", with its text, or the target of a link.
std::map<std::string, std::string> files_of(const fs::path& directory) {
  std::map<std::string, std::string> files;
  for (fs::recursive_directory_iterator it(directory), end; it != end; ++it) {
    const std::string path = it->path().lexically_relative(directory);
    if (path == ".git") it.disable_recursion_pending();
    if (it->is_directory() && !it->is_symlink()) continue;
    struct stat status;
    ::lstat(it->path().c_str(), &status);
    files[path] = it->is_symlink() ? "-> " + fs::read_symlink(it->path()).string()
                                   : read_file(it->path()).value();
    if (status.st_mode & 0111 && !it->is_symlink()) files[path] += " (program)";
  }
  return files;
}

class Restore : public testing::Test {
 protected:
  CheckpointSnapshot capture(const std::string& id) const {
    return capture_workspace(work.path(), "s", id, limits);
  }
  void restore(const CheckpointSnapshot& then) const {
    const auto plan = plan_restore(work.path(), then, capture("now"));
    RollbackJournals(StorageRoots::from_user_root(data.path()))
        .apply({.session_id = "s",
                .session_dir = data / "sessions/s",
                .workspace = work.path(),
                .files = plan.changes});
  }

  const TestRepository work;
  const TemporaryDirectory data;
  CaptureLimits limits;
};

TEST_F(Restore, GivesBackEveryFileAsItWas) {
  // Line ends that git changes, and a filter as large files have one.
  work.git({"config", "filter.large.clean", "sed s/content/pointer/"});
  work.git({"config", "filter.large.smudge", "sed s/pointer/content/"});
  work.write(".gitattributes", "*.bat text eol=crlf\n*.large filter=large\n");
  work.write(".gitignore", ".env\n");
  work.write(".env", "secret");
  for (const char* name : {"clean.bat", "dirty.bat", "edited", "deleted/inside", "committed"}) {
    work.write(name, "one\r\n");
  }
  work.write("clean.large", "content");
  work.write("becomes_directory", "file");
  work.write("becomes_directory_later", "file");
  work.write("has_become_directory", "file");
  work.write("becomes_file/a/b", "file");
  work.write("becomes_link", "file");
  work.write("program", "run");
  fs::permissions(work / "program", fs::perms(0750));
  fs::create_symlink("edited", work / "link");
  work.commit();
  work.write("dirty.bat", "two\n");  // as no checkout would make it
  work.write("untracked", "mine");
  fs::remove(work / "committed");
  fs::remove(work / "has_become_directory");
  work.write("has_become_directory/x", "mine");
  const auto before = files_of(work.path());
  const std::string index = read_file(work / ".git/index").value();
  const auto then = capture("then");
  EXPECT_EQ(then.quality, TurnWorkspaceCheckpointQuality::exact);
  EXPECT_EQ(read_file(work / ".git/index"), index);

  // All that an agent may do, some of it committed.
  for (const char* name : {"clean.bat", "dirty.bat", "edited", "clean.large", "untracked",
                           "committed", "new/deep/file", "program"}) {
    work.write(name, "three\n");
  }
  fs::permissions(work / "program", fs::perms(0640));
  for (const char* name : {"deleted", "becomes_directory", "becomes_file", "becomes_link"}) {
    fs::remove_all(work / name);
  }
  work.write("becomes_directory/x/y", "new");
  work.write("becomes_file", "new");
  fs::create_symlink("edited", work / "becomes_link");
  work.commit();
  work.write(".gitignore", "");      // so that .env isn't ignored any more
  work.write(".gitattributes", "");  // and git takes all files as they are
  work.write("another", "new");
  fs::remove(work / "becomes_directory_later");
  work.write("becomes_directory_later/x", "new");
  const std::string head = work.git({"rev-parse", "HEAD"});
  restore(then);
  EXPECT_EQ(files_of(work.path()), before);
  EXPECT_FALSE(fs::exists(work / "new"));
  EXPECT_EQ(fs::status(work / "program").permissions(), fs::perms(0750));
  EXPECT_EQ(work.git({"rev-parse", "HEAD"}), head);
  EXPECT_TRUE(plan_restore(work.path(), then, capture("again")).changes.empty());
}

// Nobody could bring these back: they are in no checkpoint.
TEST_F(Restore, LeavesAloneWhatWasLeftOut) {
  limits = {.untracked_file = 100, .files = 5};
  work.write("tracked", "one");
  work.write("private", "one");
  work.commit();
  work.write("data/large", std::string(1000, 'x'));
  const auto then = capture("then");
  EXPECT_EQ(then.quality, TurnWorkspaceCheckpointQuality::tracked_only);

  work.write("tracked", "two");
  work.write("data/large", "small by now");
  work.write("movie", std::string(1000, 'x'));
  for (int i = 0; i < 10; ++i) work.write("many/" + std::to_string(i), "new");
  work.git({"rm", "-q", "--cached", "private"});
  work.git({"commit", "-q", "-m", "Private"});
  work.write(".gitignore", "private\n");
  work.write("private", "two");
  auto expected = files_of(work.path());
  restore(then);
  expected["tracked"] = "one";
  expected.erase(".gitignore");
  EXPECT_EQ(files_of(work.path()), expected);
}

// Git tells nothing of what happens to these, so nobody may believe that all is as it was.
TEST_F(Restore, NamesWhatHasChangedUnseen) {
  for (const char* name : {"marked", "marked_too", "seen"}) work.write(name, "one");
  work.commit();
  work.git({"update-index", "--assume-unchanged", "marked", "marked_too"});
  for (const char* name : {"inner/file", "other/file"}) {
    work.write(name, "one");
    work.git({"init", "-q", fs::path(name).parent_path().string()});
  }
  work.write("back\\slash", "one");
  const auto then = capture("then");

  // The clock that gives files their times is behind the other one.
  struct stat seen;
  do {
    work.write("seen", "two");
    ASSERT_EQ(::stat((work / "seen").c_str(), &seen), 0);
  } while (seen.st_ctim.tv_sec * 1000 + seen.st_ctim.tv_nsec / 1'000'000 <=
           static_cast<std::int64_t>(then.captured_at_ms));
  for (const char* name : {"marked", "inner/file", "back\\slash"}) work.write(name, "two");
  const auto plan = plan_restore(work.path(), then, capture("now"));
  EXPECT_EQ(plan.restored, std::vector<std::string>{"seen"});
  EXPECT_EQ(plan.left, (std::vector<std::string>{"back\\slash", "inner", "marked"}));
}

TEST_F(Restore, RefusesToWriteBehindLinks) {
  work.write("inside/file", "one");
  work.commit();
  const auto then = capture("then");
  work.write("inside/file", "two");
  const TemporaryDirectory elsewhere;
  fs::rename(work / "inside", elsewhere / "inside");
  fs::create_directory_symlink(elsewhere / "inside", work / "inside");
  work.git({"add", "-A"});
  const auto now = capture("now");
  try {
    restore(then);
  } catch (const Failure&) {
  }
  EXPECT_EQ(read_file(elsewhere / "inside/file"), "two");
}

}  // namespace
}  // namespace brask
