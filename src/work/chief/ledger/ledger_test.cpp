/*
 * Runs the Chief's ledger against real SQLite files and checks what each step leaves behind. Apart
 * from the tests of derived mission status and of write scopes, which need no database, each test
 * fills a TestLedger with missions, runs or delegations and then hands ledger functions with their
 * arguments to its store: change for writes, read and look for queries. Work moves by claims: a
 * process takes it under its store's epoch, marks it running, settles it, and an approval is
 * claimed, checkpointed and finished in that order. A second ChiefStore on the same file plays
 * another process. Many steps are tried twice, since a repeated one has to be refused, by an empty
 * or false result or by a Failure.
 */
#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/git/test_repository.h"
#include "base/sqlite/columns.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/draft_ledger.h"
#include "work/chief/ledger/mission_state.h"
#include "work/chief/ledger/overview_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/test_ledger.h"
#include "work/chief/ledger/timeline_ledger.h"
#include "work/chief/ledger/worker_claims.h"
#include "work/chief/ledger/write_scope.h"
#include "work/chief/records/ledger_time.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using Run = WorkerRunStatus;

// Turns a refusal into text that can be compared: "" if the work went through, otherwise the
// message of the Failure. An exception of another type passes through and fails the test.
std::string complaint_of(const auto& work) {
  try {
    work();
    return "";
  } catch (const Failure& failure) {
    return failure.what();
  }
}

// Feeds hand-made facts to derive_mission_outlook, which yields the mission's status and the
// queued runs that can no longer begin because something they depend on has ended badly.
TEST(MissionState, FollowsFromTheWorkOnIt) {
  using Mission = MissionStatus;
  using Delegation = DelegationStatus;
  // The facts are given by position: the runs, the status of a delegation, and whether another
  // mission must end first. A run is its id, its status, what it depends on, and whether the user
  // may still repair it. In the chain, a is stopped, b needs a and c needs b, so b and c fall
  // although c is listed first. If a is only awaiting repair, b is kept queued and the stopped
  // list stays empty.
  const struct {
    const char* about;
    MissionFacts facts;
    std::optional<Mission> status;
    std::vector<std::string> stopped;
  } kCases[] = {
      {"nobody works on it", {}, {}, {}},
      {"an assistant waits", {{}, Delegation::waiting}, Mission::running, {}},
      {"a prerequisite failed",
       {{{"a", Run::failed}, {"b", Run::queued, {"a"}}}},
       Mission::failed,
       {"b"}},
      {"the whole chain falls, in whatever order it stands",
       {{{"c", Run::queued, {"b"}}, {"b", Run::queued, {"a"}}, {"a", Run::stopped}}},
       Mission::cancelled,
       {"b", "c"}},
      {"the user may still repair it",
       {{{"a", Run::failed, {}, true}, {"b", Run::queued, {"a"}}}},
       Mission::needs_approval,
       {}},
      {"it waits for another mission", {{{"a", Run::queued}}, {}, true}, Mission::planned, {}},
      {"it may begin", {{{"a", Run::queued}}}, Mission::running, {}},
      {"one is lost, one works",
       {{{"a", Run::interrupted}, {"b", Run::running}}},
       Mission::running,
       {}},
      {"one is lost", {{{"a", Run::interrupted}, {"b", Run::queued}}}, Mission::interrupted, {}},
      {"all is done", {{{"a", Run::merged}, {"b", Run::completed}}}, Mission::completed, {}},
  };
  // The description is attached to both checks, as a failure in a loop would not otherwise tell
  // which case it belongs to.
  for (const auto& it : kCases) {
    const MissionOutlook outlook = derive_mission_outlook(it.facts);
    EXPECT_EQ(outlook.status, it.status) << it.about;
    EXPECT_EQ(outlook.stopped, it.stopped) << it.about;
  }
}

