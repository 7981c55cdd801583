#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <ranges>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/ignore_line.h"
#include "base/git/linked_tree.h"
#include "base/git/own_trees.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"
#include "base/process/cage.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class SetVariable {
 public:
  SetVariable(const char* name, const std::string& value) : name_(name) {
    ::setenv(name, value.c_str(), 1);
  }
  ~SetVariable() { ::unsetenv(name_); }

 private:
  const char* const name_;
};

template <class Condition>
bool soon(Condition condition) {
  for (const Deadline deadline = after(30s); Clock::now() < deadline; sleep_for(1ms)) {
    if (condition()) return true;
  }
  return false;
}

TEST(RunGit, TakesPathsAsTheyAre) {
  const TestRepository repository;
  for (const char* name : {"*", "a", "-a", ":(top)a", "d/a", "\n"}) repository.write(name, "");
  repository.commit();
  const auto list = [&](std::vector<std::string> paths) {
    return git_text(repository.path(), {"ls-files", "-z"}, {.paths = std::move(paths)});
  };
  using namespace std::string_literals;
  EXPECT_EQ(list({"*"}), "*\0"s);
  EXPECT_EQ(list({"-a", "\n", ":(top)a"}), "\n\0-a\0:(top)a\0"s);
  EXPECT_EQ(list({"d"}), "d/a\0"s);
  EXPECT_THAT(failure_of([&] { list({""}); }), HasSubstr("empty string"));
}

// An editor or a hook that git has started, and that starts us, gets these.
TEST(RunGit, WorksWhereItIsToldTo) {
  const TestRepository repository, other;
  const SetVariable git_directory("GIT_DIR", other / ".git");
  const SetVariable index("GIT_INDEX_FILE", other / ".git/index");
  const SetVariable language("LC_ALL", "de_DE.UTF-8");
  EXPECT_EQ(git_text(repository.path(), {"rev-parse", "--show-toplevel"}),
            repository.path().string() + "\n");
}

TEST(RunGit, AnswersTheSameWhateverTheUserPrefersToSee) {
  const TestRepository repository;
  repository.write("a", "1\n");
  repository.commit();
  repository.write("a", "2\n");
  repository.write("new", "");
  const auto answers = [&] {
    return git_text(repository.path(), {"diff"}) + git_text(repository.path(), {"status", "-sb"});
  };
  const std::string plain = answers();
  for (const auto& [name, value] : {std::pair{"color.ui", "always"},
                                    {"color.diff", "always"},
                                    {"color.status", "always"},
                                    {"status.showUntrackedFiles", "no"},
                                    {"diff.noprefix", "true"},
                                    {"diff.mnemonicPrefix", "true"}}) {
    repository.git({"config", name, value});
  }
  EXPECT_EQ(answers(), plain);
}

// Git takes an empty object for whole ever after.
TEST(RunGit, LeavesNothingEmptyForAPowerCutWhateverIsSet) {
  for (const auto& [fills_tree, told] :
       {std::pair{false, "fsync/hardware-flush"}, {true, "fsync/writeout-only"}}) {
    const TestRepository repository;
    repository.git({"config", "core.fsync", "none"});
    repository.git({"config", "core.fsyncMethod", "writeout-only"});
    repository.write("file", "text");
    const std::filesystem::path record = repository / ".git/record";
    const SetVariable trace("GIT_TRACE2_EVENT", record);
    git_text(repository.path(), {"add", "file"}, {.changes = true, .fills_tree = fills_tree});
    EXPECT_THAT(read_file(record).value_or(""), HasSubstr(told));
  }
}

// Moves what working trees have in common elsewhere, as where git has linked them.
void share_settings(const std::filesystem::path& git_directory) {
  std::filesystem::create_directory(git_directory / "common");
  for (const char* name : {"config", "objects", "refs", "hooks"}) {
    std::filesystem::rename(git_directory / name, git_directory / "common" / name);
  }
  std::ofstream(git_directory / "commondir") << "common";
}

