/*
 * Sends the panel's commands through a Router and then asks git itself what has become of the
 * repository, so both the answer and the effect are checked. The fixture joins a Router, a
 * FileRouting and one TestRepository; remotes are mostly bare clones or other repositories in
 * temporary directories. Tests about order and waiting run a command as a task and hold it up with
 * a lock, a hook, a filter or a server script. The tests of read_status and allocate_lanes need no
 * repository and go without the fixture.
 */
#include "changes/git/git_commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/git/apart_tree.h"
#include "base/git/test_repository.h"
#include "base/git/tree_lock.h"
#include "base/process/cage.h"
#include "changes/git/commit_graph.h"
#include "changes/git/status.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The order of the members matters. routing_ refers to workspaces_ and remote_, and router_ to
// routing_; since members are destroyed in reverse, the router goes before what it refers to.
class GitCommandsTest : public testing::Test {
 protected:
  // The name and address are set in the repository itself, so that commits made through the
  // commands don't depend on the settings of whoever runs the tests.
  GitCommandsTest() {
    add_git_commands(router_, routing_);
    for (const auto& [name, value] : {std::pair{"user.name", "Ada"}, {"user.email", "ada@b.c"}}) {
      repository_.git({"config", name, value});
    }
  }

  // The answer, or the text of the failure.
  Json call(const std::string& method, Json params = JsonObject()) {
    // Tests that name no path mean repository_. A path that is given stays, even a blank one,
    // which the table of refusals relies on.
    if (!params.find("path")) params.set("path", repository_.path().native());
    const Reply reply = router_.dispatch(method, std::move(params), events_);
    const auto* error = std::get_if<RpcError>(&reply);
    return error ? Json(error->message) : std::get<Json>(reply);
  }
  // An unexpected success comes back as "worked: " with the answer, so that a failed comparison
  // shows what happened. An answer that is plain text comes back unmarked, and so tests also read
  // diffs with this.
  std::string failure(const std::string& method, const Json& params = JsonObject()) {
    const Json answer = call(method, params);
    return answer.text() ? std::string(*answer.text()) : "worked: " + write_json(answer);
  }

  // What the repository has until now, as its "origin".
  std::string new_remote() const {
    // The clone holds what is committed at this moment, and nothing is fetched from it, so there
    // is no origin/main until a test fetches or pushes. It is trusted at once to keep the question
    // about a folder's hooks out of tests that aren't about it.
    const std::string remote = files_ / "remote.git";
    repository_.git({"clone", "-q", "--bare", ".", remote});
    trust(remote);
    repository_.git({"remote", "add", "origin", remote});
    return remote;
  }

  const TemporaryDirectory files_;
  const WorkspaceStore workspaces_{StorageRoots::from_user_root(files_ / "user")};
  const WorkspaceExtState remote_{files_ / "remote.json"};
  const FileRouting routing_{workspaces_, remote_};
  const EventBus events_{16};
  Router router_;
  const TestRepository repository_;
};

// Takes lists of plain paths as well as lists of objects with a "path", and puts a space after
// each: two files give "a b ". An entry of another kind shows as "?". What is given has to be an
// array, since the pointer isn't checked.
std::string paths_in(const Json& files) {
  std::string paths;
  for (const Json& file : *files.array()) {
    paths.append(file.text().value_or(file["path"].text().value_or("?"))) += " ";
  }
  return paths;
}

TEST_F(GitCommandsTest, TakeAChangeToTheRemote) {
  repository_.write("src/i.txt", "1\n");
  // As a pattern this name would match src/i.txt, since [id] stands for one letter, i or d.
  // Staging it must leave that file alone.
  repository_.write("src/[id].txt", "1\n");
  repository_.commit();
  const std::string remote = new_remote();
  const Json to_origin = {{"remote", "origin"}, {"branch", "main"}, {"setUpstream", true}};
  EXPECT_EQ(call("git_push", to_origin)["success"], true);

  // The panel stages by the paths that the status gives, also when it was opened further down.
  repository_.write("src/i.txt", "2\n");
  repository_.write("src/[id].txt", "2\n");
  // The request works in src, but the path it stages still counts from the top of the working
  // tree, as the status gave it.
  const std::string below = repository_ / "src";
  EXPECT_EQ(paths_in(call("git_get_status", {{"path", below}})["unstaged"]),
            "src/[id].txt src/i.txt ");
  call("git_add_files", {{"path", below}, {"files", JsonArray{"src/[id].txt"}}});
  EXPECT_EQ(paths_in(call("git_get_status")["staged"]), "src/[id].txt ");
  repository_.git({"config", "diff.external", "echo"});  // which people have for their own eyes
  // With the external program git would print what echo says instead of a diff, and "+2" would be
  // missing. The diff comes as plain text, which failure() passes on.
  for (const bool safe : {false, true}) {
    EXPECT_THAT(failure("git_get_diff", {{"staged", true}, {"reviewSafe", safe}}), HasSubstr("+2"));
  }
  // The options are in the member "params" here. The answer repeats the message with its spaces
  // and gives null for what wasn't said.
  const Json done = call("git_commit", {{"params", {{"message", " Zwei "}, {"signoff", true}}}});
  EXPECT_EQ(write_json(done["data"]),
            R"({"all":null,"amend":null,"author":null,"message":" Zwei ","noVerify":null,)"
            R"("signoff":true})");
  EXPECT_EQ(call("git_get_status")["ahead"], 1);
  // The change to src/[id].txt is committed by now; the one to src/i.txt was never staged and
  // still counts.
  EXPECT_EQ(call("git_get_tracked_change_count"), 1);

  // Somebody else was faster.
  const TestRepository other;
  // The second repository starts from the same commit and pushes its own on top, so from here on
  // the remote and main have one commit each that the other lacks.
  other.git({"pull", "-q", remote, "main"});
  const std::string theirs = other.commit();
  other.git({"push", "-q", remote, "main"});
  EXPECT_THAT(failure("git_push"), AllOf(StartsWith("Failed to push: "), HasSubstr("[rejected]")));
  // To git a plus in front of a branch means to force it. A push that wasn't asked to force must
  // not do so through the name.
  for (const char* forced : {"+main", "+main:main"}) {
    EXPECT_THAT(failure("git_push", {{"remote", "origin"}, {"branch", forced}}),
                StartsWith("Failed to push: "));
  }
  // ls-remote prints the hash before the name, so its beginning is compared. The other commit is
  // still there, so neither attempt has replaced it.
  EXPECT_EQ(repository_.git({"ls-remote", remote, "main"}).substr(0, theirs.size()), theirs);

  repository_.git({"fetch", "-q"});
  EXPECT_EQ(call("git_get_status")["behind"], 1);
  const Json graph = call("git_get_graph");
  // Two lines have parted, on lanes 0 and 1. This is the number of lanes and not the highest one:
  // a graph without commits gives 0.
  EXPECT_EQ(graph["maxLane"], 2);
  EXPECT_EQ(graph["currentBranch"], "main");
  // Finds the commit at which each branch stands, by the names that the graph attaches to its
  // nodes.
  std::map<std::string, Json> tips;
  for (const Json& node : *graph["nodes"].array()) {
    for (const Json& ref : *node["refs"].array()) tips[std::string(*ref["name"].text())] = node;
  }
  EXPECT_EQ(tips.at("main")["authorName"], "Ada");
  EXPECT_EQ(tips.at("origin/main")["hash"], theirs);
  EXPECT_NE(tips.at("main")["lane"], tips.at("origin/main")["lane"]);

  // With a count of 1 just the commit from above is listed. It replaced one line in one file,
  // hence one file and one deletion. Git has dropped the space at the end of the message but kept
  // the one in front.
  const Json commits = call("git_get_commits", {{"stat", true}, {"maxCount", 1}});
  EXPECT_EQ(commits.array()->size(), 1u);
  const Json& newest = commits.array()->front();
  EXPECT_EQ(newest["message"], " Zwei");
  EXPECT_EQ(newest["files_changed"], 1);
  EXPECT_EQ(newest["deletions"], 1);
  const Json branches = call("git_get_enhanced_branches", {{"includeRemote", true}});
  ASSERT_EQ(branches.array()->size(), 2u);
  EXPECT_EQ(branches.array()->front()["behind"], 1);
  // The member has to be there and be null; were it missing, find() would give no pointer to look
  // through.
  EXPECT_EQ(branches.array()->front().find("stats")->is_null(), true);
}

TEST_F(GitCommandsTest, PullWhatTheyHavePushed) {
  repository_.commit();
  new_remote();
  // The first branch is pushed by name and the second without parameters, for which the empty Json
  // stands. Neither says anything of an upstream, yet both can be pulled afterwards.
  for (const auto& [branch, how] : {std::pair("one", Json{{"remote", "origin"}, {"branch", "one"}}),
                                    std::pair("two", Json())}) {
    repository_.git({"switch", "-q", "-c", branch});
    call("git_push", how.object() ? how : Json(JsonObject()));
    EXPECT_EQ(call("git_pull")["success"], true) << branch;
  }
  repository_.git({"switch", "-q", "-c", "three"});
  // An explicit false is respected: the push leaves no upstream behind, and a pull without
  // parameters then has nowhere to pull from.
  call("git_push", {{"remote", "origin"}, {"branch", "three"}, {"setUpstream", false}});
  EXPECT_THAT(failure("git_pull"), HasSubstr("no tracking information"));
}

// Whoever takes edits back has the records meanwhile, and waits for the files.
TEST_F(GitCommandsTest, LeaveTheFilesBeforeTheyNoteWhatHasCome) {
  repository_.commit();
  new_remote();
  call("git_push", {{"remote", "origin"}, {"branch", "main"}, {"setUpstream", true}});
  // Stays false when the callback isn't called at all, so the test fails then too.
  bool are_free = false;
  const FileRouting routing(
      workspaces_, remote_, nullptr, [](const auto&) { return nullptr; },
      [&](const auto&) {
        // Asks for the lock at the moment when the pull notes what it has brought. The pull keeps
        // others out while it works, so this succeeds just when Bringing has let them in before it
        // makes its note.
        are_free = lock_tree(repository_.path(), FileLockMode::shared, "").has_value();
      });
  Router router;
  add_git_commands(router, routing);
  router.dispatch("git_pull", {{"path", repository_.path().native()}}, events_);
  EXPECT_TRUE(are_free);
}

