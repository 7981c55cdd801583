/*
 * Runs a coordinator against a real ledger database and a real Git repository in temporary
 * directories, while the workers are played by the test itself. Missions are dispatched, the
 * coordinator hands the runs it starts to callbacks that merely collect them, and the fixture then
 * writes files, commits, hands off and decides on the approvals. What came of it is read back from
 * the ledger, from Git and from the collected runs. A run has to be begun before it delivers, and
 * its tree has to be attached in the ledger before the handoff, or there is nothing to merge.
 */
#include <gmock/gmock.h>

#include <functional>

#include "base/failure_of.h"
#include "base/git/test_repository.h"
#include "work/chief/coordinator/alerts.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/coordinator/draft_steps.h"
#include "work/chief/coordinator/patrol.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/records/tier_rules.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Work that begins when it is told to, and ends when the test says so.
struct TestChief {
  // The order of these members matters: each is built from those above it, and they are destroyed
  // in reverse. The coordinator holds references to the store, the memory and the worktrees, so it
  // has to stay below them.
  TemporaryDirectory directory;
  const StorageRoots roots = StorageRoots::from_user_root(directory.path());
  TestRepository project;
  ChiefStore store{directory / "ledger.db"};
  MemoryEngine memories{roots};
  ChiefMemory memory{roots, store, memories};
  WorkerWorktrees worktrees;
  ChiefCoordinator chief{store, memory, worktrees};
  // Copies from the moment of the start, in that order, so back() is the latest. What became of a
  // run afterwards has to be read from the store.
  std::vector<ClaimedWorker> workers;
  std::vector<ledger::ClaimedDelegation> delegations;
  std::vector<std::string> reported, wake_jobs;

  TestChief() {
    chief.connect({
        .start_worker = [this](const auto& it) { workers.push_back(it); },
        .start_delegation = [this](const auto& it) { delegations.push_back(it); },
        .report = [this](const auto& id) { reported.push_back(id); },
    });
    // Until this has run once, schedule() begins nothing, and a dispatch would leave `workers`
    // empty. The hands are connected first, since starting anything goes through them.
    chief.reconcile();
    // Two files, so that tasks can collide in one while the other stays out of it. Both begin as
    // "1", which later tells an untouched main from a merged one.
    project.write("a", "1\n");
    project.write("b", "1\n");
    project.commit();
  }

  DispatchMissionRequest write_task(const std::string& title,
                                    std::vector<std::string> paths) const {
    return {.lead_assistant_id = "ann",
            .title = title,
            .workspace_path = project.path(),
            .allowed_paths = std::move(paths)};
  }
  // The latest worker that was started writes that, and says so.
  ApprovalItem work(const std::string& file, const std::string& text) {
    // A copy, not a reference: the calls below may start further runs, and a growing `workers`
    // would move its elements.
    const WorkerRunRecord run = workers.back().run;
    EXPECT_TRUE(chief.begin_worker(run.id));
    WorkerWorktree tree = chief.worktree_of(run);
    // An empty path means that no tree has been attached to this run yet. A run that was reopened
    // after a delivery has one already and takes the other branch.
    if (tree.path.empty()) {
      const auto made = worktrees.create({.place = project.path(), .worker_id = run.id});
      // Creating the tree tells the ledger nothing. Only this ties it to the run, so that the
      // handoff finds the path and the branch that the approval is to offer.
      store.change(ledger::attach_worker_worktree, run.id, made.id, made.path, made.branch);
      tree.path = made.path;
    } else {
      // Throws away what the branch had before and begins at the present main, so the new work
      // merges cleanly unless main moves on afterwards.
      EXPECT_NO_THROW(project.git({"-C", tree.path, "reset", "-q", "--hard", "main"}));
    }
    // The stream is a temporary that closes at the end of this statement, so the text is on disk
    // before the commit below.
    std::ofstream(tree.path + "/" + file) << text;
    worktrees.commit_all(tree.path, "Work");
    // The handoff comes while the run still counts as worked on, and only then does its runtime
    // end, as with a real worker. The approval returned is the one made at the handoff; later
    // changes to it are only in the store.
    const ApprovalItem approval =
        chief.record_handoff({.worker_id = run.id, .summary = "Wrote " + file}, std::nullopt);
    chief.runtime_finished(run.id);
    return approval;
  }
  ApprovalResolutionItem decide(const std::string& id, BatchDecision decision) {
    // One id goes in, so one result is expected; at() throws if there is none, instead of reading
    // past the end.
    return chief.resolve_approvals({id}, decision, std::nullopt).results.at(0);
  }
  // Changed or untracked files first, then the names of the branches. A clean project without
  // worker branches gives exactly "main", since the Git helper drops the final line break.
  std::string leftovers() const {
    return project.git({"status", "--porcelain"}) +
           project.git({"branch", "--format=%(refname:short)"});
  }
};

