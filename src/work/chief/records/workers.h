// Runs of workers: what each is for, where it works, and what it has come to.
#pragma once

#include <cstdint>

#include "work/chief/records/mandate.h"

namespace brask {

enum class WorkerRunStatus {
  queued,
  starting,
  running,
  waiting,
  ready_for_approval,
  interrupted,
  merged,
  completed,
  failed,
  stopped,
};
constexpr auto words(WorkerRunStatus) {
  return std::array{"queued",      "starting", "running",   "waiting", "ready_for_approval",
                    "interrupted", "merged",   "completed", "failed",  "stopped"};
}
// An agent is at work.
constexpr bool is_live(WorkerRunStatus it) {
  return it >= WorkerRunStatus::starting && it <= WorkerRunStatus::waiting;
}
constexpr bool is_over(WorkerRunStatus it) { return it >= WorkerRunStatus::merged; }

enum class HandoffOutcome { succeeded, failed, rejected };
constexpr auto words(HandoffOutcome) { return std::array{"succeeded", "failed", "rejected"}; }

// What a worker says at its end.
struct WorkerHandoff {
  std::string worker_id;
  std::string mission_id;
  std::string lead_assistant_id;
  std::string engine;
  std::optional<HandoffOutcome> outcome;
  std::string summary;
  std::vector<std::string> files_changed;
  std::optional<std::string> diff_stats;
  std::vector<std::string> pitfalls;
  std::optional<std::string> suggest_cross_assistant;

  static void fields(auto& f, auto& it) {
    f("workerId", it.worker_id);
    f("missionId", it.mission_id);
    f("leadAssistantId", it.lead_assistant_id);
    f("engine", it.engine);
    f("outcome", it.outcome, null_when_absent);
    f("summary", it.summary);
    f("filesChanged", it.files_changed);
    f("diffStats", it.diff_stats, null_when_absent);
    f("pitfalls", it.pitfalls);
    f("suggestCrossAssistant", it.suggest_cross_assistant, null_when_absent);
  }
};

struct WorkerRunRecord {
  std::string id;
  std::string mission_id;
  std::string lead_assistant_id;
  std::optional<std::string> item_id;
  std::string template_id;
  std::string role_name;
  std::string title;
  std::string engine;
  std::uint32_t layer = 0;  // those of the first wait for nobody
  WorkerRunStatus status = WorkerRunStatus::queued;
  bool uses_worktree = false;
  std::optional<std::string> worktree_id;
  std::optional<std::string> worktree_path;
  std::optional<std::string> branch;
  std::optional<std::string> claim_key;
  std::vector<std::string> depends_on;
  std::uint32_t retry_round = 0;
  std::optional<std::string> superseded_by;
  WorkerMandate mandate;
  std::optional<WorkerHandoff> handoff;
  std::string started_at;
  std::string updated_at;
  std::optional<std::string> finished_at;
  std::optional<std::string> execution_epoch;  // of the process that has begun it

  // The session in which a run works, whether or not there is one yet.
  static std::string session_of(const std::string& id) { return "brask-worker-" + id; }
  // The same as soon as there may be one.
  std::optional<std::string> session_id() const;
  // Another attempt at the same, which has yet to begin.
  WorkerRunRecord next_attempt(std::string new_id) const;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("missionId", it.mission_id);
    f("leadAssistantId", it.lead_assistant_id);
    f("itemId", it.item_id);
    f("templateId", it.template_id);
    f("roleName", it.role_name);
    f("title", it.title);
    f("engine", it.engine);
    f("layer", it.layer);
    f("status", it.status);
    f("usesWorktree", it.uses_worktree);
    f("worktreeId", it.worktree_id);
    f("worktreePath", it.worktree_path);
    f("branch", it.branch);
    f("claimKey", it.claim_key);
    f("dependsOn", it.depends_on);
    f("retryRound", it.retry_round);
    f("supersededBy", it.superseded_by);
    f("mandate", it.mandate);
    f("handoff", it.handoff);
    f("startedAt", it.started_at);
    f("updatedAt", it.updated_at);
    f("finishedAt", it.finished_at);
  }
  static void columns(auto& f, auto& it) {
    as_in_json(f, it);
    f("execution_epoch", it.execution_epoch);
  }
};

// What the user was shown of a branch: nothing else is ever merged.
struct MergeReview {
  std::string source_oid;
  std::string target_ref;

  bool operator==(const MergeReview&) const = default;
  static void fields(auto& f, auto& it) {
    f("sourceOid", it.source_oid, required);
    f("targetRef", it.target_ref, required);
  }
};

struct ResumeWorkerRequest {
  std::string worker_id;
  std::optional<std::string> override_engine;

  static void fields(auto& f, auto& it) {
    f("workerId", it.worker_id, required);
    f("overrideEngine", it.override_engine, required_in_array);
  }
};

}  // namespace brask