// Both sides change the same line of one file, so a rebase has to stop in the middle. The pull
// must then go back to where it began, while a merge is left for the user to settle.
TEST_F(GitCommandsTest, TakeBackAPullThatMeetsAConflict) {
  repository_.write("a", "1\n");
  repository_.commit();
  const std::string remote = new_remote();
  const TestRepository other;
  other.git({"pull", "-q", remote, "main"});
  other.write("a", "theirs\n");
  other.commit();
  other.git({"push", "-q", remote, "main"});
  repository_.write("a", "ours\n");
  const std::string head = repository_.commit();
  // The answer keeps git's reason but not its advice to continue, which would lead nowhere once
  // the rebase has been taken back.
  EXPECT_THAT(failure("git_pull", {{"remote", "origin"}, {"branch", "main"}, {"rebase", true}}),
              AllOf(HasSubstr("could not apply"), HasSubstr("The pull was taken back"),
                    Not(HasSubstr("rebase --continue"))));
  EXPECT_EQ(call("git_get_status")["current_branch"], "main");
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), head);
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "");

  // Also when nobody waits for it any more.
  const std::filesystem::path begun = files_ / "begun",
                              hook = repository_ / ".git/hooks/pre-rebase";
  // The hook marks that git is at work and then holds it for 0.3 seconds, so that the cancellation
  // below falls into a running pull.
  repository_.write(hook, "#!/bin/sh\n: >'" + begun.string() + "'\nsleep 0.3\n");
  std::filesystem::permissions(hook, std::filesystem::perms::owner_all);
  auto pull = spawn([&] {
    call("git_pull", {{"remote", "origin"}, {"branch", "main"}, {"rebase", true}});
  });
  // Ends the wait if the hook never starts, so the test can fail instead of hanging.
  const Deadline late = after(std::chrono::seconds(30));
  while (!std::filesystem::exists(begun) && Clock::now() < late) {
    sleep_for(std::chrono::milliseconds(10));
  }
  pull.cancel();
  EXPECT_THROW(pull.join(), TaskCancelled);
  // The caller is told of the cancellation before the command has tidied up. Getting this lock
  // means that the pull has let go; it is given back at once, since the wait was all that was
  // wanted.
  lock_tree(repository_.path(), FileLockMode::shared, "it takes too long").reset();
  // During a rebase HEAD is on no branch and this would print nothing, so "main" shows that none
  // is left half done.
  EXPECT_EQ(repository_.git({"branch", "--show-current"}), "main");
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), head);

  // Without a rebase the user resolves it.
  repository_.git({"config", "pull.rebase", "true"});
  // The request says no rebase while the setting just made says the opposite, and the request
  // wins. The conflict now stays in the files for the user.
  EXPECT_THAT(failure("git_pull", {{"remote", "origin"}, {"branch", "main"}, {"rebase", false}}),
              StartsWith("Failed to pull: CONFLICT (content): Merge conflict in a\n"));
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "UU a");
  // Git's index has several entries for a file in conflict; the panel shows it once.
  EXPECT_EQ(paths_in(call("git_get_changed_files")), "a ");
}

// What is committed there belongs on a branch, and not only where nobody finds it.
TEST_F(GitCommandsTest, TakeABranchOfARemoteAsTheLocalOneThatFollowsIt) {
  repository_.commit();
  new_remote();
  repository_.git({"push", "-q", "origin", "main:feature"});
  const Json to_feature = {{"branch", "origin/feature"}};
  // The push above has also left origin/feature here. To check that out as it stands would put
  // HEAD on no branch, so a local "feature" has to appear.
  EXPECT_EQ(call("git_checkout_branch", to_feature)["data"]["branch"], "feature");
  const std::string work = repository_.commit();
  call("git_checkout_branch", {{"branch", "main"}});
  // By now the local branch is one commit ahead of the remote's. Asking for the remote's name
  // again has to return to that commit, not start over from origin/feature.
  EXPECT_EQ(call("git_checkout_branch", to_feature)["data"]["branch"], "feature");
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), work);

  // A commit made without a branch is reachable from nothing once main is checked out. Git
  // succeeds but warns on its error output, and that has to reach the answer.
  repository_.git({"checkout", "-q", "--detach"});
  repository_.commit();
  EXPECT_THAT(std::string(*call("git_checkout_branch", {{"branch", "main"}})["output"].text()),
              HasSubstr("you are leaving 1 commit behind"));
}

TEST_F(GitCommandsTest, TakeABranchBeforeATagOfItsName) {
  const std::string old = repository_.commit();
  // Where a tag and a branch share a name, git by itself reads the short name as the tag. The tag
  // stays at the first commit while the branch moves on, so each check below tells which of them
  // was meant. The clone has the tag too, hence the full names in git's own commands.
  repository_.git({"tag", "main"});
  const std::string remote = new_remote();
  repository_.git({"fetch", "-q", "origin"});
  const TestRepository other;
  other.git({"pull", "-q", remote, "refs/heads/main"});
  const std::string theirs = other.commit();
  other.git({"push", "-q", remote, "refs/heads/main"});

  const Json here = {{"remote", "origin"}, {"branch", "main"}};
  EXPECT_EQ(call("git_pull", here)["success"], true);
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), theirs);
  repository_.write("a", "1");
  const std::string ours = repository_.commit();
  // Three ways to name what is pushed: the branch alone, the branch to itself and the branch to a
  // new name. In all three the source is the branch and not the tag.
  for (const char* target : {"main", "main:main", "main:new"}) {
    EXPECT_EQ(call("git_push", {{"remote", "origin"}, {"branch", target}})["success"], true);
  }
  EXPECT_EQ(repository_.git({"ls-remote", remote, "refs/heads/*"}),
            ours + "\trefs/heads/main\n" + ours + "\trefs/heads/new");
  EXPECT_EQ(call("git_get_commits", {{"branch", "main"}}).array()->front()["hash"], ours);
  // The branch has three commits: old, theirs, ours. Two steps back from ours is old, whereas the
  // tag, which is at old already, has nothing two steps back.
  EXPECT_EQ(call("git_get_commits", {{"branch", "main~2"}}).array()->front()["hash"], old);
  // Compared with the tag this would be old against old, without a file in it.
  EXPECT_EQ(paths_in(call("git_get_changed_files", {{"source", old}, {"target", "main"}})), "a ");
  call("git_create_branch", {{"branch", "side"}, {"startPoint", "main"}});
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), ours);
  // But for one that a careless fetch has made.
  repository_.git({"update-ref", "refs/heads/HEAD", old});
  EXPECT_EQ(call("git_resolve_revision", {{"revision", "HEAD~1"}}), theirs);
}

// The status has one entry for them. With the old name staged the next commit deletes the file.
TEST_F(GitCommandsTest, UnstageBothNamesOfARenamedFile) {
  // Three renames: one within the top directory, one from one directory to another, and one that
  // isn't mentioned later and has to stay staged.
  for (const char* name : {"a", "below/b", "c"}) repository_.write(name, name);
  repository_.commit();
  repository_.git({"mv", "a", "x"});
  std::filesystem::create_directory(repository_ / "new");
  repository_.git({"mv", "below/b", "new/b"});
  repository_.git({"mv", "c", "y"});
  EXPECT_EQ(paths_in(call("git_get_status")["staged"]), "new/b x y ");
  // Names one file and one directory, and just by their new names. If the old names were left out,
  // the deletions of a and below/b would stay in the index and show in the comparison below.
  call("git_reset_files", {{"files", JsonArray{"x", "new/"}}, {"staged", true}});
  EXPECT_EQ(repository_.git({"diff", "--cached", "--name-status"}), "R100\tc\ty");
}

// What isn't there can't be counted, staged or taken back from here.
TEST_F(GitCommandsTest, WorkWhereOnlyAPartIs) {
  for (const char* text : {"1", "2"}) {
    repository_.write("app/a", text);
    repository_.write("docs/b", text);
    repository_.commit();
  }
  repository_.git({"config", "uploadpack.allowFilter", "true"});
  const std::string clone = files_ / "clone";
  const std::string server = "file://" + repository_.path().native();
  repository_.git({"clone", "-q", "--filter=blob:none", server, clone});
  // Git fetches missing contents when it needs them. With the address leading nowhere it can't, so
  // what isn't there stays missing.
  repository_.git({"-C", clone, "config", "remote.origin.url", "/no/such"});
  const Json commits = call("git_get_commits", {{"path", clone}, {"stat", true}});
  // To count the newest commit's changes takes the old contents, which the clone doesn't have. The
  // list is still given, with null in place of a number.
  ASSERT_EQ(commits.array() ? commits.array()->size() : 0, 2u) << write_json(commits);
  EXPECT_TRUE(commits.array()->front()["files_changed"].is_null());

  // From here on docs is outside the part that is checked out. Plain "git add" refuses files
  // there, but a file that the user has made there can be staged all the same.
  repository_.git({"sparse-checkout", "set", "app"});
  repository_.write("docs/new", "1");
  call("git_add_files", {{"files", JsonArray{"docs/new"}}});
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "A  docs/new");
  repository_.commit();
  repository_.git({"sparse-checkout", "disable"});

  const TestRepository part;
  part.write("file", "1");
  part.commit();
  repository_.add_submodule(part, "part");
  repository_.commit();
  // Changes a file inside the submodule without a commit there. The outer repository records just
  // a commit of the submodule, so it has nothing to stage for that.
  repository_.write("part/file", "2");
  repository_.write("app/a", "3");
  const std::string why = "Changes inside of a submodule are committed or discarded there: part";
  for (const char* command : {"git_add_files", "git_reset_files"}) {
    EXPECT_EQ(failure(command, {{"files", JsonArray{"part"}}}), why);
  }
  // With something else to stage, the request succeeds and the reason becomes a note. app/a is
  // staged while part stays as it was.
  EXPECT_EQ(call("git_add_files", {{"files", JsonArray{"part", "app/a"}}})["output"], why + "\n");
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "M  app/a\n M part");
}