TEST(Chief, MergesWhatIsApprovedAndReturnsConflicts) {
  TestChief it;
  it.chief.dispatch(it.write_task("One", {"a"}));
  const ApprovalItem first = it.work("a", "one\n");
  EXPECT_EQ(first.kind, ApprovalKind::merge_worktree);
  ASSERT_TRUE(first.merge_review) << first.decision_note.value_or("");
  // Begun before the first delivery is merged, so both branches start where `a` is "1" and change
  // the same line. Whichever is merged second has to conflict.
  auto task = it.write_task("Two", {"a"});
  task.forbidden_paths = {"b"};
  it.chief.dispatch(task);
  ASSERT_THAT(it.workers, SizeIs(2));
  const ApprovalItem second = it.work("a", "two\n");

  // The user has renamed the project, and not opened it yet.
  const std::string place = it.project.path(), away = place + "-away";
  // With the project gone, rejecting can't be carried out. The approval has to stay pending, so
  // that the user can decide again once the project is back.
  std::filesystem::rename(place, away);
  const auto lost = it.decide(first.id, BatchDecision::reject);
  std::filesystem::rename(away, place);
  EXPECT_THAT(lost.message, HasSubstr("The project isn't in " + place));
  EXPECT_EQ(lost.status, ApprovalStatus::pending);

  EXPECT_EQ(it.decide(first.id, BatchDecision::approve).status, ApprovalStatus::approved);
  // Approving a second time gives the same answer and merges nothing again.
  EXPECT_EQ(it.decide(first.id, BatchDecision::approve).status, ApprovalStatus::approved);
  // Compares the whole history of `a` with its latest two commits. They are equally long only if
  // there are no more than two: the first commit of the project and the worker's. A third would
  // make the left side longer.
  EXPECT_EQ(it.project.git({"log", "--oneline", "--", "a"}).size(),
            it.project.git({"log", "-2", "--oneline", "--", "a"}).size());

  // Others try to bring it up to date, twice. Then the user is asked.
  std::string approval = second.id;
  // Each round approves a conflict and gets a new worker. In round 1 "two" meets "one"; in round 2
  // "again 1" meets "meanwhile 1"; "again 2" against "meanwhile 2" is left for the approval after
  // the loop.
  for (int round = 1; round <= 2; ++round) {
    const auto conflict = it.decide(approval, BatchDecision::approve);
    EXPECT_EQ(conflict.status, ApprovalStatus::conflict_returned) << conflict.message;
    EXPECT_THAT(conflict.conflicting_files, ElementsAre("a"));
    ASSERT_TRUE(conflict.rebase_worker_id);
    const WorkerRunRecord& next = it.workers.back().run;
    EXPECT_EQ(next.id, conflict.rebase_worker_id);
    EXPECT_EQ(next.retry_round, static_cast<std::uint32_t>(round));
    // The next worker keeps the limits of the task: `b` was forbidden to the one whose work
    // conflicted, and is forbidden to him too.
    EXPECT_THAT(next.mandate.forbidden_paths, ElementsAre("b"));
    approval = it.work("a", "again " + std::to_string(round) + "\n").id;
    // Main changes only after the worker has started from it and delivered, which is what makes
    // his result conflict the next time.
    it.project.write("a", "meanwhile " + std::to_string(round) + "\n");
    it.project.commit();
  }
  // The third conflict is one more than the two retries allowed. No worker is started, and a
  // single approval marked 3/2 asks the user instead.
  EXPECT_FALSE(it.decide(approval, BatchDecision::approve).rebase_worker_id);
  const auto open = it.store.read(ledger::list_approvals, ApprovalStatus::pending);
  ASSERT_THAT(open, SizeIs(1));
  EXPECT_THAT(open[0].title, HasSubstr("Manual conflict resolution needed (3/2)"));
  const std::string tree = open[0].worktree_path.value();
  // Git fails because of the conflict, as expected here, and leaves the tree in the middle of the
  // merge. The next line settles it as a user would, without committing.
  EXPECT_ANY_THROW(it.project.git({"-C", tree, "merge", "-q", "main"}));
  std::ofstream(tree + "/a") << "resolved\n";
  // The first approval finds a tree that differs from what was shown, so it shows it again and
  // stays pending. Only the second, with nothing changed in between, merges.
  EXPECT_EQ(it.decide(open[0].id, BatchDecision::approve).status, ApprovalStatus::pending);
  const auto resolved = it.decide(open[0].id, BatchDecision::approve);
  EXPECT_EQ(resolved.status, ApprovalStatus::approved) << resolved.message;
  EXPECT_EQ(it.project.git({"show", "main:a"}), "resolved");
  EXPECT_EQ(it.leftovers(), "main");
}

