/*
 * Checks how a session is picked for a delegation, how assistants are found by name, what waiting
 * work is said to wait for, and how results reach the Chief. Each test builds what it needs, from
 * stores in a temporary directory or a test ledger, so none relies on what another left. Several
 * expectations quote the exact wording, so a changed message fails here too. The last test joins
 * the ledger, the sessions and the turn queue, which have to agree after work was cut off midway.
 */
#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/json/elements.h"
#include "chat/queues/scripted_conversation.h"
#include "work/chief/ledger/test_ledger.h"
#include "work/chief/runs/assistants.h"
#include "work/chief/runs/chief_delivery.h"
#include "work/chief/runs/delegation_session.h"
#include "work/chief/runs/waits.h"
#include "workspaces/catalog/assistants.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// The order of the members matters: the roots are derived from the directory, and each store is
// built from what stands above it. They are destroyed in reverse, so the directory goes last.
struct TestAssistants {
  TemporaryDirectory directory;
  const StorageRoots roots = StorageRoots::from_user_root(directory.path());
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  const WorkspaceInfoDto ann = create_assistant_workspace(workspaces, {.name = "Ann"}, "en-US");
};

TEST(DelegationSession, IsTheOneOnTheSubjectWhenTheUserWantsThat) {
  TestAssistants test;
  const SessionScope scope{.workspace_id = test.ann.id, .workspace_path = test.ann.root_path};
  const EventBus events(32);
  // The first letter of the title makes the id, so these are "s-L" and "s-T".
  for (const char* title : {"Login page", "Taxes"}) {
    test.sessions.create_session(
        scope, {.session_id = std::string("s-") + title[0], .session_name = title}, events);
  }
  // The delegation is always "d", so "brask-delegation-d" as the answer means a new session
  // instead of one of the two above.
  const auto choose = [&](std::optional<SessionReusePolicy> policy, const char* title,
                          std::optional<std::string> target = {}) {
    return choose_delegation_session(
               test.sessions, scope, {.delegation_id = "d", .title = title},
               {.wish = {.target_session_id = target, .session_policy = policy}})
        .id;
  };
  using enum SessionReusePolicy;
  // Only the automatic policy looks for a session on the same subject: "Mend the login page" finds
  // "Login page", while the fence matches nothing and gets a new session.
  EXPECT_EQ(choose(automatic, "Mend the login page"), "s-L");
  EXPECT_EQ(choose(automatic, "Paint the fence"), "brask-delegation-d");
  // Without a policy a fitting title isn't enough, but a named target is taken, even one on
  // another subject.
  EXPECT_EQ(choose({}, "Mend the login page"), "brask-delegation-d");
  EXPECT_EQ(choose({}, "Mend the login page", "s-T"), "s-T");
  // A wish for a fresh session outweighs the named target.
  EXPECT_EQ(choose(fresh, "Mend the login page", "s-T"), "brask-delegation-d");
  // Reuse fails when nothing fits, where automatic would have fallen back to a new session.
  EXPECT_THAT(failure_of([&] { choose(reuse, "Paint the fence"); }),
              HasSubstr("No active reusable session found"));
  const auto bob = create_assistant_workspace(test.workspaces, {.name = "Bob"}, "en-US");
  test.sessions.create_session({.workspace_id = bob.id, .workspace_path = bob.root_path},
                               {.session_id = "s-bob"}, events);
  test.sessions.create_session({.workspace_path = test.directory.path()}, {.session_id = "s-user"},
                               events);  // names no workspace
  // A named target has to be in the assistant's own workspace. Neither Bob's session nor one
  // without a workspace may be used, and the choice fails instead of quietly taking "s-L", which
  // would fit the title.
  for (const char* others : {"s-bob", "s-user"}) {
    EXPECT_THAT(failure_of([&] { choose(automatic, "Mend the login page", others); }),
                HasSubstr("doesn't belong to assistant"))
        << others;
  }

  // The assistant's name is trimmed, the query ignores case, and a limit of 0 still lets the one
  // match through.
  const Json listed =
      list_assistant_sessions(test.sessions, {.assistant_id = " Ann ", .query = "TAX", .limit = 0});
  const auto sessions = elements(listed["sessions"]);
  ASSERT_THAT(sessions, SizeIs(1));
  EXPECT_EQ(sessions[0]["sessionId"], "s-T");
}

TEST(Assistants, AreKnownByTheirNamesAndOnce) {
  TestAssistants test;
  const std::string id = test.ann.assistant_id.value();
  // The last argument decides about names without an assistant workspace: with true, "CHIEF"
  // becomes the Chief's id and the unknown "bob" comes back trimmed; with false, "CHIEF" is an
  // error that repeats the name as given.
  EXPECT_EQ(resolve_assistant(test.workspaces, " Ann ", false), id);
  EXPECT_EQ(resolve_assistant(test.workspaces, "CHIEF", true), kChiefId);
  EXPECT_EQ(resolve_assistant(test.workspaces, " bob ", true), "bob");
  EXPECT_EQ(failure_of([&] { resolve_assistant(test.workspaces, "CHIEF", false); }),
            "Unknown target assistant 'CHIEF': no matching assistant workspace found");

  {
    CatalogUpdate update = test.workspaces.begin_catalog_update();
    // A copy of Ann's workspace that differs only in its id and kind, so the refusal below can
    // only come from its being remote.
    auto far = test.ann;
    far.id = "far";
    far.workspace_kind = "remote";
    update.catalog.workspaces[far.id] = far;
    update.commit();
  }
  // With no path given, the workspace's root is used. For a remote workspace even an explicit path
  // is refused.
  EXPECT_EQ(resolve_project_path(test.workspaces, {}, test.ann.id), test.ann.root_path);
  EXPECT_THAT(failure_of([&] { resolve_project_path(test.workspaces, "/here", "far"); }),
              HasSubstr("is on another machine"));

  // This is a copy, so the changes below never reach the store.
  WorkspaceCatalog catalog = *test.workspaces.catalog_snapshot();
  catalog.workspaces.erase("far");
  // The twin shares Ann's assistant id and mustn't be listed a second time. The other has an id of
  // its own but bears the Chief's tag, in other capitals, and mustn't be listed at all.
  auto twin = test.ann, chief = test.ann;
  twin.id = "twin";
  twin.status = "Inactive";
  chief.id = "chief";
  chief.assistant_id = "boss";
  chief.tags = {"Brask-Chief"};
  catalog.workspaces[twin.id] = twin;
  catalog.workspaces[chief.id] = chief;
  const auto known = known_assistants(catalog);
  ASSERT_THAT(known, SizeIs(1));
  EXPECT_EQ(known[0].root, test.ann.root_path);
  EXPECT_EQ(known[0].engine, "Standard");
}

