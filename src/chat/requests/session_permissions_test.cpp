/*
 * Checks the decisions of DaemonPermissionPort with a real broker and a repository on disk. The
 * fixture's helpers send one request, wait until it is decided or a question is open, answer the
 * question and return a short text to compare. Rules are read from the fixture at each request, so
 * a test changes them by assigning to the lists. Grants and modes stay in the broker for the whole
 * test, which makes the order of the lines in a test part of what it checks.
 */
#include "chat/requests/session_permissions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/workspace/local_workspace.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

// The port comes last because its construction uses the path of work and the broker, and members
// are built in the order in which they are declared.
struct SessionPermissionsTest : testing::Test {
  const TestRepository work;
  const std::shared_ptr<DaemonPermissionBroker> broker = std::make_shared<DaemonPermissionBroker>();
  // Two separate lists, as the port can get several. The first is the one that decide takes as
  // rules.front() when it follows a redirect.
  std::vector<PermissionRule> rules, rules_of_project;
  std::string shown;  // to the user with the last question
  // Left empty, it makes decide skip the question whether the call would fail.
  std::function<bool()> fails_anyway;
  int calls = 0;
  DaemonPermissionPort port{broker,
                            "s",
                            "",
                            std::make_shared<LocalWorkspacePort>(work.path()),
                            [this](std::string_view) {
                              // Copies both lists at the moment of the call, so a change made
                              // while a question is open is seen by the second look after the
                              // answer.
                              return std::vector{rules, rules_of_project};
                            },
                            EventBus(64),
                            [] {
                              return DaemonPermissionPort::Moment{"turn", "round"};
                            },
                            [] { return "others have edits there"; }};

  // What is decided without asking; "asks" otherwise, and then the user answers.
  std::string authorize(const std::string& tool, std::vector<PermissionIntent> intents,
                        std::vector<std::string> reads = {},
                        PermissionReply reply = PermissionReply::reject, bool needs_user = false) {
    // A new id for each request, so that the answer can reach no other question.
    const std::string call = std::to_string(++calls);
    const PermissionRequest request{.call_id = call,
                                    .tool_name = tool,
                                    .description = "",
                                    .intents = std::move(intents),
                                    .reads = std::move(reads),
                                    .needs_user = needs_user,
                                    .fails_anyway = fails_anyway};
    // The port doesn't return while its question is open, so the request runs in a task of its own
    // and the loop waits for whichever comes first, the result or the question.
    auto task = spawn([&] { return port.authorize(request).denied.value_or("approved"); });
    while (!task.finished() && broker->pending().empty()) sleep_for(std::chrono::milliseconds(1));
    // Without a question the text of the last one stays. A check of `shown` therefore has to
    // follow a request that asks.
    for (const auto& question : broker->pending()) shown = question.description;
    // There is nothing to resolve when the request was decided without the user, and then the
    // decision itself is returned. After an answer the result is dropped: "asks" doesn't say
    // whether the call went through.
    if (!broker->resolve({call}, reply)) return task.join();
    task.join();
    return "asks";
  }
  // The reply is used only if there is a question, so the default of reject doesn't change what
  // rules or grants allow.
  std::string run(const std::string& command, PermissionReply reply = PermissionReply::reject,
                  const std::string& directory = "") {
    return authorize("ExecCommand", {ExecShellIntent{command, directory}}, {}, reply);
  }
  std::string write(const std::string& path, PermissionReply reply = PermissionReply::reject) {
    return authorize("Write", {WritePathIntent{path}}, {}, reply);
  }
};