TEST(Chief, MergesNothingThatTheUserHasNotSeen) {
  TestChief it;
  it.chief.dispatch(it.write_task("One", {"a"}));
  const std::string id = it.work("a", "one\n").id;
  const std::string tree = it.store.read(ledger::find_approval, id)->worktree_path.value();
  // Changes the delivery after the user was shown it, once with a commit and once with a file that
  // Git doesn't know yet. Both have to count as unseen.
  std::ofstream(tree + "/a") << "later\n";
  it.worktrees.commit_all(tree, "Later");
  std::ofstream(tree + "/more") << "uncommitted\n";
  const auto again = it.decide(id, BatchDecision::approve);
  EXPECT_EQ(again.status, ApprovalStatus::pending) << again.message;
  // The approval was renewed with the new state, including the file that nobody had committed.
  EXPECT_THAT(it.store.read(ledger::find_approval, id)->diff_stats.value_or(""), HasSubstr("more"));
  EXPECT_EQ(it.project.git({"show", "main:a"}), "1");
  // The merge goes into whatever branch the project has checked out. Changing that branch also
  // makes the approval differ from what the user saw, so it is shown again and not merged.
  it.project.git({"switch", "-q", "-c", "feature"});
  EXPECT_THAT(it.decide(id, BatchDecision::approve).message,
              HasSubstr("merged into feature now, and not into main"));
  it.project.git({"switch", "-q", "main"});
  // `-d` refuses to delete a branch with commits that main lacks, so this fails if the approval
  // did merge into feature.
  it.project.git({"branch", "-d", "feature"});
  // Back on main the target has changed once more, so this approval only shows it again and the
  // next one merges.
  it.decide(id, BatchDecision::approve);
  EXPECT_EQ(it.decide(id, BatchDecision::approve).status, ApprovalStatus::approved);
  EXPECT_EQ(it.project.git({"show", "main:a", "main:more"}), "later\nuncommitted");
  EXPECT_EQ(it.leftovers(), "main");

  // A worker's failure can only be given up, or tried again, which begins with the next engine.
  it.chief.dispatch(it.write_task("Two", {"a"}));
  const std::string run = it.workers.back().run.id;
  it.chief.begin_worker(run);
  // No tree and a summary that reports an error: there is nothing to merge, so the user gets an
  // escalation instead.
  const auto failed =
      it.chief.record_handoff({.worker_id = run, .summary = "Error: quota exceeded"}, std::nullopt);
  EXPECT_EQ(failed.kind, ApprovalKind::escalation);
  it.chief.runtime_finished(run);
  const auto retried = it.decide(failed.id, BatchDecision::approve);
  EXPECT_EQ(retried.status, ApprovalStatus::approved) << retried.message;
  const WorkerRunRecord next = it.workers.back().run;
  // `rebase_worker_id` also names the new run when a failure is tried again, not only after a
  // conflict.
  EXPECT_EQ(next.id, retried.rebase_worker_id);
  EXPECT_EQ(next.engine, "Standard");
  EXPECT_TRUE(it.chief.cancel_worker(next.id, "Not needed any more"));
  EXPECT_EQ(it.store.read(ledger::find_worker, next.id)->handoff->summary, "Not needed any more");
}

// What was shown to him is on its branch, or in the project already.
TEST(Chief, AcceptsWhatTheUserHasDoneHimself) {
  TestChief it;
  const auto remove_tree = [&](const ApprovalItem& approval) {
    it.project.git({"worktree", "remove", "--force", approval.worktree_path.value()});
  };
  // Three things a user may do before he approves: remove the tree and leave the branch, merge the
  // branch himself, or merge it and clear up everything.
  const std::function<void(const ApprovalItem&)> ways[] = {
      remove_tree,
      [&](const auto& approval) {
        it.project.git({"merge", "-q", approval.branch.value()});
      },
      [&](const auto& approval) {
        it.project.git({"merge", "-q", approval.branch.value()});
        // The tree has to go first, because Git doesn't delete a branch that is checked out in a
        // worktree.
        remove_tree(approval);
        it.project.git({"branch", "-d", approval.branch.value()});
      },
  };
  for (int round = 0; const auto& way : ways) {
    it.chief.dispatch(it.write_task("Task", {"a"}));
    // The text differs each round, since the project keeps what the round before has merged, and
    // the same text would leave nothing to deliver.
    const std::string text = "round " + std::to_string(++round);
    const ApprovalItem approval = it.work("a", text + "\n");
    // A run whose delivery waits for a decision can't be cancelled.
    EXPECT_FALSE(it.chief.cancel_worker(approval.worker_id.value(), "No")) << "It would be lost";
    way(approval);
    const auto approved = it.decide(approval.id, BatchDecision::approve);
    EXPECT_EQ(approved.status, ApprovalStatus::approved) << approved.message;
    EXPECT_EQ(it.project.git({"show", "main:a"}), text);
    EXPECT_EQ(it.leftovers(), "main");
    EXPECT_EQ(it.store.read(ledger::find_mission, approval.mission_id)->status,
              MissionStatus::completed);
  }
}