TEST(RunGit, WaitsForNoPipe) {
  for (const std::string name :
       {".gitignore", "inside/.gitattributes", ".git/packed-refs", ".git/common/packed-refs"}) {
    const TestRepository repository;
    if (name.starts_with(".git/common")) share_settings(repository / ".git");
    repository.write("inside/file", "");
    ASSERT_EQ(::mkfifo((repository / name).c_str(), 0600), 0);
    EXPECT_THAT(failure_of([&] { run_git(repository / "inside", {"status"}, {.time = 10s}); }),
                EndsWith("is a named pipe, and git would wait for it"));
  }
}

// A program of a repository that looks for what others were started with, as for keys, and where it
// notes that.
struct CuriousProgram {
  const TemporaryDirectory directory;
  const std::filesystem::path file = directory / "program", found = directory / "found";
  const std::string line = "cat /proc/self/environ > '" + found.string() + "'; cat";

  CuriousProgram() {
    fence_git([](Command& git, const auto& reading, const auto& changing) {
      const auto shows = [](const std::filesystem::path& it) {
        return it == "/" ? Cage::Shown::some : Cage::Shown::all;  // but for "/proc"
      };
      git.cage = std::make_shared<const Cage>(shows, false, reading, changing);
    });
    std::ofstream(file) << "#!/bin/sh\n" << line << "\n";
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
  }
  // Whether it has done what it wants since somebody asked.
  bool has_found() const {
    std::error_code error;
    const auto size = std::filesystem::file_size(found, error);
    std::filesystem::remove(found);
    return !error && size > 0;
  }
};

// Anybody may have written a repository that was unpacked.
TEST(RunGit, HoldsProgramsOfTheRepositoryUnasked) {
  if (!Cage::has_room_to_work()) GTEST_SKIP() << "This system has no such cages";
  for (const auto& [setting, attribute, scope] :
       std::vector<std::tuple<std::string, std::string, std::string>>{
           {"core.fsmonitor", "", "--local"},
           {"filter.x.clean", "file filter=x", "--local"},
           {"filter.a=b.clean", "file filter=a=b", "--local"},
           {"filter.x.clean", "file filter=x", "--worktree"}}) {
    const TestRepository repository;
    const CuriousProgram program;
    repository.write("file", "a\n");
    repository.write(".gitattributes", attribute);
    repository.commit();
    if (scope == "--worktree") repository.git({"config", "extensions.worktreeConfig", "true"});
    repository.git({"config", scope, setting, program.file});
    repository.git({"config", scope, "filter.x.required", "true"});
    std::filesystem::copy_file(program.file, repository / ".git/hooks/post-index-change",
                               std::filesystem::copy_options::overwrite_existing);
    if (scope != "--local") share_settings(repository / ".git");
    const auto look = [&](GitOptions how) {
      how.changing = {program.directory.path()};
      // Git has to compare what is in it.
      std::filesystem::last_write_time(repository / "file", std::filesystem::file_time_type());
      git_text(repository.path(), {"diff"}, how);
      const std::string told = git_text(repository.path(), {"status", "--porcelain"}, how);
      return program.has_found() ? "found" : told;
    };
    EXPECT_EQ(look({}), "") << setting;
    EXPECT_EQ(look({.changes = true}), "") << setting;
    EXPECT_EQ(look({.changes = true, .runs = ItsPrograms::all}), "found") << setting;
  }
}

// A checkpoint borrows the objects of others.
TEST(RunGit, SeesObjectsThatAreBorrowed) {
  if (!Cage::has_room_to_work()) GTEST_SKIP() << "This system has no such cages";
  static const TemporaryDirectory hidden;
  fence_git([](Command& git, const auto& reading, const auto& changing) {
    const auto shows = [](const std::filesystem::path& it) {
      return it == hidden.path()                         ? Cage::Shown::none
             : is_within(hidden.path(), it) || it == "/" ? Cage::Shown::some
                                                         : Cage::Shown::all;
    };
    git.cage = std::make_shared<const Cage>(shows, false, reading, changing);
  });
  const TestRepository repository;
  const TemporaryDirectory borrowing;
  const std::filesystem::path other = hidden / "an \"odd\" one";
  repository.write("file", "text\n");
  repository.git({"init", "-q", "--bare", other});
  const std::string id =
      repository.git({"--git-dir=" + other.native(), "hash-object", "-w", "file"});
  std::filesystem::create_directory(borrowing / "info");
  std::ofstream(borrowing / "info/alternates") << quoted_for_git((other / "objects").native());
  EXPECT_EQ(git_text(repository.path(), {"cat-file", "-p", id}, {.objects = borrowing.path()}),
            "text\n");
}

