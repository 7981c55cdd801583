// Missions: what the user wants done. An assistant leads each, with workers or by himself.
#pragma once

#include "work/chief/records/delegations.h"
#include "work/chief/records/workers.h"

namespace brask {

enum class MissionKind { solo, squad };
constexpr auto words(MissionKind) { return std::array{"solo", "squad"}; }

// The order carries meaning: is_closed takes everything from completed on. A state in which work
// may still go on has to stand before completed, and words() has to list the texts in the same
// order.
enum class MissionStatus {
  planned,
  running,
  needs_approval,
  interrupted,
  completed,
  failed,
  cancelled,
};
constexpr auto words(MissionStatus) {
  return std::array{"planned",   "running", "needs_approval", "interrupted",
                    "completed", "failed",  "cancelled"};
}
// completed is at position 4, so planned to interrupted (0 to 3) are open, and completed, failed
// and cancelled (4 to 6) are closed. An interrupted mission therefore still counts as open.
constexpr bool is_closed(MissionStatus it) { return it >= MissionStatus::completed; }
constexpr bool is_open(MissionStatus it) { return !is_closed(it); }

enum class MissionArtifactKind { web, diff, markdown, code, image, pdf, report };
constexpr auto words(MissionArtifactKind) {
  return std::array{"web", "diff", "markdown", "code", "image", "pdf", "report"};
}

// Path and url are both optional and nothing here asks for either, so a reader has to cope with an
// artifact that has neither, perhaps only a summary.
struct MissionArtifact {
  std::string id;
  MissionArtifactKind kind = MissionArtifactKind::report;
  std::string title;
  std::optional<std::string> path;
  std::optional<std::string> url;
  std::optional<std::string> summary;
  std::string created_at;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("kind", it.kind);
    f("title", it.title);
    f("path", it.path);
    f("url", it.url);
    f("summary", it.summary);
    f("createdAt", it.created_at);
  }
};

struct MissionRecord {
  std::string id;
  std::string lead_assistant_id;
  bool delegated_by_chief = false;
  std::optional<std::string> workflow_id;
  std::vector<std::string> depends_on_mission_ids;
  std::vector<MissionArtifact> artifacts;
  std::optional<std::string> item_id;
  std::optional<std::string> workspace_path;
  std::string title;
  std::string summary;
  MissionKind kind = MissionKind::solo;
  MissionStatus status = MissionStatus::planned;
  std::uint32_t retry_count = 0;
  std::uint32_t max_retries = 0;
  std::string created_at;
  std::string updated_at;
  // Has no key in fields(), so it is kept in the table but doesn't show in the JSON of a mission.
  std::vector<std::string> part_of;  // as TurnTerms have it

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("leadAssistantId", it.lead_assistant_id);
    f("delegatedByChief", it.delegated_by_chief);
    f("workflowId", it.workflow_id);
    // An empty list is left out altogether, here and for the artifacts. Whoever reads the JSON has
    // to take a missing key for an empty list.
    f("dependsOnMissionIds", it.depends_on_mission_ids, omit_if(it.depends_on_mission_ids.empty()));
    f("artifacts", it.artifacts, omit_if(it.artifacts.empty()));
    f("itemId", it.item_id);
    f("workspacePath", it.workspace_path);
    f("title", it.title);
    f("summary", it.summary);
    f("kind", it.kind);
    f("status", it.status);
    f("retryCount", it.retry_count);
    f("maxRetries", it.max_retries);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
  }
  static void columns(auto& f, auto& it) {
    // The columns follow the keys of fields(), but for the one that is renamed here. A new key
    // there needs a column too, and renaming dependsOnMissionIds means changing this pair as well.
    as_in_json(f, it, {{"dependsOnMissionIds", "depends_on_json"}});
    // Added by hand, since as_in_json goes by fields(), which doesn't name it. Without this line
    // it would be lost on storing.
    f("part_of_json", it.part_of);
  }
};

// Who gives work to others.
enum class AgentTier { chief, assistant, worker };
constexpr auto words(AgentTier) { return std::array{"chief", "assistant", "worker"}; }

