/*
 * Drives the worktree commands through a real Router, against a git repository that is made anew
 * for each test. The stores and the managed trees lie in a temporary directory beside it. Commands
 * mostly go through the fixture's `call`, which adds the project's path and folds a failure into a
 * JSON string, so answers and failures can be compared alike. Where a command alone can't show the
 * effect, tests run git by hand, ask ManagedWorktrees directly, or play a chat's turn with the
 * extensions that tell it of left work and switched branches.
 */
#include "changes/worktrees/worktree_commands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "base/async/parallel.h"
#include "base/files/hanging_drive.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/git/moved_trees.h"
#include "base/git/test_repository.h"
#include "base/text/joined.h"
#include "changes/worktrees/left_work.h"
#include "changes/worktrees/project_git.h"
#include "changes/worktrees/switched_branch.h"
#include "models/engine_settings.h"
#include "workspaces/catalog/project.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::HasSubstr;

// Lets go of all sessions but one.
struct RunningTurn : SessionHold {
  // Empty at first, so that every session a test uses can be held. Once a test puts an id here,
  // holding that one gives null, which the commands report as worktree_in_use.
  std::string session;
  std::unique_ptr<Held> try_hold(const std::string& id) override {
    return id == session ? nullptr : std::make_unique<Held>();
  }
};

class WorktreeCommandsTest : public testing::Test {
 protected:
  WorktreeCommandsTest() {
    add_worktree_commands(router_, worktrees_, sessions_, routing_, turns_);
  }

  // The answer, or what a failure says: "code: message".
  Json call(const std::string& method, Json params = JsonObject()) {
    // Failures come as a JSON string, not as an object. A test that expects members can therefore
    // print the whole answer to see what went wrong.
    params.set("projectWorkspacePath", repository_.path().native());
    const Reply reply = router_.dispatch(method, std::move(params), events_);
    const auto* error = std::get_if<RpcError>(&reply);
    if (!error) return std::get<Json>(reply);
    // The message of the RPC error is itself JSON with `code` and `message`, hence the second
    // parse.
    const Json failure = parse_json(error->message);
    return std::string(*failure["code"].text()) + ": " + std::string(*failure["message"].text());
  }
  std::string path_of(const Json& answer) const { return std::string(*answer["path"].text()); }
  std::string git_in(const std::string& worktree, std::vector<std::string> arguments) {
    // Goes before the subcommand, as git takes -C only there.
    arguments.insert(arguments.begin(), {"-C", worktree});
    return repository_.git(std::move(arguments));
  }

  // The project's own hooks run once the user has said yes to them, which he hasn't to a copy.
  void forget_yes() {
    // cp -a keeps contents, modes and times, so the repository is the same in all but one thing:
    // its .git is a newly made directory.
    run({.program = "sh",
         .arguments = {"-c", "cp -a .git copy; rm -r .git; mv copy .git"},
         .directory = repository_.path()});
  }

  // The order of these members matters. Each is built from those above it, and the router comes
  // after all that its handlers refer to, so it is destroyed before them.
  const TemporaryDirectory files_;
  const WorkspaceStore workspaces_{StorageRoots::from_user_root(files_ / "user")};
  const WorkspaceExtState remote_{files_ / "remote.json"};
  const FileRouting routing_{workspaces_, remote_};
  SessionStore sessions_{workspaces_};
  ManagedWorktrees worktrees_{files_ / "worktrees"};
  RunningTurn turns_;
  const EventBus events_{64};
  Router router_;
  const TestRepository repository_;
};

TEST_F(WorktreeCommandsTest, MakeManyAtOnce) {
  // A repository without a commit has nothing that a worktree could start from.
  EXPECT_THAT(std::string(*call("worktree_create").text()), testing::StartsWith("unborn_repo: "));
  repository_.write("a", "1");
  repository_.commit();
  constexpr int kCount = 10;
  // All ask for the same slug at the same time, so any race for a free path or branch name would
  // show as a duplicate or a failure.
  in_parallel(kCount, [&] { call("worktree_create", {{"taskSlug", " Add OAuth/SSO login!! "}}); });
  std::set<std::string> paths, branches;
  const Json all = call("worktree_list");
  for (const Json& worktree : *all.array()) {
    EXPECT_EQ(worktree["dirty"], false);
    // The project's own tree is listed too and would make it eleven.
    if (worktree["isMain"] == true) continue;
    paths.insert(path_of(worktree));
    branches.insert(std::string(*worktree["branch"].text()));
    EXPECT_EQ(read_file(path_of(worktree) + "/a"), "1");
  }
  EXPECT_EQ(paths.size(), kCount);
  EXPECT_EQ(branches.size(), kCount);
  // The slug is put in lower case, each run of other characters becomes one hyphen, and none stay
  // at the ends. The first tree gets the plain name, later ones a number, so the last of ten ends
  // in -10.
  EXPECT_TRUE(branches.contains("brask/add-oauth-sso-login"));
  EXPECT_TRUE(branches.contains("brask/add-oauth-sso-login-10"));
  // Making trees must leave no trace in the project's own status.
  EXPECT_EQ(repository_.git({"status", "--porcelain"}), "");
}