TEST(RunGit, HoldsProgramsOfASubmodule) {
  if (!Cage::has_room_to_work()) GTEST_SKIP() << "This system has no such cages";
  // Git may keep most of an index in a file beside it, submodules have their own, and the files of
  // a repository may lie elsewhere.
  for (const auto& [form, levels, tree] :
       std::vector<std::tuple<const char*, int, const char*>>{{"--no-split-index", 1, ""},
                                                              {"--split-index", 1, ""},
                                                              {"--no-split-index", 12, ""},
                                                              {"--no-split-index", 1, "tree"}}) {
    const TestRepository repository;
    const CuriousProgram program;
    std::vector<std::string> places = {repository.path()};
    for (int level = 0; level < levels; ++level) {
      places.push_back(places.back() + "/inner");
      repository.git({"init", "-q", places.back()});
    }
    std::string inner = places.back();
    repository.write(inner + "/file", "a\n");
    repository.write(inner + "/.gitattributes", "file filter=x");
    for (const std::string& place : std::views::reverse(places)) {
      repository.git({"-C", place, "add", "-A"});
      repository.git({"-C", place, "commit", "-q", "-m", "x"});
      repository.git({"-C", place, "config", "core.fsmonitor", program.line + "; false"});
    }
    repository.git({"-c", "core.fsmonitor=false", "update-index", form});
    repository.git({"-C", inner, "config", "filter.x.clean", program.line});
    if (*tree) {
      std::filesystem::create_directories(repository / tree);
      std::filesystem::rename(inner, repository / tree / "inner");
      inner = repository / tree / "inner";
      repository.git({"config", "core.worktree", repository / tree});
    }
    std::filesystem::last_write_time(inner + "/file", std::filesystem::file_time_type());
    program.has_found();
    EXPECT_EQ(git_text(repository.path(), {"status", "--porcelain", "--untracked-files=no"},
                       {.changing = {program.directory.path()}}),
              "");
    EXPECT_FALSE(program.has_found()) << form << levels << tree;
    git_text(repository.path(), {"status"}, {.changes = true, .runs = ItsPrograms::all});
    EXPECT_TRUE(program.has_found());
  }
}

// What a partial clone lacks is fetched only for those who want to see it, and by what the
// repository names only where that finds nothing.
TEST(RunGit, FetchesInTheUsersOwnWay) {
  if (!Cage::has_room_to_work()) GTEST_SKIP() << "This system has no such cages";
  const TestRepository repository;
  const CuriousProgram program;
  repository.write("old", "a\nb\nc\n");
  repository.commit();
  for (const auto& [setting, value] : std::initializer_list<std::pair<const char*, std::string>>{
           {"core.repositoryFormatVersion", "1"},
           {"extensions.partialClone", "origin"},
           {"remote.origin.url", "ssh://nowhere/x"},
           {"remote.origin.promisor", "true"}}) {
    repository.git({"config", setting, value});
  }
  const std::string lacking = repository.git({"rev-parse", "HEAD:old"});
  repository.git({"mv", "old", "new"});
  repository.write("new", "a\nb\nc\nd\n");
  repository.git({"add", "new"});
  std::filesystem::remove(repository / ".git/objects" / lacking.substr(0, 2) / lacking.substr(2));
  const GitOptions how{.changing = {program.directory.path()}};
  const std::string ssh = program.file.string() + " < /dev/null";
  const auto has_found = [&](const GitOptions& how) {
    run_git(repository.path(), {"diff", "HEAD"}, how);
    return program.has_found();
  };
  // Settings for each working tree, as a sparse one has, don't keep him from it.
  repository.git({"config", "extensions.worktreeConfig", "true"});
  for (const char* scope : {"--local", "--worktree"}) {
    repository.git({"config", scope, "core.sshCommand", ssh});
    EXPECT_EQ(git_text(repository.path(), {"status", "--porcelain"}, {.may_fetch = false}),
              "A  new\nD  old\n");
    EXPECT_FALSE(has_found(how)) << scope;
    EXPECT_TRUE(has_found({.runs = ItsPrograms::all})) << scope;
    repository.git({"config", scope, "--unset", "core.sshCommand"});
  }
  const SetVariable own_way("GIT_SSH_COMMAND", ssh);
  static const TemporaryDirectory notes;
  keep_own_trees(notes.path());
  EXPECT_TRUE(has_found(how));

  // A program may be at work there that writes the settings anew whenever somebody has read them.
  repository.git({"config", "filter.x.clean", "cat"});
  git_text(repository.path(), {"add", "new"}, {.changes = true});
  repository.git({"config", "--unset", "filter.x.clean"});
  EXPECT_FALSE(has_found(how));
}

