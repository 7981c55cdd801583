/*
 * Runs real shell lines in a throwaway repository and checks that what they destroy comes back
 * once the session's edits are rejected. Most tests have the recorder keep what a line may
 * destroy, run the line, let go of what was kept, then count the edits, reject them and compare.
 * The last one asks which losses would be named beforehand, without running the commands it asks
 * about.
 */
#include "changes/review/command_losses.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/process/run.h"
#include "changes/review/review_decisions.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A site whose photos and settings git ignores.
struct CommandLossesTest : testing::Test {
  CommandLossesTest() {
    // One photo has a mode of its own, and one link leads through a file to nothing, so modes and
    // links have to come back as well as text.
    in_shell(
        "printf 'uploads\\n.env\\nbuild\\n' > .gitignore; echo page > index.html; git add -A;"
        "git -c user.name=a -c user.email=a@b commit -qm Site; mkdir -p uploads/in/dist build;"
        "for i in a b in/c; do echo photo $i > uploads/$i.jpg; done; chmod 640 uploads/a.jpg;"
        "echo plan > uploads/in/dist/plan; echo KEY=1 > .env; echo 1 > build/a.o; ln -s a.jpg "
        "uploads/link; ln -s a.jpg/none uploads/dangling");
  }

  std::string in_shell(const std::string& line) const {
    return run({.program = "bash", .arguments = {"-c", line}, .directory = root}).text;
  }
  std::string all() const {
    // One record for each file or link: path, mode, target, content. The comma has find print the
    // closing NUL even where cat fails, as on the dangling link. Folders aren't listed, so an
    // empty one left behind goes unnoticed.
    return in_shell(
        "find . -name .git -prune -o ! -type d -printf '%P %m %l ' "
        "\\( -exec cat {} \\; , -printf '\\0' \\) | sort -z | tr '\\0' '\\n'");
  }
  std::size_t kept() const {
    return entries_in(ReviewFiles::coming_contents(reviews.directory_of(scope))).size();
  }
  // As the session's agent does it, while another one may be at work.
  void run_command(const std::string& line) {
    const auto others = recorder.watch({"other", "t", 1, "ExecCommand"});
    auto watch = recorder.watch({"s", "t", 1, "ExecCommand"});
    auto losses = recorder.keep_lost_by({"s", "t", 1, "ExecCommand"}, {line, ""});
    EXPECT_EQ(losses->lost(), "");
    in_shell(line);
    losses.reset();
    watch.reset();
    EXPECT_EQ(kept(), 0u) << line;
  }
  // Opening the records is part of the check: a loss that comes after the recorder has let go is
  // noticed by it.
  std::size_t edits() { return reviews.open(scope).edits_of("s").size(); }
  void reject_all() {
    OpenReview review = reviews.open(scope);
    std::set<std::string> files;
    // Paths are collected first, so a file with several edits is rejected once, and not while the
    // list is being walked.
    for (const OperationRecord& it : review.edits_of("s")) files.insert(it.file_path);
    for (const std::string& it : files) reject_file(review, "s", it);
  }

  const TemporaryDirectory data;
  const TestRepository project;
  const fs::path root = project.path();
  // These are built from top to bottom, each store from the one above it, so their order matters.
  WorkspaceStore workspaces{StorageRoots::from_user_root(data.path())};
  SessionStore sessions{workspaces};
  ReviewStore reviews{sessions};
  const ReviewScope scope = reviews.scope_of({.workspace_id = "w", .workspace_path = root});
  const EventBus events{64};
  ChangeRecorder recorder{
      ChangeRecording{.store = reviews, .scope = scope, .root = root, .events = events}};
};