// Builds a database with the old tables by hand, then works on the same file through the store,
// which has to bring it up to date without losing rows.
TEST(Ledger, OpensWhatAnOlderProgramHasWritten) {
  TestLedger test;
  {
    // The inner block closes this raw connection before the store is first asked for anything.
    Database old(test.file);
    // user_version tells the migration which tables it finds, here those of version 4. The rows
    // are awkward on purpose: run w has a layer of -3 and a mandate that is no valid JSON, and the
    // delegation 'new' has a status the program does not know. The delegations are inserted
    // without column names, so their sixteen values must keep the order of the table's columns.
    old.run_script(R"(
      CREATE TABLE chief_config (id TEXT PRIMARY KEY, display_name TEXT NOT NULL,
        proactive_enabled INTEGER NOT NULL DEFAULT 1, patrol_cooldown_secs INTEGER NOT NULL DEFAULT
        900, stall_threshold_secs INTEGER NOT NULL DEFAULT 1800, max_concurrent_write_workers INTEGER
        NOT NULL DEFAULT 4, max_retry_rounds INTEGER NOT NULL DEFAULT 2, updated_at TEXT NOT NULL,
        engine TEXT NOT NULL DEFAULT 'Standard', model_id TEXT);
      CREATE TABLE missions (id TEXT PRIMARY KEY, lead_assistant_id TEXT NOT NULL,
        delegated_by_chief INTEGER NOT NULL DEFAULT 0, item_id TEXT, workspace_path TEXT, title TEXT
        NOT NULL, summary TEXT NOT NULL DEFAULT '', kind TEXT NOT NULL, status TEXT NOT NULL,
        retry_count INTEGER NOT NULL DEFAULT 0, max_retries INTEGER NOT NULL DEFAULT 2, created_at
        TEXT NOT NULL, updated_at TEXT NOT NULL);
      CREATE TABLE worker_runs (id TEXT PRIMARY KEY, mission_id TEXT NOT NULL REFERENCES missions(id)
        ON DELETE CASCADE, lead_assistant_id TEXT NOT NULL, item_id TEXT, template_id TEXT NOT NULL,
        role_name TEXT NOT NULL, title TEXT NOT NULL, engine TEXT NOT NULL, layer INTEGER NOT NULL
        DEFAULT 0, status TEXT NOT NULL, uses_worktree INTEGER NOT NULL DEFAULT 0, worktree_id TEXT,
        worktree_path TEXT, branch TEXT, claim_key TEXT, depends_on_json TEXT NOT NULL DEFAULT '[]',
        retry_round INTEGER NOT NULL DEFAULT 0, mandate_json TEXT NOT NULL DEFAULT '{}',
        handoff_json TEXT, started_at TEXT NOT NULL, updated_at TEXT NOT NULL, finished_at TEXT,
        superseded_by TEXT, execution_epoch TEXT, runtime_live INTEGER NOT NULL DEFAULT 0);
      CREATE TABLE approval_queue (id TEXT PRIMARY KEY, item_id TEXT, mission_id TEXT NOT NULL
        REFERENCES missions(id) ON DELETE CASCADE, worker_id TEXT, lead_assistant_id TEXT NOT NULL,
        kind TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL, diff_stats TEXT, branch TEXT,
        worktree_path TEXT, options_json TEXT NOT NULL DEFAULT '[]', status TEXT NOT NULL,
        decision_note TEXT, created_at TEXT NOT NULL, resolved_at TEXT, review_snapshot_json TEXT,
        operation_epoch TEXT, git_result TEXT, claim_cleanup TEXT);
      CREATE TABLE proactive_alerts (id TEXT PRIMARY KEY, kind TEXT NOT NULL, dedup_key TEXT NOT NULL
        UNIQUE, severity TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL,
        related_assistant_ids_json TEXT NOT NULL DEFAULT '[]', related_item_ids_json TEXT NOT NULL
        DEFAULT '[]', requires_user_approval INTEGER NOT NULL DEFAULT 1, draft_action_json TEXT,
        status TEXT NOT NULL, created_at TEXT NOT NULL, cooldown_until TEXT NOT NULL);
      CREATE TABLE global_timeline (id TEXT PRIMARY KEY, assistant_id TEXT NOT NULL, track TEXT NOT
        NULL, category TEXT NOT NULL, title TEXT NOT NULL, summary TEXT NOT NULL, tags_json TEXT NOT
        NULL DEFAULT '[]', tags_text TEXT NOT NULL DEFAULT '', item_id TEXT, status TEXT NOT NULL
        DEFAULT 'active', superseded_by TEXT, content_hash TEXT NOT NULL, created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL, source_session_id TEXT);
      CREATE TABLE global_timeline_vectors (entry_id TEXT NOT NULL REFERENCES global_timeline(id) ON
        DELETE CASCADE, model_fingerprint TEXT NOT NULL, content_hash TEXT NOT NULL, dimensions
        INTEGER NOT NULL, vector BLOB NOT NULL, updated_at TEXT NOT NULL, PRIMARY KEY (entry_id,
        model_fingerprint));
      CREATE TABLE assistant_profiles (assistant_id TEXT PRIMARY KEY, display_name TEXT NOT NULL,
        engine TEXT NOT NULL DEFAULT '', specialties_json TEXT NOT NULL DEFAULT '[]',
        preferred_worker_engines_json TEXT NOT NULL DEFAULT '[]', total_completed INTEGER NOT NULL
        DEFAULT 0, total_failed INTEGER NOT NULL DEFAULT 0, total_rejected INTEGER NOT NULL DEFAULT
        0, recent_pitfalls_json TEXT NOT NULL DEFAULT '[]', notes TEXT NOT NULL DEFAULT '',
        updated_at TEXT NOT NULL);
      CREATE TABLE active_threads (id TEXT PRIMARY KEY, title TEXT NOT NULL, assistant_ids_json TEXT
        NOT NULL DEFAULT '[]', item_ids_json TEXT NOT NULL DEFAULT '[]', status TEXT NOT NULL,
        conflict_note TEXT, updated_at TEXT NOT NULL);
      CREATE TABLE cooldown_distill_cursors (assistant_id TEXT NOT NULL, session_id TEXT NOT NULL,
        watermark_seq INTEGER NOT NULL DEFAULT 0, updated_at TEXT NOT NULL, PRIMARY KEY
        (assistant_id, session_id));
      CREATE TABLE delegations (delegation_id TEXT PRIMARY KEY, mission_id TEXT NOT NULL UNIQUE
        REFERENCES missions(id), target_assistant_id TEXT NOT NULL, target_workspace_id TEXT,
        project_workspace_id TEXT, session_id TEXT, turn_id TEXT, engine TEXT, status TEXT NOT NULL,
        title TEXT NOT NULL, summary TEXT NOT NULL, last_report TEXT, created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL, execution_epoch TEXT NOT NULL, mandate_json TEXT NOT NULL,
        UNIQUE (session_id, turn_id));
      INSERT INTO missions (id, lead_assistant_id, title, kind, status, created_at, updated_at)
        VALUES ('m', 'ann', 'Old', 'squad', 'needs_approval', 't', 't'), ('d', 'ann', 'D', 'solo',
        'running', 't', 't');
      INSERT INTO worker_runs (id, mission_id, lead_assistant_id, template_id, role_name, title,
        engine, status, layer, mandate_json, started_at, updated_at)
        VALUES ('w', 'm', 'ann', 'coder', 'r', 'W', 'e', 'ready_for_approval', -3, '{', 't', 't');
      INSERT INTO delegations VALUES ('dlg', 'd', 'ann', NULL, NULL, NULL, NULL, NULL, 'queued', 'D',
        '', NULL, 't', 't', 'e', '{"goal":"G"}'), ('new', 'm', 'ann', NULL, NULL, NULL, NULL, NULL,
        'reflecting', 'D', '', NULL, 't', 't', 'e', '{}');
      INSERT INTO global_timeline (id, assistant_id, track, category, title, summary, content_hash,
        created_at, updated_at, source_session_id) VALUES ('old', 'ann', 'session_cooldown',
        'decision', 'Deploy on Fridays', 'S', 'h', 't', 't', 's');
      PRAGMA user_version = 4;)");
  }
  const MissionRecord mission = test.store.read(ledger::find_mission, "m").value();
  EXPECT_EQ(mission.kind, MissionKind::squad);
  // The stored layer is -3 while the field is unsigned. It comes out as 0 instead of wrapping to a
  // huge number, and the broken mandate does not keep the run from being read.
  EXPECT_EQ(test.worker("w").layer, 0U);
  // What a newer program has written hides nothing else.
  EXPECT_THAT(test.store.read(ledger::list_delegations, true), SizeIs(1));
  // What was there before the index is found, and can be changed.
  EXPECT_THAT(test.store.read(ledger::search_timeline, "on frid", ledger::TimelineWish(), 5),
              SizeIs(1));
  // The last field names the entry that the new one replaces. It has blanks around it, and still
  // has to match the id "old".
  const ledger::Distilled next{{.id = "new",
                                .assistant_id = "ann",
                                .track = DigestTrack::session_cooldown,
                                .title = "Deploy on Mondays",
                                .created_at = "u",
                                .updated_at = "u"},
                               " old "};
  // One entry is applied for this assistant and session up to position 5.
  EXPECT_EQ(test.store.change(ledger::apply_cooldown_distill, "ann", "s", 5, std::vector{next}),
            1U);
  // Both titles contain "deploy on", so a single hit means that the replaced entry has left the
  // results.
  EXPECT_THAT(test.store.read(ledger::search_timeline, "deploy on", ledger::TimelineWish(), 5),
              SizeIs(1));
  // The same position a second time gives no value at all, which differs from a count of 0: the
  // batch was refused because the session has already been handled that far.
  EXPECT_EQ(test.store.change(ledger::apply_cooldown_distill, "ann", "s", 5, std::vector{next}),
            std::nullopt);
}