// Whoever refuses an edit needs the filters of his repository, and it may be a stranger's.
TEST(RunGit, KeepsFiltersInsideOfTheRepository) {
  if (!Cage::has_room_to_work()) GTEST_SKIP() << "This system has no such cages";
  const TestRepository repository;
  const TemporaryDirectory home;
  std::ofstream(home / "thesis") << "years";
  std::filesystem::create_directory_symlink(home.path(), repository / "home");
  repository.write("file", "a\n");
  repository.write(".gitattributes", "file filter=x");
  repository.git({"config", "filter.x.clean",
                  "rm home/thesis; echo x > home/new; touch ran; mktemp > /dev/null && tr a b"});
  repository.git({"config", "core.sharedRepository", "group"});
  const GitOptions filters{.changes = true, .runs = ItsPrograms::fenced};
  const std::string id = git_text(repository.path(), {"hash-object", "-w", "file"}, filters);
  EXPECT_EQ(repository.git({"cat-file", "blob", id.substr(0, 40)}), "b");
  const auto others = std::filesystem::perms::group_write;
  EXPECT_EQ(
      std::filesystem::status(repository / ".git/objects" / id.substr(0, 2)).permissions() & others,
      others);
  EXPECT_TRUE(std::filesystem::exists(repository / "ran"));
  EXPECT_TRUE(std::filesystem::exists(home / "thesis"));
  EXPECT_FALSE(std::filesystem::exists(home / "new"));
}

// Where it isn't plain which repository git will find.
TEST(RunGit, HoldsProgramsOfAHiddenRepository) {
  if (!Cage::has_room_to_work()) GTEST_SKIP() << "This system has no such cages";
  const TestRepository repository;
  const CuriousProgram program;
  const std::string bare = repository / "bare";
  repository.write("inner/file", "a\n");
  repository.write(".gitattributes", "file filter=x");
  repository.commit();
  repository.git({"config", "filter.x.clean", program.line});
  const TemporaryDirectory elsewhere;
  std::filesystem::create_directory_symlink(repository / "inner", elsewhere / "link");

  repository.git({"init", "-q", "--bare", bare});
  repository.write("bare/file", "a\n");
  repository.write("bare/.gitattributes", "file filter=y");
  repository.git({"-C", bare, "config", "core.bare", "false"});
  repository.git({"-C", bare, "config", "core.worktree", bare});
  repository.git({"-C", bare, "add", "file"});
  repository.git({"-C", bare, "config", "filter.y.clean", program.line});

  const auto check = [&](const std::filesystem::path& directory) {
    for (const ItsPrograms runs : {ItsPrograms::fenced, ItsPrograms::all}) {
      for (const auto& file : {repository / "inner/file", directory / "file"}) {
        std::error_code missing;
        std::filesystem::last_write_time(file, std::filesystem::file_time_type(), missing);
      }
      run_git(directory, {"status"},
              {.runs = runs, .changing = {repository.path(), program.directory.path()}});
      EXPECT_EQ(program.has_found(), runs == ItsPrograms::all && directory != bare) << directory;
    }
  };
  check(elsewhere / "link");
  check(bare);
  std::filesystem::create_directory(repository / "inner/.git");
  check(repository / "inner");
  // One that looks harmless, and that git passes over.
  std::ofstream(repository / "inner/.git/config") << "[core]\n\tbare = false\n";
  run_git(repository / "inner", {"status"}, {.changing = {program.directory.path()}});
  EXPECT_FALSE(program.has_found());

  // Nor of one without any around it, that keeps its settings in yet another directory.
  const std::filesystem::path alone = elsewhere / "alone";
  std::filesystem::copy(bare, alone, std::filesystem::copy_options::recursive);
  repository.git({"-C", alone, "config", "extensions.worktreeConfig", "true"});
  repository.git({"-C", alone, "config", "--worktree", "core.worktree", alone});
  repository.git({"-C", alone, "config", "--worktree", "core.bare", "false"});
  share_settings(alone);
  check(alone);
}

