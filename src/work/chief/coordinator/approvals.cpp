// Carrying out what the user has decided.
#include <filesystem>

#include "base/crypto/random.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "changes/git/trust.h"
#include "changes/git/unsaved_work.h"
#include "changes/worktrees/project_git.h"
#include "changes/worktrees/worker_commits.h"
#include "work/chief/coordinator/chief_coordinator.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/records/ledger_time.h"

namespace brask {

// One approval that is being decided.
struct ChiefCoordinator::Resolution {
  // All that a decision changes gathers here and is handed to finish_approval as a whole. The
  // steps of the decision only fill it in, so a run or follow-up that is set here doesn't exist
  // for anybody else before that.
  ledger::FinishedApproval finished;
  // Empty when the approval names no worker or the ledger doesn't find him. Every branch of the
  // decision that needs a worker has to test it first.
  std::optional<WorkerRunRecord> run;
  std::optional<WorkerWorktree> tree;  // of a run that writes
  // The same value goes into the claim and into the checkpoint of the merge, so both belong to one
  // owner.
  std::string epoch;
  std::uint32_t most_rounds = 0;
  // Taken from the status before the decision overwrites it. It makes an approval renew the review
  // instead of merging.
  bool was_unclear = false;  // it had to be looked at again
  std::string message = {};
  std::vector<std::string> conflicting_files = {};