// The same DELETE goes through all three ways into the store, so only the way in can make the
// difference. read and look must fail in SQLite itself, and change reports the one row it removed.
TEST(Ledger, WritesInChangesOnly) {
  TestLedger test;
  test.add(test.mission("m"), {});
  const auto forget = [](Database& database) { return database.run("DELETE FROM missions"); };
  EXPECT_THROW(test.store.read(forget), SqliteError);
  EXPECT_THROW(test.store.look(forget), SqliteError);
  EXPECT_EQ(test.store.change(forget), 1);
}

// Follows a run whose process dies: it is left alone while its owner lives, becomes interrupted
// once the owner is gone, and is then replaced by a new attempt exactly once.
TEST(Ledger, LeavesTheWorkOfLivingProcessesAlone) {
  TestLedger test;
  ChiefStore other(test.file);
  test.add(test.mission("m"), {test.run("w", "m"), test.run("x", "m", Run::queued, {"w"})});
  // Only w can be claimed, because x is queued behind it. From here w belongs to the epoch of the
  // other store, which stays open to the end of the test.
  ASSERT_THAT(claim_runnable_workers(other), SizeIs(1));
  ASSERT_TRUE(other.change(ledger::mark_worker_running, "w", other.epoch()));
  EXPECT_THAT(
      test.store.change(ledger::reconcile_with_living, test.store.living_epochs()).interrupted,
      IsEmpty());
  {
    // This store exists just long enough to lend its epoch to w. It closes at the end of the
    // block, so its epoch is no longer among the living when they are next asked for.
    ChiefStore dead(test.file);
    test.store.change([&](Database& database) {
      database.run("UPDATE worker_runs SET execution_epoch = ? WHERE id = 'w'", dead.epoch());
    });
  }
  const auto lost = test.store.change(ledger::reconcile_with_living, test.store.living_epochs());
  ASSERT_THAT(lost.interrupted, SizeIs(1));
  EXPECT_EQ(test.status("m"), MissionStatus::interrupted);
  // The offer to recover is tied to w by its draft action, which lists the worker's id. That link
  // lets the ledger withdraw the alert once w has been resumed.
  const ProactiveAlert offer{.id = "a",
                             .kind = ProactiveAlertKind::interrupted_recovery,
                             .dedup_key = "recovery:w",
                             .draft_action = Json{{"workerIds", JsonArray{"w"}}},
                             .created_at = "t",
                             .cooldown_until = "t"};
  test.store.change(ledger::raise_alert, offer, ledger::AlertSubject());
  const auto alerts = [&] {
    return test.store.read(ledger::list_alerts, ProactiveAlertStatus::active);
  };
  // Refreshing the mission must not withdraw the offer while w can still be resumed.
  test.store.change(ledger::refresh_mission, "m");
  EXPECT_THAT(alerts(), SizeIs(1));

  // Whoever waited for the lost one waits for the next, and nobody is offered the lost one.
  auto next = test.run("w2", "m");
  next.retry_round = 1;
  // Replacing w with w2 also rewrites the dependencies of x. Otherwise x would go on waiting for
  // an attempt that has been given up.
  test.store.change(ledger::resume_attempt, "w", next);
  EXPECT_THAT(alerts(), IsEmpty());
  EXPECT_THAT(test.worker("x").depends_on, ElementsAre("w2"));
  // w already has a successor, so a second one is refused. Two attempts at the same work could
  // otherwise run side by side.
  EXPECT_THAT(complaint_of([&] { test.store.change(ledger::resume_attempt, "w", next); }),
              HasSubstr("no longer has a resumable attempt"));
}