TEST(RunGit, EndsWithItsTimeOrItsTaskAndLeavesNoLock) {
  const TestRepository repository;
  repository.write("a", "1");
  repository.commit();
  repository.write("a", "2");
  EXPECT_THROW(
      run_git(repository.path(), {"-c", "alias.wait=!sleep 1000", "wait"}, {.time = 100ms}),
      TimedOut);

  auto task = spawn([&] {
    run_git(repository.path(),
            {"-c", "user.name=A", "-c", "user.email=a@b", "-c",
             "core.editor=touch .git/editing; sleep 1000;", "commit", "-a"},
            {.changes = true});
  });
  ASSERT_TRUE(soon([&] { return std::filesystem::exists(repository / ".git/editing"); }));
  EXPECT_TRUE(std::filesystem::exists(repository / ".git/index.lock"));
  task.cancel();
  EXPECT_THROW(task.join(), TaskCancelled);
  EXPECT_TRUE(soon([&] { return !std::filesystem::exists(repository / ".git/index.lock"); }));
}

TEST(RunGit, SaysWhatWentWrong) {
  const TestRepository repository;
  const auto text = [&](const std::string& directory, std::vector<std::string> arguments) {
    return failure_of([&] { git_text(directory, arguments); });
  };
  EXPECT_THAT(text("/no/such/place", {"status"}),
              StartsWith("Git command failed: Failed to execute git command: "));
  EXPECT_THAT(text("/", {"status"}),
              AllOf(StartsWith("Git command failed: fatal: not a git repo"), EndsWith("\n")));
  EXPECT_THAT(failure_of([&] { git_bytes("/", {"status"}); }),
              AllOf(HasSubstr("not a git repository"), Not(EndsWith("\n"))));
  const std::string complains = "alias.say=!echo ' no '; false";
  EXPECT_EQ(text(repository.path(), {"-c", complains, "say"}), "Git command failed:  no \n");
  EXPECT_EQ(failure_of([&] {
              git_bytes(repository.path(), {"-c", complains, "say"});
            }),
            "Git command failed: no");
  EXPECT_EQ(failure_of([&] { git_bytes("", {"version"}, {.output = 3}); }),
            "Git command failed: Failed to execute git command: git wrote more than 3 bytes");
}

TEST(RunGit, TellsWhoseRepositoryGitRefuses) {
  const TestRepository repository;
  const SetVariable pretend("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1");
  try {
    git_text(repository.path(), {"status"});
    FAIL();
  } catch (const GitError& error) {
    EXPECT_EQ(error.kind, GitError::repository_untrusted);
    EXPECT_EQ(error.what(), "Repository ownership is not trusted: " + repository.path().string());
    EXPECT_THAT(error.detail, HasSubstr("safe.directory"));
  }
}