// One long story in one session: what is allowed with "always" further up is the ground on which
// the later lines pass or ask.
TEST_F(SessionPermissionsTest, AlwaysAllowsWhatWasShown) {
  EXPECT_EQ(run("touch a*", PermissionReply::always), "asks");
  EXPECT_EQ(run("touch a*"), "approved");
  // The same line in another directory touches other files, so the grant doesn't carry over.
  EXPECT_EQ(run("touch a*", PermissionReply::reject, "/etc"), "asks");
  // The star belongs to the command and isn't a pattern of the grant, or "touch a b" would match
  // "touch a*" and pass.
  EXPECT_EQ(run("touch a b"), "asks");
  EXPECT_EQ(run("find . -delete"), "asks");
  // How much the agent reads of it is nothing that the user decides on.
  EXPECT_EQ(run("make test 2>&1 | tail -3", PermissionReply::always), "asks");
  // Allowed with one tail at the end, the command passes with none, with another count, or with
  // head and tail in a row.
  for (const char* line : {"make test", "make test | tail -n 20", "make test | head -9 | tail -1"})
    EXPECT_EQ(run(line), "approved") << line;
  // These look alike but do something else: the first tail reads a file of its own, sh runs what
  // it gets, and after || the tail is a second command and no filter.
  for (const char* line : {"make test | tail notes", "make test | sh", "make test || tail -3"})
    EXPECT_EQ(run(line), "asks") << line;
  EXPECT_EQ(write("src/a", PermissionReply::always), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("\"Always\" means all edits in src in this chat"));
  EXPECT_EQ(write("src/b"), "approved");
  // Begins with src/ but ends up above the workspace, so the path has to be resolved before it is
  // compared with the folder.
  EXPECT_EQ(write("src/../../escaped"), "asks");
  EXPECT_EQ(write("src/deep/b"), "approved");
  // Lies in the allowed folder and is still asked about, because a yes for all edits there doesn't
  // reach files such as .env.
  EXPECT_EQ(write("src/.env"), "asks");
  // For a file right in the root the grant covers its neighbours and not the folders below: newer
  // passes, lib/a asks.
  EXPECT_EQ(write("new", PermissionReply::always), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("\"Always\" means all edits beside it"));
  EXPECT_EQ(write("newer"), "approved");
  EXPECT_EQ(write("lib/a"), "asks");
  work.write(".env", "KEY=1\n");
  // The name plain would pass as a neighbour of new. What counts is the file to which the link
  // leads.
  std::filesystem::create_symlink(".env", work / "plain");
  for (const char* secret : {"plain", ".env"}) EXPECT_EQ(write(secret), "asks") << secret;
  // An "Always" for such a file means that one file, so .env passes afterwards and .env.local
  // doesn't.
  EXPECT_EQ(write(".env", PermissionReply::always), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("\"Always\" holds in this chat"));
  EXPECT_EQ(write(".env"), "approved");
  EXPECT_EQ(write(".env.local"), "asks");
  EXPECT_EQ(write("~/new"), "asks");
  const TestRepository beside;
  // Behind the link lies another repository. A yes there holds for the one file and not for its
  // folder, so out/b asks although out/a passes.
  std::filesystem::create_directory_symlink(beside.path(), work / "out");
  EXPECT_EQ(write("out/a", PermissionReply::always), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("\"Always\" holds in this chat"));
  EXPECT_EQ(write("out/a"), "approved");
  EXPECT_EQ(write("out/b"), "asks");
  // The yes for edits in src covers the other tool that edits, but not a deletion there, which is
  // another kind of intent.
  EXPECT_EQ(authorize("Delete", {DeletePathIntent{"src/b"}}), "asks");
  EXPECT_EQ(authorize("Edit", {WritePathIntent{"src/b"}}), "approved");

  const auto fetch = [&](const std::string& url, PermissionReply reply = PermissionReply::reject) {
    return authorize("WebFetch", {NetworkIntent{url}}, {}, reply);
  };
  EXPECT_EQ(fetch("https://a.example/x", PermissionReply::always), "asks");
  EXPECT_EQ(fetch("https://a.example/y?z"), "approved");
  // The allowed host is the beginning of this one, so a mere comparison of prefixes would let it
  // through.
  EXPECT_EQ(fetch("https://a.example.org/x"), "asks");
  EXPECT_EQ(fetch("search:tea", PermissionReply::always), "asks");
  // Having allowed one search, the user has allowed others, whatever the words.
  EXPECT_EQ(fetch("search:coffee"), "approved");

  EXPECT_EQ(authorize("memory_remember", {WritePathIntent{"memory2:default"}}), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("\"Always\" holds in this chat"));

  // Notes are all alike, and tasks are not.
  const auto tell = [&](const std::string& tool, const std::string& text) {
    return authorize(tool, {CustomIntent{tool, text}}, {}, PermissionReply::always);
  };
  // For tools that take notes question_about leaves out pattern and meaning, and so the second
  // text passes. worker_start is no such tool, and there a new text is a new question even after
  // "always".
  EXPECT_EQ(tell("item_add", "Paint"), "asks");
  EXPECT_EQ(tell("item_add", "Varnish"), "approved");
  EXPECT_EQ(tell("worker_start", "Paint"), "asks");
  EXPECT_EQ(tell("worker_start", "Varnish"), "asks");

  // Newer than the yes for src, this refusal decides about src/b, while src/c still falls back to
  // the older grant.
  broker->grant("s", "Write", "src/b", false);
  EXPECT_EQ(write("src/b"), "denied by session permission rule for `Write`");
  EXPECT_EQ(write("src/c"), "approved");
}