// Tells apart a run that the user stopped himself and one that merely fell with the run it
// depended on. Resuming the cause brings back the second kind only.
TEST(Ledger, ResumesWhoWasStopped) {
  TestLedger test;
  test.add(test.mission("m"), {test.run("w", "m"), test.run("x", "m", Run::queued, {"w"}),
                               test.run("y", "m", Run::queued, {"w"})});
  // Passing a worker's id stops that run. Passing no id, as other tests do, cancels the whole
  // mission.
  const auto stop = [&](const char* id) {
    test.store.change(ledger::cancel_with_reason, "m", std::optional<std::string>(id), "Pause");
  };
  const auto resume = [&](const char* id, const char* next) {
    return complaint_of(
        [&] { test.store.change(ledger::resume_attempt, id, test.run(next, "m")); });
  };
  // y has to go first. Once w is stopped, whatever is queued behind it falls with it, as x does,
  // and y would no longer count as stopped on its own.
  stop("y");
  stop("w");
  EXPECT_EQ(test.status("m"), MissionStatus::cancelled);
  EXPECT_EQ(test.worker("x").status, Run::stopped);
  // An empty complaint means that the attempt was accepted. The mission then goes back from
  // cancelled to running, and x is queued again behind w2.
  EXPECT_EQ(resume("w", "w2"), "");
  EXPECT_EQ(test.status("m"), MissionStatus::running);
  EXPECT_EQ(test.worker("x").status, Run::queued);
  EXPECT_THAT(test.worker("x").depends_on, ElementsAre("w2"));
  EXPECT_EQ(test.worker("y").status, Run::stopped) << "The user has stopped it";

  // What he has rejected is over.
  stop("w2");
  // The row is written directly, since only the rejected state matters here and not the way to it.
  // w2 is stopped just as w was when it could be resumed, so the rejection makes the difference.
  test.store.change([](Database& database) {
    insert_row(database, "approval_queue",
               ApprovalItem{.id = "a",
                            .mission_id = "m",
                            .worker_id = "w2",
                            .lead_assistant_id = "ann",
                            .kind = ApprovalKind::merge_worktree,
                            .status = ApprovalStatus::rejected,
                            .created_at = "t"});
  });
  EXPECT_THAT(resume("w2", "w3"), HasSubstr("no longer has a resumable attempt"));
}

// Signs of life are recorded sparingly: a touch within ten seconds of the last update changes
// nothing and returns no receipt. A later one is recorded and also clears a stall alert.
TEST(Ledger, HearsOfARunOnceInTenSeconds) {
  TestLedger test;
  test.add(test.mission("m"), {test.run("w", "m")});
  claim_runnable_workers(test.store);
  const std::string epoch = test.store.epoch();
  // The first call moves the claimed run to running. The second finds it running already and
  // reports false, even though the epoch is the right one.
  EXPECT_TRUE(test.store.change(ledger::mark_worker_running, "w", epoch));
  EXPECT_FALSE(test.store.change(ledger::mark_worker_running, "w", epoch));
  const auto touch = [&] {
    return test.store.change(ledger::touch_worker_activity, "w", epoch, "9999");
  };
  EXPECT_FALSE(touch());
  // Moving the last update back spares the test a wait of ten seconds.
  test.store.change([](Database& database) {
    database.run("UPDATE worker_runs SET updated_at = '2026-01-01T00:00:00.000Z'");
  });
  const ProactiveAlert stalled{.id = "a",
                               .kind = ProactiveAlertKind::stalled_worker,
                               .dedup_key = "stalled:w",
                               .created_at = ledger_time(),
                               .cooldown_until = ledger_time()};
  using Subject = ledger::AlertSubject;
  // The subject holds the update time the run had when it was judged to be stalled. The alert is
  // raised only if the run still has that time, so a run that has moved on in between is not
  // reported.
  const Subject seen{Subject::Kind::run, "w", "2026-01-01T00:00:00.000Z"};
  EXPECT_TRUE(test.store.change(ledger::raise_alert, stalled, seen));
  EXPECT_FALSE(test.store.change(ledger::raise_alert, stalled, seen)) << "The user knows already";
  const auto receipt = touch();
  ASSERT_TRUE(receipt);
  EXPECT_TRUE(receipt->cleared_stall);
  // The touch has cleared the earlier alert, so that one no longer stands in the way. What refuses
  // this one is the run's newer update time.
  EXPECT_FALSE(test.store.change(ledger::raise_alert, stalled, seen)) << "It has gone on since";
}

// An alert is known by its dedup_key, not by its id. After a dismissal the same key stays quiet
// until the cooldown ends.
TEST(Ledger, RaisesAnAlertAgainWhenItsTimeHasCome) {
  TestLedger test;
  ProactiveAlert alert{
      .id = "first", .dedup_key = "k", .created_at = "10:00", .cooldown_until = "x"};
  ASSERT_TRUE(test.store.change(ledger::raise_alert, alert, ledger::AlertSubject()));
  // Dismissing sets the end of the cooldown to 11:00, in place of the "x" the alert began with.
  test.store.change(ledger::set_alert_status, "first", ProactiveAlertStatus::dismissed, "11:00");
  alert.id = "second";
  // 10:59 is still inside the cooldown and is refused. 11:00 is its very end and is accepted, so
  // the limit itself no longer counts as quiet.
  alert.created_at = "10:59";
  EXPECT_FALSE(test.store.change(ledger::raise_alert, alert, ledger::AlertSubject()));
  alert.created_at = "11:00";
  const auto raised = test.store.change(ledger::raise_alert, alert, ledger::AlertSubject());
  ASSERT_TRUE(raised);
  // The old row is used again, as there can be only one for each key. Callers must therefore take
  // the id from the result and not from the alert they passed in.
  EXPECT_EQ(raised->id, "first");
}