TEST(Chief, KeepsWhatWasDoneForAMissionThatIsGivenUp) {
  TestChief it;
  const auto end = [&](const std::string& run) {
    it.chief.end_worktree(it.store.read(ledger::find_worker, run).value());
  };
  it.chief.dispatch(it.write_task("One", {"a"}));
  const ApprovalItem delivered = it.work("a", "one\n");
  it.chief.dispatch(it.write_task("Two", {"b"}));
  const WorkerRunRecord half = it.workers.back().run;
  ASSERT_TRUE(it.chief.begin_worker(half.id));
  // This run never hands off, and its file is left uncommitted. Ending the tree has to bring that
  // onto the branch before the directory is removed.
  const auto tree = it.worktrees.create({.place = it.project.path(), .worker_id = half.id});
  it.store.change(ledger::attach_worker_worktree, half.id, tree.id, tree.path, tree.branch);
  std::ofstream(tree.path + "/b") << "half\n";

  // One mission has delivered and the other is still being worked on. Cancelling gives the runs it
  // has stopped; putting away their trees is a separate step, taken here by the test.
  for (const std::string& mission : {delivered.mission_id, half.mission_id}) {
    for (const std::string& run :
         it.chief.cancel_mission(mission, "Not needed any more").cancelled_worker_ids) {
      end(run);
      end(run);  // as a daemon does that finds the run later
    }
  }
  const std::string branch = delivered.branch.value();
  EXPECT_THAT(it.leftovers(), testing::AllOf(HasSubstr(branch), HasSubstr(tree.branch)));
  EXPECT_EQ(it.project.git({"show", tree.branch + ":b"}), "half");
  // The branch is named just once, although the tree was ended twice.
  EXPECT_EQ(it.store.read(ledger::find_worker, half.id)->handoff->summary,
            "Not needed any more\nWhat was done is on the branch " + tree.branch);
  EXPECT_EQ(it.project.git({"show", branch + ":a"}), "one");
  EXPECT_FALSE(std::filesystem::exists(delivered.worktree_path.value()));
  EXPECT_FALSE(std::filesystem::exists(tree.path));
}

TEST(Chief, RejectsNothingThatTheUserHasDone) {
  TestChief it;
  it.chief.dispatch(it.write_task("One", {"a"}));
  const ApprovalItem approval = it.work("a", "one\n");
  const std::string branch = approval.branch.value();
  // The user's own file, uncommitted and not part of what he was shown. Rejecting would normally
  // give up the branch, but here it has to stay, with this file committed to it.
  std::ofstream(approval.worktree_path.value() + "/b") << "mine\n";
  const auto rejected = it.decide(approval.id, BatchDecision::reject);
  EXPECT_EQ(rejected.status, ApprovalStatus::rejected);
  EXPECT_THAT(rejected.message, HasSubstr(branch));
  EXPECT_EQ(it.project.git({"show", branch + ":b"}), "mine");
}

// One who only checks has nothing to merge, and refusing that would give up what others have done.
TEST(Chief, AsksNothingAboutAWorkerWhoHasChangedNothing) {
  TestChief it;
  it.chief.dispatch(it.write_task("Check", {"a"}));
  const WorkerRunRecord run = it.workers.back().run;
  ASSERT_TRUE(it.chief.begin_worker(run.id));
  const auto tree = it.worktrees.create({.place = it.project.path(), .worker_id = run.id});
  it.store.change(ledger::attach_worker_worktree, run.id, tree.id, tree.path, tree.branch);
  const auto approval =
      it.chief.record_handoff({.worker_id = run.id, .summary = "All is well"}, std::nullopt);
  // Nothing differs from main, so the approval comes back settled and the mission is completed
  // without asking anybody.
  EXPECT_EQ(approval.status, ApprovalStatus::approved);
  EXPECT_EQ(it.store.read(ledger::find_worker, run.id)->handoff->summary, "All is well");
  EXPECT_EQ(it.store.read(ledger::find_mission, run.mission_id)->status, MissionStatus::completed);
  it.chief.end_worktree(it.store.read(ledger::find_worker, run.id).value());
  EXPECT_EQ(it.leftovers(), "main");
}