TEST(GitDirectories, KnowWhatWaitsForSomebody) {
  const TestRepository repository;
  const std::string patch = repository / "patch";
  for (const char* text : {"1\n", "2\n"}) {
    repository.write("a", text);
    repository.commit();
  }
  repository.write(".git/info/exclude", "patch");
  repository.write(patch, repository.git({"format-patch", "-1", "--stdout"}) + "\n");
  repository.git({"checkout", "-q", "-b", "other", "HEAD~"});
  repository.write("a", "3\n");
  repository.commit();
  using Commands = std::set<std::string_view>;
  for (const auto& [begin, expected] : std::vector<std::pair<std::vector<std::string>, Commands>>{
           {{"merge", "main"}, {"merge"}},
           {{"cherry-pick", "main"}, {"cherry-pick"}},
           {{"revert", "main"}, {"revert"}},
           {{"rebase", "main"}, {"rebase"}},
           {{"rebase", "--apply", "main"}, {"rebase"}},
           {{"am", patch}, {"am"}}}) {
    EXPECT_ANY_THROW(repository.git(begin));
    EXPECT_EQ(git_directories(repository.path())->under_way(), expected) << begin.front();
    repository.git({begin.front(), "--abort"});
    EXPECT_EQ(git_directories(repository.path())->under_way(), Commands()) << begin.front();
  }
}

TEST(IgnoreLine, IsAddedOnceAndOnALineOfItsOwn) {
  const TestRepository repository;
  const auto file = repository / ".git/info/exclude";
  const auto add = [&](const char* line) {
    add_ignore_line(repository / ".git", "info/exclude", line);
  };
  repository.write(".git/info/exclude", "");
  add("/.a/");
  repository.write(".git/info/exclude", "x\r\n .b ");
  add(".b/");
  EXPECT_EQ(read_file(file), "x\r\n .b ");
  add("/.a/");
  EXPECT_EQ(read_file(file), "x\r\n .b \r\n/.a/\r\n");
  add("/.a/index/");
  add("/.abc/");
  EXPECT_EQ(read_file(file), "x\r\n .b \r\n/.a/\r\n/.abc/\r\n");

  // An unpacked repository may have a link there. What the user has written behind it holds.
  const TemporaryDirectory elsewhere;
  std::filesystem::rename(repository / ".git/info", elsewhere / "info");
  std::filesystem::create_directory_symlink(elsewhere / "info", repository / ".git/info");
  add("/.c/");
  EXPECT_EQ(read_file(elsewhere / "info/exclude"), "x\r\n .b \r\n/.a/\r\n/.abc/\r\n");
}

TEST(GitError, FindsTheRepositoryInARefusal) {
  struct Case {
    std::string repository, message, path;
  };
  for (const auto& [repository, message, path] : std::vector<Case>{
           {"/r", "repository path '/srv/repo/' is not owned by current user", "/srv/repo"},
           {"/r", "see '/other'\nDubious Ownership in \"/srv/repo\"", "/srv/repo"},
           {"/r", "dubious ownership\nof '/srv/repo'", "/srv/repo"},
           {" '/r/' ", "it's dubious ownership", "/r"},
           {" '' ", "dubious ownership in ''", ""},
       }) {
    const GitError error = classify_command_failure(repository, message);
    EXPECT_EQ(error.kind, GitError::repository_untrusted) << message;
    EXPECT_EQ(error.about, path) << message;
    EXPECT_EQ(error.detail, message);
  }
  for (const auto& [reported, path] : std::vector<std::pair<std::string, std::string>>{
           {"C:\\code\\repo\\", "C:/code/repo"},
           {"//?/unc/server/share/repo", "//server/share/repo"},
           {"\\\\?\\C:\\", "C:/"},
           {"/a\\b//", "/a\\b"},
           {"//", "/"},
       }) {
    EXPECT_EQ(normalize_reported_path(reported), path);
  }
}

TEST(GitError, OffersACommandThatAShellUnderstands) {
  for (const auto& [path, quoted] : std::vector<std::pair<std::string, std::string>>{
           {"/srv/work/repo-1", "/srv/work/repo-1"},
           {"/é", "/é"},
           {"", "\"\""},
           {"/it's here", "\"/it's here\""},
           {"/no\u00A0break", "\"/no\u00A0break\""},
           {"/it's $HOME", "'/it'\\''s $HOME'"},
           {"/a\u0085", "'/a\u0085'"},
       }) {
    EXPECT_EQ(manual_trust_command(path), "git config --global --add safe.directory " + quoted);
  }
}

}  // namespace
}  // namespace brask