// Takes a run from settled to merged and its mission to completed, trying each step again or from
// the wrong process along the way.
TEST(Ledger, CarriesOutADecisionOnce) {
  TestLedger test;
  test.add(test.mission("m"), {test.run("w", "m", Run::running)});
  auto run = test.worker("w");
  run.status = Run::ready_for_approval;
  ApprovalItem approval{.id = "a",
                        .mission_id = "m",
                        .worker_id = "w",
                        .lead_assistant_id = "ann",
                        .kind = ApprovalKind::merge_worktree,
                        .created_at = "t"};
  // Settling stores the run's new status and the approval together. The second call finds the run
  // no longer active and reports false, so no second approval is queued.
  ASSERT_TRUE(test.store.change(ledger::settle_active_worker, run, std::optional(approval)));
  EXPECT_FALSE(test.store.change(ledger::settle_active_worker, run, std::optional(approval)));
  EXPECT_EQ(test.status("m"), MissionStatus::needs_approval);

  const std::string epoch = test.store.epoch();
  // A claim is exclusive even towards its own epoch, so one process cannot carry out the same
  // decision twice.
  EXPECT_TRUE(test.store.change(ledger::claim_approval, "a", epoch));
  EXPECT_FALSE(test.store.change(ledger::claim_approval, "a", epoch));
  // While the decision is being carried out the mission cannot be cancelled, as the merge may
  // already be under way.
  EXPECT_NE(complaint_of([&] {
              test.store.change(ledger::cancel_with_reason, "m", std::nullopt, std::nullopt);
            }),
            "");
  // Only the epoch that holds the claim may record the merge.
  EXPECT_NE(complaint_of([&] { test.store.change(ledger::checkpoint_merge, "a", "other", "c"); }),
            "");
  // The run counts as merged from this point, before the approval is finished. The fact is thus
  // stored even if the process ends between the two steps.
  test.store.change(ledger::checkpoint_merge, "a", epoch, "c");
  EXPECT_EQ(test.worker("w").status, Run::merged);
  approval.status = ApprovalStatus::approved;
  const ledger::FinishedApproval finished{approval, Run::merged};
  test.store.change(ledger::finish_approval, finished);
  EXPECT_EQ(test.status("m"), MissionStatus::completed);
  // Finishing twice is a Failure and not a quiet false, unlike settling or claiming twice.
  EXPECT_NE(complaint_of([&] { test.store.change(ledger::finish_approval, finished); }), "");
}

// The missions form two chains: c waits for b and b for a, while e waits for d and d for a. Unlike
// b and c, d already has a running worker.
TEST(Ledger, CancelsWhatOnlyWaitedForAMission) {
  TestLedger test;
  // Makes a mission that has not begun, with one worker named after it, so mission b gets wb.
  auto planned = [&](const char* id, const char* after) {
    auto mission = test.mission(id, {after});
    mission.status = MissionStatus::planned;
    test.add(mission, {test.run(std::string("w") + id, id)});
  };
  test.add(test.mission("a"), {test.run("wa", "a")});
  planned("b", "a");
  planned("c", "b");
  test.add(test.mission("d", {"a"}), {test.run("wd", "d", Run::running)});
  planned("e", "d");
  // The result names the workers that were stopped, and the missions behind this one are left to
  // the next call.
  EXPECT_THAT(test.store.change(ledger::cancel_with_reason, "a", std::nullopt, " "),
              ElementsAre("wa"));
  // b and c go, c through b. d is spared because its work has begun, and e because what it waits
  // for is still alive.
  const auto cancelled = test.store.change(ledger::cancel_downstream_missions, "a", "gone");
  EXPECT_THAT(cancelled, SizeIs(2));
  EXPECT_EQ(test.status("c"), MissionStatus::cancelled);
  EXPECT_EQ(test.worker("wc").status, Run::stopped);
  EXPECT_EQ(test.status("e"), MissionStatus::planned);
  // Working the status out anew from the runs must agree with the cancellation and not bring the
  // mission back.
  test.store.change(ledger::refresh_mission, "a");
  EXPECT_EQ(test.status("a"), MissionStatus::cancelled);
}

