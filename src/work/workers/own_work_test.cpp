#include "work/workers/own_work.h"

#include <gmock/gmock.h>

#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "changes/review/change_recorder.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

struct OwnWorkTest : testing::Test {
  const TestRepository project;
  const fs::path tree = project / ".brask-worktrees/one";
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EventBus events{64};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  CheckpointStore checkpoints{roots};
  ReviewStore reviews{sessions};
  std::vector<OwnWork::Span> jobs;
  const OwnWork own{sessions, checkpoints, reviews, [this](const auto&) { return jobs; }};
  const std::string chat = begin_in(project.path(), "Format"), worker = begin_in(tree, "Worker");

  OwnWorkTest() {
    project.write(".git/info/exclude", ".brask-worktrees/\n");
    project.write("copy", "1");
    project.write("more", "1");
    project.commit();
    project.git({"worktree", "add", "-q", "-b", "worker", tree});
    write(tree, {"new"}, "worker's");
  }

  std::string begin_in(const fs::path& place, const char* name) {
    return sessions.create_session({.workspace_path = place}, {.session_name = name}, events)
        .session_id;
  }

  static void write(const fs::path& place, const std::vector<std::string>& names,
                    const std::string& text) {
    sleep_for(
        std::chrono::milliseconds(2 * kClockTick));  // the times of files tell who has written them
    for (const std::string& name : names) std::ofstream(place / name) << text;
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
  }

  // A command of a session that runs until the result is dropped.
  std::unique_ptr<FileMutationPort::Watch> run(const std::string& session, const fs::path& place) {
    const auto keep = [=, this](const TurnOfTool& tool, bool has_ended) {
      const CheckpointMoment moment{
          .session_id = tool.session_id, .turn_id = tool.turn_id, .workspace_id = "w"};
      checkpoints.capture_in_turn(moment, place);
      if (!has_ended && place != tree) checkpoints.capture_in_turn(moment, tree, true);
      return true;
    };
    return ChangeRecorder({.store = reviews,
                           .scope = reviews.scope_of(SessionScope{.workspace_path = place}),
                           .root = place,
                           .events = events,
                           .beside_tool = keep})
        .watch({session, "turn", 1, "ExecCommand"});
  }

  // What the tree has after a command of the chat has gone through all files.
  void format_all() {
    const auto command = run(chat, project.path());
    write(project.path(), {"copy", "more"}, "formatted");
    write(tree, {"copy", "more", "new"}, "formatted");
  }
  std::string take_out() { return own.take_out_others(worker, tree, "HEAD"); }
  std::string now() {
    return read_file(tree / "copy").value() + " " + read_file(tree / "new").value();
  }
};

constexpr const char* kGone =
    "\n[A command of \"Format\" has gone through the working tree as well. That isn't part of this "
    "work, and was taken back there: ";
constexpr const char* kUnclear = "\n[A command of \"Format\" may have changed these as well: ";

TEST_F(OwnWorkTest, LeavesOutWhatACommandHasDoneThatWentThroughTheProject) {
  format_all();
  project.git({"checkout", "."});  // the user won't have it
  EXPECT_EQ(take_out(), std::string(kGone) + "copy, more, new]");
  EXPECT_EQ(now(), "1 worker's");
  EXPECT_EQ(take_out(), "");
}

TEST_F(OwnWorkTest, KeepsWhatWasMeantForTheTree) {
  {
    const auto command = run(chat, project.path());
    write(tree, {"copy"}, "by the leader");
  }
  EXPECT_EQ(take_out(), std::string(kUnclear) + "copy]");
  EXPECT_EQ(now(), "by the leader worker's");

  // The user has gone on from what the command has made of the file.
  format_all();
  write(tree, {"copy"}, "by the user");
  EXPECT_EQ(take_out(), std::string(kGone) + "more, new]" + kUnclear + "copy]");
  EXPECT_EQ(now(), "by the user worker's");
}