// Nobody is asked before a stranger has something to run, and then once.
TEST_F(GitCommandsTest, WorkInACopyWithoutAQuestion) {
  repository_.write("a", "1\n");
  repository_.commit();
  new_remote();
  // The second copy is made from repository_, which lacks what the first copy has pushed, so its
  // pull brings a commit with the file b. Its own new file is called c, since an untracked b would
  // be in the way of that pull.
  for (const bool has_hook : {false, true}) {
    const auto copy = files_ / (has_hook ? "hooked" : "copy"), hook = copy / ".git/hooks/pre-push";
    run({.program = "cp", .arguments = {"-a", repository_.path(), copy}});
    repository_.write(copy / (has_hook ? "c" : "b"), "2\n");
    if (has_hook) {
      repository_.write(hook, "#!/bin/sh\ntouch ran\n");
      std::filesystem::permissions(hook, std::filesystem::perms::owner_all);
    }
    // Gives "done" or the text of the failure. To get the text it sends the request a second time,
    // so a command that fails here is run twice.
    const auto in_copy = [&](const std::string& command, Json params) {
      params.set("path", copy.native());
      const Json answer = call(command, params);
      return answer["success"] == true ? "done" : failure(command, params);
    };
    const Json main = {{"remote", "origin"}, {"branch", "main"}};
    for (const auto& [command, params] :
         std::vector<std::pair<std::string, Json>>{{"git_pull", main},
                                                   {"git_add_files", {{"all", true}}},
                                                   {"git_commit", {{"message", "In a copy"}}},
                                                   {"git_push", main}}) {
      // The pull is the first command in the copy with a hook, so it meets the question. After the
      // yes, this pull and the three commands that follow must go through without another.
      if (has_hook && command == "git_pull") {
        EXPECT_EQ(in_copy(command, params), "git_repository_untrusted: " + copy.native());
        // Git itself has nothing against it, so no setting of git's would help.
        const Json report = call("git_get_repository_trust", {{"path", copy.native()}});
        EXPECT_EQ(report["state"], "trust_required");
        EXPECT_EQ(report["manualCommand"], Json());
        EXPECT_EQ(call("git_trust_repository", {{"path", copy.native()}})["state"], "trusted");
      }
      EXPECT_EQ(in_copy(command, params), "done") << command;
    }
    // The hook leaves its mark in the copy that has one, which shows that the push ran it after
    // the yes and that hooks weren't just switched off.
    EXPECT_EQ(std::filesystem::exists(copy / "ran"), has_hook);
  }
}

// Git looks into what lies there, and runs what its settings name.
TEST_F(GitCommandsTest, OpenNoStrangersFolderForASubmodule) {
  // The branch "whole" has a submodule and main has none. Going from main to whole brings the
  // submodule back into its folder, and the test puts a folder from elsewhere there first.
  const TestRepository part;
  part.write("file", "1\n");
  part.commit();
  repository_.commit();
  const std::string remote = new_remote();
  repository_.git({"switch", "-q", "-c", "whole"});
  repository_.add_submodule(part, "part");
  repository_.commit();
  repository_.git({"push", "-q", "origin", "whole"});
  const Json whole = {{"branchName", "whole"}}, main = {{"branchName", "main"}};
  // Ends on main. Before anything is exchanged the way there and back has to work, so that the
  // later refusals are due to the folder alone.
  for (const Json& branch : {main, whole, main}) {
    EXPECT_EQ(call("git_checkout_branch", branch)["success"], true);
  }
  const auto trace = files_ / "trace", place = repository_ / "part";
  // With these settings git starts a command when it looks whether a file has changed. If trace
  // appears, git has looked into the folder.
  part.write(".git/info/attributes", "* filter=x\n");
  part.git({"config", "filter.x.clean", "touch " + trace.native() + "; cat"});
  std::filesystem::remove_all(place);
  // The copy has its own .git directory with those settings, whereas a submodule that git has set
  // up keeps its own in .git/modules of the repository around it.
  run({.program = "cp", .arguments = {"-a", part.path(), place}});
  const Json from_whole = {{"branchName", "new"}, {"startPoint", "whole"}};
  const Json all = {{"remote", "origin"}, {"branch", "whole"}};
  // Three ways to the same tree: an existing branch, a new branch that starts there, and a pull.
  // Each has to name the folder in its question, not the repository.
  for (const auto& [command, params] : {std::pair("git_checkout_branch", whole),
                                        {"git_create_branch", from_whole},
                                        {"git_pull", all}}) {
    EXPECT_EQ(failure(command, params), "git_repository_untrusted: " + place.native()) << command;
  }
  EXPECT_FALSE(std::filesystem::exists(trace));
  const auto kept = repository_ / ".git/modules/part";
  std::filesystem::remove_all(kept);
  // Moves the same settings to where the repository itself keeps those of its submodules. The
  // folder no longer has a .git of its own, so the checkout goes through.
  std::filesystem::rename(place / ".git", kept);
  // What lies in the repository itself has its yes, as its hooks have.
  EXPECT_EQ(call("git_checkout_branch", whole)["success"], true);
}

TEST_F(GitCommandsTest, DiscardAllButWhatWasRemembered) {
  const std::string memory = ".brask/memory/MEMORY.md";
  repository_.commit();
  const auto changed = [&] { return repository_.git({"diff", "--name-only"}); };
  // The first round commits both files with "1", the second leaves both changed to "2". The first
  // commit of the test has neither file, which matters for the reset to HEAD~.
  for (const char* text : {"1", "2"}) {
    for (const std::string& file : {memory, std::string("a")}) repository_.write(file, text);
    if (*text == '1') repository_.commit();
  }
  // Once the file is named beside another and once it is covered by the whole directory. Both
  // times a goes back to "1" and the memory file keeps its change.
  for (const JsonArray& files : {JsonArray{memory, "a"}, JsonArray{"."}}) {
    repository_.write("a", "2");
    call("git_reset_files", {{"files", files}});
    EXPECT_EQ(changed(), memory);
  }
  // HEAD~ has neither file, so a plain hard reset would delete both. a does go, but the memory
  // file has to survive with its text.
  for (const char* where : {"HEAD", "HEAD~"}) {
    repository_.write("a", "2");
    const Json reset = call("git_reset_to_commit", {{"commit", where}, {"mode", "hard"}});
    EXPECT_EQ(reset["success"], true) << write_json(reset);
    EXPECT_EQ(read_file(repository_ / memory), "2") << where;
  }
  EXPECT_FALSE(std::filesystem::exists(repository_ / "a"));
  // ORIG_HEAD is where HEAD was before the last reset, so this returns to the commit with both
  // files.
  repository_.git({"reset", "-q", "--hard", "ORIG_HEAD"});
  for (const std::string& file :
       {memory, std::string("a"), std::string("b/a"), std::string("b/b")}) {
    repository_.write(file, "1");
  }
  repository_.commit();
  for (const std::string& file :
       {memory, std::string("a"), std::string("b/a"), std::string("b/b")}) {
    repository_.write(file, "2");
  }
  repository_.write("new", "");
  // Names a file, a directory and a file that no commit has. The first two are discarded with all
  // below them; the third has no older state to go back to, so it stays and the answer says so.
  EXPECT_EQ(call("git_reset_files", {{"files", JsonArray{"a", "b", "new"}}})["output"],
            "New files stay as they are: new\n");
  // The helper trims git's output, so the space that git prints before the first M is missing
  // here.
  EXPECT_EQ(repository_.git({"status", "--short"}), "M " + memory + "\n?? new");
  // Named alone, the memory file is discarded after all, since the user can't have meant anything
  // else by it.
  call("git_reset_files", {{"files", JsonArray{memory}}});
  EXPECT_EQ(changed(), "");
}

// Git itself writes over whatever it ignores.
TEST_F(GitCommandsTest, ReplaceNothingThatOnlyTheUserHas) {
  // All three names are ignored, so git wouldn't hesitate to overwrite them. The other repository
  // commits them all the same: a link where this one has a directory, a file with another text,
  // and a file with the same text.
  repository_.write(".gitignore", "photos/\n.env\nbuilt\n");
  repository_.commit();
  const std::string remote = new_remote();
  repository_.git({"fetch", "-q"});
  repository_.git({"branch", "-u", "origin/main"});
  const TestRepository other;
  other.git({"pull", "-q", remote, "main"});
  std::filesystem::create_symlink("/nowhere", other / "photos");
  other.write(".env", "theirs\n");
  other.write("built", "same\n");
  // Without "-f" git would leave out the files that .gitignore names.
  other.git({"add", "-f", "."});
  const std::string theirs = other.commit();
  other.git({"push", "-q", remote, "HEAD:main", "HEAD:link"});

  repository_.write("photos/1", "dear\n");
  repository_.write(".env", "mine\n");
  repository_.write("built", "same\n");
  const Json onto = {{"rebase", true}}, by_merge = {{"rebase", false}};
  // built isn't listed: its text is the same on both sides, so nothing would be lost.
  const std::string lost = "move that away first: .env, photos";
  // Both pulls fetch before they refuse. That is how origin/link and the commit itself come to be
  // known here, which the commands below need.
  for (const Json& how : {by_merge, onto}) {
    EXPECT_THAT(failure("git_pull", how), HasSubstr(lost));
  }
  // Five more ways to bring the same files into the working tree; none may get further than the
  // pulls.
  for (const auto& [command, how] :
       {std::pair("git_checkout_branch", Json{{"branch", "origin/link"}}),
        std::pair("git_checkout_branch", Json{{"branch", "link"}}),
        std::pair("git_create_branch", Json{{"branch", "new"}, {"startPoint", theirs}}),
        std::pair("git_cherry_pick", Json{{"commit", theirs}}),
        std::pair("git_reset_to_commit", Json{{"commit", theirs}, {"mode", "hard"}})}) {
    EXPECT_THAT(failure(command, how), HasSubstr(lost)) << command << write_json(how);
  }
  EXPECT_EQ(read_file(repository_ / "photos/1"), "dear\n");
  EXPECT_EQ(read_file(repository_ / ".env"), "mine\n");

  // With the directory moved and the differing file gone, the checkout works, although built still
  // lies there.
  std::filesystem::rename(repository_ / "photos", repository_ / "saved");
  std::filesystem::remove(repository_ / ".env");
  EXPECT_EQ(call("git_checkout_branch", {{"branch", "link"}})["success"], true);
}