// Delegations of one workflow are reported together, once the last of them has ended. One without
// a workflow is reported by itself.
TEST(Delegations, ReportToTheChiefOnceForEachWorkflow) {
  TestLedger test;
  // ASSERT_TRUE leaves only this lambda when it fails; the test goes on with the lines after the
  // call.
  const auto finish = [&](const std::string& id, DelegationStatus status) {
    ASSERT_TRUE(test.store.change(ledger::transition_delegation, id, status, "done " + id));
  };
  test.delegate(test.mission("a"), "da", "flow");
  test.delegate(test.mission("b"), "db", "flow");
  test.delegate(test.mission("c"), "dc", "flow");
  test.delegate(test.mission("x"), "dx", "");
  const auto claimed = test.store.change(ledger::claim_runnable_delegations, test.store.epoch());
  ASSERT_THAT(claimed, SizeIs(4));
  EXPECT_EQ(claimed[0].mandate.goal, "Mission a");
  EXPECT_FALSE(test.store.change(ledger::transition_delegation, "da", DelegationStatus::completed,
                                 std::nullopt))
      << "It has no session yet";
  for (const auto& it : claimed) {
    const std::string& id = it.delegation.delegation_id;
    // Each delegation gets a session of its own, since the turn is the same for all and a pair of
    // session and turn may occur only once.
    const ledger::DelegationBinding binding{"ws", {}, "s-" + id, "t", "standard"};
    EXPECT_TRUE(test.store.change(ledger::bind_delegation, id, binding));
    // A binding is final: the same one again is refused, and so the session of a delegation cannot
    // be swapped while it works.
    EXPECT_FALSE(test.store.change(ledger::bind_delegation, id, binding));
  }
  finish("da", DelegationStatus::completed);
  // db and dc are still open, so there is nothing to deliver yet.
  EXPECT_FALSE(test.store.change(ledger::claim_chief_delivery, "da"));
  // A cancelled one holds up nobody, and the others are told of by whoever has cancelled it.
  test.store.change(ledger::cancel_with_reason, "c", std::nullopt, std::nullopt);
  finish("db", DelegationStatus::completed);
  // Whoever cancels c needs a finished member of the same workflow through which to ask for the
  // delivery. db is done by now, so one is found.
  EXPECT_TRUE(test.store.read(ledger::find_finished_companion, "c"));
  const auto delivery = test.store.change(ledger::claim_chief_delivery, "db");
  ASSERT_TRUE(delivery);
  EXPECT_EQ(delivery->target.session_id, "chief-session");
  // The results are those of da and db. The cancelled dc is neither waited for nor listed.
  ASSERT_THAT(delivery->results, SizeIs(2));
  EXPECT_EQ(delivery->results[0].last_report, "done da");
  // The delivery belongs to the whole workflow, so da cannot claim it again after db has.
  EXPECT_FALSE(test.store.change(ledger::claim_chief_delivery, "da"));
  EXPECT_TRUE(
      test.store.change(ledger::transition_delegation, "dx", DelegationStatus::waiting, "later"));
  // A failure is reported to the Chief just like a success.
  finish("dx", DelegationStatus::failed);
  EXPECT_TRUE(test.store.change(ledger::claim_chief_delivery, "dx"));
}

// A change carries the execution the user was looking at. It applies only if that is still the
// current one, so two changes made from the same view cannot overwrite each other unnoticed.
TEST(Delegations, ChangeHowTheyRunOnlyAsTheUserHasSeenThem) {
  TestLedger test;
  test.delegate(test.mission("a"), "da", "");
  // The empty second field says that nothing had been set when the user looked. After the first
  // change this is no longer true, which is why the identical request then fails.
  const UpdateQueuedExecutionRequest first{
      "da", {}, {.reasoning_effort = " HIGH", .service_tier = "fast", .preset_id = "code"}};
  EXPECT_TRUE(test.store.change(ledger::update_queued_execution, first));
  EXPECT_FALSE(test.store.change(ledger::update_queued_execution, first));
  const auto now = test.store.read(ledger::find_delegation, "da")->execution;
  // fast_mode follows from the service tier "fast"; the request does not set it itself.
  EXPECT_EQ(now.fast_mode, true);
  EXPECT_TRUE(test.store.change(ledger::update_queued_execution,
                                UpdateQueuedExecutionRequest{"da", now, {}}));
  const auto mandate = test.store.read(ledger::delegation_mandate, "a").value();
  // An empty wish replaces the earlier one completely, so the preset is gone. The delivery target
  // in the same mandate has to survive the change.
  EXPECT_EQ(mandate.wish.preset_id, std::nullopt);
  EXPECT_TRUE(mandate.chief_delivery);
}

// A draft keeps the conversation it was first saved from. Launching it creates its missions in one
// change and uses it up.
TEST(Drafts, BelongToOneConversationUntilTheyAreLaunched) {
  TestLedger test;
  WorkflowDraftRecord draft{
      .id = "d", .title = "D", .steps = {{.id = "s"}}, .created_at = "1", .updated_at = "1"};
  const ChiefDeliveryTarget mine{"s1", "ws"}, other{"s2", "ws"};
  test.store.change(ledger::save_workflow_draft, draft, std::optional(mine));
  // Saving without a conversation is allowed and keeps the known one. Only naming a different one
  // is refused.
  test.store.change(ledger::save_workflow_draft, draft, std::nullopt);
  EXPECT_NE(complaint_of([&] {
              test.store.change(ledger::save_workflow_draft, draft, std::optional(other));
            }),
            "");
  auto mission = test.mission("m");
  const ledger::PlannedMission planned{
      mission, {{.delegation_id = "dm", .mission_id = "m", .created_at = "1"}, {}, "epoch"}};
  // The same mission twice makes the launch fail at the second, after the first could already have
  // been written.
  const std::vector twice{planned, planned};
  EXPECT_NE(complaint_of([&] { test.store.change(ledger::launch_workflow, draft, "w", twice); }),
            "");
  EXPECT_FALSE(test.store.read(ledger::find_mission, "m")) << "All or nothing";
  const auto launched =
      test.store.change(ledger::launch_workflow, draft, "w", std::vector{planned});
  // The mandate was passed in empty. Its target comes from the draft, which also shows that the
  // save without a conversation did not erase it.
  EXPECT_EQ(launched.missions[0].start.mandate.chief_delivery, mine);
  EXPECT_NE(complaint_of([&] { test.store.change(ledger::launch_workflow, draft, "w", twice); }),
            "");
  // A launched draft can no longer be discarded; this is reported as false and not as a Failure.
  EXPECT_FALSE(test.store.change(ledger::discard_workflow_draft, "d"));
}