TEST(Chief, HasAWorkerGoOnWithWhatHeHasDelivered) {
  TestChief it;
  it.chief.dispatch(it.write_task("One", {"a"}));
  const ApprovalItem first = it.work("a", "one\n");
  const std::string run = first.worker_id.value();
  // Gives the run back to this process with a further instruction. The result says whether that
  // was possible: not while the run is working, and not once its work is merged.
  const auto reopen = [&] {
    return it.store.change(ledger::reopen_worker, run, it.store.epoch(),
                           std::string("Call it two"));
  };
  ASSERT_TRUE(reopen());
  EXPECT_FALSE(reopen()) << "It works already";
  // Reopening withdraws the approval that was waiting, so an outdated delivery can't be merged
  // while the worker goes on.
  EXPECT_THAT(it.store.read(ledger::list_approvals, ApprovalStatus::pending), IsEmpty());
  EXPECT_THAT(it.store.read(ledger::find_worker, run)->mandate.execution_prompt(),
              HasSubstr("Call it two"));
  // Reopening through the store starts nobody anew, so work() still takes the same run, resets its
  // tree to main and delivers from there.
  const ApprovalItem second = it.work("a", "two\n");
  EXPECT_EQ(second.worker_id, run);
  EXPECT_EQ(it.decide(second.id, BatchDecision::approve).status, ApprovalStatus::approved);
  EXPECT_EQ(it.project.git({"show", "main:a"}), "two");
  EXPECT_FALSE(reopen()) << "It is merged";
}

TEST(Chief, GoesOnWhenTheNotesOfAVerifierAreRefused) {
  TestChief it;
  auto feature = it.write_task("Feature", {"a"}), next = it.write_task("Next", {"b"});
  feature.template_ids = {"coder", "verifier"};
  // "Next" waits for the whole feature, verifier included. After the code is merged there are two
  // runs, coder and verifier; the third may begin only when the verifier's notes are decided.
  next.depends_on_mission_ids = {it.chief.dispatch(feature).mission.id};
  it.chief.dispatch(next);
  it.decide(it.work("a", "code\n").id, BatchDecision::approve);
  ASSERT_THAT(it.workers, SizeIs(2));
  const ApprovalItem notes = it.work("NOTES", "bad\n");
  // Refusing the notes ends the verifier's part without failing the feature, so the mission that
  // waits for it can begin. The notes themselves never reach the project.
  EXPECT_EQ(it.decide(notes.id, BatchDecision::reject).status, ApprovalStatus::rejected);
  ASSERT_THAT(it.workers, SizeIs(3)) << "The next mission never began";
  EXPECT_EQ(it.workers.back().run.title, "Next");
  EXPECT_EQ(it.project.git({"ls-files"}), "a\nb");
}

TEST(Chief, DoesNotCallRefusedWhatADeadDaemonHasMerged) {
  TestChief it;
  it.chief.dispatch(it.write_task("One", {"a"}));
  const ApprovalItem approval = it.work("a", "one\n");
  it.project.git({"merge", "-q", approval.branch.value()});
  // Recreates a process that died between merging and noting it: the branch is in main, and the
  // approval is still claimed by an epoch that no longer lives.
  it.store.change(ledger::claim_approval, approval.id, std::string("dead"));
  EXPECT_THAT(it.chief.reconcile().unfinished, SizeIs(1));
  // The work is in the project already, so a rejection can't undo it. The answer is approved, with
  // a message that says why.
  const auto refused = it.decide(approval.id, BatchDecision::reject);
  EXPECT_EQ(refused.status, ApprovalStatus::approved) << refused.message;
  EXPECT_THAT(refused.message, HasSubstr("merged already"));
  EXPECT_EQ(it.leftovers(), "main");
}

TEST(Chief, LeavesWorkToADaemonThatHasJustStarted) {
  TestChief it;
  it.chief.dispatch(it.write_task("One", {"a"}));
  const std::string run = it.workers.back().run.id;
  // A second store on the same file stands for the other daemon; it has an epoch of its own.
  ChiefStore other(it.directory / "ledger.db");
  Task<ledger::Reconciled> reconciling;
  // The change holds the database while reconcile() waits for it, and hands the run to the other
  // epoch meanwhile. Reconciling has to judge by what it finds once it gets the database, or it
  // would take a run from a living daemon.
  other.change([&](Database& database) {
    reconciling = spawn([&] { return it.chief.reconcile(); });
    sleep_for(std::chrono::milliseconds(50));  // it waits for the database now
    database.run("UPDATE worker_runs SET execution_epoch = ?", other.epoch());
  });
  // Joined only after the change has ended. Waiting for it inside would block both, since each
  // would wait for the other.
  EXPECT_THAT(reconciling.join().interrupted, IsEmpty());
  EXPECT_EQ(it.store.read(ledger::find_worker, run)->status, WorkerRunStatus::starting);
}