// A renaming goes through many of them.
TEST_F(SessionPermissionsTest, AlwaysMeansTheFolderOfAllThatWasAllowedBefore) {
  EXPECT_EQ(write("app/orders/a", PermissionReply::always), "asks");
  // Shares no folder with app/orders/a but the root, so the offer stays at tests and doesn't grow
  // to the whole workspace.
  EXPECT_EQ(write("tests/a", PermissionReply::always), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("means all edits in tests in"));
  // The folder that this file and app/orders/a have in common is app, and that is what is offered.
  // Answered with "once", it leaves no grant behind, so the same file asks again in the next step.
  EXPECT_EQ(write("app/items/deep/a", PermissionReply::once), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("means all edits in app in"));
  EXPECT_EQ(write("app/items/deep/a", PermissionReply::always), "asks");
  for (const char* file : {"app/a", "app/users/a"}) EXPECT_EQ(write(file), "approved") << file;
  // The limits of the wider folder: a secret file inside it, a folder whose name merely begins
  // alike, and a file above it.
  for (const char* file : {"app/users/.env", "apple/a", "a"})
    EXPECT_EQ(write(file), "asks") << file;
  EXPECT_EQ(authorize("Delete", {DeletePathIntent{"app/b"}}), "asks");
  EXPECT_THAT(shown, testing::HasSubstr("all deletions in app in"));

  // The wider folder wouldn't cover this.
  EXPECT_EQ(write("app/.git/hooks/a", PermissionReply::always), "asks");
  EXPECT_EQ(write("app/.git/hooks/b"), "approved");
}

// But nobody learns by that what is in files that he may not read.
TEST_F(SessionPermissionsTest, AsksNobodyAboutWhatWouldFail) {
  fails_anyway = [] { return true; };
  // Nothing speaks against reading src/a, so the agent may learn of the failure and the user is
  // left in peace.
  EXPECT_EQ(write("src/a"), "it would fail");
  // The failure is the same, but this file may not be read without asking, so the user gets the
  // question and the agent no hint.
  EXPECT_EQ(write("~/.ssh/config"), "asks");
  // A rule that asks is enough to hold the failure back, as the code wants a plain allow for Read.
  rules = {{"Read", "src", PermissionEffect::ask}};
  EXPECT_EQ(write("src/a"), "asks");
  // A change that would succeed goes to the user as usual.
  fails_anyway = [] { return false; };
  EXPECT_EQ(write("a"), "asks");
}

// Each case opens a question, changes something while it waits, and then says yes. The yes must
// not win over a refusal that came in between.
TEST_F(SessionPermissionsTest, AYesDoesNotAllowWhatIsForbiddenByNow) {
  const auto answer_after = [&](const std::function<void()>& change) {
    const std::string call = std::to_string(++calls);
    auto task = spawn([&] {
      return port
          .authorize({.call_id = call, .tool_name = "Write", .intents = {WritePathIntent{"a"}}})
          .approved();
    });
    while (broker->pending().empty()) sleep_for(std::chrono::milliseconds(1));
    // Runs after the question has appeared and before its answer, so the first judgement hasn't
    // seen the change and just the second one can catch it.
    change();
    broker->resolve({call}, PermissionReply::once);
    return task.join();
  };
  // Without a change the yes goes through, which shows that the refusals below come from the
  // changes.
  EXPECT_TRUE(answer_after([] {}));
  EXPECT_FALSE(answer_after([&] { rules_of_project = {{"Write", "*", PermissionEffect::deny}}; }));
  // Each reason is taken back before the next case, and so is the grant below, or an earlier
  // refusal would hide a later one that doesn't work.
  rules_of_project.clear();
  EXPECT_FALSE(answer_after([&] { broker->grant("s", "Write", "a", false); }));
  broker->revoke("s", "", "", "");
  EXPECT_FALSE(
      answer_after([&] { broker->set_session_mode("s", DaemonPermissionMode::read_only); }));
}