TEST(Timeline, FindsPhrasesAndThenWords) {
  TestLedger test;
  // The id also serves as the time of creation and update, so entry 3 is the newest.
  const auto add = [&](const char* id, const char* title, std::vector<std::string> tags) {
    const GlobalTimelineEntry entry{.id = id,
                                    .assistant_id = "ann",
                                    .title = title,
                                    .tags = std::move(tags),
                                    .created_at = id,
                                    .updated_at = id};
    test.store.change(ledger::insert_timeline_entry, entry, std::nullopt);
  };
  add("1", "deploy the fix", {});
  add("2", "deploy", {"Fix"});
  add("3", "say \"a\"", {});
  // Writes each hit as its id and the first four characters of its score, so 0.750000 becomes
  // 0.75. This cuts and does not round.
  const auto search = [&](const char* query) {
    std::string found;
    for (const auto& hit :
         test.store.read(ledger::search_timeline, query, ledger::TimelineWish(), 9)) {
      found += hit.entry.id + ":" + std::to_string(hit.score).substr(0, 4) + " ";
    }
    return found;
  };
  // Case and outer blanks do not matter. Entry 1 has both words in its title and scores 1.00;
  // entry 2 has "fix" only as a tag and comes after it with 0.75.
  EXPECT_EQ(search(" Deploy Fix "), "1:1.00 2:0.75 ");
  // Quotation marks in a query are text to look for and must not act as search syntax.
  EXPECT_THAT(search("\"a\""), HasSubstr("3:"));
  // Two letters from within a word are enough.
  EXPECT_THAT(search("fi"), HasSubstr("1:"));
  // An empty query finds the newest entry first, with the full score.
  EXPECT_THAT(search(""), testing::StartsWith("3:1.00"));

  EXPECT_THAT(test.store.read(ledger::entries_needing_vectors, "model", true, 64), SizeIs(3));
  const auto [entry, hash] = test.store.read(ledger::entries_needing_vectors, "model", true, 64)[0];
  // The hash is the one read together with the entry, which ties the vector to the text it was
  // made from.
  const std::vector<ledger::TimelineVector> vectors{{entry.id, hash, {1, 2, 3}}};
  test.store.change(ledger::store_timeline_vectors, "model", vectors);
  EXPECT_THAT(test.store.read(ledger::entries_needing_vectors, "model", true, 64), SizeIs(2));
  const std::vector wanted{entry.id};
  EXPECT_THAT(test.store.read(ledger::load_vectors, "model", wanted).at(entry.id),
              ElementsAre(1, 2, 3));
  // Vectors are kept for each model separately, since those of different models cannot be
  // compared.
  EXPECT_THAT(test.store.read(ledger::load_vectors, "other", wanted), IsEmpty());
}

// First checks how a path is brought into its normal form, then where two scopes built from such
// paths overlap.
TEST(WriteScope, KnowsWhereTwoWritersMeet) {
  const struct {
    const char *path, *normal;
  } kPaths[] = {{"./src//lib/", "src/lib"},
                {"src\\lib", "src/lib"},
                {"a/../b", "b"},
                {"src/**", "src"},
                {"**", "."},
                {"src/**/x", ""},
                {"*.rs", ""},
                {"a/../../x", ""},
                {"/etc", ""},
                {"C:/x", ""},
                {" ", ""}};
  for (const auto& it : kPaths) {
    std::string normal;
    // The complaint itself is not looked at. If the path is refused, normal is never assigned and
    // stays empty.
    complaint_of([&] { normal = normalize_write_path(it.path, false); });
    EXPECT_EQ(normal, it.normal) << it.path;
  }
  using Paths = std::vector<std::string>;
  // Each side has the paths it may write and those it may not. The result is the narrower path:
  // src and src/app meet in src/app, unless one side excludes it. Whole names are compared, so src
  // and srcx do not meet. No allowed path at all means everywhere, so only "lib" is left when docs
  // is excluded. Src and src meet only where the repository ignores case.
  const struct {
    Paths a, a_not, b, b_not, shared;
    bool ignores_case = false;
  } kScopes[] = {{{"src"}, {}, {"src/app"}, {}, {"src/app"}},
                 {{"src"}, {"src/app"}, {"src/app"}, {}, {}},
                 {{"src"}, {}, {"srcx"}, {}, {}},
                 {{}, {"docs"}, {"docs/a", "lib"}, {}, {"lib"}},
                 {{"Src"}, {}, {"src"}, {}, {}},
                 {{"Src"}, {}, {"src"}, {}, {"src"}, true}};
  for (const auto& it : kScopes) {
    const ScopeRepository repository{.ignores_case = it.ignores_case};
    const WriteScope a(repository, it.a, it.a_not), b(repository, it.b, it.b_not);
    EXPECT_EQ(a.intersections(b), it.shared);
  }
  // Excluding the root takes away all that was allowed, and a scope with nothing left is refused.
  EXPECT_NE(complaint_of([] { WriteScope({}, {"src"}, {"."}); }), "");
}