// It may be years old. The user says what of it goes on, and nothing of it is put away.
TEST(Chief, LeavesTheWorkOfAnEarlierVersionAsItWas) {
  TestChief it;
  it.chief.dispatch(it.write_task("Done", {"a"}));
  const WorkerRunRecord done = it.workers.back().run;
  const auto tree = it.worktrees.create({.place = it.project.path(), .worker_id = done.id});
  it.store.change(ledger::attach_worker_worktree, done.id, tree.id, tree.path, tree.branch);
  // Turns the ledger back into its older form and fills it with what may have been left there: a
  // stopped run that still has a tree, two queued runs of which S depends on F, a queued
  // delegation, and a completed one whose result the Chief was never told.
  it.store.change([](Database& database) {
    database.run_script(R"(
      UPDATE worker_runs SET status = 'stopped';
      INSERT INTO missions (id, lead_assistant_id, delegated_by_chief, title, kind, status,
          created_at, updated_at) VALUES
        ('m', 'ann', 0, 'M', 'squad', 'running', 't', 't'),
        ('d', 'ann', 1, 'D', 'solo', 'planned', 't', 't'),
        ('told', 'ann', 1, 'T', 'solo', 'completed', 't', 't');
      INSERT INTO worker_runs (id, mission_id, lead_assistant_id, template_id, role_name, title,
          engine, status, depends_on_json, started_at, updated_at) VALUES
        ('first', 'm', 'ann', 'coder', 'r', 'F', 'e', 'queued', '[]', 't', 't'),
        ('second', 'm', 'ann', 'coder', 'r', 'S', 'e', 'queued', '["first"]', 't', 't');
      INSERT INTO delegations (delegation_id, mission_id, target_assistant_id, status, title,
          summary, created_at, updated_at, execution_epoch, mandate_json) VALUES
        ('dlg_1', 'd', 'ann', 'queued', 'D', '', 't', 't', 'e', '{}'),
        ('dlg_2', 'told', 'ann', 'completed', 'T', '', 't', 't', 'e',
         '{"chiefDelivery":{"sessionId":"s","workspaceId":"w"}}');
      PRAGMA user_version = 10;
      ALTER TABLE missions DROP COLUMN part_of_json;
      ALTER TABLE missions DROP COLUMN parts_stopped;
      ALTER TABLE global_timeline DROP COLUMN stays_here;)");
  });
  // From here on, only what the second coordinator starts is counted.
  it.workers.clear();

  ChiefStore store(it.directory / "ledger.db");
  ChiefCoordinator now(store, it.memory, it.worktrees);
  now.connect({.start_worker = [&](const auto& worker) { it.workers.push_back(worker); },
               .start_delegation = [&](const auto& one) { it.delegations.push_back(one); }});
  const auto lost = now.reconcile();
  EXPECT_THAT(it.workers, IsEmpty());
  EXPECT_THAT(it.delegations, IsEmpty());
  EXPECT_THAT(store.look(ledger::list_open_chief_deliveries), IsEmpty());
  EXPECT_TRUE(std::filesystem::exists(tree.path));
  // F alone is listed, not S, which can't begin before it. Resuming it starts just that one run.
  ASSERT_THAT(lost.interrupted, SizeIs(1));
  EXPECT_THAT(lost.delegations, SizeIs(1));

  now.resume({.worker_id = lost.interrupted[0].id});
  ASSERT_THAT(it.workers, SizeIs(1));
  EXPECT_EQ(it.workers[0].run.title, "F");
}

TEST(Chief, TriesAgainWhatCouldNotBegin) {
  TestChief it;
  bool is_full = true;
  it.chief.connect({.start_worker =
                        [&](const auto& worker) {
                          // exchange() gives the old value and leaves false, so the first start
                          // throws and later ones go through.
                          if (std::exchange(is_full, false)) throw std::runtime_error("No thread");
                          it.workers.push_back(worker);
                        },
                    .start_delegation = [](const auto&) {}});
  // A start that fails doesn't make the dispatch fail. The run becomes free again, and the next
  // schedule() hands it out once more.
  it.chief.dispatch(it.write_task("One", {"a"}));
  EXPECT_THAT(it.workers, IsEmpty());
  it.chief.schedule();
  ASSERT_THAT(it.workers, SizeIs(1));
  EXPECT_TRUE(it.chief.begin_worker(it.workers[0].run.id));
}