TEST_F(WorktreeCommandsTest, FindRoomBesideABranchOfTheUsers) {
  repository_.commit();
  repository_.git({"branch", "brask"});
  // Git can't have a branch "brask" beside "brask/fix-it", since the first name would have to be a
  // directory for the second. So the prefix gives way, not the user's branch.
  const Json made = call("worktree_create", {{"taskSlug", "Fix it"}});
  EXPECT_EQ(made["worktree"]["branch"], "brask-work/fix-it") << write_json(made);

  // So does one that is made again, and it stays on that branch.
  repository_.git({"branch", "-D", "brask"});
  // With the user's branch out of the way this one starts out as brask/other.
  const Json other = call("worktree_create", {{"taskSlug", "Other"}})["worktree"];
  // The prune makes git forget the tree. Until then it takes the branch for checked out and
  // refuses to delete it.
  const auto remove_by_hand = [&] {
    std::filesystem::remove_all(std::string(*other["path"].text()));
    repository_.git({"worktree", "prune"});
  };
  remove_by_hand();
  repository_.git({"branch", "-D", "brask/other"});
  repository_.git({"branch", "brask"});
  // In the first round brask/other is gone and can't be made again, so a new name is found. In the
  // second round brask-work/other already exists and has to be taken up again, not numbered.
  for (int times = 2; times > 0; --times) {
    const Json again = call("worktree_recreate", {{"worktreeId", other["worktreeId"]}});
    EXPECT_EQ(again["worktree"]["branch"], "brask-work/other") << write_json(again);
    remove_by_hand();
  }
}

TEST_F(WorktreeCommandsTest, AnswerARequestOnce) {
  repository_.commit();
  const Json wish = {{"requestId", "r"}, {"baseRef", "main"}};
  // The two initializers run in the order written, so `first` is the request that makes the tree.
  const Json first = call("worktree_create", wish), second = call("worktree_create", wish);
  EXPECT_EQ(first["created"], true);
  EXPECT_EQ(second["created"], false);
  EXPECT_EQ(second["executionTarget"], first["executionTarget"]);
  EXPECT_EQ(first["executionTarget"]["kind"], "managedWorktree");

  // With the tree its request is forgotten, so the same requestId makes a new one instead of
  // pointing to what is gone.
  const Json id = first["worktree"]["worktreeId"];
  EXPECT_EQ(call("worktree_remove", {{"worktreeId", id}})["removed"], true);
  EXPECT_EQ(call("worktree_create", wish)["created"], true);
  // A ref that looks like an option has to fail as an unknown ref and not be obeyed by git.
  EXPECT_THAT(std::string(*call("worktree_create", {{"baseRef", "--all"}}).text()),
              testing::StartsWith("invalid_base_ref: Cannot resolve base ref '--all': "));
}

// Some chats are stored elsewhere, or not at all.
TEST_F(WorktreeCommandsTest, TellWhichChatsWorkThere) {
  repository_.commit();
  sessions_.create_session({.workspace_path = repository_.path()},
                           {.session_id = "s", .session_name = "Fix it"}, events_);
  const Json bound = call("worktree_bind_session", {{"sessionId", "s"}});
  // No session is stored under this id. The bind works all the same, and the lists show the id in
  // place of a name.
  call("worktree_bind_session", {{"sessionId", "elsewhere/s"}});
  const Json projects = call("worktree_list_projects");
  ASSERT_TRUE(projects.array() && !projects.array()->empty()) << write_json(projects);
  // Both ways of listing have to show the same chats.
  for (const Json& all : {call("worktree_list"), projects.array()->front()["worktrees"]}) {
    std::set<std::string> names;
    ASSERT_TRUE(all.array()) << write_json(all);
    for (const Json& worktree : *all.array()) {
      for (const Json& it : *worktree["sessions"].array()) {
        names.emplace(*it["sessionName"].text());
      }
    }
    EXPECT_EQ(names, (std::set<std::string>{"Fix it", "elsewhere/s"}));
  }
  const Json changed =
      call("worktree_create_branch",
           {{"worktreeId", bound["executionTarget"]["worktreeId"]}, {"branch", "b"}});
  // The answer to a change passes through the same lookup as the lists, so it has the chat's name
  // as well.
  EXPECT_EQ(changed["worktree"]["sessions"].array()->front()["sessionName"], "Fix it");
}