// Claims runs whose write paths overlap and checks that only one of them works at a time, even if
// their missions work in different directories of the same repository.
TEST(WorkerClaims, KeepWritersApart) {
  TestLedger test;
  const TestRepository repository;
  repository.write("a", "");
  repository.commit();
  // Adds a second working tree beside the repository. The commit must come first, as git needs one
  // to check out there.
  repository.git({"worktree", "add", "-q", "../tree"});
  auto mission = test.mission("m"), elsewhere = test.mission("n");
  mission.workspace_path = repository.path();
  elsewhere.workspace_path = repository.path().parent_path() / "tree";
  const auto writer = [&](const char* id, const char* of, const char* path) {
    auto run = test.run(id, of);
    run.uses_worktree = true;
    run.mandate.allowed_paths = {path};
    return run;
  };
  test.add(mission, {writer("a", "m", "src"), writer("b", "m", "src/app"), writer("c", "m", "doc"),
                     test.run("r", "m")});
  test.add(elsewhere, {writer("d", "n", "src/lib")});
  const auto claim = [&] {
    std::string ids;
    for (const auto& it : claim_runnable_workers(test.store)) ids += it.run.id;
    return ids;
  };
  // a takes src, which shuts out b with src/app and, through the second working tree, d with
  // src/lib. c writes elsewhere, and r does not write in a worktree.
  EXPECT_EQ(claim(), "acr");
  EXPECT_EQ(claim(), "");
  // The key names both runs and the path they share. b and d do not overlap, so there is no third
  // entry.
  EXPECT_THAT(find_write_conflicts(test.store),
              ElementsAre(testing::Key("scope:a+b:src/app"), testing::Key("scope:a+d:src/lib")));
  // Once a waits for approval it gives back both its paths and its place among the writers.
  auto done = test.worker("a");
  done.status = Run::ready_for_approval;
  test.store.change(ledger::settle_active_worker, done, std::nullopt);
  test.store.change([](Database& database) {
    database.run("UPDATE chief_config SET max_concurrent_write_workers = 2");
    ChiefConfig config = ledger::read_chief_config(database);
    config.max_concurrent_write_workers = 2;
    ledger::save_chief_config(database, config);
  });
  // Of two places c still holds one, so only one of b and d can begin, and b is first.
  EXPECT_EQ(claim(), "b") << "There is one place left";

  // Two daemons at once.
  test.add(test.mission("many"), [&] {
    std::vector<WorkerRunRecord> runs;
    for (int at = 0; at < 20; ++at) runs.push_back(test.run("q" + std::to_string(at), "many"));
    return runs;
  }());
  ChiefStore other(test.file);
  auto theirs = spawn([&] { return claim_runnable_workers(other).size(); });
  // Both stores claim at the same moment. A sum of 20 means that no run was handed out twice and
  // none was left behind. d cannot add to it, because b and c hold both places for writers.
  const auto ours = claim_runnable_workers(test.store).size();
  EXPECT_EQ(ours + theirs.join(), 20U);
}

// It fails then, and says why.
TEST(WorkerClaims, LetAWriterBeginWhoseProjectIsGone) {
  TestLedger test;
  // Another worker may have gone on writing in its old place.
  std::filesystem::create_directories(test.directory / "written again" / ".brask-worktrees");
  // "moved" is never created, while "written again" exists but is no repository. Each round
  // expects a single claim, since the run of the round before is already taken.
  for (const char* place : {"moved", "written again"}) {
    auto mission = test.mission(place);
    mission.workspace_path = test.directory / place;
    auto run = test.run(std::string("w ") + place, place);
    run.uses_worktree = true;
    test.add(mission, {run});
    EXPECT_THAT(claim_runnable_workers(test.store), SizeIs(1)) << place;
  }
}

// The overview has to stay small however long the history grows: open missions, the latest
// finished ones, and older ones only where something shown refers to them.
TEST(Overview, ShowsWhatIsOpenAndTheLatestOfTheRest) {
  TestLedger test;
  const auto done = [&](int number, MissionStatus status = MissionStatus::completed) {
    auto mission = test.mission("m" + std::to_string(number));
    mission.status = status;
    mission.summary = std::string(1000, 'x');
    // Adding 10 keeps the seconds at two digits, from 10 for m0 to 39 for m29, so that the times
    // sort correctly as text.
    mission.updated_at = "2026-01-01T00:00:" + std::to_string(10 + number) + ".000Z";
    auto run = test.run("w" + std::to_string(number), mission.id, Run::completed);
    run.updated_at = mission.updated_at;
    test.add(mission, {run});
  };
  for (int number = 0; number < 30; ++number) done(number);
  auto open = test.mission("open", {"m0"});
  test.add(open, {});
  const ProactiveAlert alert{.id = "a",
                             .dedup_key = "k",
                             .draft_action = Json{{"action", "x"}, {"workerId", "w1"}},
                             .created_at = "t",
                             .cooldown_until = "t"};
  test.store.change(ledger::raise_alert, alert, ledger::AlertSubject());

  const auto all = test.store.look(ledger::read_overview, std::nullopt);
  EXPECT_EQ(all.history_totals.missions, 31U);
  // Of the 30 finished missions the latest 20 are shown, m10 to m29. m9 is the first one outside;
  // m0 and m1 are older still and appear only because something points to them.
  EXPECT_EQ(all.history_totals.recent_terminal_window, 20U);
  std::set<std::string> missions;
  for (const auto& it : all.missions) missions.insert(it.id);
  EXPECT_TRUE(missions.contains("m0")) << "An open one builds on it";
  EXPECT_TRUE(missions.contains("m1")) << "An alert names its worker";
  EXPECT_TRUE(missions.contains("m29"));
  EXPECT_FALSE(missions.contains("m9"));
  EXPECT_EQ(all.missions[0].summary.size(), 320U);

  // Asking for one mission finds it even though m3 lies outside the latest 20, and gives its
  // summary in full where the general view cuts 1000 characters to 320.
  const auto one = test.store.look(ledger::read_overview, "m3");
  ASSERT_THAT(one.missions, SizeIs(1));
  EXPECT_THAT(one.workers, SizeIs(1));
  EXPECT_EQ(one.missions[0].summary.size(), 1000U);
  // "é" takes two bytes in UTF-8, so the text has 2 + 300 + 2 = 304 of them. The limit of 256 is
  // an upper bound: the preview here comes to 255.
  EXPECT_EQ(ledger::text_preview("é" + std::string(300, 'x') + "é", 256).size(), 255U);
}

// Everybody who needs the ledger waits for a search.
TEST(Timeline, IsSearchedForLongTextsInNoTime) {
  TestLedger test;
  // Text and query are the same long run of one letter, so pieces of the query fit at every place
  // in the text. That is what makes a naive comparison slow.
  const std::string text(200'000, 'x');
  test.store.change(ledger::insert_timeline_entry,
                    GlobalTimelineEntry{.id = "long", .assistant_id = "ann", .title = text},
                    std::nullopt);
  EXPECT_THAT(test.store.read(ledger::search_timeline, text, ledger::TimelineWish(), 5), SizeIs(1));
}

}  // namespace
}  // namespace brask