TEST_F(SessionPermissionsTest, FollowsRedirectsOnlyToWhatIsAllowed) {
  using enum PermissionEffect;
  const std::string later = "the user has to be asked first, by a call for just that";
  const std::string never = "denied by permission rule for `WebFetch`";
  // Nobody answers questions here. With led_on_from set, decide ends in an approval or a refusal,
  // and a question would leave the test waiting.
  const auto follow = [&](const std::string& from, const std::string& to) {
    return port
        .authorize({.call_id = "call",
                    .tool_name = "WebFetch",
                    .intents = {NetworkIntent{to}},
                    .led_on_from = NetworkIntent{from}})
        .denied.value_or("approved");
  };
  rules = {{"WebFetch", "https://a.example/private/*", ask},
           {"WebFetch", "https://b.example/open/*", allow},
           {"WebFetch", "https://c.example/*", deny}};
  // Passing are the step up from http to https on one host and the address that a rule allows by
  // itself. The step down, port 444, the part with its own rule and another host have to wait for
  // a call of their own. From b.example/open/x a rule and no user opened the way, so it doesn't
  // extend to the rest of that host.
  for (const auto& [from, to, answer] : std::vector<std::array<std::string, 3>>{
           {"http://a.example/x", "https://a.example/y", "approved"},
           {"https://a.example/x", "http://a.example/x", later},
           {"https://a.example/x", "https://a.example:444/x", later},
           {"https://a.example/x", "https://a.example/private/x", later},
           {"https://a.example/x", "https://d.example/x", later},
           {"https://a.example/x", "https://b.example/open/x", "approved"},
           {"https://b.example/open/x", "https://b.example/x", later},
           {"https://a.example/x", "https://c.example/x", never}}) {
    EXPECT_EQ(follow(from, to), answer) << from << " to " << to;
  }
  // In this mode judge allows the address before redirects are looked at, but a rule that forbids
  // still comes first.
  broker->set_session_mode("s", DaemonPermissionMode::full_access);
  EXPECT_EQ(follow("https://a.example/x", "https://d.example/x"), "approved");
  EXPECT_EQ(follow("https://a.example/x", "https://c.example/x"), never);
}

// "rm -r build" is one thing here, and another in the home directory.
TEST_F(SessionPermissionsTest, TellsTheUserWhereACommandRuns) {
  const std::string root = work.path();
  // The first four are the root itself in different spellings, about which the user is told
  // nothing. Others are shown in full, and the space before /etc is dropped first.
  const std::pair<std::string, std::string> kPlaces[] = {{"", ""},
                                                         {".", ""},
                                                         {root + "/", ""},
                                                         {"src/..", ""},
                                                         {"src/", " (in " + root + "/src)"},
                                                         {" /etc", " (in /etc)"}};
  for (const auto& [directory, told] : kPlaces) {
    EXPECT_EQ(run("rm -r build", PermissionReply::reject, directory), "asks");
    // Compares the whole text, so a place that is told needlessly fails the test as much as one
    // that is missing.
    EXPECT_EQ(shown,
              told + " (\"Always\" means this very line in this chat until you close the window)")
        << directory;
  }
  // The warning that the fixture gives for commits stands ahead of the note about "Always".
  EXPECT_EQ(run("git commit -am Fix"), "asks");
  EXPECT_THAT(shown, testing::StartsWith(" (others have edits there) ("));
}

TEST_F(SessionPermissionsTest, RulesOfTheSettingsGoBeforeModes) {
  using enum PermissionEffect;
  broker->set_session_mode("s", DaemonPermissionMode::full_access);
  // The port just decides about the text of the command and starts nothing, so the line does no
  // harm here.
  EXPECT_EQ(run("rm -rf /"), "approved");
  // Full access is still on, and yet each rule has its effect: touch is forbidden by the rule for
  // everything, make has to be asked about, and reading is open in src alone.
  rules = {{"*", "*", deny}, {"Read", "src", allow}, {"ExecCommand", "make", ask}};
  EXPECT_EQ(run("touch x"), "denied by permission rule for `ExecCommand`");
  EXPECT_EQ(run("make"), "asks");
  EXPECT_EQ(authorize("Read", {}, {"x"}), "denied by permission rule for `Read`");
  EXPECT_EQ(authorize("Read", {}, {"src/x"}), "approved");
  rules = {{"Write", "/kept", deny}};
  EXPECT_EQ(write(" /kept/x"), "denied by permission rule for `Write`");  // tools trim it as well

  rules = {{"*", "*", allow}};
  // The limit of the mode holds even against a rule that allows everything. In the next mode the
  // same rule is enough for the same command.
  broker->set_session_mode("s", DaemonPermissionMode::read_only);
  EXPECT_EQ(run("touch x"), "tool `ExecCommand` blocked by read-only permission mode");
  broker->set_session_mode("s", DaemonPermissionMode::ask);
  EXPECT_EQ(run("touch x"), "approved");
  // Dangerous commands are asked about although a rule allows everything.
  EXPECT_EQ(run("rm -rf ~"), "asks");
}