// The user closes the application, and would find half of one branch and half of the other.
TEST_F(GitCommandsTest, EndWhatTheyHaveBegun) {
  // The filter makes git slow for each file that it writes. "empty" has just this attributes file,
  // so going to main writes three more at 0.3 seconds each, long enough to interrupt it in the
  // middle.
  repository_.write(".gitattributes", "* filter=slow\n");
  repository_.commit();
  repository_.git({"branch", "empty"});
  for (const char* name : {"a", "b", "c"}) repository_.write(name, name);
  repository_.commit();
  repository_.git({"checkout", "-q", "empty"});
  const std::string begun = files_ / "begun";
  // Marks that a file is being written, waits, then passes the text through. It also writes to its
  // standard error, so a git whose caller is gone still has something to say.
  repository_.git(
      {"config", "filter.slow.smudge", "echo more >&2; echo > '" + begun + "'; sleep 0.3; cat"});
  repository_.git({"config", "filter.slow.clean", "cat"});
  repository_.git({"config", "filter.slow.required", "true"});
  auto checkout = spawn([&] { call("git_checkout_branch", {{"branch", "main"}}); });
  const auto moment = std::chrono::milliseconds(10);
  while (!std::filesystem::exists(begun)) sleep_for(moment);
  // Comes while the first files are being written. The caller is told that it was cancelled, yet
  // git has to go on to the end.
  checkout.cancel();
  EXPECT_THROW(checkout.join(), TaskCancelled);
  // Nobody gets in its way meanwhile.
  auto saving = lock_tree(repository_.path(), FileLockMode::shared, "it takes too long");
  // Holding the lock means that the checkout is over. The branch is the new one and no file
  // differs from it, so it was neither stopped halfway nor taken back.
  EXPECT_EQ(repository_.git({"branch", "--show-current"}), "main");
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "");
  saving.reset();

  // The same when the window is gone altogether.
  repository_.git({"checkout", "-q", "empty"});
  std::filesystem::remove(begun);
  // Runs the disabled test below in a process of its own, which is then killed while git works.
  // Nobody is left there to wait for git.
  OtherProcess window("GitCommandsTest.DISABLED_ChecksOutMain", repository_.path());
  while (!std::filesystem::exists(begun)) sleep_for(moment);
  window.kill();
  // Has to wait for the git that was left behind. Started too early, the new branch would begin at
  // "empty" instead of main.
  call("git_create_branch", {{"branch", "next"}});
  EXPECT_EQ(repository_.git({"rev-parse", "next"}), repository_.git({"rev-parse", "main"}));
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "");
}

// Does nothing by itself; EndWhatTheyHaveBegun starts it in another process. The fixture makes a
// different repository here, so the one to work in comes as the argument and is named in the
// request.
TEST_F(GitCommandsTest, DISABLED_ChecksOutMain) {
  trust(OtherProcess::argument());
  call("git_checkout_branch", {{"branch", "main"}, {"path", OtherProcess::argument().string()}});
}

// As people write paths, and not only as git prints them.
TEST_F(GitCommandsTest, TakeEveryPathToAFile) {
  repository_.write("src/a", "1\n");
  repository_.commit();
  repository_.write("src/a", "2\n");
  // The same file by its directory, with a leading dot, with a doubled slash and as an absolute
  // path.
  for (const std::string& path : {std::string("."), std::string("./src/a"), std::string("src//a"),
                                  (repository_ / "src/a").string()}) {
    EXPECT_THAT(failure("git_get_diff", {{"filePath", path}}), HasSubstr("+2")) << path;
    call("git_add_files", {{"files", JsonArray{path}}});
    EXPECT_EQ(paths_in(call("git_get_status")["staged"]), "src/a ") << path;
    // Takes back the staging but not the text, so that the next way of writing the path finds the
    // file changed and unstaged again.
    call("git_reset_files", {{"files", JsonArray{path}}, {"staged", true}});
    EXPECT_EQ(paths_in(call("git_get_status")["staged"]), "") << path;
  }
}

// Whoever means what is staged keeps his text, however he says so.
TEST_F(GitCommandsTest, DiscardNothingForAYesOfTheWrongType) {
  repository_.write("a", "1\n");
  repository_.commit();
  repository_.write("a", "mine\n");
  // Without "staged" the command discards changes in the files. If a value of the wrong type
  // counted as false, somebody who meant the index would lose his text, so it has to be an error.
  for (const Json& staged : {Json("true"), Json(1)}) {
    EXPECT_EQ(failure("git_reset_files", {{"files", JsonArray{"a"}}, {"staged", staged}}),
              "'staged' has to be true or false");
  }
  EXPECT_EQ(read_file(repository_ / "a"), "mine\n");
}

