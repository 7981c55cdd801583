// Cron jobs: prompts that go to an agent at certain times, and how that went.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "base/json/readable_items.h"
#include "base/json/record.h"
#include "work/schedules/prompt_target.h"
#include "work/schedules/schedule.h"

namespace brask {

enum class CronJobRunStatus { queued, running, ok, error, cancelled };
// The words stand in the order of the enumerators, so the two lists have to change together.
constexpr auto words(CronJobRunStatus) {
  return std::array{"queued", "running", "ok", "error", "cancelled"};
}

struct CronJobPayload {
  std::string text;

  static void fields(auto& f, auto& it) { f("text", it.text, required); }
};

// All times are in milliseconds since the beginning of 1970.
struct CronJobState {
  // Missing when the job is off or its schedule has no time left. It also goes into the run id,
  // and note_begin() and skip() leave a job alone unless this still has the value it had when the
  // job was found due.
  std::optional<std::int64_t> next_run_at_ms;
  std::optional<std::int64_t> pending_trigger_at_ms;
  std::optional<std::int64_t> retry_at_ms;
  std::optional<std::int64_t> last_trigger_at_ms;
  // note_begin() gives this, the trigger and the start the same time. Once it is set, complete()
  // works out no new time for a job that runs once.
  std::optional<std::int64_t> last_enqueued_at_ms;
  std::optional<std::int64_t> last_run_started_at_ms;
  std::optional<std::int64_t> last_run_finished_at_ms;
  // From the trigger to the end, and 0 if the clock was set back so far that the end seems to come
  // first.
  std::optional<std::uint64_t> last_duration_ms;
  std::optional<CronJobRunStatus> last_run_status;
  std::optional<std::string> last_error;
  // The run under way, named by run_id_of(). finish() clears it just for the run with that id. A
  // status of running without such an id marks a run that nobody follows any more.
  std::optional<std::string> active_turn_id;
  // An error adds one, up to the largest number; ok sets it back to 0, and cancelled leaves it.
  std::uint32_t consecutive_failures = 0;
  // Counts the times that came and were passed over by skip() without a run.
  std::uint32_t coalesced_run_count = 0;

  static void fields(auto& f, auto& it) {
    f("nextRunAtMs", it.next_run_at_ms);
    f("pendingTriggerAtMs", it.pending_trigger_at_ms);
    f("retryAtMs", it.retry_at_ms);
    f("lastTriggerAtMs", it.last_trigger_at_ms);
    f("lastEnqueuedAtMs", it.last_enqueued_at_ms);
    f("lastRunStartedAtMs", it.last_run_started_at_ms);
    f("lastRunFinishedAtMs", it.last_run_finished_at_ms);
    f("lastDurationMs", it.last_duration_ms);
    f("lastRunStatus", it.last_run_status);
    f("lastError", it.last_error);
    f("activeTurnId", it.active_turn_id);
    f("consecutiveFailures", it.consecutive_failures);
    f("coalescedRunCount", it.coalesced_run_count);
  }
};

struct CronJob {
  std::string id;
  std::string name;
  CronSchedule schedule;
  CronJobPayload payload;
  std::string report_policy = "inherit";
  bool enabled = true;
  CronJobTarget target;
  std::int64_t created_at_ms = 0;
  // Changes when the user creates or edits the job; runs move just updated_at_ms.
  std::int64_t config_updated_at_ms = 0;
  std::int64_t updated_at_ms = 0;
  CronJobState state;
  JsonObject others;  // of newer versions

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("schedule", it.schedule, required);
    f("payload", it.payload, required);
    f("reportPolicy", it.report_policy);
    f("enabled", it.enabled, required);
    f("target", it.target, required);
    f("createdAtMs", it.created_at_ms, required);
    f("configUpdatedAtMs", it.config_updated_at_ms, required);
    f("updatedAtMs", it.updated_at_ms, required);
    f("state", it.state);
    f.others(it.others);
  }
};

struct CronJobsFile {
  static constexpr bool sorted_members = true;

  std::uint32_t version = 2;
  ReadableItems<CronJob> jobs;

  static void fields(auto& f, auto& it) {
    f("version", it.version);
    f("jobs", it.jobs);
  }
};

enum class CronJobTargetKind { session, workspace };
constexpr auto words(CronJobTargetKind) { return std::array{"session", "workspace"}; }

// What isn't given holds back nothing.
struct ListCronJobsRequest {
  std::optional<std::string> workspace_path;
  std::optional<std::string> workspace_id;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> session_id;
  // A job whose target isn't a session counts as one for a workspace.
  std::optional<CronJobTargetKind> target_kind;

  static void fields(auto& f, auto& it) {
    f("workspacePath", it.workspace_path);
    f("workspaceId", it.workspace_id);
    f("remoteConnectionId", it.remote_connection_id);
    f("sessionId", it.session_id);
    f("targetKind", it.target_kind);
  }
};

struct CreateCronJobRequest {
  std::string name;
  CronSchedule schedule;
  CronJobPayload payload;
  std::string report_policy = "inherit";
  // May be left out here and then means true, while a stored job must have it.
  bool enabled = true;
  CronJobTarget target;

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("schedule", it.schedule, required);
    f("payload", it.payload, required);
    f("reportPolicy", it.report_policy);
    f("enabled", it.enabled);
    f("target", it.target, required);
  }
};

// What isn't given stays.
struct UpdateCronJobCommandRequest {
  static constexpr bool object_only = true;

  std::string job_id;
  std::optional<std::string> name;
  // Takes the place of the old schedule as a whole, as payload and target do with theirs; nothing
  // is merged.
  std::optional<CronSchedule> schedule;
  std::optional<CronJobPayload> payload;
  std::optional<std::string> report_policy;
  std::optional<bool> enabled;
  std::optional<CronJobTarget> target;

  static void fields(auto& f, auto& it) {
    f("jobId", it.job_id, required);
    f("name", it.name);
    f("schedule", it.schedule);
    f("payload", it.payload);
    f("reportPolicy", it.report_policy);
    f("enabled", it.enabled);
    f("target", it.target);
  }
};

struct DeleteCronJobRequest {
  std::string job_id;

  static void fields(auto& f, auto& it) { f("jobId", it.job_id, required); }
};

}  // namespace brask