// But for what the user has allowed for good. Who is alone has nobody to ask when that isn't
// enough.
TEST_F(SessionPermissionsTest, SaysWhatMayOnlyLook) {
  // Sends the same harmless command each time and returns just the flag, so the differences come
  // from mode, grants and whether somebody is there.
  const auto unasked = [&](bool looked_in_vain = false) {
    return port
        .authorize({.call_id = "call",
                    .tool_name = "ExecCommand",
                    .intents = {ExecShellIntent{"git status", ""}},
                    .looked_in_vain = looked_in_vain})
        .unasked;
  };
  broker->set_session_mode("s", DaemonPermissionMode::auto_approve);
  EXPECT_TRUE(unasked());
  broker->leave_alone("s", "turn");
  // The look was in vain, but decide drops that for a session left alone and approves the mere
  // look as before.
  EXPECT_TRUE(unasked(true));
  broker->end_turn("s", "turn");
  EXPECT_EQ(run("git status"), "approved");
  // From now on the user himself has allowed the command, so the approval no longer rests on its
  // being a look, and a look in vain doesn't change that.
  broker->grant("s", "ExecCommand", "git status");
  EXPECT_FALSE(unasked());
  EXPECT_FALSE(unasked(true));
  // In read-only mode the grant doesn't lift the limit, and the flag is set again.
  broker->set_session_mode("s", DaemonPermissionMode::read_only);
  EXPECT_TRUE(unasked());
}

// The same files can be read in other ways than with the tool that a rule names.
TEST_F(SessionPermissionsTest, AsksWhatOnlyTheUserCanDecide) {
  broker->set_session_mode("s", DaemonPermissionMode::full_access);
  const auto call = [&](PermissionReply reply) {
    return authorize("mcp__box__echo", {CustomIntent{"mcp_call", "box/echo"}}, {}, reply, true);
  };
  // needs_user brings the question even in full access. "Once" leaves nothing behind, so the
  // second call asks as well; its "always" is a grant, and the third is approved before its reject
  // could be used.
  EXPECT_EQ(call(PermissionReply::once), "asks");
  EXPECT_EQ(call(PermissionReply::always), "asks");
  EXPECT_EQ(call(PermissionReply::reject), "approved");
}

// The agent could tell itself at the end of the job what it may not do now.
TEST_F(SessionPermissionsTest, StartsNoJobThatOutlivesTheLimitsOfItsTurn) {
  const auto start_job = [&] { return authorize("job_start", {ExecShellIntent{"pwd", ""}}); };
  broker->set_session_mode("s", DaemonPermissionMode::full_access);
  // The turn is tighter than the session. Reading with pwd is fine in it, but the end of a job
  // would begin a turn with full access, so the same command is refused as a job.
  broker->give_turn_mode("s", "turn", DaemonPermissionMode::read_only);
  EXPECT_EQ(run("pwd"), "approved");
  EXPECT_EQ(start_job(), "tool `job_start` blocked by read-only permission mode");
  // With the session as tight as the turn, the job has nothing to gain by its end and may start.
  broker->set_session_mode("s", DaemonPermissionMode::read_only);
  EXPECT_EQ(start_job(), "approved");
}