  ApprovalItem& approval() { return finished.approval; }
  // Other workers couldn't resolve the conflict.
  bool is_left_to_the_user() const {
    // This is the state that return_conflict leaves behind: a stopped worker, and an escalation
    // that still carries the merge review. Approving it merges the branch although the worker
    // isn't ready for approval.
    return finished.approval.kind == ApprovalKind::escalation && finished.approval.merge_review &&
           run && run->status == WorkerRunStatus::stopped;
  }
  // Sets the outcome in memory only, and a later call replaces an earlier one. Release relies on
  // that when cleaning up fails after a merge that went well.
  void end(ApprovalStatus status, std::string text) {
    approval().status = status;
    message = std::move(text);
  }
};

namespace {

using Status = ApprovalStatus;

// A file that can't be named in a write scope stands for its directory.
std::vector<std::string> scope_of_files(const std::vector<std::string>& files) {
  std::vector<std::string> scope;
  for (const std::string& file : files) {
    std::string path = file;
    // Cuts the path at the last slash before the first pattern character: "src/a[1]/b.cpp" becomes
    // "src", and "[a].txt" has no slash before it and becomes empty.
    if (const auto pattern = path.find_first_of("*?[]"); pattern != path.npos) {
      path = path.substr(0, path.rfind('/', pattern) == path.npos ? 0 : path.rfind('/', pattern));
    }
    // An empty path means the top of the project, which has to be written as a dot.
    scope.push_back(path.empty() ? "." : path);
  }
  return scope;
}

// What the other side of a conflict has been changed for.
std::string tell_other_side(const WorkerWorktree& tree, const MergeReview& review,
                            const std::vector<std::string>& files) {
  // The range holds the commits that the target has and the reviewed commit hasn't, limited to the
  // conflicting files and to the subjects of 20 at most. The end of options keeps a revision from
  // being read as a switch.
  const Output log = run_git(tree.project,
                             {"log", "--no-merges", "--max-count=20", "--format=- %s",
                              "--end-of-options", review.source_oid + ".." + review.target_ref},
                             {.paths = files});
  // This text only helps the next worker, so a failing git leaves it out instead of stopping the
  // return of the conflict.
  if (!log.status.success() || is_blank(log.text)) return "";
  return "\nMeanwhile others have changed these files for:\n" + to_utf8(trim_end(log.text));
}

// Whether somebody has gone on with a worker's branch since the user was asked, or with the files
// of a delivery. Where he has failed, what isn't committed may be his own.
bool has_gone_on(const WorkerWorktree& tree, const ApprovalItem& asked) {
  const auto& review = asked.merge_review;
  // With a review the comparison starts at the commit the user was shown. Without one, the reflog
  // of the branch tells where it stood when the approval was created.
  const std::string branch = "refs/heads/" + tree.branch,
                    then = review ? review->source_oid : branch + "@{" + asked.created_at + "}";
  // Exit code 1 of diff-tree means that the two trees differ. Contents are compared and not
  // commits, so a new commit that changes nothing doesn't count. Uncommitted files count only for
  // a delivery that has a review, and only where the directory is still a worktree of its own.
  return run_git(tree.project, {"diff-tree", "--quiet", then, branch}).status.code == 1 ||
         (review && asked.kind == ApprovalKind::merge_worktree &&
          std::filesystem::exists(tree.path + "/.git") && has_uncommitted_files(tree.path));
}

}  // namespace

// Takes each approval through the same steps: find it, claim it, decide, store the result, then
// let the rest of the Chief follow. An id that fails gets its own entry in the results and the
// next one still has its turn.
BatchApprovalResult ChiefCoordinator::resolve_approvals(const std::vector<std::string>& ids,
                                                        BatchDecision decision,
                                                        const std::optional<std::string>& note) {
  BatchApprovalResult batch;
  // Read once, so that one limit holds for the whole batch.
  const auto most_rounds = store_.read(ledger::read_chief_config).max_retry_rounds;
  for (const std::string& id : ids) {
    throw_if_cancelled();
    const CancelShield shield;  // what has begun comes to its end
    const auto fail = [&](Status status, const std::string& message) {
      batch.results.push_back({id, status, message, {}, {}});
      ++batch.failed_count;
    };
    // Separates two kinds of failure. Before the claim nothing has been touched and the approval
    // is reported as pending; after it, work may have been done and the approval needs another
    // look.
    bool claimed = false;
    Resolution it{.epoch = store_.epoch(), .most_rounds = most_rounds};
    try {
      const auto known = store_.read(ledger::find_approval, id);
      if (!known) {
        fail(Status::pending, "Approval not found: " + id);
        continue;
      }
      // The claim decides who may go on, not the look before it, since somebody else can take the
      // approval in between.
      auto mine = store_.change(ledger::claim_approval, id, it.epoch);
      if (!mine) {
        // Read again because the status may have changed since the first look; the caller should
        // get the present one. If the approval has vanished, the first record has to do.
        const auto now = store_.read(ledger::find_approval, id);
        fail(now.value_or(*known).status,
             "Approval is not available: already claimed, resolved, or the worker has not exited");
        continue;
      }
      claimed = true;
      it.approval() = *std::move(mine);
      // Has to be kept before the decision, which sets the status anew.
      it.was_unclear = it.approval().status == Status::needs_review;
      if (it.approval().worker_id) {
        it.run = store_.read(ledger::find_worker, *it.approval().worker_id);
      }
      // From here on, a missing tree stands for a run that only reads.
      if (it.run && it.run->uses_worktree) it.tree = worktree_of(*it.run);
      decide(it, decision, note);
      const auto given = filled(note);
      // An approval keeps the user's words and then the outcome, such as "Nice" and below it "The
      // branch is merged already". In the other cases the message alone is stored; that of a
      // rejection has the user's note in it already.
      it.approval().decision_note = it.approval().status == Status::approved && given
                                        ? *given + "\n" + it.message
                                        : question_in_words(it.message);
      store_.change(ledger::finish_approval, it.finished);
    } catch (const std::exception& failure) {
      // Whatever was done is known to git, and the user looks at it again.
      if (claimed) {
        // Starts afresh with only the approval, so that a next run, a follow-up or a worker status
        // prepared before the failure isn't stored with it.
        it.finished = {.approval = it.approval()};
        it.end(Status::needs_review, failure.what());
        it.approval().decision_note = it.message;
        try {
          store_.change(ledger::finish_approval, it.finished);
        } catch (const std::exception& second) {
          // Only logged, so that the remaining approvals are still dealt with. The caller learns
          // of the first failure below.
          log_error("chief", fill_in("Approval {} stays unfinished: {}", id, second.what()));
        }
      }
      fail(claimed ? Status::needs_review : Status::pending, failure.what());
      continue;
    }

    const Status status = it.approval().status;
    // Whatever is neither approved, rejected nor returned counts as failed, so a blocked merge
    // that stays pending does too.
    ++(status == Status::approved            ? batch.approved_count
       : status == Status::rejected          ? batch.rejected_count
       : status == Status::conflict_returned ? batch.conflict_count
                                             : batch.failed_count);
    batch.results.push_back(
        {id, status, it.message, it.conflicting_files,
         it.finished.next_run ? std::optional(it.finished.next_run->id) : std::nullopt});
    // The decision is stored and its result is in the batch by now. What follows can't change
    // either of them.
    attempt("chief", fill_in("After approval {}", id), [&] {
      // The mission is read after the approval was finished, so its status is the one that holds
      // now. Those behind it are given up only if the rejection leaves it failed or cancelled.
      const auto mission = store_.read(ledger::find_mission, it.approval().mission_id);
      if (status == Status::rejected && mission &&
          (mission->status == MissionStatus::failed ||
           mission->status == MissionStatus::cancelled)) {
        cancel_downstream(mission->id, it.message);
      }
      // Comes after finish_approval, which was given the next run of a retry or a conflict.
      schedule();
      report_neighbours({it.approval().mission_id});
      if (it.run) remember_outcome(it, note);
    });
  }
  return batch;
}

// The order of the tests matters: first whether the project is there, then whether the branch is
// merged already, then a rejection, and only then what the kind of approval permits. Ending as
// pending leaves the question open for another decision.
void ChiefCoordinator::decide(Resolution& it, BatchDecision decision,
                              const std::optional<std::string>& note) {
  const ApprovalKind kind = it.approval().kind;
  const auto& review = it.approval().merge_review;
  // Stays empty without a tree or without a path, and then there is no project to look for.
  const std::string project = it.tree && !it.tree->path.empty() ? it.tree->project : "";
  std::error_code error;
  // With the error code, a directory that can't be looked at counts as missing and doesn't throw.
  if (!project.empty() && !std::filesystem::exists(project, error)) {
    return it.end(Status::pending,
                  fill_in("The project isn't in {} any more; open it where it is now, and decide "
                          "again",
                          project));
  }
  // A merge can't be taken back any more; what is left is the worker's tree. Where a daemon has
  // died right after it, or the user has merged it himself, only git knows. The same holds where
  // there was nothing to merge.
  if (it.run && (it.run->status == WorkerRunStatus::merged ||
                 (it.tree && review &&
                  worktrees_.has_merged(*it.tree, {review->source_oid, review->target_ref})))) {
    // Rejecting comes too late for the commits but still throws away the tree. The outcome is
    // approved all the same, because the merge stands.
    if (decision == BatchDecision::reject && it.tree) worktrees_.discard(*it.tree);
    it.end(Status::approved, "The branch is merged already");
    return release(it);
  }
  if (decision == BatchDecision::reject) return reject(it, note);
  const bool is_ready = it.run && it.run->status == WorkerRunStatus::ready_for_approval;
  // Work with a tree can't be accepted this way; it has to be merged.
  if (kind == ApprovalKind::accept_readonly && is_ready && !it.tree) {
    it.end(Status::approved, "Accepted read-only deliverable");
    it.finished.worker_status = WorkerRunStatus::completed;
  } else if (it.tree &&
             ((kind == ApprovalKind::merge_worktree && is_ready) || it.is_left_to_the_user())) {
    // Two ways lead here: a delivery whose worker is ready, and a conflict that was left to the
    // user.
    merge(it, note);
  } else if (kind == ApprovalKind::escalation && it.run &&
             it.run->status == WorkerRunStatus::failed && !it.run->superseded_by) {
    // A failed run that has a successor isn't tried again, or two runs would follow the same one.
    try_again(it);
  } else {
    // A delivery whose worker isn't ready ends here, for example. Nothing has been changed.
    it.end(Status::pending, "This approval does not authorize a merge or read-only acceptance");
  }
}

void ChiefCoordinator::try_again(Resolution& it) {
  const WorkerRunRecord& run = *it.run;
  WorkerRunRecord next = run.next_attempt("wrk_" + new_hex_id());
  next.engine = inherited_engine(run.lead_assistant_id, std::nullopt);
  // The same engine has just failed, so the retry changes to the standard one. If the lead
  // assistant has been given another engine since, that one is used.
  if (next.engine == run.engine) next.engine = "Standard";
  next.started_at = next.updated_at = ledger_time();
  it.finished.worker_status = WorkerRunStatus::stopped;
  // Names the engine before the record is moved away in the next line.
  it.end(ApprovalStatus::approved, "Trying again with " + next.engine);
  it.finished.next_run = std::move(next);
}

// Throws the branch and the tree away unless somebody has worked on them since the user was asked.
// The worker is given his final status only when that went well.
void ChiefCoordinator::reject(Resolution& it, const std::optional<std::string>& note) {
  std::string stays;
  if (it.tree && !it.tree->path.empty()) {
    try {
      worktrees_.take_out_others(*it.tree, true);
      if (has_gone_on(*it.tree, it.approval())) {
        // What is left after this is looked up and not assumed, and the message names just the
        // branch or directory that is still there.
        end_worktree(*it.run, true);
        if (branch_exists(it.tree->project, it.tree->branch)) {
          stays = fill_in("; the branch {} stays, since it was changed after you were asked",
                          it.tree->branch);
        }
        if (std::filesystem::exists(it.tree->path)) stays += "; so does " + it.tree->path;
      } else {
        worktrees_.discard(*it.tree);
        it.approval().git_result = "Branch discarded";
        it.approval().claim_cleanup = "Worktree removed";
      }
    } catch (const std::exception& failure) {
      // Returns before the worker's status is set, so he isn't marked as stopped while his tree
      // may be half removed.
      return it.end(Status::needs_review,
                    "Discard did not complete; inspect the worktree and branch: " +
                        Failure::chain_of(failure));
    }
  }
  // The user's own words come first: "Too big" with a branch that stays becomes "Too big; the
  // branch ... stays, since it was changed after you were asked".
  it.end(Status::rejected,
         filled(note).value_or("Rejected and returned to lead assistant") + stays);
  // What a verifier delivers is his verdict. Files that he has left beside it are nobody's work.
  const bool has_verified = it.run && it.run->status == WorkerRunStatus::ready_for_approval &&
                            equal_ignoring_case(trim(it.run->template_id), "verifier");
  it.finished.worker_status = has_verified ? WorkerRunStatus::completed : WorkerRunStatus::stopped;
}

// Merges exactly the commit that the user was shown. If the branch or the target is another by
// now, the review is renewed and the question stays open. The caller has made sure that there are
// a run and a tree.
void ChiefCoordinator::merge(Resolution& it, const std::optional<std::string>& note) {
  auto& review = it.approval().merge_review;
  const std::string others = worktrees_.take_out_others(*it.tree, review.has_value());
  // Brings the stored review up to the present state and ends as pending, so that the next
  // approval is about what is shown then.
  const auto look_again = [&](std::string why) {
    try {
      // An agent may have gone on after he had delivered his work, or the user has removed the
      // tree.
      const bool has_tree = std::filesystem::exists(it.tree->path);
      if (has_tree) {
        // Has to come before the review, or files that aren't committed would be missing from the
        // commit it names.
        worktrees_.commit_all(WorkerWorktrees::verify(*it.tree).path, kOwnCommit + it.run->title);
      }
      const WorktreeReview now = worktrees_.review(*it.tree);
      // Compared before the review is replaced below. If main was shown and the project is on
      // another branch now, the user is told of both names.
      if (review && review->target_ref != now.target_ref) {
        why = fill_in("It would be merged into {} now, and not into {}",
                      branch_name(now.target_ref), branch_name(review->target_ref));
      }
      review = MergeReview{now.source_commit, now.target_ref};
      if (has_tree) {
        // Without a tree the statistics and the summary stay as they were.
        const auto differences = worker_differences(*it.tree);
        it.approval().diff_stats = filled(differences.statistics);
        it.approval().summary = delivery_summary(*it.run, differences.files) + others;
      }
    } catch (const std::exception& failure) {
      return it.end(Status::needs_review, failure.what());
    }
    it.end(Status::pending, why + "; look at it as it is now, and approve it again");
  };
  // Nobody merges what the user wasn't shown.
  if (it.was_unclear || !review) return look_again("The branch had to be reviewed anew");

  // Passes the commit and the target from the review, not those the branch has now.
  MergeOutcome outcome = worktrees_.merge(
      *it.tree, WorktreeReview{review->source_oid, review->target_ref}, {it.run->title, note});
  // The application takes a question as a whole.
  (is_question(outcome.message) ? it.approval().summary : outcome.message) += others;
  switch (outcome.kind) {
    case MergeOutcome::Kind::merged:
      // Stored at once, before cleaning up, so that the commit is on record even if a later step
      // fails.
      store_.change(ledger::checkpoint_merge, it.approval().id, it.epoch, outcome.commit);
      it.approval().git_result = outcome.commit;
      it.end(Status::approved, outcome.message);
      return release(it);
    case MergeOutcome::Kind::conflict:
      return return_conflict(it, outcome);
    case MergeOutcome::Kind::blocked:
      // The review stays as it is, so the same approval can be given again once the obstacle is
      // gone.
      return it.end(Status::pending, outcome.message);
    case MergeOutcome::Kind::changed:
      return look_again("The branch has changed");
    case MergeOutcome::Kind::needs_review:
      return it.end(Status::needs_review, outcome.message);
  }
}

// The worker's tree isn't needed any more.
void ChiefCoordinator::release(Resolution& it) {
  // Set before the cleaning up, since the branch is merged whether or not its tree can be removed.
  it.finished.worker_status = WorkerRunStatus::merged;
  if (!it.tree || !it.run->claim_key) {
    it.approval().claim_cleanup = "No claim to release";
    return;
  }
  try {
    // Gives what couldn't be removed, or nothing when all is gone. HEAD stands in where a merged
    // run has no review that names a target.
    const std::string stays = worktrees_.release(
        *it.tree,
        it.approval().merge_review ? it.approval().merge_review->target_ref : std::string("HEAD"));
    it.approval().claim_cleanup = stays.empty() ? "Released" : stays;
    if (!stays.empty()) it.message += "; " + stays;
  } catch (const std::exception& failure) {
    const std::string text = "Worktree claim release failed: " + Failure::chain_of(failure);
    it.approval().claim_cleanup = text;
    // Keeps the message of the merge and adds the failure. Deciding again finds the branch merged
    // and comes straight back to this cleaning up.
    it.end(Status::needs_review, it.message + "; " + text);
  }
}

// Another worker brings the branch up to date, or the user does when several couldn't.
void ChiefCoordinator::return_conflict(Resolution& it, const MergeOutcome& conflict) {
  const WorkerRunRecord& run = *it.run;
  const std::string files = joined(conflict.conflicting_files, ", "), now = ledger_time();
  it.end(Status::conflict_returned, conflict.message);
  it.conflicting_files = conflict.conflicting_files;
  it.finished.worker_status = WorkerRunStatus::stopped;
  it.approval().git_result = "Merge conflicted and was aborted";
  // With a limit of 3, a run of round 2 still gets a successor with round 3; when that one
  // conflicts, round 4 is over the limit and the user is asked.
  const std::uint32_t round = run.retry_round + 1;
  WorkerMandate mandate = run.mandate;
  mandate.resumed_from.reset();
  mandate.goal = "Rebase onto latest base and resolve conflicts in: " + files;
  // The next worker may write only to the files in conflict, or to their directories where a name
  // can't stand in a scope.
  mandate.allowed_paths = scope_of_files(conflict.conflicting_files);
  // Taken from the first attempt because this run may itself be a rebase, whose goal says nothing
  // of what the branch was made for.
  const WorkerMandate wanted = store_.read(ledger::first_attempt, run).mandate;
  mandate.summary =
      fill_in("The branch was made for: {}\n{}", wanted.goal, wanted.summary) +
      tell_other_side(*it.tree, *it.approval().merge_review, conflict.conflicting_files) +
      "\nBoth have to hold when you are done.";
  // Rebasing onto the target from that commit replays only what comes after it, so the removed
  // commits don't return with the branch.
  if (const std::string& start = conflict.removed_start; !start.empty()) {
    mandate.summary += fill_in(
        "\nThe user has removed commits on which the branch rests, up to {}. Leave them out: git "
        "rebase --onto {} {}",
        start, branch_name(it.approval().merge_review->target_ref), start);
  }
  mandate.done_means = "Conflict resolved cleanly and tests pass";
  const auto may_resolve = [&] {
    try {
      require_write_scope(it.tree->project, mandate);
      return true;
    } catch (const Failure&) {
      return false;  // the user has forbidden all of it
    }
  };
  // The scope is checked with the finished mandate, so its paths have to be set before this. Only
  // the message changes here; this approval stays returned, and a new one asks the user.
  if (round > it.most_rounds || !may_resolve()) {
    it.message = fill_in("The branch still conflicts, and is left to you: {}", files);
    // A copy, because the merge review has to go along for the user to be able to merge later.
    // What belongs to this decision is cleared below.
    ApprovalItem next = it.approval();
    next.id = "apr_" + new_hex_id();
    next.kind = ApprovalKind::escalation;
    next.title =
        fill_in("Manual conflict resolution needed ({}/{}): {}", round, it.most_rounds, run.title);
    next.summary = it.message;
    next.options = {"Open worktree to resolve manually", "Discard branch"};
    next.status = Status::pending;
    next.decision_note.reset();
    next.git_result.reset();
    next.claim_cleanup.reset();
    next.resolved_at.reset();
    next.created_at = now;
    it.finished.follow_up = std::move(next);
  } else {
    WorkerRunRecord next = run.next_attempt("wrk_" + new_hex_id());
    next.title = "Rebase & resolve conflict: " + run.title;
    // Carries the count on; without it the limit of rounds would never be reached.
    next.retry_round = round;
    next.started_at = next.updated_at = now;
    next.mandate = std::move(mandate);
    it.finished.next_run = std::move(next);
  }
}

// Leaves something in memory for approved, rejected and returned work; pending and unclear
// outcomes leave nothing. There has to be a run.
void ChiefCoordinator::remember_outcome(const Resolution& it,
                                        const std::optional<std::string>& note) {
  const WorkerRunRecord& run = *it.run;
  const ApprovalItem& approval = it.finished.approval;
  ChiefEvent event{.assistant_id = run.lead_assistant_id, .item_id = run.item_id};
  if (approval.status == Status::approved && it.finished.next_run) return;  // nothing yet
  if (approval.status == Status::approved) {
    if (run.handoff) memory_.count_handoff(*run.handoff);
    event.category = DigestCategory::mission_outcome;
    event.title = "Approved: " + run.title;
    event.summary = approval.decision_note.value_or(it.message);
    event.tags = {"approved", run.engine, run.template_id};
    memory_.record(event, run.mandate.wish.hearers());
  } else if (approval.status == Status::rejected) {
    // Built from the run and not from its own handoff, so a rejection counts even if the worker
    // has left none.
    WorkerHandoff handoff{.worker_id = run.id,
                          .mission_id = run.mission_id,
                          .lead_assistant_id = run.lead_assistant_id,
                          .engine = run.engine,
                          .outcome = HandoffOutcome::rejected,
                          .summary = it.message,
                          .diff_stats = approval.diff_stats};
    // Only the user's own reason becomes a pitfall, not the default text.
    if (const auto why = filled(note)) handoff.pitfalls = {"Rejected: " + *why};
    memory_.count_handoff(handoff);
  } else if (approval.status == Status::conflict_returned) {
    event.category = DigestCategory::conflict;
    event.title = "Merge conflict returned: " + approval.title;
    event.summary = fill_in("{} [files: {}]", it.message, joined(it.conflicting_files, ", "));
    event.tags = {"merge-conflict"};
    memory_.record(event, run.mandate.wish.hearers());
  }
}

}  // namespace brask