TEST_F(GitCommandsTest, ShowTheBeginningOfAVeryLongMessage) {
  // One message of 20,000 letters. The list cuts it after 1,000 and the graph's full message after
  // 10,000, each with a mark that something is missing.
  repository_.git({"commit", "--allow-empty", "-qm", std::string(20'000, 'a')});
  const Json commits = call("git_get_commits"), graph = call("git_get_graph");
  EXPECT_EQ(commits.array()->front()["message"], std::string(1'000, 'a') + "…");
  EXPECT_EQ(graph["nodes"].array()->front()["fullMessage"], std::string(10'000, 'a') + "…");
}

TEST_F(GitCommandsTest, WorkBeforeTheFirstCommit) {
  // Git itself fails here, since HEAD names a branch that has no commit. For the panel that is an
  // empty list, and the branch still has its name.
  EXPECT_EQ(write_json(call("git_get_commits")), "[]");
  EXPECT_EQ(write_json(call("git_get_graph")),
            R"({"currentBranch":"main","maxLane":0,"nodes":[]})");
  EXPECT_EQ(call("git_get_repository")["current_branch"], "main");
  repository_.write("a", "1");
  call("git_add_files", {{"all", true}});
  // Now the file differs from what is staged, and there is no commit to reset the index to. In
  // this state git refuses a plain "rm --cached", but unstaging still has to work and leave the
  // file.
  repository_.write("a", "2");
  EXPECT_EQ(call("git_reset_files", {{"files", JsonArray{"a"}}, {"staged", true}})["success"],
            true);
  EXPECT_EQ(paths_in(call("git_get_status")["untracked"]), "a ");
  EXPECT_EQ(failure("git_add_worktree", {{"branch", "b"}, {"createBranch", true}}),
            "Cannot create a worktree before the repository has an initial commit");
}

TEST_F(GitCommandsTest, RefuseWhatGitWouldTakeForSomethingElse) {
  repository_.write("README.md", "1");
  repository_.commit();
  repository_.write("README.md", "2");
  // The change is staged before the table starts, so the check at the end can tell whether one of
  // the commands has touched the index.
  repository_.git({"add", "-A"});
  repository_.git({"remote", "add", "origin", "/no/such"});
  const std::string operand = "Invalid Git operand (options are not accepted)";
  // Each case is a text that git might read as something else: a file name for a commit, an option
  // for a revision, a pair of branches for one branch, or a remote that names a command to run.
  // Where the expected text has git's own "fatal", git was asked and refused; the others are
  // turned away before.
  const std::tuple<const char*, Json, std::string> cases[] = {
      {"git_reset_to_commit", {{"commit", "README.md"}}, "Failed to reset: fatal: "},
      {"git_reset_to_commit", {{"commit", "HEAD"}, {"mode", "Hard"}}, "Invalid reset mode: Hard"},
      {"git_get_diff", {{"commit", "README.md"}}, "Failed to get Git diff: fatal: "},
      {"git_get_diff", {{"commit", "--output=x"}}, operand},
      {"git_get_commits", {{"ref", " main"}}, operand},
      {"git_cherry_pick", {{"commitHash", "-x"}}, operand},
      {"git_checkout_branch", {{"branch", "README.md"}}, "Failed to checkout branch: fatal: "},
      {"git_create_branch", {{"branch", "@"}}, "Invalid Git branch name"},
      {"git_create_branch", {{"branch", "a..b"}}, "Invalid Git branch name"},
      {"git_push", {{"branch", "main"}}, "A Git remote name is required with a branch"},
      {"git_push", {{"remote", "ext::sh -c true"}}, "Invalid Git remote name"},
      {"git_pull", {{"remote", "origin"}, {"branch", "a:b"}}, "Invalid Git branch name"},
      {"git_commit", {{"message", " "}}, "Missing 'message' parameter"},
      {"git_add_files", {{"files", JsonArray{7}}}, "No files specified to add"},
      {"git_add_files",
       {{"files", JsonArray{"gone"}}},
       "Failed to add files: fatal: pathspec 'gone' did not match any files"},
      {"git_get_status", {{"path", " "}, {"workspaceId", " w "}}, "Workspace not found: 'w'"},
      {"git_get_status", {{"path", "/"}}, "Failed to get Git status: fatal: not a git repository"},
      {"git_remove_worktree", {{"worktreePath", "."}}, "Failed to remove worktree: fatal: "},
  };
  for (const auto& [method, params, expected] : cases) {
    EXPECT_THAT(failure(method, params), StartsWith(expected)) << method << write_json(params);
  }
  // Plain "git reset README.md" would take the name for a path and unstage the file. It is still
  // staged as before, so that hasn't happened.
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "M  README.md");
}

// Goes through the stages of a conflict: marks in the file, marks staged by hand, and a file that
// is settled. As long as marks would get into a commit, each way to stage or commit has to refuse.
TEST_F(GitCommandsTest, FinishACherryPickAfterAConflict) {
  repository_.write("a", "1\n");
  repository_.commit();
  call("git_create_branch", {{"branch", "side"}});
  repository_.write("a", "side\n");
  const std::string picked = repository_.commit();
  call("git_checkout_branch", {{"branch", "main"}});
  repository_.write("a", "main\n");
  repository_.commit();
  EXPECT_THAT(failure("git_cherry_pick", {{"commit", picked}}),
              StartsWith("Failed to cherry-pick: "));
  const Json status = call("git_get_status");
  EXPECT_EQ(write_json(status["conflicts"]), R"(["a"])");
  EXPECT_EQ(status["staged"].array()->front()["status"], "UU");
  // The marks would stay in the file, and nobody would be told.
  for (const char* path : {"a", "."}) {
    EXPECT_THAT(failure("git_reset_files", {{"files", JsonArray{path}}, {"staged", true}}),
                AllOf(HasSubstr("in conflict"), HasSubstr(": a")));
  }
  // The marks may come in with everything, with the files that git knows already, or by name. Each
  // way is looked at.
  for (const Json& all :
       {Json{{"all", true}}, Json{{"update", true}}, Json{{"files", JsonArray{"a"}}}}) {
    EXPECT_THAT(failure("git_add_files", all), HasSubstr("marks of a conflict"));
  }
  EXPECT_THAT(failure("git_commit", {{"message", "All"}, {"all", true}}),
              AllOf(HasSubstr("marks of a conflict"), HasSubstr(": a")));
  // Git takes the file with its marks without a word, and with that the conflict counts as
  // settled. So it isn't enough to ask git for files in conflict.
  repository_.git({"add", "a"});
  // Without "all" the marks would come from the index, with it from the file. Both have them here.
  for (const bool all : {false, true}) {
    EXPECT_THAT(failure("git_commit", {{"message", "Staged"}, {"all", all}}),
                HasSubstr("marks of a conflict"));
  }
  // One line of the three kinds is left, and it ends as on Windows. It still counts as a mark.
  repository_.write("a", "<<<<<<< HEAD\r\n");
  repository_.git({"add", "a"});
  EXPECT_THAT(failure("git_cherry_pick_continue"), HasSubstr("marks of a conflict"));
  repository_.write("a", "both\n");
  // This text was in no conflict, so a line that looks like a mark is its own business and mustn't
  // stop the user.
  repository_.write("merging.md", "Git writes this:\n<<<<<<< HEAD\n");  // no conflict there
  call("git_add_files", {{"files", JsonArray{"a", "merging.md"}}});
  EXPECT_EQ(call("git_cherry_pick_continue")["success"], true);
  EXPECT_EQ(call("git_get_file_content", {{"filePath", "./a"}}), "both\n");

  // What is staged doesn't matter to who commits the files as they are.
  EXPECT_THAT(failure("git_cherry_pick", {{"commit", picked}}), HasSubstr("CONFLICT"));
  repository_.git({"add", "a"});
  // The index still has the marks but the file doesn't. With "all" git commits the file, so the
  // refusal would be wrong here.
  repository_.write("a", "settled\n");
  EXPECT_EQ(call("git_commit", {{"message", "All"}, {"all", true}})["success"], true);
}

TEST_F(GitCommandsTest, SettleAConflictInATextAboutSuchMarks) {
  // Two lines of the text look like marks from the start. It can't be the mere presence of such
  // lines that tells whether a conflict is settled, since both sides had them before.
  const std::string about = "Git writes this:\n<<<<<<< HEAD\n>>>>>>> branch\n";
  repository_.write("a", about + "1\n");
  repository_.commit();
  repository_.git({"checkout", "-q", "-b", "side"});
  repository_.write("a", about + "side\n");
  const std::string picked = repository_.commit();
  repository_.git({"checkout", "-q", "main"});
  repository_.write("a", about + "main\n");
  repository_.commit();
  // Git adds its own marks to those of the text. The text with both kinds is refused; with its own
  // alone it passes.
  EXPECT_THAT(failure("git_cherry_pick", {{"commit", picked}}), HasSubstr("CONFLICT"));
  const Json file{{"files", JsonArray{"a"}}};
  EXPECT_THAT(failure("git_add_files", file), HasSubstr("marks of a conflict"));
  // Staged by hand, the file no longer counts as in conflict, and the added marks have to be
  // noticed all the same.
  repository_.git({"add", "a"});
  EXPECT_THAT(failure("git_cherry_pick_continue"), HasSubstr("marks of a conflict"));
  repository_.write("a", about + "both\n");
  call("git_add_files", file);
  EXPECT_EQ(call("git_cherry_pick_continue")["success"], true);

  // Only the other side has such a text.
  repository_.write("a", "main\n");
  repository_.commit();
  EXPECT_THAT(failure("git_cherry_pick", {{"commit", picked}}), HasSubstr("CONFLICT"));
  EXPECT_THAT(failure("git_add_files", file), HasSubstr("marks of a conflict"));
  repository_.write("a", about + "side and main\n");
  call("git_add_files", file);
  EXPECT_EQ(call("git_commit", {{"message", "Settled"}})["success"], true);
}

// Git would give the next commit of the user's to the author of what he has picked.
TEST_F(GitCommandsTest, SkipWhatBringsNothing) {
  // Git remembers a commit that it is picking until that is finished or skipped. If one that
  // brings nothing were left like that, the next commit would take over its author.
  repository_.write("a", "1\n");
  repository_.commit();
  repository_.git({"checkout", "-q", "-b", "side"});
  repository_.write("a", "side\n");
  repository_.git({"commit", "-qam", "Ann's", "--author", "Ann <ann@b.c>"});
  const std::string picked = repository_.git({"rev-parse", "HEAD"});
  repository_.git({"checkout", "-q", "main"});
  // Makes one more commit through the commands and tells whose it is. The number is static, so
  // each call writes a new text and has something to commit.
  const auto author_of_next = [&] {
    static int number = 0;
    repository_.write("own", std::to_string(++number));
    call("git_add_files", {{"files", JsonArray{"own"}}});
    EXPECT_EQ(call("git_commit", {{"message", "Mine"}})["success"], true);
    return repository_.git({"log", "-1", "--format=%an"});
  };
  // The first time the commit brings something, and its author stays the one who wrote it.
  EXPECT_EQ(call("git_cherry_pick", {{"commit", picked}})["success"], true);
  EXPECT_EQ(repository_.git({"log", "-1", "--format=%an"}), "Ann");
  const std::string named = "Skipped, since it brings nothing new: " + picked.substr(0, 7);
  // The second time its change is there already. The command succeeds and names by its short hash
  // what was skipped, and the commit after that belongs to the user.
  EXPECT_THAT(std::string(*call("git_cherry_pick", {{"commit", picked}})["output"].text()),
              HasSubstr(named));
  EXPECT_EQ(author_of_next(), "Ada");

  // The same for a conflict that the user settles by leaving all as it is, however he goes on.
  repository_.write("a", "ours\n");
  repository_.git({"commit", "-qam", "Ours"});
  // After the conflict is settled in favour of what was there, nothing is left of the picked
  // commit. Either the user continues, which skips it, or he goes straight on to a commit of his
  // own.
  for (const bool continues : {true, false}) {
    EXPECT_THAT(failure("git_cherry_pick", {{"commit", picked}}), HasSubstr("CONFLICT"));
    repository_.write("a", "ours\n");
    call("git_add_files", {{"files", JsonArray{"a"}}});
    if (continues) {
      EXPECT_THAT(std::string(*call("git_cherry_pick_continue")["output"].text()),
                  HasSubstr(named));
    }
    EXPECT_EQ(author_of_next(), "Ada");
  }
}

// It would be on no branch when the bisect has ended.
TEST_F(GitCommandsTest, CommitNothingDuringABisect) {
  for (const char* text : {"1", "2", "3"}) {
    repository_.write("a", text);
    repository_.commit();
  }
  // Marks the newest commit as bad and the first as good, so git checks out the one between them,
  // on no branch.
  repository_.git({"bisect", "start", "HEAD", "HEAD~2"});
  repository_.write("b", "1");
  call("git_add_files", {{"files", JsonArray{"b"}}});
  const std::string why = "A bisect is under way";
  // Three commands that would make or move commits; each is refused for the same reason.
  EXPECT_THAT(failure("git_commit", {{"message", "Lost"}}), StartsWith(why));
  EXPECT_THAT(failure("git_cherry_pick", {{"commit", "main"}}), StartsWith(why));
  EXPECT_THAT(failure("git_pull"), StartsWith(why));
  // Returns to main with b still staged, so the same kind of commit succeeds and its message is
  // found on the branch.
  repository_.git({"bisect", "reset"});
  EXPECT_EQ(call("git_commit", {{"message", "Kept"}})["success"], true);
  EXPECT_EQ(repository_.git({"log", "-1", "--format=%s", "main"}), "Kept");
}

// `ssh` tries empty passwords in place of those that nobody gives it, and servers lock such users
// out.
TEST_F(GitCommandsTest, LetSshAskOnlyWhereSomebodyAnswers) {
  repository_.commit();
  // The push fails in any case. What counts is how ssh was started, and git's trace has its
  // arguments.
  repository_.git({"remote", "add", "origin", "ssh://127.0.0.1:1/x"});
  const std::string trace = files_ / "trace";
  ::setenv("GIT_TRACE", trace.c_str(), 1);
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) ::unsetenv(name);
  // The first program doesn't exist, so nobody could answer a question for a password; the second
  // does exist.
  for (const char* program : {"/no/such", "/bin/true"}) {
    ::setenv("SSH_ASKPASS", program, 1);
    ::setenv("SSH_ASKPASS_REQUIRE", "force", 1);
    // Git appends to its trace, so without this the second round would still find the arguments of
    // the first.
    std::filesystem::remove(trace);
    failure("git_push", {{"remote", "origin"}, {"branch", "main"}});
    const std::string ran = read_file(trace).value_or("");
    EXPECT_THAT(ran, HasSubstr("StrictHostKeyChecking"));
    // Passwords are switched off just where the program is missing. With one that exists they have
    // to stay possible, or users who log in that way couldn't push.
    EXPECT_EQ(ran.find("PasswordAuthentication=no") != ran.npos,
              program == std::string("/no/such"));
  }
  // The environment belongs to the whole process, so the tests that follow would be traced as
  // well.
  for (const char* name : {"GIT_TRACE", "SSH_ASKPASS", "SSH_ASKPASS_REQUIRE"}) ::unsetenv(name);
}

// Who has put a project under git with all that is in it may not know of the keys.
TEST_F(GitCommandsTest, PushKeysOnlyOnceTheUserHasHeardOfThem) {
  // Cloned before the first commit, so the remote is empty. It is taken off the list again to see
  // first that a push without a destination gets git's own message.
  const std::string remote = new_remote();
  repository_.git({"remote", "remove", "origin"});
  for (const char* file : {".env", "page.html"}) repository_.write(file, "x\n");
  repository_.commit();
  EXPECT_THAT(failure("git_push"), HasSubstr("No configured push destination"));
  repository_.git({"remote", "add", "origin", remote});
  const Json to_origin = {{"remote", "origin"}, {"branch", "main"}};
  EXPECT_THAT(failure("git_push", to_origin), HasSubstr("it publishes .env, which may hold keys"));
  // Who takes that for done with one more commit hears that it isn't.
  repository_.git({"rm", "-q", "--cached", ".env"});
  repository_.git({"commit", "-qm", "Without the keys"});
  EXPECT_THAT(failure("git_push", to_origin), HasSubstr("since earlier commits have them"));
  EXPECT_EQ(repository_.git({"ls-remote", remote}), "");
  // The same request once more, after he has been told. It goes through, and the later push
  // doesn't bring the matter up again.
  EXPECT_EQ(call("git_push", to_origin)["success"], true);
  repository_.write("page.html", "2\n");
  repository_.commit();
  EXPECT_EQ(call("git_push")["success"], true);
}

TEST_F(GitCommandsTest, PushNothingOverWhatTheUserHasNotSeen) {
  repository_.write("a", "");
  repository_.commit();
  const std::string remote = new_remote();
  repository_.git({"fetch", "-q", "origin"});
  const TestRepository other;
  other.git({"pull", "-q", remote, "main"});
  const std::string theirs = other.commit();
  other.git({"push", "-q", remote, "main"});
  // Replaces the newest commit, so that main can't be pushed without force. "--allow-empty" is
  // needed when the replaced commit changes no file, as the colleague's doesn't.
  const auto amend = [&] {
    repository_.git({"commit", "-q", "--amend", "--allow-empty", "-m", "x"});
  };
  const auto on_remote = [&] { return repository_.git({"-C", remote, "rev-parse", "main"}); };
  const Json forced = {{"remote", "origin"}, {"branch", "main"}, {"force", true}};
  amend();
  // The remote has moved since the last fetch, so to force the push would throw away a commit that
  // was never seen here.
  EXPECT_THAT(failure("git_push", forced), HasSubstr("Others have pushed there"));
  // An agent or an editor may have fetched it behind his back.
  repository_.git({"fetch", "-q", "origin"});
  // After the fetch origin/main agrees with the remote, and a check of those two alone would let
  // the push through. But main has never had that commit, so it still has to be refused.
  EXPECT_THAT(failure("git_push", forced), HasSubstr("[rejected]"));
  EXPECT_EQ(on_remote(), theirs);
  // Now main itself has been at the other commit, and the amend replaces it knowingly. Forcing is
  // right here.
  repository_.git({"reset", "-q", "--hard", "origin/main"});
  amend();
  EXPECT_EQ(call("git_push", forced)["success"], true);
  EXPECT_EQ(on_remote(), repository_.git({"rev-parse", "main"}));

  // Most hooks say on their standard output what they miss.
  const auto hook = repository_ / ".git/hooks/pre-push";
  repository_.write(hook, "#!/bin/sh\necho 'Sign it first'\nexit 1\n");
  std::filesystem::permissions(hook, std::filesystem::perms::owner_all);
  // Makes something to push again, so that the hook is reached. Its words go to standard output
  // and still have to be in the failure.
  amend();
  EXPECT_THAT(failure("git_push", forced), HasSubstr("Sign it first"));
}

// Whoever stages many files and commits them doesn't wait for each answer.
TEST_F(GitCommandsTest, ChangeTheIndexAsTheRequestsCame) {
  repository_.commit();
  std::vector<Task<Reply>> answers;
  // line_up() is called here, in the order of the requests, and the turn goes into the task with
  // the request. The tasks may start in any order; the turns decide. The lambda is mutable because
  // the turn is moved out of it.
  const auto send = [&](const std::string& method, Json params) {
    params.set("path", repository_.path().native());
    auto turn = router_.line_up(method, params);
    answers.push_back(spawn([this, method, params, turn = std::move(turn)]() mutable {
      return router_.dispatch(method, params, events_, std::move(turn));
    }));
  };
  for (const char* name : {"a", "b", "c", "d", "e", "f", "g", "h"}) {
    repository_.write(name, name);
    send("git_add_files", {{"files", JsonArray{name}}});
  }
  // Comes last, so all eight files have to be staged before it. Had the commit overtaken one of
  // them, the file would show in the status.
  send("git_commit", {{"message", "All"}});
  for (Task<Reply>& answer : answers) EXPECT_TRUE(std::holds_alternative<Json>(answer.join()));
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "");
}

TEST_F(GitCommandsTest, ReplaceNoFilesWhileSomebodySavesOne) {
  repository_.write("a", "a");
  repository_.commit();
  repository_.git({"branch", "other"});
  repository_.git({"worktree", "add", "-q", files_ / "tree"});
  // In another working tree nobody is in the way.
  const auto elsewhere = lock_tree(files_ / "tree", FileLockMode::exclusive, "");
  // Given the path of a file, the lock is that of the working tree around it. Whoever saves holds
  // it shared, and the checkout waits for it.
  auto saving = lock_tree(repository_ / "a", FileLockMode::shared, "");
  ASSERT_TRUE(elsewhere && saving);
  auto checkout = spawn([&] { return call("git_checkout_branch", {{"branch", "other"}}); });
  // Time enough for a checkout that doesn't wait to have happened.
  sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(repository_.git({"branch", "--show-current"}), "main");
  saving.reset();
  EXPECT_EQ(checkout.join()["success"], true);
  EXPECT_EQ(repository_.git({"branch", "--show-current"}), "other");

  // A pull lets people save until all has come from the server.
  const std::string remote = new_remote();
  const TestRepository colleague;
  colleague.git({"pull", "-q", remote, "other"});
  colleague.write("theirs", "1");
  const std::string theirs = colleague.commit();
  colleague.git({"push", "-q", remote, "HEAD:other"});
  repository_.write("ours", "1");
  const std::string ours = repository_.commit();
  // Held before the pull starts, so what the pull does until this is given back has been done
  // while somebody saves.
  saving = lock_tree(repository_ / "a", FileLockMode::shared, "");
  auto pull = spawn([&] {
    return call("git_pull", {{"remote", "origin"}, {"branch", "other"}, {"rebase", true}});
  });
  const Deadline late = after(std::chrono::seconds(8));
  // The commit shows among the remote branches as soon as the fetch is done. That it gets there at
  // all shows that fetching doesn't wait for the lock; the deadline ends the wait if it does.
  while (repository_.git({"for-each-ref", "--format=%(objectname)", "refs/remotes"}) != theirs &&
         Clock::now() < late) {
    sleep_for(std::chrono::milliseconds(10));
  }
  sleep_for(std::chrono::milliseconds(300));
  // The fetch is over, but the branch hasn't moved, so the second half of the pull is waiting.
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), ours);
  saving.reset();
  EXPECT_EQ(pull.join()["success"], true);
  // The rebase has put our commit on top of the colleague's.
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD~"}), theirs);
}

TEST_F(GitCommandsTest, PullAsGitIsSetToDo) {
  repository_.write("a", "1\n");
  repository_.commit();
  repository_.git({"branch", "other"});
  const std::string remote = files_ / "remote";
  repository_.git({"clone", "-q", "--bare", ".", remote});
  repository_.git({"remote", "add", "origin", "ssh://server" + remote});
  // Writes the program that git starts as ssh. Its last argument is the command for the server;
  // the empty loop leaves that in `last`, and the script runs it on this machine. What is passed
  // as `meanwhile` happens first, while git waits for the server.
  const auto server = [&](const std::string& meanwhile) {
    repository_.write(files_ / "ssh",
                      "#!/bin/sh\n" + meanwhile + "\nfor last; do :; done\nexec sh -c \"$last\"\n");
  };
  server("");
  std::filesystem::permissions(files_ / "ssh", std::filesystem::perms::owner_all);
  repository_.git({"config", "core.sshCommand", files_ / "ssh"});
  const TestRepository colleague;
  colleague.git({"pull", "-q", remote, "main"});
  colleague.write("theirs", "1");
  const std::string theirs = colleague.commit();
  colleague.git({"push", "-q", remote, "main"});
  repository_.git({"fetch", "-q"});
  repository_.git({"branch", "-q", "-u", "origin/main"});
  // Each way to the server may be a touch of a security key.
  server("echo >>" + (files_ / "asked").native());
  for (const Json& how : {Json(JsonObject()), Json{{"remote", "origin"}, {"branch", "main"}}}) {
    call("git_pull", how);
    EXPECT_EQ(repository_.git({"rev-parse", "HEAD"}), theirs);
    // Goes back by one commit, so that the second pull has the same to bring as the first.
    repository_.git({"reset", "-q", "--hard", "HEAD~"});
  }
  // Each connection appends one line end, which is one byte. Two pulls give two bytes, so each
  // pull has asked the server once, not once to fetch and again to merge.
  EXPECT_EQ(std::filesystem::file_size(files_ / "asked"), 2);
  server("");
  repository_.write("ours", "1");
  // Both sides now have a commit of their own, so a pull can't just move the branch forward.
  const std::string ours = repository_.commit();

  // Neither the request nor git's settings say how to join the two, so the pull fails. The answer
  // explains it in the panel's words and leaves out git's hints about its command line.
  EXPECT_THAT(failure("git_pull"), AllOf(HasSubstr("both you and the remote have new commits"),
                                         Not(HasSubstr("hint:"))));
  repository_.git({"config", "pull.rebase", "true"});
  repository_.git({"config", "rebase.autoStash", "true"});
  // A change that isn't committed would stop a rebase. With the setting above git puts it aside
  // and brings it back afterwards, which the status shows.
  repository_.write("a", "2\n");
  EXPECT_EQ(call("git_pull")["success"], true);
  EXPECT_EQ(repository_.git({"rev-parse", "HEAD~"}), theirs);
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "M a");
  // Undoes the rebase, and the change to a along with it.
  repository_.git({"reset", "-q", "--hard", ours});
  // The request wins over the setting again and makes a merge. Our commit is its first parent and
  // the colleague's the second, as in a pull by git itself.
  call("git_pull", {{"rebase", false}});
  EXPECT_EQ(repository_.git({"log", "-1", "--format=%s %P"}),
            "Merge branch 'main' of ssh://server" + remote + " " + ours + " " + theirs);

  // Who goes to another branch while the server takes its time doesn't get there what was meant for
  // the first.
  server("git -C " + repository_.path().native() + " checkout -q other");
  EXPECT_THAT(failure("git_pull"), HasSubstr("another branch was checked out"));
  // main is at the merge, main~ at our commit and main~2 at the first commit. That is where
  // "other" has been since it was made, so nothing has landed on it.
  EXPECT_EQ(repository_.git({"rev-parse", "other"}), repository_.git({"rev-parse", "main~2"}));
}

// Whatever way the repository is named. Else the commit would land on the other branch.
TEST_F(GitCommandsTest, ChangeTheBranchWhenACommitHasEnded) {
  for (const char* file : {"below/a", "b"}) repository_.write(file, "1");
  repository_.commit();
  repository_.git({"branch", "other"});
  repository_.write("below/a", "2");
  // Holds the commit open until the test creates .git/go, so the checkout can be sent while it is
  // surely under way.
  repository_.write(".git/hooks/pre-commit",
                    "#!/bin/sh\ntouch .git/begun\nuntil [ -e .git/go ]; do sleep 0.01; done\n");
  std::filesystem::permissions(repository_ / ".git/hooks/pre-commit",
                               std::filesystem::perms::owner_all);
  // A link from elsewhere to a directory below the top. A lock that went by the path as written
  // would take this for another repository.
  std::filesystem::create_directory_symlink(repository_ / "below", files_ / "link");
  const Json all = {{"message", "For main"}, {"all", true}};
  auto commit = spawn([&] { return call("git_commit", all); });
  while (!std::filesystem::exists(repository_ / ".git/begun"))
    sleep_for(std::chrono::milliseconds(1));
  auto checkout = spawn([&] {
    return call("git_checkout_branch", {{"path", (files_ / "link").string()}, {"branch", "other"}});
  });
  // The checkout has had time to run and hasn't: the commit is still open and main still checked
  // out.
  sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(repository_.git({"branch", "--show-current"}), "main");
  repository_.write(".git/go", "");
  EXPECT_EQ(commit.join()["success"], true);
  EXPECT_EQ(checkout.join()["success"], true);
  EXPECT_EQ(repository_.git({"log", "-1", "--format=%s", "main"}), "For main");
  EXPECT_EQ(repository_.git({"branch", "--show-current"}), "other");
}

TEST_F(GitCommandsTest, KeepWorktreesOutOfTheRepository) {
  repository_.write("a", "1");
  const std::string commit = repository_.commit();
  const Json made = call("git_add_worktree", {{"branch", "side"}, {"createBranch", true}});
  EXPECT_EQ(made["head"], commit);
  // With "createBranch" the branch must be new, without it there must be one. The two mistakes
  // have messages of their own.
  EXPECT_EQ(failure("git_add_worktree", {{"branch", "side"}, {"createBranch", true}}),
            "Worktree branch already exists");
  EXPECT_EQ(failure("git_add_worktree", {{"branch", "none"}}), "Worktree branch does not exist");
  // The new working tree lies in .worktrees inside of this one, and git's status still has nothing
  // to say about it.
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "");
  // A locked working tree has to be marked in the list. It is unlocked again further down, as git
  // won't remove a locked one without more force.
  repository_.git({"worktree", "lock", "--reason", "in use", std::string(*made["path"].text())});
  const Json all = call("git_list_worktrees");
  ASSERT_EQ(all.array()->size(), 2u);
  EXPECT_EQ(all.array()->front()["isMain"], true);
  EXPECT_EQ(all.array()->back()["branch"], "side");
  EXPECT_EQ(all.array()->back()["isLocked"], true);
  repository_.git({"worktree", "unlock", std::string(*made["path"].text())});
  EXPECT_EQ(call("git_remove_worktree", {{"worktreePath", made["path"]}})["success"], true);

  // What is checked out may hold a link that leads elsewhere.
  std::filesystem::remove(repository_ / ".worktrees");
  std::filesystem::create_directory_symlink(files_.path(), repository_ / ".worktrees");
  EXPECT_THAT(failure("git_add_worktree", {{"branch", "side"}}),
              StartsWith("Invalid worktree directory: "));
}