TEST_F(SessionPermissionsTest, KeepsFilesFromCommandsAndSearches) {
  using enum PermissionEffect;
  // Without rules there is nothing to keep, and the result is an empty function, which a caller
  // can check before he tests any file.
  EXPECT_FALSE(port.kept_files("Grep", ".", ""));
  rules = {
      {"read_path", "private", deny}, {"Read", "*.pem", ask}, {"read_path", "private/a", allow}};
  for (const char* name : {"private/a", "private/b", "src/a"}) work.write(name, "key");
  // Needed for "git show" below, which prints what the last commit added, the forbidden file among
  // it.
  work.commit();
  // The same file reached by name, by a detour, by a search of everything, by a star, through the
  // last commit and after a change of directory.
  for (const char* line : {"cat private/b", "cat src/../private/b", "grep -r key .", "cat */b",
                           "git show", "cd private && cat b"}) {
    EXPECT_THAT(run(line), testing::HasSubstr("which a permission rule forbids")) << line;
  }
  EXPECT_EQ(run("cat x.pem"), "asks");
  // Fine are the files outside the rule and the one excepted from it, and commands that give names
  // but no contents.
  for (const char* line : {"cat src/a", "cat private/a", "ls private", "git branch"}) {
    EXPECT_EQ(run(line), "approved") << line;
  }
  // No rule asks about the directory itself, so the user hasn't been asked, and x.pem is kept out
  // along with what is forbidden.
  const auto kept = port.kept_files("Grep", ".", "");
  EXPECT_TRUE(kept("private/b"));
  EXPECT_TRUE(kept("x.pem"));
  EXPECT_FALSE(kept("private/a"));
  EXPECT_FALSE(kept("src/a"));
  // The rule names Read but holds for Grep too, which shows contents. Ls gives names and passes.
  EXPECT_EQ(authorize("Grep", {}, {"x.pem"}), "asks");
  EXPECT_EQ(authorize("Ls", {}, {"x.pem"}), "approved");

  // Now a rule asks about the directory as well. The answer to that covers src/a, while the
  // forbidden file stays kept.
  rules = {{"read_path", "*", ask}, {"read_path", "private", deny}};
  EXPECT_TRUE(port.kept_files("Grep", ".", "")("private/b"));
  EXPECT_FALSE(port.kept_files("Grep", ".", "")("src/a"));
}

// What the user keeps back stays so when he allows all commands. He is asked about those that are
// there for showing files when nobody can tell which.
TEST_F(SessionPermissionsTest, KeepsFilesFromCommandsThatAreAllAllowed) {
  using enum PermissionEffect;
  for (const char* name : {"private/b", ".env", "x.pem", "src/a", "b"}) work.write(name, "key");
  work.write(".gitignore", "x.pem\n");
  ::setenv("HOME", work.path().c_str(), 1);
  const std::vector<PermissionRule> about_files = {
      {"read_path", "private", deny}, {"Read", ".env", deny}, {"Read", "*.pem", ask}};
  // Both ways to allow every command, by the mode and by a rule, have to give the same results for
  // the same files.
  for (const bool by_rule : {false, true}) {
    rules = about_files;
    if (by_rule) rules.push_back({"ExecCommand", "*", allow});
    broker->set_session_mode(
        "s", by_rule ? DaemonPermissionMode::ask : DaemonPermissionMode::full_access);
    // A file reached by a pattern, a search or a revision counts like one that is named. With
    // x.pem and private/b in one command, the refusal for the second beats the question for the
    // first.
    for (const char* line : {"cat private/b", "cat src/../private/b", "cat .e*",
                             "cd private && cat b", "cat x.pem private/b", "grep -r key .",
                             "rg key", "rg --hidden key src .env", "git show HEAD:private/b"}) {
      EXPECT_THAT(run(line), testing::HasSubstr("which a permission rule forbids")) << line;
    }
    // HOME is the repository, so the command reads private/b. A file b in the root may be read,
    // which shows that the directory of the command is taken into account.
    EXPECT_THAT(run("cat b", PermissionReply::reject, "~/private"),
                testing::HasSubstr("which a permission rule forbids"));
    // A rule asks about the first file, and for the second nobody can say which file is meant.
    for (const char* line : {"cat x.pem", "cat $FILE"}) EXPECT_EQ(run(line), "asks") << line;
    // The word private alone forbids nothing: it may be the text to search for, a path whose
    // history is listed or a folder to write in. An unknown $FILE is no reason to ask either when
    // the command isn't one for showing files.
    for (const char* line :
         {"cat src/a b", "ls private", "rg key src", "grep -r private src", "git log private",
          "find . -name '*b'", "touch private/new", "make; ./run $FILE"}) {
      EXPECT_EQ(run(line), "approved") << line;
    }
  }
}

}  // namespace
}  // namespace brask