TEST(Chief, RunsAWorkflowStepByStep) {
  TestChief it;
  const auto step = [](const char* id, std::vector<std::string> after) {
    return WorkflowDraftStep{
        .id = id, .title = id, .lead_assistant_id = "ann", .depends_on_step_ids = std::move(after)};
  };
  // Step b names c twice, and c names itself. Both have to be ignored, which leaves the order a,
  // c, b.
  const auto draft = it.chief.upsert_draft(
      {.title = "Plan", .steps = {step("a", {}), step("b", {"c", "c"}), step("c", {"a", "c"})}},
      ChiefDeliveryTarget{"s", "ws"});
  const auto launched = it.chief.launch_draft(draft.id, std::nullopt, "/tmp");
  EXPECT_THAT(launched.missions, SizeIs(3));
  for (const char* title : {"a", "c", "b"}) {
    // The latest delegation is this step, so the one before it, by completing, has let it begin.
    ASSERT_EQ(it.delegations.back().delegation.title, title);
    const std::string id = it.delegations.back().delegation.delegation_id;
    // Plays the work that has found its session. The delegation is bound to it before it reports
    // anything.
    ASSERT_TRUE(it.store.change(ledger::bind_delegation, id,
                                ledger::DelegationBinding{"w", {}, "s-" + id, "t", "e"}));
    if (title[0] == 'c') {
      // Nobody begins what comes after it as long as it waits.
      EXPECT_TRUE(it.chief.transition(id, DelegationStatus::waiting,
                                      deferred_waiting_report("begun", {"job"})));
      EXPECT_EQ(it.delegations.back().delegation.title, "c");
      it.chief.go_on(id);
      const auto now = it.store.read(ledger::find_delegation, id);
      EXPECT_EQ(now->status, DelegationStatus::running);
      EXPECT_EQ(now->last_report, "begun");
    }
    EXPECT_TRUE(it.chief.transition(id, DelegationStatus::completed, "done"));
  }
  EXPECT_THAT(it.reported, SizeIs(3));
  // The results of one launch are delivered together: a single claim, made with the last id
  // reported, holds all three.
  EXPECT_THAT(it.store.change(ledger::claim_chief_delivery, it.reported.back())->results,
              SizeIs(3));
  EXPECT_THAT(failure_of([&] { it.chief.launch_draft(draft.id, std::nullopt, std::nullopt); }),
              HasSubstr("is already launched"));
  EXPECT_EQ(failure_of([&] {
              // Unlike a step that names itself, two that wait for each other leave none that
              // could come first.
              sort_draft_steps({step("a", {"b"}), step("b", {"a"})});
            }),
            "Workflow draft contains a dependency cycle");
}

// Whoever has ordered both hears of the finished one as soon as nobody works on the other.
TEST(Chief, ReportsWhatIsDoneWhenTheRestIsCancelled) {
  TestChief it;
  const auto step = [](const char* id) {
    return WorkflowDraftStep{.id = id, .title = id, .lead_assistant_id = "ann"};
  };
  const auto draft = it.chief.upsert_draft({.title = "Plan", .steps = {step("a"), step("b")}},
                                           ChiefDeliveryTarget{"s", "ws"});
  it.chief.launch_draft(draft.id, std::nullopt, "/tmp");
  ASSERT_THAT(it.delegations, SizeIs(2));
  const std::string done = it.delegations[0].delegation.delegation_id;
  const std::string left = it.delegations[1].delegation.delegation_id;
  for (const std::string& id : {done, left}) {
    ASSERT_TRUE(it.store.change(ledger::bind_delegation, id,
                                ledger::DelegationBinding{"w", {}, "s-" + id, "t", "e"}));
  }
  it.chief.transition(done, DelegationStatus::completed, "done");
  // The other step is still running, so the finished result is held back and can't be claimed yet.
  EXPECT_FALSE(it.store.change(ledger::claim_chief_delivery, done));
  it.reported.clear();
  it.chief.transition(left, DelegationStatus::cancelled, std::nullopt);
  // It is the finished delegation that is reported, not the cancelled one whose end has set it
  // free.
  ASSERT_THAT(it.reported, ElementsAre(done));
  EXPECT_TRUE(it.store.change(ledger::claim_chief_delivery, done));
}