TEST_F(CommandLossesTest, BringsBackWhatNobodyElseHas) {
  const std::string before = all();
  struct Case {
    const char* line;
    std::size_t edits;
  };
  // Files and links are counted, not commands: uploads has four files and two links, so 6; git
  // clean takes .env too, so 7; *.jpg reaches only a and b, so 2. Moving one file onto another
  // makes 2, the source that is gone and the target that was overwritten.
  for (const auto& [line, count] : std::vector<Case>{
           {"rm -r uploads", 6},
           {"git clean -fdx -e build", 7},
           {"for i in uploads/*.jpg; do truncate -s 1 $i; done", 2},
           {"sed -i s/1/2/ .env; rm .env", 1},
           {"echo KEY=2 > .env; echo 2 > index.html; git checkout index.html", 1},
           {"python3 -c 'import sys; open(sys.argv[1], \"w\").write(\"x\")' uploads/a.jpg", 1},
           {"chmod 600 uploads/a.jpg; sed -i s/photo/x/ uploads/a.jpg", 1},
           {"mv .env uploads/a.jpg", 2},
           {"mv index.html uploads/a.jpg", 2},
           {"mkdir old && mv uploads/a.jpg old && echo > old/a.jpg; rm -r old", 1},
           {"mv uploads old && rm -r old", 6},
           {"set -- uploads/*.jpg; rm \"$@\"", 2},
           {"rm -r uploads; mkdir uploads; echo new > uploads/a.jpg", 6},
           // Nothing is destroyed.
           {"cat .env; python3 -c 1 uploads/a.jpg; rm none", 0},
           {"mv .env env && mv env .env", 0},
       }) {
    run_command(line);
    EXPECT_EQ(edits(), count) << line;
    // The next line starts from the same tree, so each has to be undone completely.
    reject_all();
    EXPECT_EQ(all(), before) << line;
    EXPECT_EQ(edits(), 0u) << line;
  }
  run_command("mv uploads old");
  EXPECT_EQ(edits(), 0u) << "it's all there";
}

// What is kept may be one more name of the file.
TEST_F(CommandLossesTest, BringsBackWhatWasMovedAndWrittenSince) {
  const std::string before = in_shell("cat uploads/a.jpg");
  run_command("mv uploads/a.jpg his.jpg; rm -r uploads");
  // This appends in place. If the kept content shares its data with his.jpg, it changes too, and
  // the old text must still come back.
  in_shell("echo more >> his.jpg");
  reject_all();
  EXPECT_EQ(in_shell("cat uploads/a.jpg"), before);
}

// The shell has ended long before.
TEST_F(CommandLossesTest, BringsBackWhatGoesLater) {
  const std::string before = all();
  const TurnOfTool by{"s", "t", 1, "ExecCommand"};
  recorder.keep_lost_by(by, {"(sleep 9; rm -r uploads/in) &", ""}).reset();
  EXPECT_EQ(edits(), 0u);
  in_shell("rm -r uploads/in");
  // These are in/c.jpg and in/dist/plan.
  EXPECT_EQ(edits(), 2u);
  EXPECT_EQ(kept(), 0u);
  reject_all();
  EXPECT_EQ(all(), before);
}

// The disk would have to keep what the command was to get rid of.
TEST_F(CommandLossesTest, TellsWhatThereIsNoRoomFor) {
  const auto unkept = [&](const std::string& line, bool runs_on = false) {
    return named_briefly(unkept_by({line, ""}, root, runs_on), root);
  };
  EXPECT_EQ(unkept("rm -r uploads build"), "build");
  EXPECT_EQ(unkept("rm -r build; sed -i s/1/2/ .env", true), "build");
  EXPECT_EQ(unkept("sed -i s/1/2/ .env"), "");
  EXPECT_EQ(unkept("make"), "");
  // The file is sparse and takes hardly any disk, but its size alone is too much to keep.
  in_shell("truncate -s 3G uploads/film.mp4");
  EXPECT_EQ(unkept("make"), "uploads/film.mp4");
  EXPECT_EQ(unkept("ls"), "");
  EXPECT_EQ(unkept("git clean -fdx"), "uploads/film.mp4, build");
  // The film is only read here, but what the program does can't be told, so it is named as a
  // possible loss. It isn't a sure one, so surely_lost_by stays silent below.
  EXPECT_EQ(unkept("ffmpeg -i uploads/film.mp4 uploads/a.jpg"), "uploads/film.mp4");
  const auto lost = [&](const std::string& line) { return surely_lost_by({line, ""}, root); };
  EXPECT_NE(lost("rm -r uploads .env build").find("keep uploads/film.mp4,"), std::string::npos);
  EXPECT_EQ(lost("ffmpeg -i uploads/film.mp4 uploads/a.jpg"), "");
  EXPECT_EQ(lost("rm -r build .env"), "");
  EXPECT_EQ(recorder.keep_lost_by({"s", "t", 1, "ExecCommand"}, {"rm -r uploads", ""})->lost(),
            lost("rm -r uploads"));
  // Inside another folder, a folder called build no longer stands for all it holds: the film is
  // named by its own path.
  in_shell("mkdir uploads/build && mv uploads/film.mp4 uploads/build");
  EXPECT_EQ(unkept("rm -r uploads"), "uploads/build/film.mp4");
}

}  // namespace
}  // namespace brask
