// Workflows that are planned, and can be changed until they are launched.
#pragma once

#include "work/chief/records/missions.h"

namespace brask {

enum class WorkflowDraftStatus { draft, launched, discarded };
constexpr auto words(WorkflowDraftStatus) { return std::array{"draft", "launched", "discarded"}; }

// Steps refer to each other by id in depends_on_step_ids, so an id has to be unique within its
// draft and mustn't change while another step names it.
struct WorkflowDraftStep {
  std::string id;
  std::string title;
  std::string summary;
  std::string lead_assistant_id;
  std::vector<std::string> depends_on_step_ids;
  std::optional<std::string> done_means;
  bool readonly = false;
  std::optional<std::string> workspace_path;
  ExecutionWish wish;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("title", it.title);
    f("summary", it.summary);
    f("leadAssistantId", it.lead_assistant_id);
    f("dependsOnStepIds", it.depends_on_step_ids);
    f("doneMeans", it.done_means);
    f("readonly", it.readonly);
    f("workspacePath", it.workspace_path);
    // The wish is laid flat among the keys of the step, so a new key here mustn't be one of the
    // names or aliases that ExecutionWish reads.
    ExecutionWish::fields(f, it.wish);
  }
};

struct WorkflowDraftRecord {
  std::string id;
  std::string title;
  std::string summary;
  // Stays "user" unless something else is set. The request below has it optional, so that a source
  // that wasn't given can be told from one that was.
  std::string source = "user";
  WorkflowDraftStatus status = WorkflowDraftStatus::draft;
  std::optional<std::string> workspace_path;
  std::optional<std::string> project_workspace_id;
  std::vector<WorkflowDraftStep> steps;
  std::optional<std::string> launched_workflow_id;
  std::string created_at;
  std::string updated_at;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("title", it.title);
    f("summary", it.summary);
    f("source", it.source);
    f("status", it.status);
    f("workspacePath", it.workspace_path);
    f("projectWorkspaceId", it.project_workspace_id);
    f("steps", it.steps);
    f("launchedWorkflowId", it.launched_workflow_id);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
  }
  // The columns follow fields(), so a key that is added, renamed or removed there changes what the
  // table has to hold as well.
  static void columns(auto& f, auto& it) { as_in_json(f, it); }
};

// Has no status, launched workflow or times, so a caller can't set these through a request; they
// are up to the code that stores the draft.
struct UpsertWorkflowDraftRequest {
  std::optional<std::string> id;
  std::string title;
  std::optional<std::string> summary;
  std::optional<std::string> source;
  std::optional<std::string> workspace_path;
  std::optional<std::string> project_workspace_id;
  std::vector<WorkflowDraftStep> steps;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("title", it.title);
    f("summary", it.summary);
    f("source", it.source);
    f("workspacePath", it.workspace_path);
    f("projectWorkspaceId", it.project_workspace_id);
    f("steps", it.steps);
  }
};

// workflow_id is a plain text here, while launched_workflow_id in the draft is optional, as a
// draft exists before any launch.
struct LaunchWorkflowDraftResult {
  WorkflowDraftRecord draft;
  std::string workflow_id;
  std::vector<MissionRecord> missions;

  static void fields(auto& f, auto& it) {
    f("draft", it.draft);
    f("workflowId", it.workflow_id);
    f("missions", it.missions);
  }
};

}  // namespace brask
