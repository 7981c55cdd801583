// What the application sends and gets for its workers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "changes/worktrees/worker_worktrees.h"
#include "sessions/store/session_scope.h"

namespace brask {

struct WorkerSummaryView {
  std::string id;
  std::optional<std::string> item_id;
  std::string title;
  std::string status = "starting";
  std::optional<std::string> session_id;
  std::optional<std::string> workspace_id;
  std::optional<std::string> worktree_path;
  std::optional<std::string> branch;
  std::string engine = "Standard";
  std::optional<std::string> last_report;
  std::string started_at;
  std::string updated_at;
  std::optional<std::string> worktree_id;
  std::optional<std::string> model;
  std::string kind = "standalone";
  std::optional<std::string> mission_id = {};
  bool stays_here = false;  // a model on this machine has begun it, and no other service reads it

  // Whether the worker has ended for good.
  bool is_over() const {
    return status == "failed" || status == "stopped" || status == "completed";
  }

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("itemId", it.item_id);
    f("title", it.title);
    f("status", it.status);
    f("sessionId", it.session_id);
    f("workspaceId", it.workspace_id);
    f("worktreePath", it.worktree_path);
    f("branch", it.branch);
    f("engine", it.engine);
    f("lastReport", it.last_report);
    f("startedAt", it.started_at);
    f("updatedAt", it.updated_at);
    f("worktreeId", it.worktree_id);
    f("model", it.model);
    f("kind", it.kind);
    f("missionId", it.mission_id);
    f("staysHere", it.stays_here, omit_if(!it.stays_here));
  }
};

// Something that a worker was told.
struct WorkerWords {
  std::string text;
  std::string errand;  // on which it was at work then; empty as long as they wait for a turn

  static void fields(auto& f, auto& it) {
    f("text", it.text);
    f("errand", it.errand, omit_if(it.errand.empty()));
  }
};

// What stays known of a worker when its process is gone.
struct StoredWorker {
  WorkerSummaryView view;
  std::string session_id;                // which it gets with its first prompt
  std::optional<std::string> project;    // the checkout beside which its working tree lies
  std::optional<std::string> directory;  // where in its working tree it works
  std::optional<std::string> base_commit;
  std::string kept_by;  // the TurnQueue of the process that runs it
  // Until the errand is over that has them, so whoever goes on with an interrupted one tells them
  // again.
  std::vector<WorkerWords> words;
  std::vector<std::string> part_of;  // as TurnTerms have it

  // The working tree that was made for it, if any was.
  std::optional<WorkerWorktree> worktree() const;
  void set_worktree(const WorkerWorktree& tree);
  SessionScope scope() const;

  static void fields(auto& f, auto& it) {
    WorkerSummaryView::fields(f, it.view);
    f("ownSessionId", it.session_id);
    f("projectPath", it.project);
    f("directory", it.directory);
    f("baseCommit", it.base_commit);
    f("keptBy", it.kept_by);
    f("words", it.words, omit_if(it.words.empty()));
    f("partOf", it.part_of, omit_if(it.part_of.empty()));
  }
};

struct BraskWorkersFile {
  std::vector<StoredWorker> workers;  // the oldest first
  // Scheduled runs that were stopped, and chats that were deleted, that had begun some of them.
  std::vector<std::string> stopped;

  static void fields(auto& f, auto& it) {
    f("workers", it.workers);
    f("stoppedRuns", it.stopped, omit_if(it.stopped.empty()));
  }

  // Null when there is none.
  const StoredWorker* find(std::string_view id) const;
  // Only so many that are over stay: gives those that leave.
  std::vector<StoredWorker> put(const StoredWorker& worker);
};

// A report as it is shown: the beginning of a long one.
std::string worker_report(std::string_view text);

// The end of all that a worker has said.
struct WorkerTranscript {
  std::string text;
  bool is_cut = false;

  void add(std::string_view more);
};

// A worker with what it has said and done.
struct WorkerReadView {
  WorkerSummaryView worker;
  std::string transcript;
  bool transcript_truncated = false;
  std::vector<std::string> files_changed;
  std::optional<std::string> diff_stats;

  static void fields(auto& f, auto& it) {
    f("worker", it.worker);
    f("transcript", it.transcript);
    f("transcriptTruncated", it.transcript_truncated);
    f("filesChanged", it.files_changed, omit_if(it.files_changed.empty()));
    f("diffStats", it.diff_stats);
  }
};

struct WorkerListFilter {
  std::optional<bool> all;  // also those that are over; they are unless this is false
  std::optional<std::string> status;
  std::optional<std::string> item_id;

  static void fields(auto& f, auto& it) {
    f("all", it.all);
    f("status", it.status);
    f("itemId", it.item_id);
  }
};

struct WorkerStartRequest {
  std::optional<std::string> worker_id;
  std::optional<std::string> title;
  std::optional<std::string> prompt;
  std::optional<std::string> item_id;
  std::optional<std::string> session_id;
  std::optional<std::string> workspace_id;
  std::optional<std::string> worktree_path;
  std::optional<std::string> workspace_root;
  std::optional<std::string> branch;
  std::optional<std::string> base_ref;
  std::optional<std::string> engine;
  std::optional<std::string> model;
  bool isolate = false;                   // in a working tree of its own
  std::vector<std::string> part_of = {};  // of the work of the agent who asks, whatever he says
  // Of his chat, where that is on this machine. Our own engine works with it then, whatever he
  // wishes.
  std::optional<std::string> local_model = {};
  bool is_for_here = false;  // the user has chosen such a model for it

  static void fields(auto& f, auto& it) {
    f("workerId", it.worker_id, alias("worker_id"));
    f("title", it.title);
    f("prompt", it.prompt);
    f("itemId", it.item_id, alias("item_id"));
    f("sessionId", it.session_id, alias("session_id"));
    f("workspaceId", it.workspace_id, alias("workspace_id"));
    f("worktreePath", it.worktree_path, alias("worktree_path"));
    f("workspaceRoot", it.workspace_root, alias("workspace_root"), alias("workspacePath"),
      alias("workspace_path"));
    f("branch", it.branch);
    f("baseRef", it.base_ref, alias("base_ref"));
    f("engine", it.engine);
    f("model", it.model, alias("modelId"), alias("model_id"));
    f("isolate", it.isolate);
  }
};

struct WorkerSendRequest {
  std::string worker_id;
  std::string content;
  std::optional<std::string> mode;

  static void fields(auto& f, auto& it) {
    f("workerId", it.worker_id, alias("worker_id"));
    f("content", it.content);
    f("mode", it.mode);
  }
};

struct WorkerStopRequest {
  std::string worker_id;
  std::optional<std::string> reason;

  static void fields(auto& f, auto& it) {
    f("workerId", it.worker_id, alias("worker_id"));
    f("reason", it.reason);
  }
};

struct WorkerReadRequest {
  std::string worker_id;
  std::optional<std::uint64_t> tail;  // in lines

  static void fields(auto& f, auto& it) {
    f("workerId", it.worker_id, alias("worker_id"));
    f("tail", it.tail, alias("tailLines"), alias("tail_lines"));
  }
};

}  // namespace brask