// A tree or a project may be on a drive that hangs, or broken, or have a name that is no text.
TEST_F(WorktreeCommandsTest, HideNothingBehindWhatCantBeLookedAt) {
  const TestRepository away, broken;
  for (const TestRepository* it : {&repository_, &away, &broken}) {
    it->commit();
    // Making a tree is what gets a project into worktree_list_projects. It has to happen before
    // one is broken and another hangs.
    worktrees_.create(it->path(), {});
  }
  std::ofstream(broken / ".git/config") << "[broken";
  // The name ends in a lone byte E9, which is not valid UTF-8.
  repository_.git({"worktree", "add", "-q", "-b", "odd", files_ / "caf\xE9"});
  // Locked, as otherwise git would look at the tree's directory while listing, and hang there.
  repository_.git({"worktree", "add", "-q", "-b", "far", "--lock", away / "tree"});
  const HangingDrive drive(away.path());
  if (!drive) GTEST_SKIP() << "only root can have such a drive";

  // Only the fixture's project is left: the hanging and the broken one drop out without failing
  // the whole list.
  const Json projects = call("worktree_list_projects");
  ASSERT_TRUE(projects.array() && projects.array()->size() == 1) << write_json(projects);
  const Json& trees = projects.array()->front()["worktrees"];
  EXPECT_EQ(call("worktree_list"), trees);
  std::map<std::string, bool> seen;
  for (const Json& it : *trees.array()) {
    EXPECT_EQ(it["missing"], false);
    // The managed tree has a detached HEAD and so no branch, which "ours" stands for.
    seen[std::string(it["branch"].text().value_or("ours"))] = *it["dirty"].boolean();
  }
  // A tree that can't be looked into counts as dirty rather than clean, and not as missing.
  EXPECT_EQ(seen, (std::map<std::string, bool>{
                      {"main", false}, {"ours", false}, {"odd", true}, {"far", true}}));

  // Git itself would never come back from there when it adds one, nor from one that isn't locked.
  const std::string why = "Nothing answers at '" + (away / "tree").string() + "'";
  EXPECT_THAT(write_json(call("worktree_create")), HasSubstr(why));
  // The same as `git worktree unlock`, which itself might touch the hanging drive.
  std::filesystem::remove(repository_ / ".git/worktrees/tree/locked");
  EXPECT_THAT(write_json(call("worktree_list")), HasSubstr(why));
}

