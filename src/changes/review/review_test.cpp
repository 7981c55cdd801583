/*
 * Exercises the records of agents' edits from end to end: they are made, shown, accepted, taken
 * back and brought back again. A typical test lays out files as the user has them, lets `change`
 * act as the agent and record the states before and after, then sends a request through the router
 * and compares both the literal answer and the disk. Tests that need finer control open the
 * records themselves. They have to let go of an OpenReview before the next request for that
 * workspace, which would otherwise wait for it. A second Daemon on the same folder shares nothing
 * in memory with the first, so what it knows comes from disk.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <tuple>

#include "base/async/parallel.h"
#include "base/async/wait.h"
#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/child.h"
#include "base/rpc/answer_of.h"
#include "changes/review/change_recorder.h"
#include "changes/review/committed_edits.h"
#include "changes/review/review_commands.h"
#include "changes/review/review_decisions.h"
#include "changes/undo/file_state.h"
#include "changes/undo/turn_steps.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A daemon as far as reviews are concerned, with a workspace where an agent is at work.
struct Daemon {
  // The fields are built in the order of their declaration: `sessions` takes `workspaces`, and
  // `reviews` takes `sessions`, so none of them may move above what it's built from. The workspace
  // lies inside the folder that also has the records, which is why a test that walks through all
  // of `files` has to leave out what is below `root`.
  explicit Daemon(const fs::path& files)
      : root(files / "w"), workspaces(StorageRoots::from_user_root(files)), reviews(sessions) {
    add_review_commands(router, reviews, [](const std::string& id) { return id == "busy"; });
    fs::create_directories(root);
  }

  // Sends a request as the application would, but for workspace "w" and session "s" whatever
  // `params` say: both are set last. Who needs another session has to open the records or go
  // through `answer_of`. A failure doesn't throw here; its message is the answer, and tests
  // compare it as such.
  std::string call(const std::string& method, Json params = JsonObject()) {
    params.set("workspaceId", "w");
    params.set("sessionId", "s");
    return answer_of(router, method, write_json(params), events);
  }

  // What an agent does to a file: writes it, or deletes it.
  void change(const std::string& name, std::optional<std::string> content, std::uint64_t turn = 1,
              const std::string& session = "s") {
    // With an error code to fill, the question whether there is a directory can't throw.
    std::error_code none;
    FileState before;
    // A directory in this place isn't read, so it counts as no file. Existence follows from
    // whether there is content.
    if (!fs::is_directory(root / name, none)) before.content = read_file(root / name);
    before.exists = before.content.has_value();
    if (before.exists)
      before.mode = static_cast<std::uint32_t>(fs::status(root / name).permissions());
    if (content) {
      // So that names such as "folder/new" work without more ado.
      fs::create_directories((root / name).parent_path());
      // The stream is a temporary and closed at the end of the statement, so the content is on
      // disk before anything is recorded. It writes through a link and leaves the link itself
      // alone.
      std::ofstream(root / name) << *content;
    } else {
      fs::remove(root / name);
    }
    // Overwriting leaves the permissions as they are, so the mode from before holds afterwards
    // too. A new file is recorded with the default of FileState and not with what the disk says;
    // tests that are about a change of mode record it by hand.
    const FileState after{content.has_value(), before.mode, content};
    recorder().record({session, "t", turn, "Write"}, {name, before, after});
  }
  // A new recorder for each use; what has to last is in `reviews` and on disk. The scope names
  // both the id and the path, so the records learn where the workspace is.
  ChangeRecorder recorder() {
    return ChangeRecorder({.store = reviews,
                           .scope = reviews.scope_of({.workspace_id = "w", .workspace_path = root}),
                           .root = root,
                           .events = events});
  }
  // A missing file reads as "none", so tests can compare and join contents without asking first
  // whether there is a file.
  std::string content(const std::string& name) const {
    return read_file(root / name).value_or("none");
  }
  // The parameter by which most requests name a file, here with its absolute path.
  Json file(const std::string& name) const { return {{"filePath", (root / name).native()}}; }

  const fs::path root;
  WorkspaceStore workspaces;
  SessionStore sessions{workspaces};
  ReviewStore reviews;
  Router router;
  const EventBus events{64};
};

// `files` has to stay above `daemon`, which is built from its path and must be gone before the
// directory is removed.
struct ReviewTest : testing::Test {
  const TemporaryDirectory files;
  Daemon daemon{files.path()};
  const std::string root = daemon.root;
};

// One pass through the usual requests with three kinds of edits: "edited" changes in both turns,
// "new" is created in the first, and "gone" is deleted in the second.
TEST_F(ReviewTest, ShowsWhatAnAgentHasDoneAndTakesItBack) {
  std::ofstream(daemon.root / "edited") << "1\n2\n";
  // The last byte is no valid UTF-8, so this content only survives if it's kept as bytes.
  std::ofstream(daemon.root / "gone") << "#!/bin/sh\n\xFF";
  fs::permissions(daemon.root / "gone", fs::perms(0750));
  daemon.change("edited", "1\nX\n");
  daemon.change("new", "a\n");
  daemon.change("gone", std::nullopt, 2);
  daemon.change("edited", "1\nX\nY\n", 2);

  const auto path = [&](const std::string& name) { return "\"" + root + "/" + name + "\""; };
  const std::string all = "[" + path("edited") + "," + path("gone") + "," + path("new") + "]";
  EXPECT_EQ(daemon.call("get_session_files"), all);
  // Recorded as turns 1 and 2, they are counted from 0 in requests and answers.
  EXPECT_EQ(daemon.call("get_session_turns"), "[0,1]");
  EXPECT_EQ(daemon.call("get_turn_files", {{"turnIndex", 0}}),
            "[" + path("edited") + "," + path("new") + "]");
  // A number with a fraction part is no index, even where it's a whole one, and is treated like a
  // missing parameter.
  EXPECT_EQ(daemon.call("get_turn_files", {{"turnIndex", 1.0}}), "Missing 'turnIndex' parameter");
  EXPECT_EQ(daemon.call("get_file_diff", daemon.file("edited")),
            R"({"anchor_line":2,"file_path":)" + path("edited") +
                R"(,"modified_content":"1\nX\nY\n","original_content":"1\n2\n"})");
  EXPECT_EQ(daemon.call("get_session_file_diff_stats", daemon.file("new")),
            R"({"approximate":false,"changeKind":"create","filePath":)" + path("new") +
                R"(,"linesAdded":1,"linesRemoved":0})");

  // Rejecting the file takes back its edits of both turns at once, so "1\n2\n" is there again and
  // not "1\nX\n".
  EXPECT_THAT(daemon.call("reject_file", daemon.file("edited")),
              testing::StartsWith(R"({"message":"File changes rejected","success":true)"));
  EXPECT_EQ(daemon.content("edited"), "1\n2\n");
  // What was rejected before isn't listed again: "edited" has no open edits left.
  EXPECT_EQ(daemon.call("rollback_session"), "[" + path("gone") + "," + path("new") + "]");
  EXPECT_EQ(daemon.content("gone"), "#!/bin/sh\n\xFF");
  EXPECT_NE(fs::status(daemon.root / "gone").permissions() & fs::perms::owner_exec, fs::perms());
  EXPECT_EQ(daemon.content("new"), "none");
  EXPECT_EQ(daemon.call("get_session_stats"),
            R"({"session_id":"s","total_changes":0,"total_files":0,"total_turns":0})");
}

// A commit takes whole files, so a session that commits a file may take along another's edits in
// it. Three sessions ask here, of which "third" has edited nothing.
TEST_F(ReviewTest, TellsOfEditsThatACommitTakesAlong) {
  const TestRepository project;
  const auto said = [&](const std::string& session) {
    return said_of_edits_beside(daemon.reviews, {.workspace_path = project.path()}, session,
                                daemon.events);
  };
  // Like Daemon::change, but in the repository's folder and with any session. `look` takes both
  // states from the disk.
  const auto edit = [&](const std::string& session, const char* name, const std::string& text) {
    const FileState before = look(project.path() / name);
    project.write(name, text);
    ChangeRecorder({.store = daemon.reviews,
                    .scope = daemon.reviews.scope_of({.workspace_path = project.path()}),
                    .root = project.path(),
                    .events = daemon.events})
        .record({session, "t", 1, "Write"}, {name, before, look(project.path() / name)});
  };
  project.write("app.py", "1\n2\n3\n4\n5\n");
  project.commit();
  edit("feature", "app.py", "1\n2\n3\n4\n5\nhalf\n");
  edit("hotfix", "mine.py", "x\n");
  // There is an open edit of "feature" in app.py, but "hotfix" has touched mine.py alone, so it's
  // of no concern to it.
  EXPECT_EQ(said("hotfix"), "");
  // Changes the first line and leaves "half", the line of "feature", in place. Now both have edits
  // in one file.
  edit("hotfix", "app.py", "fixed\n2\n3\n4\n5\nhalf\n");
  EXPECT_EQ(said("hotfix"), "other chats have edits in app.py that you haven't decided on");
  // Who has no edits hears nothing, though two others have some in the same file.
  EXPECT_EQ(said("third"), "");
  project.commit();
  // The commit has taken the line of "feature", so "hotfix" alone has something open in the file
  // now.
  edit("hotfix", "app.py", "more\n2\n3\n4\n5\nhalf\n");
  EXPECT_EQ(said("hotfix"), "") << "theirs are committed";
}

// Many put aside what isn't staged while they check a commit, and bring it back. It has to find its
// place then: "part" has a line of the user's beside what the agent did.
TEST_F(ReviewTest, LeavesFilesOfWhichAHookHasPutSomethingAside) {
  // The shell has to succeed, or the states that the test relies on don't come about.
  const auto in_shell = [&](const std::string& line) {
    const Output done = run({.program = "bash", .arguments = {"-c", line}, .directory = root});
    EXPECT_TRUE(done.status.success()) << line << done.errors;
  };
  in_shell(
      "git init -qb main; git config user.name A; git config user.email a@b; seq 9 | tee f > part; "
      "git add .; GIT_COMMITTER_DATE='1700000000 +0000' git commit -qm 1");
  daemon.change("f", "agent\n2\n3\n4\n5\n6\n7\n8\n9\n");
  // The stash takes the agent's line away, the last line is committed as "theirs", and the stash
  // brings the agent's line back on top of it. Thus "f" has one line of the agent's and one of a
  // commit that was made after his edit.
  in_shell("git stash -q; sed -i s/9/theirs/ f; git commit -qam 2; git stash pop -q");
  daemon.change("part", "agent\n2\n3\n4\n5\n6\n7\n8\n9\n");
  daemon.change("new", "agent\n");
  // Stages the agent's line in "part" and adds "his" below it unstaged. The hook then writes the
  // unstaged differences to a patch, resets the files to what is staged, and waits for the file
  // "go" before it applies the patch. Git runs hooks at the top of the working tree, hence ".git/"
  // in its paths, though the shell stands in .git. The commit goes on in the background, and the
  // shell returns once the hook has created "begun".
  in_shell(
      "git add part; sed -i '1a his' part; cd .git; "
      "echo 'git diff > .git/aside; git checkout -q .; touch .git/begun; "
      "until [ -e .git/go ]; do sleep 0.01; done; git apply .git/aside' > hooks/pre-commit; "
      "chmod +x hooks/pre-commit; setsid git -C .. commit -qm 3 > /dev/null 2>&1 & "
      "until [ -e begun ]; do sleep 0.01; done");
  const auto path = [&](const char* name) { return "\"" + root + "/" + name + "\""; };
  // The hook has just reset "f" to a state without the agent's line. It stays on the list all the
  // same, since the line is to come back.
  EXPECT_EQ(daemon.call("get_session_files"),
            "[" + path("f") + "," + path("new") + "," + path("part") + "]");
  // "f" and "part" are both in the patch and have to stay as they are, or it wouldn't apply. "new"
  // isn't tracked, so the patch doesn't have it and it can go.
  EXPECT_THAT(daemon.call("rollback_session"),
              testing::AllOf(testing::StartsWith("A hook of Git is running"),
                             testing::HasSubstr("/f'"), testing::HasSubstr("/part'"),
                             testing::EndsWith("What else was up for review was taken back")));
  EXPECT_EQ(daemon.content("new"), "none");
  // Lets the hook go on and waits until the commit is there, which is after the patch was applied.
  in_shell("touch .git/go; until [ $(git log -1 --format=%s) = 3 ]; do sleep 0.01; done");
  // Both lines are in: the agent's at the top and the user's below it.
  EXPECT_EQ(daemon.content("part"), "agent\nhis\n2\n3\n4\n5\n6\n7\n8\n9\n");
  EXPECT_EQ(daemon.call("rollback_session"), "[" + path("f") + "]") << "the rest is committed";
  // The agent's first line has gone back to "1", while "theirs" from the other commit stays.
  EXPECT_EQ(daemon.content("f"), "1\n2\n3\n4\n5\n6\n7\n8\ntheirs\n");
}

// The bytes of the title aren't UTF-8, yet the answers are. Both sides of the diff have to be
// converted, or the title would show as changed or garbled.
TEST_F(ReviewTest, ShowsTextsInOtherEncodings) {
  const std::string title = "\xB1\xA8\xB8\xE6\n";
  std::ofstream(daemon.root / "gbk") << title << "1\n";
  daemon.change("gbk", title + "2\n");
  const Json diff = parse_json(daemon.call("get_file_diff", daemon.file("gbk")));
  EXPECT_EQ(diff["original_content"], "报告\n1\n");
  EXPECT_EQ(diff["modified_content"], "报告\n2\n");
}

// Two files have the same relative name, one in the workspace and one in another tree, and two
// sessions have edited one each.
TEST_F(ReviewTest, FindsAFileInTheWorkingTreeThatIsNamed) {
  const fs::path tree = files / "tree";
  daemon.change("new", "a\n", 1, "other");
  // Joining `root` with an absolute path gives that path alone, so this writes outside the
  // workspace, and the edit is recorded under the absolute path.
  daemon.change(tree / "new", "a\n");
  // The request still says workspace "w", so it's the path beside it that tells which "new" is
  // meant.
  EXPECT_THAT(daemon.call("reject_file", {{"filePath", "new"}, {"workspacePath", tree.native()}}),
              testing::StartsWith(R"({"message":"File changes rejected","success":true)"));
  EXPECT_EQ(daemon.content("new"), "a\n");
  EXPECT_FALSE(fs::exists(tree / "new"));
}

// As when a worker was the first to edit anything there.
TEST_F(ReviewTest, OutlivesTheWorkingTreeOfTheFirstEdit) {
  const TestRepository project;
  project.write("a", "1\n");
  project.commit();
  const fs::path tree = files / "worker";
  project.git({"worktree", "add", "-q", tree});
  // The path is returned as a copy, since the index belongs to `review`, which ends with the call.
  // That also frees the records for the next one who opens them.
  const auto open = [&](const fs::path& place) {
    OpenReview review = daemon.reviews.open(daemon.reviews.scope_of({.workspace_path = place}));
    review.save_and_clean();
    return review.index().workspace_path;
  };
  // The linked tree comes first, so it would be the place on record. Once it's removed, the
  // records must name the project's own folder instead of one that is gone.
  open(tree);
  project.git({"worktree", "remove", tree});
  EXPECT_EQ(open(project.path()), project.path());
}

// Goes through the ways in which the folder may be missing: moved away before a rejection, before
// something is brought back, and replaced by an empty one.
TEST_F(ReviewTest, TakesNothingBackWhileTheFolderIsElsewhere) {
  std::ofstream(daemon.root / "edited") << "user";
  daemon.change("edited", "agent");
  daemon.change("new", "agent");
  const fs::path elsewhere = files / "elsewhere";
  // Moves the folder away for the length of one request. Besides the message it matters that the
  // request hasn't created the folder anew: the real one couldn't be moved back to its place.
  const auto expect_refused = [&](const std::string& method, const Json& params) {
    fs::rename(daemon.root, elsewhere);
    EXPECT_EQ(daemon.call(method, params),
              "The folder " + root + " isn't there. Is its disk connected?");
    EXPECT_FALSE(fs::exists(daemon.root));
    fs::rename(elsewhere, daemon.root);
  };
  // "edited" would have to be written, while "new" would have to go. In a missing folder "new" is
  // absent already, and that mustn't count as taken back.
  for (const char* name : {"edited", "new"}) expect_refused("reject_file", daemon.file(name));
  expect_refused("rollback_session", JsonObject());

  const Json rejected = parse_json(daemon.call("reject_file", daemon.file("edited")));
  EXPECT_EQ(daemon.content("edited"), "user");
  // Opens the records under another id, which have no edits of the session. The undo has to be
  // found by its own id and the path of the workspace.
  const auto bring_back = [&] {
    // The records of the edits may be gone by then.
    OpenReview review = daemon.reviews.open({.workspace_id = "new", .workspace_path = root});
    undo(review, "s", std::string(rejected["undoSnapshotId"].text().value()), daemon.events);
  };
  fs::rename(daemon.root, elsewhere);
  {
    // Refused even for a session that has nothing to take back: the folder is asked for first.
    OpenReview review = daemon.reviews.open({.workspace_id = "w", .workspace_path = root});
    EXPECT_THROW(reject_session(review, "without edits", false), Failure);
  }
  EXPECT_THROW(bring_back(), Failure);
  EXPECT_FALSE(fs::exists(daemon.root));
  fs::rename(elsewhere, daemon.root);
  bring_back();
  EXPECT_EQ(daemon.content("edited"), "agent");

  // Where the disk itself was the project, the folder to which it was connected is left. That is
  // older than the edits.
  fs::rename(daemon.root, elsewhere);
  // The folder is there again but empty, as a mount point is without its disk.
  fs::create_directory(daemon.root);
  const fs::path records =
      daemon.reviews.directory_of({.workspace_id = "w", .workspace_path = root});
  // The folder was created just now, so it's younger than the edits. Moving the ends of all
  // recorded steps a minute ahead makes it older than these, as a mount point would be.
  TurnSteps noted = TurnSteps::read(records, "s");
  for (TurnStep& it : noted.steps) it.ended_at_ms += 60'000;
  noted.save(records);
  EXPECT_EQ(daemon.call("rollback_session"),
            "The folder " + root + " is empty. Is its disk connected?");
}

// As when the daemon was killed in the middle of it.
TEST_F(ReviewTest, EndsAnUndoThatHadBegun) {
  for (const char* name : {"a", "b"}) {
    std::ofstream(daemon.root / name) << "user";
    daemon.change(name, "agent");
  }
  // Kept to compare with at the end: after the undo the same edits have to be open as before the
  // rejection.
  const std::string open = daemon.call("get_session_files");
  {
    OpenReview review = daemon.reviews.open({.workspace_id = "w", .workspace_path = root});
    const std::string undo_id = reject_session(review, "s", false).undo_id;
    EXPECT_EQ(daemon.content("a") + daemon.content("b"), "useruser");
    // One of two files is brought back by hand, as an undo leaves them that dies in between. The
    // real one then has to accept that "a" already has the content it's about to write, and go on
    // with "b".
    std::ofstream(daemon.root / "a") << "agent";
    undo(review, "s", undo_id, daemon.events);
  }
  EXPECT_EQ(daemon.content("a") + daemon.content("b"), "agentagent");
  EXPECT_EQ(daemon.call("get_session_files"), open);
}

// Kills a child in the middle of a rejection, of its undo, and of the undo of that. Whoever opens
// the records next has to restore the state from before, for files and records alike.
TEST_F(ReviewTest, TakesBackTheHalfThatAKilledDaemonHasDone) {
  constexpr int kFiles = 4;
  // The last file is in a folder of its own, so that this folder can be locked without holding up
  // the others: f0, f1, f2 and last/f3.
  const auto name = [](int at) { return (at + 1 < kFiles ? "f" : "last/f") + std::to_string(at); };
  fs::create_directory(daemon.root / "last");
  for (int at = 0; at < kFiles; ++at) {
    std::ofstream(daemon.root / name(at)) << "user";
    daemon.change(name(at), "agent");
  }
  // How many files have which content. One entry means that all are alike, two that the work has
  // stopped halfway.
  const auto all = [&] {
    std::map<std::string, int> count;
    for (int at = 0; at < kFiles; ++at) ++count[daemon.content(name(at))];
    return count;
  };
  const std::map<std::string, int> agents{{"agent", kFiles}}, users{{"user", kFiles}};
  const std::string open = daemon.call("get_session_files");
  // Runs the work in a child and kills it once the first file has changed. The parent mustn't have
  // the records open meanwhile, or the child would wait for them for good.
  const auto killed_at_half = [&](const std::function<void()>& work) {
    const auto before = all();
    auto saving = lock_directory(daemon.root / "last");  // so the last file has to wait
    const pid_t child = ::fork();
    // The child leaves without running destructors or the rest of the tests; otherwise it would
    // remove the temporary directory under the parent's feet.
    if (child == 0) {
      work();
      ::_exit(0);
    }
    while (all() == before) sleep_for(std::chrono::milliseconds(1));
    ::kill(child, SIGKILL);
    ::waitpid(child, nullptr, 0);
    // The lock has held back last/f3, so both contents have to be there. With one alone the test
    // would prove nothing.
    EXPECT_EQ(all().size(), 2u) << "it was too fast";
  };
  const ReviewScope scope{.workspace_id = "w", .workspace_path = root};
  const auto reject = [&] {
    OpenReview review = daemon.reviews.open(scope);
    return reject_session(review, "s", false).undo_id;
  };
  const auto bring_back = [&](const std::string& id) {
    OpenReview review = daemon.reviews.open(scope);
    return undo(review, "s", id, daemon.events).undo_id;
  };
  killed_at_half(reject);
  // This request is the first to open the records after the kill, and has the half put right. The
  // files are looked at after it for that reason.
  EXPECT_EQ(daemon.call("get_session_files"), open);
  EXPECT_EQ(all(), agents);

  const std::string id = reject();
  // Here the half goes the other way: some files have the agent's text again, and have to return
  // to the user's, with nothing open.
  killed_at_half([&] { bring_back(id); });
  EXPECT_EQ(daemon.call("get_session_files"), "[]");
  EXPECT_EQ(all(), users);
  // An undo has an id of its own and can be undone in turn: `back` leads from the agent's texts to
  // the user's, and `last` would lead to the agent's again.
  const std::string back = bring_back(id);
  EXPECT_EQ(all(), agents);
  EXPECT_EQ(daemon.call("get_session_files"), open);
  const std::string last = bring_back(back);
  EXPECT_EQ(all(), users);

  // What the user has written before anybody looks is his.
  killed_at_half([&] { bring_back(last); });
  // f0 had the agent's text when the child died, and the user overwrites it before the records are
  // opened. Putting the half right must leave "more" alone and restore the three others.
  std::ofstream(daemon.root / "f0") << "more";
  daemon.call("get_session_files");
  EXPECT_EQ(all(), (std::map<std::string, int>{{"more", 1}, {"user", kFiles - 1}}));
}

// Who goes back later would leave the agent's lines, and nobody would hear of them.
TEST_F(ReviewTest, CountsNothingAsGoneThatStays) {
  // Enough edits that the two files of records have some length, and so the limit below falls
  // between their sizes.
  for (int at = 0; at < 20; ++at) daemon.change("f" + std::to_string(at), "agent");
  // Has a decision fail because one of the two files of records can't be written, and returns how
  // many steps are marked as gone on disk. The steps and the edits are saved separately, so one
  // may be saved without the other.
  const auto fails_to_save = [&](const auto& decide) {
    OpenReview review = daemon.reviews.open({.workspace_id = "w", .workspace_path = root});
    const auto steps = TurnSteps::path(review.directory(), "s"),
               edits = ReviewFiles::edits_path(review.directory(), "s");
    // There is room for the shorter of both.
    struct rlimit usual;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // The mean of both sizes: with 2,000 and 6,000 bytes the limit is 4,000, so one file fits and
    // the other doesn't. The hard limit stays, or the usual one couldn't be set again afterwards.
    const struct rlimit full { (fs::file_size(steps) + fs::file_size(edits)) / 2, usual.rlim_max };
    // By default this signal ends the process. Ignored, it leaves the write to fail with an error.
    const auto ignored = ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_ANY_THROW(decide(review));
    ::setrlimit(RLIMIT_FSIZE, &usual);
    ::signal(SIGXFSZ, ignored);
    const auto noted = TurnSteps::read(review.directory(), "s").steps;
    return std::ranges::count(noted, true, &TurnStep::is_gone);
  };
  const auto reject = [](OpenReview& review) { return reject_file(review, "s", "f0").undo_id; };
  // The rejection has failed, so the agent's text is still in f0, and no step may claim that it's
  // gone.
  EXPECT_EQ(fails_to_save(reject), 0);
  EXPECT_EQ(daemon.content("f0"), "agent");
  std::string id;
  {
    OpenReview review = daemon.reviews.open({.workspace_id = "w", .workspace_path = root});
    // This time without a limit, so there is an undo to fail with.
    id = reject(review);
  }
  // The other direction: if the undo can't be put on record, the agent's file mustn't come back
  // unnoticed.
  fails_to_save([&](OpenReview& review) { undo(review, "s", id, daemon.events); });
  EXPECT_EQ(daemon.content("f0"), "none");
}

// Cancels a request just after it has written the file and maybe before it has saved the records.
// The edit must be off the list anyway, or it would stay open though the file has gone back.
TEST_F(ReviewTest, NotesWhatHasGoneBackThoughNobodyWaitsAnyMore) {
  std::ofstream(daemon.root / "edited") << "user";
  daemon.change("edited", "agent");
  const CancelToken impatient = CancelToken().child();
  // Watches the disk from another task, as the file itself is the first sign that the rejection
  // has got so far.
  const Task leaves = spawn([&] {
    while (daemon.content("edited") != "user") sleep_for(std::chrono::milliseconds(1));
    impatient.cancel();
  });
  const auto reject = [&] {
    // Puts the work of this scope under the token that the other task cancels.
    const UseToken use(impatient);
    daemon.call("reject_file", daemon.file("edited"));
  };
  // The cancel may come too late, and the request ends as usual. Both outcomes are right; what
  // counts is the list below.
  try {
    reject();
  } catch (const Cancelled&) {
  }
  EXPECT_EQ(daemon.call("get_session_files"), "[]");
}

TEST_F(ReviewTest, PutsOnRecordWhatWasChangedRightBeforeTheDaemonDied) {
  daemon.change("known", "agent");  // so the records say where the workspace is
  // Leaves the records in place with nothing open in them, so what is listed later comes from the
  // dead daemon.
  daemon.call("accept_session");
  // Where contents are kept that a tool is about to replace, before there is an edit on record.
  const fs::path coming = ReviewFiles::coming_contents(
      daemon.reviews.directory_of(daemon.reviews.scope_of({.workspace_id = "w"})));
  for (const char* name : {"edited", "deleted", "saved since", "typed since", "untouched"}) {
    std::ofstream(daemon.root / name) << "user";
  }
  {
    // A second daemon in the same process. It ends with this block, before its leftovers are put
    // back.
    Daemon killed(files.path());
    // These stand for edits that are announced and not yet recorded. They have to live until the
    // folder below is out of the way.
    std::vector<FileMutationPort::Kept> kept;
    for (const char* name : {"edited", "deleted", "saved since", "typed since", "untouched",
                             "made/new", "made/typed since", "never made"}) {
      // Says which file the tool is about to write and with what text. "untouched" and "never
      // made" are announced and then left alone.
      kept.push_back(killed.recorder().keep({"s", "t", 1, "Write"}, name, "agent", {}));
    }
    // The moment is taken before the file is written, and the file is kept after that. What was
    // there earlier can't be known any more, which a rejection has to admit later on.
    const std::uint64_t told = change_time_from_now();
    std::ofstream(daemon.root / "kept late") << "agent";
    kept.push_back(killed.recorder().keep({"s", "t", 1, "Write", told}, "kept late", "agent", {}));
    // Made after the announcements, so "made/new" was kept when its folder wasn't there yet.
    fs::create_directory(daemon.root / "made");
    for (const char* name :
         {"edited", "saved since", "typed since", "made/new", "made/typed since"})
      std::ofstream(daemon.root / name) << "agent";
    fs::remove(daemon.root / "deleted");
    // As long as the daemon lives, its announcements are its own affair, and nobody else may take
    // them up.
    EXPECT_EQ(daemon.call("get_session_files"), "[]");  // it may still do so itself
    // Moved out of reach, so that the end of `kept` and `killed` can't clear it away. After a real
    // kill nobody would have done so either.
    fs::rename(coming, files / "left");
  }
  fs::rename(files / "left", coming);
  // As when the user has moved the project to a larger disk.
  fs::rename(daemon.root, files / "disk");
  // The path of the workspace now leads through a link. What was announced under the old place has
  // to be found behind it.
  fs::create_directory_symlink(files / "disk", daemon.root);
  {
    // This write is announced as the user's, unlike those below, which can be told from the
    // agent's by their content alone.
    const auto writing = daemon.reviews.user_writes().begin({daemon.root / "saved since"});
    std::ofstream(daemon.root / "saved since") << "user's own";
  }
  for (const char* name : {"typed since", "made/typed since"})
    std::ofstream(daemon.root / name) << "user's own";  // in an editor of his own
  // The agent's text was there for a moment and the user has replaced it. The edit is on record,
  // but the file mustn't be touched. Accepting clears it away for the rollback below.
  for (const std::string name : {"saved since", "typed since", "made/typed since"}) {
    EXPECT_EQ(daemon.call("reject_file", daemon.file(name)),
              "File '" + root + "/" + name + "' changed since its recorded snapshot");
    EXPECT_EQ(daemon.content(name), "user's own");
    daemon.call("accept_file", daemon.file(name));
  }
  // Nobody has the content from before the agent's write, so the file stays instead of being
  // emptied or removed.
  EXPECT_EQ(daemon.call("reject_file", daemon.file("kept late")),
            "What file '" + root + "/kept late' held wasn't kept, or is damaged");
  EXPECT_EQ(daemon.content("kept late"), "agent");
  daemon.call("accept_file", daemon.file("kept late"));
  // The three that the agent has changed and nobody since. "untouched" and "never made" are
  // missing, as nothing has happened to them.
  EXPECT_EQ(daemon.call("rollback_session"),
            "[\"" + root + "/deleted\",\"" + root + "/edited\",\"" + root + "/made/new\"]");
  EXPECT_EQ(daemon.content("edited") + daemon.content("deleted"), "useruser");
  EXPECT_FALSE(fs::exists(daemon.root / "made/new"));
  // What was taken up is moved out of here, or it would be taken up again next time.
  EXPECT_TRUE(fs::is_empty(coming));
}

// Keeping the old content comes before the write, so that a tool can be stopped while the user's
// text is still there.
TEST_F(ReviewTest, LetsOnlyNewFilesBeWrittenWhileNothingCanBeKept) {
  const fs::path coming = ReviewFiles::coming_contents(
      daemon.reviews.directory_of(daemon.reviews.scope_of({.workspace_id = "w"})));
  fs::create_directories(coming.parent_path());
  // A plain file stands where the folder should be, so nothing can be stored in it.
  std::ofstream(coming) << "in the way";
  std::ofstream(daemon.root / "old") << "user";
  // A new file has no earlier content that could be lost, so this may go on. "old" has one, and
  // the exception keeps the tool from writing.
  EXPECT_NO_THROW(daemon.recorder().keep({"s", "t", 1, "Write"}, "new", "agent", {}));
  EXPECT_ANY_THROW(daemon.recorder().keep({"s", "t", 1, "Write"}, "old", "agent", {}));
}

// Whoever rejects all of a chat may delete it right after.
TEST_F(ReviewTest, TakesBackWhatHasBegunToGoBackBeforeTheChatIsForgotten) {
  daemon.change("edited", "agent");
  // Holds the workspace as a rejection does that is still at work, and lets go of it before the
  // end, as `forget` may be waiting for it.
  auto held = std::optional(
      daemon.reviews.hold({{.workspace_id = "w", .workspace_path = daemon.root.native()}}));
  const auto undo = daemon.reviews.undos().begin({"s", daemon.root});
  const Task deletes = spawn([&] { daemon.reviews.forget("s"); });
  // Gives `forget` time to start. It mustn't remove the undo that is being written; `keep` would
  // fail without its folder.
  sleep_for(std::chrono::milliseconds(50));
  EXPECT_NO_THROW(undo->keep(daemon.root / "edited", look(daemon.root / "edited"), {}));
  held.reset();
}

// The project is moved and a link is left in its place. A path through that link is still in the
// workspace, for files at the top and in folders.
TEST_F(ReviewTest, TakesBackWhatLiesOnAnotherDiskNow) {
  for (const char* name : {"new", "folder/new"}) daemon.change(name, "a\n");
  const fs::path disk = files / "disk";
  fs::rename(daemon.root, disk);
  fs::create_directory_symlink(disk, daemon.root);
  for (const char* name : {"new", "folder/new"}) {
    EXPECT_THAT(daemon.call("reject_file", daemon.file(name)),
                testing::StartsWith(R"({"message":"File changes rejected","success":true)"));
    EXPECT_EQ(daemon.content(name), "none");
  }
}

// Looks for the user's former text wherever it might be kept, after the session that has replaced
// it is forgotten. An accepted, a rejected and an open edit are covered.
TEST_F(ReviewTest, KeepsNoTextLongerThanTheChatsThatHaveEditedTheFile) {
  for (const char* name : {"accepted", "rejected", "left"}) {
    std::ofstream(daemon.root / name) << "a name\n";
    daemon.change(name, "another\n");
  }
  // Another session goes on from "another", so its records name that text and not "a name".
  daemon.change("left", "theirs\n", 1, "other");
  daemon.call("accept_file", daemon.file("accepted"));
  daemon.call("reject_file", daemon.file("rejected"));
  // Counts files that have the former text, apart from the project's own and those of undos.
  const auto texts = [&] {
    int count = 0;
    for (const auto& it : fs::recursive_directory_iterator(files.path())) {
      // What was taken back may come back for a while.
      const bool counts = !it.path().native().starts_with(root) &&
                          !it.path().native().starts_with((files / "undo").native());
      if (it.is_regular_file() && counts) {
        count += read_file(it.path())->find("a name") != std::string::npos;
      }
    }
    return count;
  };
  // Makes sure that the search finds the text as long as it's kept; otherwise the zero below would
  // mean nothing.
  EXPECT_GT(texts(), 0);
  daemon.reviews.forget("s");
  EXPECT_EQ(texts(), 0);  // the other chat has found another text
}

// A third party's work would be gone: no checkpoint has it, and the other chat couldn't tell.
TEST_F(ReviewTest, TakesBackNothingOfAnotherChat) {
  // In "both" the two sessions change the same line, in "new" the other adds a line, and in
  // "between" its line is followed by one more of the first session's.
  std::ofstream(daemon.root / "both") << "1\n2\n";
  daemon.change("both", "1\nA\n");
  daemon.change("new", "A\n");
  daemon.change("between", "A\n");
  daemon.change("both", "1\nA and B\n", 1, "other");
  for (const char* name : {"new", "between"}) {
    daemon.change(name, daemon.content(name) + "B\n", 1, "other");
  }
  daemon.change("between", "A\nB\nA\n");
  const std::string refusal = "File '" + root + "/both' changed since its recorded snapshot";
  // The second round is with the other's edits accepted. They are no longer open then, but they
  // are still not this session's to take back.
  for (const bool is_accepted : {false, true}) {
    if (is_accepted) {
      // The block ends before the requests below, which need the same records.
      OpenReview review = daemon.reviews.open(
          daemon.reviews.scope_of({.workspace_id = "w", .workspace_path = root}));
      accept_session(review, "other");
    }
    EXPECT_EQ(daemon.call("reject_file", daemon.file("both")), refusal);
    EXPECT_THAT(daemon.call("rollback_session"), testing::StartsWith(refusal));
  }
  EXPECT_EQ(daemon.content("both"), "1\nA and B\n");
  // The line "A" is gone and the other's "B" stays. In "between" both lines "A" are gone, before
  // and after it.
  EXPECT_EQ(daemon.content("new"), "B\n");
  EXPECT_EQ(daemon.content("between"), "B\n");
}

// Each bytes and permissions, as they were and not as text.
TEST_F(ReviewTest, TakesOutTheAgentsLinesOnly) {
  struct Case {
    std::string before, agents, since;
    std::string outcome;  // empty when it is refused
  };
  // The agent turns `before` into `agents`, and the user then makes `since` of it. Where they have
  // changed different lines, the agent's go back and the user's stay, with line ends and odd bytes
  // as they are: "A 2 3 4 U" becomes "1 2 3 4 U". Where the user has rewritten the agent's own
  // line, it's refused. Contents with a null byte go back as a whole if nobody has touched them
  // since, and otherwise not at all; their length is given because a literal would end at that
  // byte.
  for (const auto& it :
       std::vector<Case>{{"1\n2\n3\n4\n", "A\n2\n3\n4\n", "A\n2\n3\n4\nU\n", "1\n2\n3\n4\nU\n"},
                         {"1\r\n2\r\n3\xE9\r\n4", "1\r\nA\r\n3\xE9\r\n4",
                          "U\r\n1\r\nA\r\n3\xE9\r\n4", "U\r\n1\r\n2\r\n3\xE9\r\n4"},
                         {"1\r\n2\r\n3\xE9\r\n4", "1\r\n2\r\n3\xE9\r\nA",
                          "U\r\n1\r\n2\r\n3\xE9\r\nA", "U\r\n1\r\n2\r\n3\xE9\r\n4"},
                         {"1\n2\n3\n", "1\nA\n3\n", "1\nA\nU\n", "1\n2\nU\n"},
                         {"1\n2\n3\n", "1\nA\n3\n", "1\nU\n3\n", ""},
                         {"1\n2\n", "1\n", "1\nU\n", "1\n2\nU\n"},
                         {"1\n2\n", "1\n2\nA", "U\n2\nA\n", "U\n2\n"},
                         {"1\r\n2\r\n3\r\n", "1\r\nA\r\n3\r\n", "1\nA\n3\n", "1\n2\n3\n"},
                         {std::string("1\0\n2\n", 5), "A", "A", std::string("1\0\n2\n", 5)},
                         {std::string("1\0\n2\n3\n", 7), std::string("1\0\n2\nA\n", 7),
                          std::string("U\0\n2\nA\n", 7), ""}}) {
    std::ofstream(daemon.root / "f") << it.before;
    fs::permissions(daemon.root / "f", fs::perms(0600));
    daemon.change("f", it.agents);
    std::ofstream(daemon.root / "f") << it.since;
    const std::string answer = daemon.call("reject_file", daemon.file("f"));
    // An empty outcome stands for a refusal, after which the file has to be just what the user has
    // left.
    EXPECT_EQ(daemon.content("f"), it.outcome.empty() ? it.since : it.outcome) << answer;
    // Clears the refused ones too, so the next case starts with nothing open.
    daemon.call("accept_session");
  }
  // The deleted file can't tell its mode any more; it has to come from the record.
  daemon.change("f", std::nullopt);
  daemon.call("reject_file", daemon.file("f"));
  EXPECT_EQ(fs::status(daemon.root / "f").permissions(), fs::perms(0600));
}

// One file of three can't go back. The others must, and the answer has to say why that one didn't.
TEST_F(ReviewTest, TakesBackAllOthersAndSaysWhyOneStays) {
  for (const char* name : {"a", "b", "c"}) {
    std::ofstream(daemon.root / name) << "old";
    daemon.change(name, "new");
  }
  // Nothing can be written there.
  fs::remove(daemon.root / "b");
  // A folder with something of the user's in it stands where the file was. It can't be replaced
  // without losing that.
  fs::create_directory(daemon.root / "b");
  std::ofstream(daemon.root / "b/users") << "text";
  EXPECT_EQ(
      daemon.call("rollback_session", {{"deleteSession", true}}),
      "File '" + root +
          "/b' changed since its recorded snapshot\nWhat else was up for review was taken back");
  EXPECT_EQ(daemon.content("a") + daemon.content("c"), "oldold");
  // Though the request asks to delete the session, "b" is still up for a decision, or nobody could
  // take it back later.
  EXPECT_EQ(daemon.call("get_session_files"), "[\"" + root + "/b\"]");
}

// A content is needed only if it has to be written or compared. The lost one is the last state of
// "a", and that file is gone from the disk anyway.
TEST_F(ReviewTest, TakesBackAllThoughAContentIsLost) {
  for (const char* name : {"a", "b"}) daemon.change(name, "1");
  daemon.change("a", "2");
  const fs::path blobs = daemon.reviews.directory_of({.workspace_id = "w"}) / "blobs/edits";
  // Removes the content "2" and leaves "1", which both files have in common.
  for (const auto& it : fs::directory_iterator(blobs)) {
    if (read_file(it.path()) == "2") fs::remove(it);
  }
  // Now "a" is as it was before the first edit, so there is nothing to do for it, and it counts as
  // taken back.
  fs::remove(daemon.root / "a");
  EXPECT_EQ(daemon.call("rollback_session"), "[\"" + root + "/a\",\"" + root + "/b\"]");
  EXPECT_EQ(daemon.content("b"), "none");
}

// As after a power cut.
TEST_F(ReviewTest, SaysWhatIsDamagedAndWritesNoneOfIt) {
  for (const char* name : {"a", "b"}) {
    std::ofstream(daemon.root / name) << name << " as it was";
    daemon.change(name, "new");
  }
  const fs::path records = daemon.reviews.directory_of({.workspace_id = "w"});
  // Shortens the stored content to four bytes. It can still be read, but it's no longer what the
  // record has promised, and it must be noticed before it's written.
  const auto cut_short = [](const fs::path& folder, const std::string& text) {
    for (const auto& it : fs::recursive_directory_iterator(folder)) {
      if (it.is_regular_file() && read_file(it.path()) == text) fs::resize_file(it.path(), 4);
    }
  };
  cut_short(records, "a as it was");
  EXPECT_THAT(daemon.call("rollback_session"), testing::HasSubstr("/a' held wasn't kept, or is"));
  // "a" keeps the agent's text rather than get half of its old one, and "b" goes back regardless.
  EXPECT_EQ(daemon.content("a") + daemon.content("b"), "newb as it was");

  daemon.change("b", "newer");
  const Json rejected = parse_json(daemon.call("reject_file", daemon.file("b")));
  // The same for what an undo has kept: the text "newer" that the rejection took away.
  cut_short(files / "undo", "newer");
  {
    OpenReview review = daemon.reviews.open({.workspace_id = "w", .workspace_path = root});
    const std::string id(rejected["undoSnapshotId"].text().value());
    // A damaged content is told as the reason for that file, and doesn't throw.
    EXPECT_THAT(undo(review, "s", id, daemon.events).reasons,
                testing::ElementsAre(testing::Pair("b", testing::HasSubstr("damaged"))));
  }
  EXPECT_EQ(daemon.content("b"), "b as it was");

  // Here the record of the edits themselves is cut off. The answer has to say so instead of
  // reporting an empty list as a success.
  fs::resize_file(ReviewFiles::edits_path(records, "s"), 20);
  EXPECT_THAT(daemon.call("rollback_session"), testing::HasSubstr("can't be read"));
}

// All that a server goes on to write would be lost.
TEST_F(ReviewTest, LeavesWhatAnotherProgramHasOpen) {
  std::ofstream(daemon.root / "log") << "1";
  daemon.change("log", "2");
  // Opened for appending and handed to the child, which writes nothing: to have it open for
  // writing is enough for the refusal.
  const Descriptor log(::open((daemon.root / "log").c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
  const Child server({.program = "sleep", .arguments = {"99"}, .write_to = log.get()});
  EXPECT_THAT(daemon.call("reject_file", daemon.file("log")), testing::HasSubstr("is writing"));
  EXPECT_EQ(daemon.content("log"), "2");
}

// Rejects a file, moves the project, and then undoes the rejection at the new place, with the undo
// on record under the old one.
TEST_F(ReviewTest, BringsBackWhatWasRejectedWhereTheProjectIsNow) {
  std::ofstream(daemon.root / "old") << "1";
  for (const char* name : {"old", "new"}) daemon.change(name, "2");
  const std::string id(
      *parse_json(daemon.call("reject_file", daemon.file("old")))["undoSnapshotId"].text());
  const fs::path now = files / "moved";
  fs::rename(daemon.root, now);
  // Tells the store of the move, so records and undos go by the new folder. Without it they'd lead
  // to a path that no longer exists.
  daemon.reviews.follow({root, now});
  OpenReview review =
      daemon.reviews.open(daemon.reviews.scope_of({.workspace_id = "w", .workspace_path = now}));
  EXPECT_THAT(undo(review, "s", id, daemon.events).restored, testing::ElementsAre("old"));
  EXPECT_EQ(read_file(now / "old"), "2");
  // "old" is open again after the undo, together with "new", which was never decided on.
  EXPECT_EQ(reject_session(review, "s", false).files.size(), 2u);
  EXPECT_EQ(read_file(now / "old"), "1");
  // Nothing may be written to the former folder, not even by creating it.
  EXPECT_FALSE(fs::exists(root));
}

// A command may change files that the session has edited, as formatters do. Those changes belong
// to the session, while others are left out.
TEST_F(ReviewTest, CountsWhatCommandsDoToEditedFilesAsEdits) {
  std::ofstream(daemon.root / "a") << "1";
  std::ofstream(daemon.root / "b") << "1";
  const auto run = [&](const std::string& name, const std::string& content) {
    // The watch lasts for the write and ends with the call, when what has changed in between can
    // be seen.
    const auto watch = daemon.recorder().watch({"s", "t", 1, "ExecCommand"});
    std::ofstream(daemon.root / name) << content;
  };
  // Before the first edit of "a" this isn't counted, so "2" is the state to which the file goes
  // back later, not "1".
  run("a", "2");  // which the session hasn't edited yet
  daemon.change("a", "3");
  run("a", "3 formatted");
  daemon.change("a", "4");
  run("a", "4 formatted");
  daemon.change("b", "2");
  // The user's text replaces the agent's, and the command then starts from that. The change from
  // "user's" to "user's, formatted" is the command's; the one before it is not.
  std::ofstream(daemon.root / "b") << "user's";
  run("b", "user's, formatted");
  daemon.call("reject_file", daemon.file("a"));
  EXPECT_EQ(daemon.content("a"), "2");
  EXPECT_THAT(daemon.call("reject_file", daemon.file("b")), testing::HasSubstr("changed since"));
  // The command's part has gone back, and then it ends at the user's text. Hence the refusal
  // beside a changed file.
  EXPECT_EQ(daemon.content("b"), "user's");
}

// A file becomes a folder and a folder becomes a file. Neither can come back before what stands in
// its place is gone, so the order of the steps matters.
TEST_F(ReviewTest, TakesBackWhatStandsInEachOthersPlace) {
  // Afterwards "file" is a folder with "in", and "folder" is a file. The empty folder is removed
  // by hand, since deleting "folder/in" leaves it.
  const auto lay_out = [&] {
    fs::remove_all(daemon.root);
    fs::create_directories(daemon.root / "folder");
    std::ofstream(daemon.root / "file") << "1";
    std::ofstream(daemon.root / "folder/in") << "1";
    daemon.change("file", std::nullopt);
    daemon.change("file/in", "2");
    daemon.change("folder/in", std::nullopt);
    fs::remove(daemon.root / "folder");
    daemon.change("folder", "2");
  };
  lay_out();
  daemon.call("rollback_session");
  EXPECT_EQ(daemon.content("file"), "1");
  EXPECT_EQ(daemon.content("folder/in"), "1");
  lay_out();
  // One by one it works in this order: first what is in the way, then what was there before.
  for (const char* name : {"file/in", "file", "folder", "folder/in"}) {
    EXPECT_THAT(daemon.call("reject_file", daemon.file(name)), testing::HasSubstr("success"));
  }
  EXPECT_EQ(daemon.content("file"), "1");
  EXPECT_EQ(daemon.content("folder/in"), "1");
  // The user has put something there.
  lay_out();
  // The folder "file" can't be removed any more, so the old file stays away. "folder/in" isn't
  // affected, hence "3" and "1" below.
  std::ofstream(daemon.root / "file/users") << "3";
  EXPECT_THAT(daemon.call("rollback_session"), testing::HasSubstr("/file' changed since"));
  EXPECT_EQ(daemon.content("file/users") + daemon.content("folder/in"), "31");
}

// Content isn't all that a file has: a link has to come back as a link and not as a copy of its
// target, and a script with its permission to run.
TEST_F(ReviewTest, BringsBackLinksAndTheRightToRun) {
  std::ofstream(daemon.root / "target") << "text";
  fs::create_symlink("target", daemon.root / "link");
  fs::remove(daemon.root / "link");
  daemon.recorder().record({"s", "t", 1, "Delete"},
                           {"link", {.exists = true, .content = "text", .link = "target"}, {}});
  std::ofstream(daemon.root / "run.sh") << "2";
  // Recorded by hand, because `change` takes the same mode for both states.
  daemon.recorder().record(
      {"s", "t", 1, "Write"},
      {"run.sh", {.exists = true, .mode = 0755, .content = "1"}, {true, 0644, "2"}});
  daemon.call("rollback_session");
  EXPECT_EQ(fs::read_symlink(daemon.root / "link"), "target");
  EXPECT_EQ(daemon.content("run.sh"), "1");
  EXPECT_NE(fs::status(daemon.root / "run.sh").permissions() & fs::perms::owner_exec, fs::perms());
}

// The application asks by the path that it has seen in a tool's call, and may tell of the edit too.
TEST_F(ReviewTest, KnowsAFileByAnyOfItsPaths) {
  std::ofstream(daemon.root / "a.txt") << "1\n";
  daemon.change("a.txt", "2\n");
  // The application tells of an edit that is on record already. It mustn't count twice, as the
  // single entry and the empty list further down show.
  EXPECT_THAT(
      daemon.call("create_file_snapshot",
                  {{"filePath", "a.txt"}, {"beforeContent", "1\n"}, {"afterContent", "2\n"}}),
      testing::HasSubstr(root + "/a.txt"));
  EXPECT_EQ(daemon.call("get_session_files"), "[\"" + root + "/a.txt\"]");
  for (const std::string path : {"a.txt", "./a.txt"}) {
    EXPECT_THAT(daemon.call("get_file_diff", {{"filePath", path}}),
                testing::HasSubstr(R"("modified_content":"2\n","original_content":"1\n")"));
  }
  daemon.call("reject_file", {{"filePath", "a.txt"}});
  EXPECT_EQ(daemon.content("a.txt"), "1\n");
  EXPECT_EQ(daemon.call("get_session_operations"), "[]");

  // The project may have more names than one, too, such as where "/home" is a link.
  fs::create_directory_symlink(files.path(), files / "home");
  // The same folder under a second name. The edit is recorded and rejected by that name, and the
  // file must be gone under the first one.
  const fs::path named = files / "home/w";
  std::ofstream(named / "b.txt") << "2\n";
  ChangeRecorder({.store = daemon.reviews,
                  .scope = daemon.reviews.scope_of({.workspace_id = "w", .workspace_path = named}),
                  .root = named,
                  .events = daemon.events})
      .record({"s", "t", 1, "Write"}, {"b.txt", {}, {.exists = true, .content = "2\n"}});
  daemon.call("reject_file", {{"filePath", (named / "b.txt").native()}});
  EXPECT_EQ(daemon.content("b.txt"), "none");
}

// Whatever else an agent has done: nothing is taken back then.
TEST_F(ReviewTest, NeverLosesWhatTheUserHasChangedSince) {
  daemon.change("a", "agent's");
  daemon.change("b", "agent's");
  // A write that no tool has recorded, so the file no longer has what the last edit left.
  std::ofstream(daemon.root / "b") << "user's";
  const std::string refusal = "File '" + root + "/b' changed since its recorded snapshot";
  EXPECT_EQ(daemon.call("reject_file", daemon.file("b")), refusal);
  EXPECT_EQ(daemon.call("rollback_session"),
            refusal + "\nWhat else was up for review was taken back");
  EXPECT_EQ(daemon.content("a"), "none");
  EXPECT_EQ(daemon.content("b"), "user's");
  // Also when the agent has gone on from there, or has deleted it: that alone goes back.
  for (const std::optional<std::string>& next :
       {std::optional<std::string>("user's and agent's"), std::optional<std::string>()}) {
    // The agent's new edit starts from the user's text. Rejecting goes back to that and stops
    // there, as the step from "agent's" to "user's" is nobody's edit on record.
    daemon.change("b", next);
    daemon.call("reject_file", daemon.file("b"));
    EXPECT_EQ(daemon.content("b"), "user's");
  }
  // A file that nobody could read is no empty one.
  daemon.recorder().record({"s", "t", 1, "Write"},
                           {"c", {.exists = true}, {.exists = true, .content = "c"}});
  std::ofstream(daemon.root / "c") << "c";
  // The state before says that there was a file but has no content. Writing an empty one would
  // look like success.
  EXPECT_EQ(daemon.call("reject_file", daemon.file("c")),
            "What file '" + root + "/c' held wasn't kept, or is damaged");
}

// The edit goes through a link to its target. Taking it back has to write the target too, and not
// put a plain file in the link's place.
TEST_F(ReviewTest, KeepsLinksWhenItTakesBack) {
  std::ofstream(daemon.root / "target") << "old";
  fs::create_symlink("target", daemon.root / "link");
  // With "applyToDisk" the request writes the file itself. Its "beforeContent" differs from the
  // disk on purpose: "old" has to come back and not "older".
  const Json applied = {{"filePath", "link"},
                        {"workspacePath", root},
                        {"beforeContent", "older"},  // as the caller has seen it
                        {"content", "new"},
                        {"applyToDisk", true}};
  // First as an agent's tool does it, then by the request. The second round starts from "old"
  // again, thanks to the first rejection.
  for (const bool is_told : {false, true}) {
    is_told ? (void)daemon.call("create_file_snapshot", applied) : daemon.change("link", "new");
    EXPECT_EQ(daemon.content("target"), "new");
    daemon.call("reject_file", daemon.file("link"));
    EXPECT_TRUE(fs::is_symlink(daemon.root / "link"));
    EXPECT_EQ(daemon.content("target"), "old") << is_told;
  }
}

// Lines that belong to a heading would get below another one.
TEST_F(ReviewTest, TakesGitsOwnFilesBackAsAWholeOrNotAtAll) {
  const std::string user = "[user]\n\tname = Jo\n", mail = "\temail = jo@example.com\n";
  fs::create_directory(daemon.root / ".git");
  std::ofstream(daemon.root / ".git/config") << user + mail;
  // The agent removes the line `mail`. In the first round nothing else has changed, and the file
  // goes back as a whole. In the second the user has added a heading, and the line would land
  // below it, so the file stays as it is.
  for (const char* others : {"", "[push]\n\tdefault = simple\n"}) {
    daemon.change(".git/config", user);
    std::ofstream(daemon.root / ".git/config") << user << others;
    daemon.call("reject_file", daemon.file(".git/config"));
    EXPECT_EQ(daemon.content(".git/config"), user + (*others ? others : mail));
  }
}

TEST_F(ReviewTest, LetsTheUserDecideOnSingleEdits) {
  // Lets the request write the content and record it as an edit with a given id.
  const auto record = [&](const char* id, const char* content) {
    return daemon.call("create_file_snapshot", {{"filePath", "f"},
                                                {"workspacePath", root},
                                                {"operationId", id},
                                                {"content", content},
                                                {"applyToDisk", true}});
  };
  EXPECT_EQ(record("1", "1\n"),
            R"({"filePath":"f","linesAdded":1,"linesRemoved":0,"operationId":"1",)"
            R"("operationType":"create","seqInTurn":0,"sessionId":"s","toolName":"Edit",)"
            R"("turnIndex":0})");
  record("2", "2\n");
  record("3", "3\n");
  record("4", "4\n");
  EXPECT_EQ(daemon.content("f"), "4\n");
  // Accepting an edit accepts the earlier ones of the file with it: "2\n" is the new baseline, and
  // edit 1 can't be found any more.
  daemon.call("accept_operation", {{"operationId", "2"}});
  EXPECT_EQ(daemon.call("get_baseline_snapshot_diff", {{"filePath", "f"}}),
            R"({"filePath":"f","modifiedContent":"4\n","originalContent":"2\n"})");
  EXPECT_EQ(daemon.call("accept_operation", {{"operationId", "1"}}), "Operation not found: 1");
  // The last of the edits goes back alone, to the state that edit 3 has left.
  daemon.call("reject_operation", {{"operationId", "4"}});
  EXPECT_EQ(daemon.content("f"), "3\n");
  daemon.call("accept_session");
  EXPECT_EQ(daemon.call("get_session_operations"), "[]");
  // With everything accepted the baseline is what the file holds, so the diff has equal sides.
  EXPECT_EQ(daemon.call("get_baseline_snapshot_diff", {{"filePath", "f"}}),
            R"({"filePath":"f","modifiedContent":"3\n","originalContent":"3\n"})");

  // One that later ones have built on stays, and what was taken back stays so.
  record("5", "5\n2\n1\n");
  record("6", "6\n2\n1\n");
  record("7", "6\n2\n7\n");
  // Edit 6 has replaced a line that 5 wrote, so 5 can't go without it.
  EXPECT_THAT(daemon.call("reject_operation", {{"operationId", "5"}}),
              testing::HasSubstr("Later edits"));
  EXPECT_EQ(daemon.content("f"), "6\n2\n7\n");
  // Edit 7 is later but on another line, so 6 can be taken out from below it: the 7 stays.
  daemon.call("reject_operation", {{"operationId", "6"}});
  EXPECT_EQ(daemon.content("f"), "5\n2\n7\n");
  // The diff of an edit shows what it did back then, with the 6 that has since been taken back.
  EXPECT_THAT(daemon.call("get_operation_diff", {{"operationId", "7"}, {"filePath", "f"}}),
              testing::HasSubstr(R"("modifiedContent":"6\n2\n7\n","originalContent":"6\n2\n1\n")"));
  daemon.call("reject_operation", {{"operationId", "7"}});
  EXPECT_EQ(daemon.content("f"), "5\n2\n1\n");
  // Goes back to the accepted "3\n" and not to the very first state.
  daemon.call("rollback_session");
  EXPECT_EQ(daemon.content("f"), "3\n");
}

// Whoever accepts one file and rejects the rest waits for no answer in between.
TEST_F(ReviewTest, DecidesAsTheRequestsCame) {
  // Lining up gives a request its place before it runs. The rejection can't have its turn while
  // the acceptance is ahead of it, and gets it once that is dropped.
  auto accept = daemon.router.line_up("accept_file", {{"sessionId", "s"}, {"filePath", "f"}});
  const auto reject = daemon.router.line_up("rollback_session", {{"sessionId", "s"}});
  ASSERT_TRUE(accept && reject);
  EXPECT_FALSE(reject->try_take());
  accept.reset();
  EXPECT_TRUE(reject->try_take());
}

// Another machine may take long to answer.
TEST_F(ReviewTest, WaitsForNoOtherWorkspace) {
  // Held until the end of the test, so the edit in "w" has to be done meanwhile. The time limit
  // turns endless waiting into a failure.
  const auto held = daemon.reviews.hold({{.workspace_id = "other", .workspace_path = {}}});
  EXPECT_TRUE(within(std::chrono::seconds(30), [&] { daemon.change("a", "1"); }));
  EXPECT_EQ(daemon.content("a"), "1");
}

// Damages the index first and then the edits of one session. The sessions have files of their own,
// so they outlive the index and each other.
TEST_F(ReviewTest, LosesNoMoreThanADamagedFileHeld) {
  daemon.change("a", "1");
  daemon.change("b", "1", 1, "other");
  const fs::path directory = daemon.reviews.directory_of({.workspace_id = "w"});
  std::ofstream(directory / "index.json") << "{";
  EXPECT_EQ(daemon.call("get_snapshot_sessions"), R"(["other","s"])");
  std::ofstream(ReviewFiles::edits_path(directory, "s")) << "{";
  EXPECT_EQ(daemon.call("get_snapshot_sessions"), R"(["other"])");
  // The first edit was lost with its record, so this one starts from "1", and the rollback can't
  // go further back than that.
  daemon.change("a", "2");
  EXPECT_EQ(daemon.call("rollback_session"), R"([")" + root + R"(/a"])");
  EXPECT_EQ(daemon.content("a"), "1");
}

// Only the index says whose records these are.
TEST_F(ReviewTest, ForgetsADeletedChatAlsoWhenTheIndexIsLost) {
  const fs::path directory = daemon.reviews.directory_of({.workspace_id = "w"});
  // The index is missing in the first round and unreadable in the second.
  for (const bool is_gone : {true, false}) {
    SCOPED_TRACE(is_gone);
    daemon.change("a", "secret");
    daemon.change("b", "shown", 1, "other");
    if (is_gone) fs::remove(directory / "index.json");
    if (!is_gone) std::ofstream(directory / "index.json") << "{";
    // A fresh daemon has no records in memory that could make up for the lost index.
    Daemon(files.path()).reviews.forget("s");
    EXPECT_FALSE(fs::exists(ReviewFiles::edits_path(directory, "s")));
    // The contents have to go too, but not those of the other session: "secret" is gone and
    // "shown" stays.
    std::set<std::string> kept;
    for (const auto& blob : fs::recursive_directory_iterator(directory / "blobs")) {
      if (!blob.is_directory()) kept.insert(read_file(blob.path()).value());
    }
    EXPECT_THAT(kept, testing::ElementsAre("shown"));
    EXPECT_EQ(daemon.call("get_snapshot_sessions"), R"(["other"])");
    // So that the next round creates the file again instead of finding its text in place.
    fs::remove(daemon.root / "a");
  }
}

// Whoever goes back would take its doing for his own.
TEST_F(ReviewTest, KnowsForSomeMonthsWhatADeletedChatHasDone) {
  const fs::path records = daemon.reviews.directory_of({.workspace_id = "w"});
  const auto count = [&] { return TurnSteps::read_since(records, 0).size(); };
  // The record of a step, saved without any edits. Its times lie far in the past, and the first
  // cleaning leaves it even so: they aren't what its age goes by.
  TurnSteps{"deleted", {{.begun_at_ms = 1, .ended_at_ms = 1}}}.save(records);
  daemon.reviews.forget("deleted");
  daemon.reviews.forget_deleted();
  EXPECT_EQ(count(), 1u);
  for (const auto& it : fs::directory_iterator(records / "steps")) {
    // The age is that of the file. It's set back by 101 days, long enough for the second cleaning
    // to remove it.
    fs::last_write_time(it, fs::file_time_type::clock::now() - std::chrono::days(101));
  }
  daemon.reviews.forget_deleted();
  EXPECT_EQ(count(), 0u);
}

// The records of such a file have it only by its place.
TEST_F(ReviewTest, CountsTheChangedLinesOfALargeTable) {
  // More than 33 MiB in lines of one MiB. The leading line break ends the first line, so "old" and
  // "new" are lines of their own, and the count has to be one added and one removed.
  std::string rows = "\n";
  while (rows.size() < 33 << 20) rows += std::string(1 << 20, 'x') + "\n";
  std::ofstream(daemon.root / "table") << "old" << rows;
  daemon.change("table", "new" + rows);
  const Json changed = parse_json(daemon.call("get_session_file_diff_stats", daemon.file("table")));
  EXPECT_EQ(changed["linesAdded"], 1);
  EXPECT_EQ(changed["linesRemoved"], 1);
}

// The agent's work may be on record under an id that whoever asks doesn't know.
TEST_F(ReviewTest, FindsAChatOnAnotherMachineWhicheverWayItIsNamed) {
  {
    // The records are under an id, for a path on another machine. The edit is put in directly, as
    // no such machine can be reached here.
    OpenReview review = daemon.reviews.open({"known-there", "/far", true, "c"});
    review.edit("s").operations.push_back({.operation_id = "o", .session_id = "s"});
    review.save();
  }
  const SessionScope by_path{.workspace_path = "/far", .remote_connection_id = "c"};
  // Asked by path and session, the scope leads to the records that have the session's edits.
  // Session "x" has none anywhere, so it must not be handed those of "s".
  EXPECT_EQ(daemon.reviews.open(daemon.reviews.scope_of(by_path, "s")).edits_of("s").size(), 1u);
  EXPECT_TRUE(daemon.reviews.open(daemon.reviews.scope_of(by_path, "x")).index().sessions.empty());
}

TEST_F(ReviewTest, NotesWhereAWorkspaceIsAsSoonAsSomebodyKnows) {
  // The first round doesn't know the path, the second does, and it has to be added to records that
  // exist already.
  for (const char* path : {"", "/far/away"}) {
    OpenReview review = daemon.reviews.open({.workspace_id = "far", .workspace_path = path});
    review.edit("s");
    review.save();
  }
  // A new daemon without the path has it from disk or not at all.
  EXPECT_EQ(Daemon(files.path()).reviews.open({.workspace_id = "far"}).index().workspace_path,
            "/far/away");
}

// Earlier versions had all edits in one file.
class OldReviewTest : public ReviewTest {
 protected:
  // Records an edit as usual and then turns the records into the old layout: the session moves
  // into the index, and the folder with separate files goes.
  OldReviewTest() {
    daemon.change("a", "1");
    const fs::path edits = ReviewFiles::edits_path(directory, "s");
    Json index = *read_json_file(directory / "index.json");
    index.set("sessions", {{"s", *read_json_file(edits)}});
    write_json_file(directory / "index.json", index);
    fs::remove_all(directory / "edits");
  }
  // Declared below the constructor but set before its body runs, which uses it. `daemon` belongs
  // to the base class and is there by then.
  const fs::path directory = daemon.reviews.directory_of({.workspace_id = "w"});
};

TEST_F(OldReviewTest, GoesOnWithItsRecords) {
  // This adds an edit by another session to records in the old layout. Both sessions have to be
  // known afterwards, also to a daemon that starts later.
  daemon.change("b", "1", 1, "other");
  Daemon later(files.path());
  EXPECT_EQ(later.call("get_snapshot_sessions"), R"(["other","s"])");
  EXPECT_EQ(later.call("rollback_session"), R"([")" + root + R"(/a"])");
  EXPECT_EQ(later.content("a"), "none");
}

// It removes all contents that its own file doesn't name.
TEST_F(OldReviewTest, KeepsContentsThatAnEarlierVersionDoesNotKnow) {
  daemon.change("a", "2");
  daemon.change("b", "1");
  // Plays the part of that cleaning: what lies directly in the folder goes, and subfolders stay.
  // The rollback must do without the former, so contents in use have to be in a subfolder.
  for (const auto& entry : fs::directory_iterator(directory / "blobs")) {
    if (!entry.is_directory()) fs::remove(entry);
  }
  EXPECT_NE(daemon.call("rollback_session"), "[]");
  EXPECT_EQ(daemon.content("a"), "none");
  EXPECT_EQ(daemon.content("b"), "none");
}

// The other daemon has read the records before the session is deleted, and mustn't answer from
// memory afterwards.
TEST_F(OldReviewTest, ForgetsWhatAnotherDaemonHasForgotten) {
  Daemon other(files.path());
  EXPECT_EQ(other.call("get_snapshot_sessions"), R"(["s"])");
  daemon.call("delete_snapshot_session");
  EXPECT_EQ(other.call("get_snapshot_sessions"), "[]");
}

// Contents included: nobody could tell any more what they belong to.
TEST_F(OldReviewTest, SetsDamagedRecordsAside) {
  // In this layout the index has the edits themselves, so damage to it costs all of them, unlike
  // with separate files.
  std::ofstream(directory / "index.json") << "{";
  EXPECT_EQ(daemon.call("get_session_files"), "[]");
  // New records start in the same place. They mustn't mix with the damaged ones or overwrite them.
  daemon.change("a", "2");
  daemon.call("accept_session");
  int aside = 0;
  // Looks for the directory that was set aside next to the present one: exactly one, with its
  // contents.
  for (const auto& entry : fs::directory_iterator(directory.parent_path())) {
    if (entry.path() == directory || !entry.is_directory()) continue;
    ++aside;
    EXPECT_FALSE(fs::is_empty(entry.path() / "blobs"));
  }
  EXPECT_EQ(aside, 1);
}

// Two daemons write to the same records from eight tasks, and none may overwrite what another has
// just saved.
TEST_F(ReviewTest, SeveralDaemonsShareTheRecords) {
  Daemon other(files.path());
  std::atomic<int> next = 0;
  in_parallel(8, [&] {
    for (int at; (at = next++) < 40;) {
      Daemon& one = at % 2 ? daemon : other;
      const std::string name = "f" + std::to_string(at);
      one.change(name, "text");
      // That is files 0, 8, 16, 24 and 32, so 35 of 40 remain open.
      if (at % 8 == 0) one.call("reject_file", one.file(name));
    }
  });
  EXPECT_EQ(parse_json(other.call("get_session_files")).array()->size(), 35u);
  // One daemon takes back what both have recorded, until the folder is empty.
  daemon.call("rollback_session");
  EXPECT_TRUE(fs::is_empty(daemon.root));
}

// Cleaning goes by what the user was shown: the candidates from the overview are sent back with
// the request.
TEST_F(ReviewTest, GetsRidOfOldRecords) {
  daemon.change("a", std::string(1000, 'a'));
  const Json overview = parse_json(daemon.call("inspect_snapshot_storage"));
  const Json& workspace = (*overview["workspaces"].array())[0];
  EXPECT_EQ(workspace["name"], "w");
  EXPECT_GT(workspace["estimatedBytes"].natural(), 1000u);
  const auto clean = [&](const char* period, Json candidates) {
    const Json result = parse_json(daemon.call(
        "clean_snapshot_storage", {{"period", period}, {"candidates", std::move(candidates)}}));
    return result["removedSessions"].natural();
  };
  // The edits were made just now, so none is older than the period.
  EXPECT_EQ(clean("sevenDays", workspace["candidates"]), 0u);
  // The session has grown since the overview, so its old candidate no longer fits and it's kept.
  // With a fresh overview it goes.
  daemon.change("b", "b");  // more than the user has seen
  EXPECT_EQ(clean("all", workspace["candidates"]), 0u);
  const Json now = parse_json(daemon.call("inspect_snapshot_storage"));
  EXPECT_EQ(clean("all", (*now["workspaces"].array())[0]["candidates"]), 1u);
  EXPECT_EQ(daemon.call("get_snapshot_sessions"), "[]");
  // The records are gone; the file that the agent has written stays.
  EXPECT_EQ(daemon.content("b"), "b");
}

// Only a linked working tree counts as isolated; the primary checkout of the same repository
// doesn't.
TEST_F(ReviewTest, KnowsWhoHasAWorkingTreeToThemselves) {
  const TestRepository repository;
  repository.write("file", "");
  repository.commit();
  const std::string linked = files / "linked";
  repository.git({"worktree", "add", "-q", "-b", "side", linked});
  // Goes past Daemon::call, which would add the ids of a workspace and a session.
  const auto ask = [&](const std::string& path) {
    return answer_of(daemon.router, "check_git_isolation", write_json({{"workspacePath", path}}),
                     daemon.events);
  };
  EXPECT_EQ(ask(linked), R"({"branch":"side","git_isolated":true,"message":)"
                         R"("Linked worktree with a dedicated branch or detached HEAD"})");
  EXPECT_EQ(ask(repository.path()),
            R"({"git_isolated":false,"message":)"
            R"("The workspace uses the primary checkout, not a linked worktree"})");
  // This folder is in no repository. That's an ordinary answer and no failure; the wording of its
  // message is left open.
  const std::string none = ask(root);
  EXPECT_TRUE(none.starts_with(R"({"git_isolated":false,"message":")") &&
              none.find("code") == none.npos)
      << none;
}

// The names of directories on users' disks.
TEST_F(ReviewTest, KnowsWorkspacesByIdOrPath) {
  // Pins the keys literally, since a different one would leave the records of existing users
  // unfound. Without an id or path the name is "default".
  const auto key = [&](const Json& request) { return daemon.reviews.scope_of(request).key(); };
  EXPECT_EQ(key(JsonObject()), "default-ebada5168620c5fe");
  // A blank id counts as none, so the path stands in, without its slashes.
  EXPECT_EQ(key({{"workspaceId", " "}, {"workspacePath", "/Users/me/proj/"}}),
            "Usersmeproj-0900457c577a49ed");
  // The id goes before the path. Where nothing in it can be used for a name, "ws" takes its place.
  EXPECT_EQ(key({{"workspaceId", "ws-1"}, {"workspacePath", "/x"}}), "ws-1-c4058bf5d50f06e5");
  EXPECT_EQ(key({{"workspaceId", "///"}}), "ws-eed41417e7153e64");
}

}  // namespace
}  // namespace brask