// Files don't tell when they were removed.
TEST_F(OwnWorkTest, BringsBackWhatACommandHasDeletedThatWentThroughTheProject) {
  const auto remove = [](const fs::path& place, const std::vector<std::string>& names) {
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    for (const std::string& name : names) fs::remove(place / name);
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
  };
  {
    const auto command = run(worker, tree);
    remove(tree, {"copy"});
  }
  {
    const auto command = run(chat, project.path());
    remove(project.path(), {"more"});
    remove(tree, {"more", "new"});
  }
  project.git({"checkout", "."});  // the user won't have it
  EXPECT_EQ(take_out(), std::string(kGone) + "more, new]");
  EXPECT_EQ(read_file(tree / "new"), "worker's");
  EXPECT_EQ(project.git({"-C", tree, "status", "--short"}), "D copy\n?? new");

  {
    const auto command = run(chat, project.path());
    remove(tree, {"new", "more"});
  }
  EXPECT_EQ(take_out(), std::string(kUnclear) + "more, new]");
  write(tree, {"more"}, "1");

  // Both have removed it, each in his own place.
  write(tree, {"new"}, "worker's");
  {
    const auto command = run(chat, project.path());
    remove(project.path(), {"more"});
  }
  {
    const auto command = run(worker, tree);
    remove(tree, {"more"});
  }
  EXPECT_EQ(take_out(), "");
  EXPECT_FALSE(fs::exists(tree / "more"));
}

// One that runs for long writes at any time. What the project has got as well isn't lost.
TEST_F(OwnWorkTest, KeepsWhatACommandOfTheWorkerMayHaveDone) {
  {
    const auto command = run(worker, tree);
    format_all();
  }
  EXPECT_EQ(take_out(), std::string(kGone) + "copy, more]" + kUnclear + "new]");
  EXPECT_EQ(now(), "1 formatted");

  jobs = {{.end_ms = ~std::uint64_t(0) / 2}};
  write(tree, {"new"}, "his");
  format_all();
  EXPECT_EQ(take_out(), std::string(kGone) + "copy, more]" + kUnclear + "new]");
}

TEST_F(OwnWorkTest, KeepsWhatSomebodyHasCopiedIntoTheProject) {
  {
    const auto server = run(chat, project.path());
    {
      const auto command = run(worker, tree);
      write(tree, {"copy"}, "worker's");
    }
    write(project.path(), {"copy"}, "worker's");
    EXPECT_EQ(take_out(), "");
  }
  EXPECT_EQ(take_out(), "");
  EXPECT_EQ(now(), "worker's worker's");
}

// He has got it by merging, and not by the command that still runs.
TEST_F(OwnWorkTest, KeepsWhatTheWorkerHasTakenOverFromTheProject) {
  const std::string start = project.git({"rev-parse", "HEAD"});
  for (const std::vector<std::string>& taken :
       {{"checkout", "main", "--", "copy"}, std::vector<std::string>{"merge", "-q", "main"}}) {
    SCOPED_TRACE(taken[0]);
    project.git({"-C", tree, "checkout", "-q", "-f", start});
    project.git({"-C", tree, "checkout", "-q", "-B", "worker"});
    const std::string text = "formatted for " + taken[0];
    {
      const auto command = run(chat, project.path());
      write(project.path(), {"copy"}, text);
      project.commit();
      const auto his = run(worker, tree);
      std::vector<std::string> line = {"-C", tree};
      line.insert(line.end(), taken.begin(), taken.end());
      project.git(line);
    }
    own.take_out_others(worker, tree, start);
    EXPECT_EQ(now(), text + " worker's");
  }
}

TEST_F(OwnWorkTest, ListsWhatASessionHasChangedWhereOthersWork) {
  const fs::path place = project.path();
  {
    const auto command = run(worker, place);
    write(place, {"copy", "made"}, "worker's");
  }
  write(place, {"saved"}, "user's");
  {
    const auto command = run(chat, place);
    write(place, {"more"}, "chat's");
  }
  const WorktreeDifferences all = own.changes_of(worker, place);
  EXPECT_THAT(all.files, testing::ElementsAre("copy", "made"));
  EXPECT_EQ(all.statistics, "");
  {
    const auto command = run(worker, place), other = run(chat, place);
    write(place, {"both"}, "anybody's");
  }
  EXPECT_EQ(own.changes_of(worker, place).files, all.files);
  EXPECT_NE(own.changes_of(worker, place).statistics, "");
}

TEST_F(OwnWorkTest, TellsWhatWentBackBeforeSomethingFailed) {
  {
    const auto command = run(chat, project.path());
    write(project.path(), {"copy"}, "formatted");
    write(tree, {"copy"}, "formatted");
  }
  const std::string other = begin_in(project.path(), "Clean");
  {
    const auto command = run(other, project.path());
    fs::remove(project / "more");
    fs::remove(tree / "more");
  }
  // So nothing can be kept for it.
  std::ofstream(checkpoints.index_path(other).parent_path() / "rewind-safety") << "no folder";
  EXPECT_EQ(take_out(), std::string(kGone) + "copy]");
  EXPECT_EQ(now(), "1 worker's");
}

}  // namespace
}  // namespace brask