// Neither changes nor commits are lost unasked.
TEST_F(WorktreeCommandsTest, KeepWhatIsNowhereElse) {
  repository_.write("a", "1");
  repository_.commit();
  sessions_.create_session({.workspace_path = repository_.path()}, {.session_id = "s"}, events_);
  // Reads the store anew each time, so it shows what the last command has left there.
  const auto target = [&] { return sessions_.find_metadata("s")->execution_target; };
  const Json bound = call("worktree_bind_session", {{"sessionId", "s"}});
  EXPECT_EQ(target(), bound["executionTarget"]);
  const std::string path(*bound["workspacePath"].text());
  const Json id = bound["executionTarget"]["worktreeId"];
  // A session that has a tree keeps it when it is bound again.
  EXPECT_EQ(call("worktree_bind_session", {{"sessionId", "s"}})["workspacePath"], path);
  // The request names only the project's own path, which is no worktree.
  EXPECT_EQ(call("worktree_status", {})["isIsolated"], false);

  // The tree's HEAD is detached, so this commit is on no branch and would be lost with the tree.
  git_in(path, {"commit", "-q", "--allow-empty", "-m", "Only here"});
  const std::string refusal =
      "dirty_worktree: Worktree '" + std::string(*id.text()) + "' has uncommitted changes";
  EXPECT_EQ(
      call("worktree_remove", {{"worktreeId", id}}),
      "unpublished_commits: Detached HEAD contains commits that are not reachable from any ref");
  const Json off = {{"sessionId", "s"}, {"enabled", false}};
  // Letting go of the session isn't refused. The tree stays, its path is told, and the session
  // itself goes back to the project.
  EXPECT_EQ(call("worktree_bind_session", off)["retainedWorktreePath"], path);
  EXPECT_EQ((*target())["rootPath"], repository_.path().native());
  // A name that is taken fails and leaves the tree detached, so the next line can still give it
  // another one.
  EXPECT_EQ(call("worktree_create_branch", {{"worktreeId", id}, {"branch", "main"}}),
            "branch_exists: Branch already exists: main");
  // From here on a branch holds the commit, and only uncommitted changes can stand in the way of
  // removal.
  const Json named = call("worktree_create_branch", {{"worktreeId", id}, {"branch", "kept"}});
  EXPECT_EQ(named["worktree"]["dirty"], false);
  std::ofstream(path + "/new") << "x";
  EXPECT_EQ(call("worktree_remove", {{"worktreeId", id}}), refusal);
  // After this the tree looks clean to git status, yet the refusal has to stay, now with a word on
  // where the changes are.
  git_in(path, {"stash", "-u"});
  EXPECT_EQ(call("worktree_remove", {{"worktreeId", id}}),
            refusal + "; some are parked by \"git stash\" there");
  // Takes the entry off the stash again, so that it plays no part in what follows.
  git_in(path, {"stash", "pop"});

  // By hand, and back again.
  std::filesystem::remove_all(path);
  // The managed tree is listed after the project's own. One whose directory is gone stays listed
  // until it is pruned.
  EXPECT_EQ(call("worktree_list").array()->back()["missing"], true);
  const Json again = call("worktree_recreate", {{"worktreeId", id}});
  EXPECT_EQ(again["worktree"]["missing"], false);
  // The commit comes back from the branch "kept". The untracked file "new" doesn't, as it was only
  // in the directory.
  EXPECT_EQ(git_in(path, {"log", "-1", "--format=%s"}), "Only here");

  // This tree holds no work, so letting go removes it and no path is retained. Its requestId
  // matters for the last check.
  call("worktree_bind_session", {{"sessionId", "s2"}, {"requestId", "r"}});
  EXPECT_EQ(call("worktree_bind_session", {{"sessionId", "s2"}, {"enabled", false}})
                .find("retainedWorktreePath"),
            nullptr);
  std::filesystem::remove_all(path);
  // Only the tree deleted by hand is named, as the one of s2 has already left the registry.
  EXPECT_EQ(call("worktree_prune")["removedWorktreeIds"], Json(JsonArray{id}));
  EXPECT_EQ(call("worktree_list").array()->size(), 1u);
  const Json registry = read_json_file(files_ / "worktrees/registry.json").value();
  // No receipt for "r" may outlive its tree, or a later request with that id would be pointed to
  // nothing.
  EXPECT_EQ(registry["requestReceipts"], JsonObject());
}

// Nobody is to look for his work where it isn't.
TEST_F(WorktreeCommandsTest, TellWhatAChatLeavesBehind) {
  // The .venv is ignored by git: a new worktree won't have it, though the project does.
  repository_.write("a", "1");
  repository_.write(".gitignore", ".venv/\n");
  repository_.write(".venv/bin/python", "");
  repository_.commit();
  sessions_.create_session({.workspace_path = repository_.path()}, {.session_id = "s"}, events_);
  Json state = JsonObject();
  // Plays one turn of the chat in the given directory and gives what the extension adds to its
  // context. Each turn mounts a new extension and hands it the state of the one before, as if the
  // application had been started again in between.
  const auto heard = [&](const std::string& directory) {
    const std::string text = "s";
    EngineSettings config;
    config.workdir = {directory};
    const KernelPorts ports;
    const std::filesystem::path own = files_.path();
    ExtensionMountCtx session{text, own, config, ports};
    const auto extension = left_work();
    extension->on_mount(session);
    extension->restore(state);
    BeforeTurnCtx turn{text, text, text, text};
    extension->before_turn(turn);
    state = extension->state();
    return joined(turn.extra_context, "\n");
  };
  const std::string project = repository_.path();
  // The first turn sees no move, so there is nothing to tell. It only makes the state remember the
  // project.
  EXPECT_EQ(heard(project), "");
  // One change to a tracked file and one new file, neither committed.
  repository_.write("a", "2");
  repository_.write("b/c", "2");
  const Json bound = call("worktree_bind_session", {{"sessionId", "s"}});
  const std::string notice(bound["notice"].text().value_or("")),
      tree(*bound["workspacePath"].text());
  EXPECT_EQ(notice, "Uncommitted changes aren't here: they are in " + project);
  // The session already works in that tree, so it leaves nothing behind and the member is missing.
  EXPECT_EQ(call("worktree_bind_session", {{"sessionId", "s"}}).find("notice"), nullptr);
  // The model hears what the user was told, and also which ignored files the new place lacks.
  EXPECT_THAT(heard(tree), AllOf(HasSubstr(notice), HasSubstr("in " + project + ": .venv.")));
  // Said once for each move, not at every turn.
  EXPECT_EQ(heard(tree), "");
  const Json off = {{"sessionId", "s"}, {"enabled", false}};
  // Nothing was done in the tree, so leaving it costs nothing.
  EXPECT_EQ(call("worktree_bind_session", off).find("notice"), nullptr);
  EXPECT_EQ(heard(project), "");

  const std::string next(
      *call("worktree_bind_session", {{"sessionId", "s"}})["workspacePath"].text());
  // Lets the state learn that the chat is in this tree. Without this turn the way back to the
  // project would be no move.
  heard(next);
  git_in(next, {"commit", "-q", "--allow-empty", "-m", "Only there"});
  const std::string left = "Commits that are on no branch aren't here: they are in " + next;
  EXPECT_EQ(call("worktree_bind_session", off)["notice"], left);
  EXPECT_THAT(heard(project), HasSubstr(left));
}