TEST(Chief, RefusesWorkThatNobodyCouldDo) {
  TestChief it;
  auto request = it.write_task("T", {"a"});
  // Captures the request by reference, so each check changes one field, looks at the refusal and
  // repairs the field before the next.
  const auto complaint = [&] { return failure_of([&] { it.chief.dispatch(request); }); };
  request.caller_tier = AgentTier::worker;
  EXPECT_THAT(complaint(), HasSubstr("leaf executors"));
  request.caller_tier.reset();
  request.workspace_path = "relative/dir";
  EXPECT_THAT(complaint(), testing::EndsWith("does not exist: relative/dir"));
  request.workspace_path = it.directory.path();
  EXPECT_THAT(complaint(), HasSubstr("Cannot resolve Git repository"));
  request.workspace_path = it.project.path();
  request.forbidden_paths = {"."};
  EXPECT_THAT(complaint(), HasSubstr("exclude the entire"));
  request.forbidden_paths.clear();
  request.depends_on_mission_ids = {"nobody"};
  EXPECT_THAT(complaint(), HasSubstr("Upstream mission not found: nobody"));
  // A refused dispatch leaves no mission behind, not even when it fails as late as at its
  // dependencies.
  EXPECT_THAT(it.store.read(ledger::list_missions, true), IsEmpty());

  const struct {
    std::vector<std::string> templates;
    std::optional<MissionKind> kind;
    // The template of each run, followed by its layer. A squad without a verifier gets one, a
    // verifier alone gets a coder before him, and an unknown template becomes a coder.
    std::string runs;
  } kCases[] = {{{"frontend"}, {}, "frontend0"},
                {{"frontend"}, MissionKind::squad, "frontend0 verifier1"},
                {{"verifier"}, MissionKind::squad, "coder0 verifier1"},
                {{"researcher", "verifier"}, {}, "researcher0 verifier1"},
                {{"unknown"}, MissionKind::squad, "coder0 verifier1"}};
  request.depends_on_mission_ids.clear();
  for (const auto& expected : kCases) {
    request.template_ids = expected.templates;
    request.kind = expected.kind;
    std::string runs;
    for (const auto& run : it.chief.dispatch(request).workers) {
      runs += (runs.empty() ? "" : " ") + run.template_id + std::to_string(run.layer);
      // A run in layer 0 waits for nobody, and one in layer 1 for exactly one other; with these
      // two layers the number of dependencies equals the layer.
      EXPECT_EQ(run.depends_on.size(), run.layer);
    }
    EXPECT_EQ(runs, expected.runs);
  }

  // Another window may have stopped it this very moment.
  const std::string stopped = it.chief.dispatch(request).mission.id;
  it.chief.cancel_mission(stopped, "Enough");
  request.part_of = {stopped};
  EXPECT_THAT(complaint(), HasSubstr("would belong was stopped"));
  // The user can stop a worker in his chat, too.
  const std::string worker = it.workers.at(0).run.id;
  EXPECT_TRUE(it.chief.begin_worker(worker));
  // This worker is stopped through a handoff instead of a cancelled mission. `part_of` takes the
  // id of a run as well as that of a mission, and refuses both once they are stopped.
  it.chief.record_handoff({.worker_id = worker, .outcome = HandoffOutcome::rejected}, std::nullopt);
  request.part_of = {worker};
  EXPECT_THAT(complaint(), HasSubstr("would belong was stopped"));
}

TEST(Patrol, TellsOfASituationOnceAndForgetsItWhenItIsOver) {
  TestChief it;
  const auto patrol = [&] {
    std::string kinds;
    for (const auto& alert : run_chief_patrol(it.store).alerts) {
      // Keeps the part of the key before the colon, which is the kind of alert, and drops what
      // identifies the single case.
      kinds += alert.dedup_key.substr(0, alert.dedup_key.find(':')) + " ";
    }
    return kinds;
  };
  EXPECT_EQ(patrol(), "");
  // Two tasks that may write the same file, and below them two assistants in the same directory.
  // Together they give the two conflict alerts expected later.
  it.chief.dispatch(it.write_task("One", {"a"}));
  it.chief.dispatch(it.write_task("Two", {"a"}));
  for (const char* assistant : {"ann", "bob"}) {
    it.chief.dispatch({.caller_tier = AgentTier::chief,
                       .lead_assistant_id = assistant,
                       .title = "T",
                       .workspace_path = "/repo/"});
  }
  const std::string run = it.workers.back().run.id;
  it.chief.begin_worker(run);
  // Moves the last sign of life far into the past, so the patrol finds a stalled run without the
  // test having to wait.
  it.store.change([](Database& database) {
    database.run("UPDATE worker_runs SET updated_at = '2026-01-01T00:00:00.000Z'");
  });
  EXPECT_EQ(patrol(), "conflict dir_conflict stalled ");
  // Nothing has changed since, and what was told once isn't told again.
  EXPECT_EQ(patrol(), "");
  const auto receipt = it.chief.note_activity(run, "9999");
  ASSERT_TRUE(receipt);
  EXPECT_TRUE(receipt->cleared_stall);

  // The user doesn't want to hear of it for a while.
  const auto dismissed =
      dismiss_active_alerts(it.store, ProactiveAlertKind::cross_assistant_conflict, std::nullopt);
  EXPECT_EQ(dismissed.ids.size(), 2U);
  EXPECT_EQ(dismissed.resolved_threads, 0U) << "The conflicts are still there";
  // The conflicts still exist but stay quiet, because the user has dismissed them.
  EXPECT_EQ(patrol(), "");
  // With the missions cancelled the situations themselves are over, and that, unlike dismissing,
  // closes their threads.
  for (const auto& mission : it.store.read(ledger::list_missions, false)) {
    it.chief.cancel_mission(mission.id, std::nullopt);
  }
  EXPECT_THAT(it.store.read(ledger::list_open_threads), IsEmpty());
  EXPECT_THAT(dismiss_alert(it.store, "unknown", 10).ids, IsEmpty());
}

}  // namespace
}  // namespace brask
