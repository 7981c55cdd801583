// What the user is asked to decide.
#pragma once

#include "work/chief/records/workers.h"

namespace brask {

// What sort of question an ApprovalItem puts to the user. Code may pick a kind by its name, but
// its text form comes from words below.
enum class ApprovalKind {
  merge_worktree,
  accept_readonly,
  decision,
  escalation,
  recovery,
  chief_proposal,
};
// The argument has no name as only its type matters: it picks the overload. The words stand in the
// order of the enumerators, so a new value needs its word at the same position.
constexpr auto words(ApprovalKind) {
  return std::array{"merge_worktree", "accept_readonly", "decision",
                    "escalation",     "recovery",        "chief_proposal"};
}

// An item starts as pending. The order counts twice: words follows it, and the first value is what
// an empty initialiser gives.
enum class ApprovalStatus {
  pending,
  applying,
  needs_review,  // something has changed since it was shown, or couldn't be finished
  approved,
  rejected,
  conflict_returned,
  superseded,
};
constexpr auto words(ApprovalStatus) {
  return std::array{"pending",  "applying",          "needs_review", "approved",
                    "rejected", "conflict_returned", "superseded"};
}

enum class BatchDecision { approve, reject };
constexpr auto words(BatchDecision) { return std::array{"approve", "reject"}; }

struct ApprovalItem {
  std::string id;
  std::optional<std::string> item_id;
  std::string mission_id;
  std::optional<std::string> worker_id;
  std::string lead_assistant_id;
  ApprovalKind kind = ApprovalKind::decision;
  std::string title;
  std::string summary;
  std::optional<std::string> diff_stats;
  std::optional<std::string> branch;
  std::optional<std::string> worktree_path;
  std::vector<std::string> options;
  // A new item waits for the user until somebody sets another status.
  ApprovalStatus status = ApprovalStatus::pending;
  std::optional<MergeReview> merge_review;
  std::optional<std::string> git_result;
  std::optional<std::string> claim_cleanup;
  std::optional<std::string> decision_note;
  std::string created_at;
  std::optional<std::string> resolved_at;

  // One list of names for whatever visitor is passed as `f`. The names in quotes are the outer
  // form, so a member can be renamed freely, but a changed name no longer matches what was written
  // before.
  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("itemId", it.item_id);
    f("missionId", it.mission_id);
    f("workerId", it.worker_id);
    f("leadAssistantId", it.lead_assistant_id);
    f("kind", it.kind);
    f("title", it.title);
    f("summary", it.summary);
    f("diffStats", it.diff_stats);
    f("branch", it.branch);
    f("worktreePath", it.worktree_path);
    f("options", it.options);
    f("status", it.status);
    f("mergeReview", it.merge_review);
    f("gitResult", it.git_result);
    f("claimCleanup", it.claim_cleanup);
    f("decisionNote", it.decision_note);
    f("createdAt", it.created_at);
    f("resolvedAt", it.resolved_at);
  }
  // Columns follow the JSON names except for the review, which has a column name of its own.
  static void columns(auto& f, auto& it) {
    as_in_json(f, it, {{"mergeReview", "review_snapshot_json"}});
  }
};

struct ApprovalResolutionItem {
  std::string approval_id;
  // Empty braces give the first value, pending, so whoever resolves an approval has to set it.
  ApprovalStatus status{};
  std::string message;
  std::vector<std::string> conflicting_files;
  std::optional<std::string> rebase_worker_id;

  static void fields(auto& f, auto& it) {
    f("approvalId", it.approval_id);
    f("status", it.status);
    f("message", it.message);
    f("conflictingFiles", it.conflicting_files);
    f("rebaseWorkerId", it.rebase_worker_id);
  }
};

// The counts are stored next to the results, not worked out from them, so whoever adds a result
// has to raise the fitting count as well.
struct BatchApprovalResult {
  std::vector<ApprovalResolutionItem> results;
  std::uint64_t approved_count = 0;
  std::uint64_t rejected_count = 0;
  std::uint64_t conflict_count = 0;
  std::uint64_t failed_count = 0;

  static void fields(auto& f, auto& it) {
    f("results", it.results);
    f("approvedCount", it.approved_count);
    f("rejectedCount", it.rejected_count);
    f("conflictCount", it.conflict_count);
    f("failedCount", it.failed_count);
  }
};

}  // namespace brask