TEST_F(GitCommandsTest, RemoveNoWorktreeWithSomethingParked) {
  repository_.write("file", "1\n");
  repository_.commit();
  const std::filesystem::path tree = files_ / "tree";
  repository_.git({"worktree", "add", "-q", tree});
  // From here on what is stashed in this tree counts as its own, and would be gone with it.
  set_apart(tree);
  std::ofstream(tree / "file") << "parked\n";
  repository_.git({"-C", tree, "stash"});
  EXPECT_THAT(failure("git_remove_worktree", {{"worktreePath", tree.native()}}),
              HasSubstr("would be lost"));
  // The refusal has left it where it was.
  EXPECT_EQ(count_parked(tree), 1u);
  // With "force" the user has decided, and the tree goes with what is parked in it.
  const Json forced = {{"worktreePath", tree.native()}, {"force", true}};
  EXPECT_EQ(call("git_remove_worktree", forced)["success"], true);
  EXPECT_FALSE(std::filesystem::exists(tree));
}

// Git refuses to remove a working tree with submodules, whatever is in them. The panel removes it
// when nothing would be lost, so the test puts something to lose into the submodule in one way
// after another.
TEST_F(GitCommandsTest, RemoveACleanWorktreeWithASubmodule) {
  const TestRepository part;
  part.write("file", "1\n");
  part.write(".gitignore", ".env\n");
  part.commit();
  repository_.add_submodule(part, "part");
  repository_.commit();
  const std::string tree = files_ / "tree", inner = tree + "/part";
  const auto remove = [&] { return failure("git_remove_worktree", {{"worktreePath", tree}}); };
  // Git doesn't clone submodules from a local path unless it is told that this is allowed. The
  // submodule ends up at a commit and on no branch.
  const auto make = [&] {
    repository_.git({"worktree", "add", "-q", "--detach", tree});
    repository_.git(
        {"-C", tree, "-c", "protocol.file.allow=always", "submodule", "update", "-q", "--init"});
  };
  make();
  std::ofstream(inner + "/file") << "2\n";
  EXPECT_THAT(remove(), HasSubstr("submodules"));
  // Commits the change, steps back to the commit before and leaves a branch at the new one;
  // HEAD@{1} is where HEAD was before that step. The files are clean now, but a commit that no
  // remote has would be lost.
  repository_.git({"-C", inner, "commit", "-qam", "On no remote"});
  repository_.git({"-C", inner, "checkout", "-q", "HEAD~"});
  repository_.git({"-C", inner, "branch", "kept", "HEAD@{1}"});
  EXPECT_THAT(remove(), HasSubstr("submodules"));
  // Without the branch nothing but git's own log of past positions leads to that commit, and this
  // no longer stands in the way. What does so next is an ignored file, which the status wouldn't
  // show.
  repository_.git({"-C", inner, "branch", "-D", "kept"});
  std::ofstream(inner + "/.env") << "KEY=1\n";
  EXPECT_THAT(remove(), HasSubstr("submodules"));
  std::filesystem::remove(inner + "/.env");
  EXPECT_EQ(call("git_remove_worktree", {{"worktreePath", tree}})["success"], true);
  EXPECT_FALSE(std::filesystem::exists(tree));
}