// One chat tries a contribution, and another one commits meanwhile.
TEST_F(WorktreeCommandsTest, TellWhenOthersSwitchTheBranch) {
  repository_.commit();
  repository_.git({"branch", "fix"});
  const std::string text = "s";
  EngineSettings config;
  config.workdir = {repository_.path()};
  const KernelPorts ports;
  const std::filesystem::path own = files_.path();
  ExtensionMountCtx session{text, own, config, ports};
  const auto extension = switched_branch();
  extension->on_mount(session);
  // Takes the command that the chat claims to run apart from what really happens to the repository
  // meanwhile. So a switch by somebody else can be made to fall into the middle of a harmless
  // command.
  const auto run = [&](const char* command, const std::vector<std::string>& really) {
    const Json arguments = {{"command", command}};
    extension->before_tool_call("ExecCommand", "1", arguments);
    repository_.git(really);
    extension->after_tool_execution("ExecCommand", "1", arguments, true, {});
  };
  run("git switch fix", {"switch", "-q", "fix"});
  // The chat asked for this switch itself, so it is no news.
  EXPECT_EQ(extension->news(), "");
  // Happens outside any tool call, so it must be somebody else's doing.
  repository_.git({"checkout", "-q", "main"});
  run("git switch fix", {"switch", "-q", "fix"});
  // The chat's own switch back to fix must not hide that the branch was changed under it before.
  EXPECT_THAT(extension->news(), HasSubstr(": from fix to main."));
  // The command has git in it but nothing that switches, so the change during it counts as someone
  // else's.
  run("make && git commit", {"checkout", "-q", "main"});
  EXPECT_THAT(extension->news(), HasSubstr(": from fix to main."));
  // News are handed out once and then gone.
  EXPECT_EQ(extension->news(), "");
  run("git rebase", {"-c", "sequence.editor=sed -i 1ibreak", "rebase", "-qi", "--root"});
  EXPECT_EQ(extension->news(), "");
  run("git rebase", {"rebase", "--continue"});
  EXPECT_EQ(extension->news(), "");

  // The application was closed meanwhile.
  repository_.git({"checkout", "-q", "fix"});
  const auto next = switched_branch();
  next->on_mount(session);
  // The state was taken on main while the repository is on fix by now. That is how a switch made
  // while the application was closed is noticed.
  next->restore(extension->state());
  EXPECT_THAT(next->news(), HasSubstr(": from main to fix."));
  next->restore(extension->state());
  EXPECT_EQ(next->news(), "");

  // The chat goes on in a working tree of its own.
  const std::filesystem::path tree = files_ / "tree";
  repository_.git({"worktree", "add", "-q", "--detach", tree});
  config.workdir = {tree};
  const auto there = switched_branch();
  there->on_mount(session);
  // The state speaks of another directory, so a different HEAD here is no switch.
  there->restore(next->state());
  EXPECT_EQ(there->news(), "");
}