// Much is optional so that what the caller left open can be told from what he chose: an unset kind
// isn't the same as solo, which is only the default of MissionRecord.
struct DispatchMissionRequest {
  std::optional<AgentTier> caller_tier;
  std::string lead_assistant_id;
  std::string title;
  std::optional<std::string> summary;
  std::optional<MissionKind> kind;
  std::optional<std::string> workflow_id;
  std::vector<std::string> depends_on_mission_ids;
  std::vector<MissionArtifact> artifacts;
  std::optional<std::string> item_id;
  std::optional<std::string> workspace_path;
  std::optional<std::string> project_workspace_id;
  std::vector<std::string> template_ids;
  std::vector<std::string> allowed_paths;
  std::vector<std::string> forbidden_paths;
  std::optional<std::string> done_means;
  ExecutionWish wish;
  std::vector<std::string> part_of;  // of the work of the agent who asks, whatever he says

  // part_of has no key here on purpose of its rule: JSON from an agent can't set it, so the code
  // that takes the request has to fill it in before it is used.
  static void fields(auto& f, auto& it) {
    f("callerTier", it.caller_tier);
    f("leadAssistantId", it.lead_assistant_id);
    f("title", it.title);
    f("summary", it.summary);
    f("kind", it.kind);
    f("workflowId", it.workflow_id);
    f("dependsOnMissionIds", it.depends_on_mission_ids);
    f("artifacts", it.artifacts);
    f("itemId", it.item_id);
    f("workspacePath", it.workspace_path);
    f("projectWorkspaceId", it.project_workspace_id);
    f("templateIds", it.template_ids);
    f("allowedPaths", it.allowed_paths);
    f("forbiddenPaths", it.forbidden_paths);
    f("doneMeans", it.done_means);
    // The wish is laid flat among the other keys, with its aliases, so "speedTier" beside "title"
    // is read as the service tier.
    ExecutionWish::fields(f, it.wish);
  }
};

// workers may be empty and delegation unset, so a caller has to look at both to learn who has the
// work; the mission itself is there in either case.
struct DispatchMissionResult {
  MissionRecord mission;
  std::vector<WorkerRunRecord> workers;
  std::optional<DelegationRecord> delegation;

  static void fields(auto& f, auto& it) {
    f("mission", it.mission);
    f("workers", it.workers);
    f("delegation", it.delegation);
  }
};

struct ReinforceSquadRequest {
  std::string mission_id;
  std::string template_id;
  std::optional<std::string> title;
  std::optional<std::string> done_means;
  // Not among the keys below, so it can't come from the JSON of the request and has to be set in
  // code.
  std::optional<std::string> local_model;  // as ExecutionWish has it

  static void fields(auto& f, auto& it) {
    f("missionId", it.mission_id, required);
    f("templateId", it.template_id, required);
    f("title", it.title, required_in_array);
    f("doneMeans", it.done_means, required_in_array);
  }
};

// Pairs the id with the reason as text, so one mission that can't be cancelled is reported beside
// the others and needn't make the whole request fail.
struct SkippedMission {
  std::string mission_id;
  std::string error;

  static void fields(auto& f, auto& it) {
    f("missionId", it.mission_id);
    f("error", it.error);
  }
};

// Worker and delegation ids share one list without a mark of which is which, so whoever needs to
// know has to look the id up.
struct CancelMissionDetailedResult {
  std::uint64_t cancelled_count = 0;
  std::vector<std::string> cancelled_mission_ids;
  std::vector<std::string> cascaded_downstream_mission_ids;
  std::vector<std::string> cancelled_worker_ids;  // delegations as well
  std::vector<SkippedMission> skipped_missions;   // that can't be cancelled now

  static void fields(auto& f, auto& it) {
    f("cancelledCount", it.cancelled_count);
    f("cancelledMissionIds", it.cancelled_mission_ids);
    f("cascadedDownstreamMissionIds", it.cascaded_downstream_mission_ids);
    f("cancelledWorkerIds", it.cancelled_worker_ids);
    // Only this key is left out when its list is empty; the other lists are written even then, as
    // empty arrays.
    f("skippedMissions", it.skipped_missions, omit_if(it.skipped_missions.empty()));
  }
};

}  // namespace brask