TEST_F(GitCommandsTest, CommitNothingIntoARebaseThatSomebodyHasLeft) {
  for (const char* text : {"1\n", "2\n", "3\n"}) {
    repository_.write("a", text);
    repository_.commit();
  }
  // Starts a rebase of the last two commits. Git runs the given command on the list of steps,
  // where a user would edit it.
  const auto rebase = [&](const char* todo) {
    ::setenv("GIT_SEQUENCE_EDITOR", todo, 1);
    repository_.git({"rebase", "-i", "HEAD~2"});
    ::unsetenv("GIT_SEQUENCE_EDITOR");
  };
  const Json mine = {{"message", "Mine"}};
  // Puts "break" before the first step, so the rebase stops between commits and HEAD is on no
  // branch. A commit made now would become part of somebody's unfinished rebase.
  rebase("sed -i 1ibreak");
  repository_.write("b", "1");
  call("git_add_files", {{"files", JsonArray{"b"}}});
  for (const auto& [command, how] :
       {std::pair("git_commit", mine), std::pair("git_cherry_pick", Json{{"commit", "main"}})}) {
    // To end it would cost him the conflicts that he has settled.
    EXPECT_THAT(failure(command, how), HasSubstr("git rebase --continue"));
  }
  repository_.git({"rebase", "--abort"});
  // Turns the first "pick" into "edit": git applies that commit and stops for the user to work on
  // it. A commit is what this stop is for.
  rebase("sed -i 1s/pick/edit/");
  repository_.write("c", "1");
  call("git_add_files", {{"files", JsonArray{"c"}}});
  EXPECT_EQ(call("git_commit", mine)["success"], true) << "the user has stopped it for that";
}