TEST(Waits, SayForWhomAndWhetherTheUserHasToDecide) {
  using enum WorkerRunStatus;
  TestLedger test;
  // Makes a pair: a mission in the given state with its run "of x", and a mission depending on it
  // whose run "behind x" is the one that may have to wait.
  const auto add = [&](const std::string& id, MissionStatus status, WorkerRunStatus worker) {
    MissionRecord mission = test.mission(id);
    mission.status = status;
    test.add(mission, {test.run("of " + id, id, worker)});
    test.add(test.mission("after " + id, {id}), {test.run("behind " + id, "after " + id)});
  };
  add("a", MissionStatus::running, running);
  add("b", MissionStatus::needs_approval, ready_for_approval);
  add("c", MissionStatus::cancelled, stopped);
  add("d", MissionStatus::completed, merged);
  // A chain within one mission. The writer is told of the tester, its direct predecessor, and not
  // of the coder further up who holds up both.
  test.add(test.mission("squad"), {test.run("coder", "squad", ready_for_approval),
                                   test.run("tester", "squad", queued, {"coder"}),
                                   test.run("writer", "squad", queued, {"tester"})});
  // The match is exact, so it also shows who is absent: "behind d", whose predecessor is
  // completed, and the runs that are no longer queued, such as "of a" and "coder".
  EXPECT_THAT(
      find_waits(test.store),
      UnorderedElementsAre(Pair("behind a", "Waits for \"Mission a\""),
                           Pair("behind b", "Waits for the user's decision on \"Mission b\""),
                           Pair("behind c", "Waits for \"Mission c\", which was cancelled"),
                           Pair("tester", "Waits for the user's decision on \"Run coder\""),
                           Pair("writer", "Waits for \"Run tester\"")));
}

TEST(Delivery, TellsOfFailuresAndKeepsLongReportsShort) {
  std::vector<DelegationRecord> results(3);
  results[1].status = DelegationStatus::failed;
  results[2].last_report = std::string(2000, 'x');
  // One failure among the three is enough to change the label of the whole delivery, while its
  // count still covers all three.
  const auto prompt = delivery_prompt({.target = {"s", "w"}, .results = results}, results[0]);
  EXPECT_EQ(prompt.composer_draft.value()["value"], "「协作异常」工作流（3 项任务）");
  // The quotation marks on both sides pin the cut: exactly 1600 of the 2000 characters remain,
  // with nothing added.
  EXPECT_THAT(prompt.content, HasSubstr("\"" + std::string(1600, 'x') + "\""));
}

TEST(Delivery, ReachesTheChiefOnceWheneverADaemonDies) {
  TestAssistants test;
  {
    CatalogUpdate update = test.workspaces.begin_catalog_update();
    update.catalog.workspaces[test.ann.id].tags = {"brask-chief"};
    update.commit();
  }
  const SessionScope scope{.workspace_id = test.ann.id, .workspace_path = test.ann.root_path};
  const EventBus events(32);
  test.sessions.create_session(scope, {.session_id = "chat", .session_name = "Chat"}, events);
  const auto chat = std::make_shared<ScriptedConversation>();
  TurnQueue queue(test.directory / "queue.json",
                  FindConversation([&](auto&, auto&) { return chat; }), events);

  TestLedger ledger;
  ChiefStore& store = ledger.store;
  // Each id names the step that was never reached: claiming the delivery, putting its prompt into
  // the queue, or noting in the ledger that it was delivered.
  for (const std::string id : {"unclaimed", "unqueued", "unsettled"}) {
    ledger.delegate(ledger.mission(id), id, "", "chat", test.ann.id);
    store.change(ledger::claim_runnable_delegations, store.epoch());
    store.change(ledger::transition_delegation, id, DelegationStatus::failed, "lost " + id);
  }
  store.change(ledger::claim_chief_delivery, "unqueued");
  // This prompt is in the queue already while its delivery is still open in the ledger, so
  // delivering it again must not queue it twice.
  queue.enqueue(delivery_prompt(store.change(ledger::claim_chief_delivery, "unsettled").value(),
                                store.read(ledger::find_delegation, "unsettled").value()));

  const auto open = store.look(ledger::list_open_chief_deliveries);
  EXPECT_THAT(open, SizeIs(3));
  // The second round uses the list taken before the first, so it repeats deliveries that are
  // settled by then. The queue must still hold 3 prompts, not 4 or 6.
  for (int round = 0; round < 2; ++round) {
    for (const std::string& id : open) deliver_to_chief(store, test.sessions, queue, id);
  }
  EXPECT_THAT(store.look(ledger::list_open_chief_deliveries), IsEmpty());
  EXPECT_THAT(queue.list("chat"), SizeIs(3));
}

}  // namespace
}  // namespace brask