// Husky writes all hooks into each project, and most of them find nothing to start.
TEST_F(WorktreeCommandsTest, AskForNoHookThatDoesNothing) {
  repository_.commit();
  // Git starts hooks only from this directory, where Husky keeps its wrappers. A wrapper in turn
  // starts the script of the same name one level up, if there is one.
  repository_.git({"config", "core.hooksPath", ".husky/_"});
  forget_yes();
  // The first round writes only the wrapper, which then has nothing to start, so no trust is asked
  // for. The second adds the script, and now the hook would do something.
  for (const char* hook : {"_/post-checkout", "post-checkout"}) {
    const std::filesystem::path file = repository_ / ".husky" / hook;
    repository_.write(file, "#!/bin/sh\n");
    std::filesystem::permissions(file, std::filesystem::perms::owner_all);
    const Json made = call("worktree_create");
    // A failure is a string and has no member `created`, so the second round compares with an
    // empty Json.
    EXPECT_EQ(made["created"], hook[0] == '_' ? Json(true) : Json()) << write_json(made);
  }
}

// A stranger's branch comes with hooks of its own, and moves on.
TEST_F(WorktreeCommandsTest, ShowAContributionAsItIs) {
  // Each hook leaves a file named after its owner, so which file exists tells whose hooks have
  // run.
  const auto add_hooks = [&](const std::string& whose) {
    for (const char* hook : {"post-checkout", "reference-transaction", "post-index-change"}) {
      const std::filesystem::path file = repository_ / ".githooks" / hook;
      repository_.write(file, "#!/bin/sh\ntouch '" + (files_ / whose).string() + "'\n");
      std::filesystem::permissions(file, std::filesystem::perms::owner_all);
    }
    return repository_.commit();
  };
  add_hooks("ours");
  repository_.git({"switch", "-qc", "pr"});
  add_hooks("theirs");
  repository_.git({"switch", "-q", "main"});
  // Set only now, so that no hook runs during the setup. Git takes a relative path from the top of
  // the tree it works in, so a worktree on pr would by itself use the hooks of the contribution.
  repository_.git({"config", "core.hooksPath", ".githooks"});
  const Json wish = {{"sessionId", "s"}, {"baseRef", "pr"}};
  forget_yes();
  // Refused before any hook has run: not even the project's own has left its file.
  EXPECT_THAT(write_json(call("worktree_bind_session", wish)),
              AllOf(HasSubstr("repository_untrusted: "), HasSubstr("Trust it in the Git panel")));
  EXPECT_FALSE(std::filesystem::exists(files_ / "ours"));
  // Trust goes to the project's hooks. Those that come with pr must not run even now.
  trust(repository_.path());
  const Json bound = call("worktree_bind_session", wish);
  const std::string path(*bound["workspacePath"].text());
  EXPECT_TRUE(std::filesystem::exists(files_ / "ours"));

  // Puts a commit with the same files on top of pr without a checkout, as a fetch would. Whether a
  // tree follows is then up to the bind alone.
  const auto update = [&] {
    const std::string tree = repository_.git({"rev-parse", "pr^{tree}"});
    const std::string next = repository_.git({"commit-tree", tree, "-p", "pr", "-m", "Update"});
    repository_.git({"update-ref", "refs/heads/pr", next});
    return next;
  };
  const std::string next = update();
  // A clean tree is taken along to the new commit when it is bound again.
  EXPECT_EQ(call("worktree_bind_session", wish)["executionTarget"]["baseCommit"], next);
  EXPECT_FALSE(std::filesystem::exists(files_ / "theirs"));
  EXPECT_EQ(git_in(path, {"rev-parse", "HEAD"}), next);
  // A verdict is no work there.
  std::filesystem::create_directories(path + "/.brask/reviews");
  // This file belongs to the repository and holds for all of its worktrees, so git status won't
  // speak of the verdict.
  repository_.write(".git/info/exclude", "/.brask/reviews/\n");
  std::ofstream(path + "/.brask/reviews/pr.md") << "pass";

  std::ofstream(path + "/new") << "mine";
  // The result isn't needed: `next` has to stay the commit before this one, on which the tree is
  // expected to remain.
  update();
  const Json kept = call("worktree_bind_session", wish);
  // An uncommitted file keeps the tree where it is. The user is told by the first twelve digits of
  // the commit.
  EXPECT_THAT(write_json(kept["notice"]), HasSubstr("still works on " + next.substr(0, 12)));
  EXPECT_EQ(git_in(path, {"rev-parse", "HEAD"}), next);
  std::filesystem::remove(path + "/new");
  // Git refreshes its index on the way.
  std::filesystem::last_write_time(path + "/.githooks/post-checkout", {});
  // With "new" gone only the ignored verdict is left, and that doesn't keep the tree.
  call("worktree_bind_session", {{"sessionId", "s"}, {"enabled", false}});
  EXPECT_FALSE(std::filesystem::exists(files_ / "theirs"));
  EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(WorktreeCommandsTest, StayWhileATurnRunsThere) {
  repository_.commit();
  const Json bound = call("worktree_bind_session", {{"sessionId", "s"}});
  const std::string path(*bound["workspacePath"].text());
  const Json remove = {{"worktreeId", bound["executionTarget"]["worktreeId"]}};
  const Json unbind = {{"sessionId", "s"}, {"enabled", false}};
  // From now on no hold is given for this session, as if a turn were running.
  turns_.session = "s";
  EXPECT_THAT(write_json(call("worktree_remove", remove)), HasSubstr("worktree_in_use"));
  EXPECT_THAT(write_json(call("worktree_bind_session", unbind)), HasSubstr("worktree_in_use"));
  EXPECT_TRUE(std::filesystem::exists(path));
  // Binding again stays possible, for it takes nothing away from the running turn.
  EXPECT_EQ(call("worktree_bind_session", {{"sessionId", "s"}})["workspacePath"], path);

  // The same request as before goes through once the session can be held.
  turns_.session = "";
  call("worktree_bind_session", unbind);
  EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(WorktreeCommandsTest, BelongToARenamedProject) {
  const std::filesystem::path old = files_ / "old", renamed = files_ / "renamed";
  repository_.write("a", "1");
  repository_.commit();
  // A clone, as the project has to be renamed and the fixture's own repository can't be moved.
  repository_.git({"clone", "-q", repository_.path(), old});
  // Asks ManagedWorktrees directly and gives the directory's name as the workspace id, so that the
  // id differs before and after the renaming.
  const auto bind = [&](const std::filesystem::path& project) {
    return worktrees_
        .bind(project_root(project), "s", {.project_workspace_id = project.filename()}, turns_)
        .worktree;
  };
  const std::string path = bind(old).path;
  // Work that has to survive, and that later keeps the tree from being removed.
  std::ofstream(path + "/a") << "mine";
  std::filesystem::rename(old, renamed);
  // Whoever opens the project does both.
  worktrees_.follow({old, renamed});
  // Git stores absolute paths between a repository and its worktrees, so the renaming breaks them
  // until they are written anew.
  mend_moved_trees({{old, renamed}});
  EXPECT_THAT(made_from(path), testing::ElementsAre(renamed));
  const WorktreeSummary again = bind(renamed);
  EXPECT_EQ(again.path, path);
  // This time "renamed" was passed as the id, so "old" shows that the entry was found again and
  // not made anew.
  EXPECT_EQ(again.workspace_id, "old");
  EXPECT_EQ(git_in(path, {"status", "--porcelain"}), "M a");
  // The path comes back because the changed file keeps the tree on disk.
  EXPECT_EQ(worktrees_.unbind(project_root(renamed), "s", nullptr), path);
}

TEST_F(WorktreeCommandsTest, GoWithTheirSubmodulesUnlessTheseHaveCommits) {
  const TestRepository part;
  part.write("a", "1");
  part.commit();
  repository_.add_submodule(part, "part");
  repository_.commit();
  // Three cases: the submodule is an empty directory, it is checked out, or it is checked out and
  // has a commit of its own.
  for (const auto& [is_checked_out, has_commits] :
       {std::pair(false, false), {true, false}, {true, true}}) {
    const Json bound = call("worktree_bind_session", {{"sessionId", "s"}});
    const std::string path(*bound["workspacePath"].text());
    if (is_checked_out) {
      // Git by default refuses to clone a submodule from a local path, hence the setting.
      git_in(path,
             {"-c", "protocol.file.allow=always", "submodule", "--quiet", "update", "--init"});
    }
    if (has_commits) {
      git_in(path + "/part", {"switch", "-q", "-c", "mine"});
      git_in(path + "/part", {"commit", "-q", "--allow-empty", "-m", "Mine"});
      // Back at the commit that the project records, the submodule looks unchanged from outside.
      // Only its branch "mine" shows that something would be lost.
      git_in(path + "/part", {"switch", "-q", "--detach", "HEAD~"});
    }
    call("worktree_bind_session", {{"sessionId", "s"}, {"enabled", false}});
    // The tree is expected to stay in the last case only, so existence equals `has_commits`.
    EXPECT_EQ(std::filesystem::exists(path), has_commits) << is_checked_out;
  }
}

// The user may think better of it before there is an answer.
TEST_F(WorktreeCommandsTest, BindASessionAsTheRequestsCame) {
  // Both requests are for the same session, so the second can't be taken until the first has given
  // up its place, which the reset does.
  auto on = router_.line_up("worktree_bind_session", {{"sessionId", "s"}});
  const auto off = router_.line_up("worktree_bind_session", {{"sessionId", "s"}});
  ASSERT_TRUE(on && off);
  EXPECT_FALSE(off->try_take());
  on.reset();
  EXPECT_TRUE(off->try_take());
}

// Nobody has asked for what a partial clone lacks.
TEST_F(WorktreeCommandsTest, FetchNothingToListThem) {
  repository_.write("a", "1");
  repository_.commit();
  repository_.git({"checkout", "-q", "--detach"});
  // Its id is kept, and one more commit goes on top, so the object deleted next is the parent of
  // HEAD and not HEAD itself.
  const std::string missing = repository_.commit();
  repository_.commit();
  // A loose object lies under the first two digits of its id, with the rest as the file name:
  // ab12... is objects/ab/12...
  std::filesystem::remove(repository_ / ".git/objects" / missing.substr(0, 2) / missing.substr(2));
  // These settings make git take the repository for a partial clone, which fetches a missing
  // object from origin when it is needed.
  repository_.git({"config", "core.repositoryFormatVersion", "1"});
  repository_.git({"config", "extensions.partialClone", "origin"});
  repository_.git({"config", "remote.origin.url", repository_.path()});
  // Stands in for the server's side: any fetch leaves the file "fetched" and then fails, so even
  // an attempt shows.
  repository_.git({"config", "remote.origin.uploadPack",
                   "touch '" + (files_ / "fetched").string() + "'; false"});
  EXPECT_EQ(call("worktree_list").array()->size(), 1u);
  EXPECT_FALSE(std::filesystem::exists(files_ / "fetched"));
}

// Whatever git has been told not to speak of.
TEST_F(WorktreeCommandsTest, KeepFilesThatGitPassesOver) {
  repository_.write(".gitignore", ".env\nnode_modules\nvendor/\n");
  repository_.write("settings", "usual");
  repository_.commit();
  // With this a plain git status is silent about new files.
  repository_.git({"config", "status.showUntrackedFiles", "no"});
  // Writes "mine" to the file `place` in a new tree and expects that neither a removal nor letting
  // go of the session deletes it. `place` is also the session's id.
  const auto changed_in = [&](const std::string& place, const std::vector<std::string>& mark) {
    const Json bound = call("worktree_bind_session", {{"sessionId", place}});
    const std::string path(*bound["workspacePath"].text());
    // Set before the file is written, so git is already told to pass over the change when it
    // happens.
    if (!mark.empty()) git_in(path, mark);
    const std::filesystem::path file = std::filesystem::path(path) / place;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << "mine";
    const Json id = bound["executionTarget"]["worktreeId"];
    EXPECT_THAT(write_json(call("worktree_remove", {{"worktreeId", id}})),
                HasSubstr("dirty_worktree"))
        << place;
    EXPECT_EQ(call("worktree_bind_session",
                   {{"sessionId", place}, {"enabled", false}})["retainedWorktreePath"],
              path);
    EXPECT_EQ(read_file(file), "mine");
  };
  // Each of these is hidden in another way: by the status setting, by .gitignore, as a repository
  // inside an ignored directory, and by the two marks that stop git from comparing a tracked file.
  changed_in("new.txt", {});
  changed_in(".env", {});
  changed_in("vendor/lib/.git", {});
  changed_in("settings", {"update-index", "--skip-worktree", "settings"});
  changed_in("settings", {"update-index", "--assume-unchanged", "settings"});

  // That comes back with the next installation.
  const Json bound = call("worktree_bind_session", {{"sessionId", "s"}});
  const std::filesystem::path path(*bound["workspacePath"].text());
  // Ignored just like .env, but expected not to keep the tree.
  std::filesystem::create_directories(path / "node_modules/left");
  std::ofstream(path / "node_modules/left/index.js") << "x";
  call("worktree_bind_session", {{"sessionId", "s"}, {"enabled", false}});
  EXPECT_FALSE(std::filesystem::exists(path));
}

}  // namespace
}  // namespace brask