TEST_F(GitCommandsTest, ListTheWorkingTreeOfASubmodule) {
  const TestRepository part;
  part.write("file", "");
  part.commit();
  repository_.add_submodule(part, "part");
  // A submodule's git directory lies in .git/modules of the repository around it. The list has to
  // give the folder with the files, whether it is asked from there or from a working tree linked
  // to it.
  const std::string path = repository_ / "part";
  const Json all = call("git_list_worktrees", {{"path", path}});
  EXPECT_EQ(all.array()->front()["path"], path);
  const std::string tree = repository_ / "tree";
  repository_.git({"-C", path, "worktree", "add", "-q", "--detach", tree});
  EXPECT_EQ(call("git_list_worktrees", {{"path", tree}}).array()->front()["path"], path);
}

// Its hooks would run here, and may be a stranger's.
TEST_F(GitCommandsTest, AskOnceBeforeAPushToAFolder) {
  const std::string server = files_ / "server.git", ran = files_ / "ran", clone = files_ / "clone";
  repository_.git({"init", "-q", "-b", "main", "--bare", server});
  repository_.git({"remote", "add", "origin", server});
  repository_.commit();
  const Json main = {{"remote", "origin"}, {"branch", "main"}};
  // The folder has no hook that would run, so there is nothing to ask about, although nobody has
  // said yes to it.
  EXPECT_EQ(call("git_push", main)["success"], true);
  repository_.git({"clone", "-q", server, clone});
  repository_.git({"-C", clone, "commit", "-q", "--allow-empty", "-m", "Mine"});
  EXPECT_EQ(call("git_push", {{"path", clone}})["success"], true) << "nothing would run there";
  // Runs after a push has been received, and thus on this machine when the server is a folder
  // here.
  std::ofstream(server + "/hooks/post-receive") << "#!/bin/sh\ntouch " << ran << '\n';
  ::chmod((server + "/hooks/post-receive").c_str(), 0700);
  // Git takes a file that leads there for the folder.
  std::ofstream(clone + "/file") << "gitdir: " << server;
  Json from_clone = main;
  from_clone.set("path", clone);
  // The folder as an address, through a file in the clone that points there, and as a plain path.
  // Each has to be recognised. The question names the clone, since that is where the user works,
  // and the last round leaves the plain path set.
  for (const std::string& name : {"file://localhost" + server, std::string("file"), server}) {
    repository_.git({"-C", clone, "remote", "set-url", "origin", name});
    EXPECT_EQ(failure("git_push", from_clone), "git_repository_untrusted: " + clone);
  }
  // Asked of a pull, the folder is only read and this hook has no part in it, so it works before
  // the yes.
  EXPECT_EQ(call("git_pull", from_clone)["success"], true);
  trust(clone);
  EXPECT_FALSE(std::filesystem::exists(ran));
  // Without a new commit the push would change nothing on the server and the hook wouldn't run.
  repository_.git({"-C", clone, "commit", "-q", "--allow-empty", "-m", "More"});
  EXPECT_EQ(call("git_push", from_clone)["success"], true);
  EXPECT_TRUE(std::filesystem::exists(ran));
}

TEST_F(GitCommandsTest, TrustARepositoryOfSomebodyElse) {
  // Git's global settings are led to a file in the temporary directory, since the yes is written
  // there and mustn't get into those of whoever runs the tests. The second variable makes git act
  // as if the repository belonged to another user.
  const std::string settings = files_ / "gitconfig";
  const std::string bare = files_ / "bare.git";
  repository_.git({"init", "-q", "--bare", bare});
  ::setenv("GIT_CONFIG_GLOBAL", settings.c_str(), 1);
  ::setenv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1", 1);
  const std::string path = repository_.path();
  EXPECT_EQ(failure("git_get_status"), "git_repository_untrusted: " + path);
  // This answer doesn't need trust, so the panel can tell a repository that it may not open from a
  // folder that is none.
  EXPECT_EQ(call("git_is_repository"), true);
  const Json report = call("git_get_repository_trust");
  EXPECT_EQ(report["state"], "trust_required");
  // Here git itself refuses, so the report has a command that would help, unlike the one for a
  // copy with a hook.
  EXPECT_EQ(report["manualCommand"], "git config --global --add safe.directory " + path);
  const Json outcome = call("git_trust_repository");
  EXPECT_EQ(outcome["state"], "trusted");
  EXPECT_EQ(write_json(outcome["addedEntries"]), "[\"" + path + "\"]");
  // Asked again, it reports that there was nothing to do.
  EXPECT_EQ(call("git_trust_repository")["alreadyTrusted"], true);
  EXPECT_EQ(call("git_get_status")["current_branch"], "main");
  // A bare repository has no working tree and can be trusted all the same. Its name comes from the
  // folder, also when the path ends with a slash.
  EXPECT_EQ(call("git_trust_repository", {{"path", bare}})["state"], "trusted");
  EXPECT_EQ(call("git_get_repository", {{"path", bare + "/"}})["name"], "bare.git");
  ::unsetenv("GIT_TEST_ASSUME_DIFFERENT_OWNER");
  ::unsetenv("GIT_CONFIG_GLOBAL");
  EXPECT_EQ(failure("git_trust_repository", {{"path", "/no/such"}}), "Path does not exist");
}

TEST(ReadStatus, KnowsWhereABranchStands) {
  // The first line of git's short status, with the branch and the counts to be read from it. A
  // count that isn't named is 0, as is everything when the remote's branch is gone; a slash
  // belongs to the name. Without a branch it is "HEAD".
  const std::tuple<const char*, const char*, int, int> cases[] = {
      {"## main...origin/main [ahead 2, behind 1]", "main", 2, 1},
      {"## a/b...origin/a/b [behind 3]", "a/b", 0, 3},
      {"## main...origin/main [gone]", "main", 0, 0},
      {"## No commits yet on trunk", "trunk", 0, 0},
      {"## HEAD (no branch)", "HEAD", 0, 0},
  };
  for (const auto& [header, branch, ahead, behind] : cases) {
    const Json status = read_status(header);
    EXPECT_EQ(status["current_branch"], branch);
    EXPECT_EQ(status["ahead"], ahead) << header;
    EXPECT_EQ(status["behind"], behind) << header;
  }
}

// Each commit with its parents, the newest first: "C:B B:A A:".
TEST(CommitGraph, GivesEachLineALane) {
  // What is expected is the lane of each commit, with the lanes that end there in brackets. In
  // "B:P A:P P:O O:" B opens lane 0 and keeps it for its parent P, A needs lane 1 for the same
  // parent, and at P lane 1 joins: "0 1 0(1) 0". In the last case X has no parent and ends lane 1,
  // so E can take it again.
  const std::tuple<const char*, const char*> cases[] = {
      {"C:B B:A A:", "0 0 0 "},
      {"B:P A:P P:O O:", "0 1 0(1) 0 "},
      // A lane is used again when its line has ended with a first commit.
      {"D: C: B:A A:", "0 0 0 0 "},
      {"C:A D:X X: E:A A:", "0 1 1 1 0(1) "},
  };
  for (const auto& [commits, expected] : cases) {
    std::vector<GraphNode> nodes;
    // Reads one commit per round: its letter, then past the colon its parents up to a space. The
    // step skips that space and stays put at the end of the text, which ends the loop.
    for (const char* at = commits; *at; at += *at == ' ') {
      nodes.push_back({.hash = std::string(1, *at)});
      for (at += 2; *at && *at != ' '; ++at) nodes.back().parents.emplace_back(1, *at);
    }
    // allocate_lanes() gets both directions, so the children are worked out here from the parents,
    // in the order of the list.
    for (GraphNode& node : nodes) {
      for (const GraphNode& other : nodes) {
        if (std::ranges::count(other.parents, node.hash)) node.children.push_back(other.hash);
      }
    }
    allocate_lanes(nodes);
    std::string lanes;
    for (const GraphNode& node : nodes) {
      lanes += std::to_string(node.lane);
      for (const auto lane : node.forking_lanes) lanes += "(" + std::to_string(lane) + ")";
      lanes += " ";
    }
    EXPECT_EQ(lanes, expected) << commits;
  }
}

// Whoever has made the changes may have written that they are no text.
TEST_F(GitCommandsTest, HideNothingFromAReview) {
  // With "-diff" git would just say that binary files differ. The text has to be shown here, both
  // from the top and from the directory where the attribute is set.
  repository_.write("below/.gitattributes", "* -diff\n");
  repository_.write("below/code", "a\n");
  repository_.git({"add", "below"});
  for (const char* path : {"", "below"}) {
    const Json whole = {
        {"path", (repository_ / path).string()}, {"staged", true}, {"reviewSafe", true}};
    EXPECT_THAT(failure("git_get_diff", whole), HasSubstr("+++ b/below/code\n@@ -0,0 +1 @@\n+a\n"));
  }
}

// But for filters, without which git can't tell what has changed.
TEST_F(GitCommandsTest, StartsNothingThatTheRepositoryNamesToLook) {
  repository_.write("file", "a\n");
  repository_.write(".gitattributes", "file diff=x\n");
  repository_.write("touched", "");
  repository_.commit();
  repository_.write("file", "b\n");
  const std::string ran = files_ / "ran";
  // Four settings with which a repository can have git start a program while it compares or looks
  // for changes. Each would leave the file `ran`.
  for (const char* setting :
       {"diff.x.textconv", "diff.x.command", "diff.external", "core.fsmonitor"}) {
    repository_.git({"config", setting, "touch '" + ran + "'; cat"});
  }
  // The time differs from what git's index has while the content is the same. So git has to look
  // at the content, and the file mustn't be listed as changed.
  std::filesystem::last_write_time(repository_ / "touched", std::filesystem::file_time_type());
  EXPECT_EQ(paths_in(call("git_get_changed_files")), "file ");
  // Shows the real lines, and not what one of the programs would have made of them.
  EXPECT_THAT(failure("git_get_diff"), HasSubstr("-a\n+b\n"));
  EXPECT_EQ(paths_in(call("git_get_status")["unstaged"]), "file ");
  EXPECT_FALSE(std::filesystem::exists(ran));
}

}  // namespace
}  // namespace brask
