/*
 * Keeps the scheduled prompts in a file and tells listeners about changes. Users' requests go
 * through create(), update() and remove(). For the runs, complete() mends the records, next_run()
 * and due() say what is to be done, note_begin() or skip() moves a due job on to its next time,
 * and finish() records the end. Readers work on what file_.get() gives; writers look the job up
 * again inside file_.change(), because it may have been altered or deleted since. Events go out
 * after the work on the file.
 */
#include "work/schedules/cron_jobs.h"

#include <algorithm>
#include <limits>

#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

std::optional<std::int64_t> next_run_of(const CronJob& job, std::int64_t now) {
  return job.enabled ? compute_next_run_at_ms(job.schedule, now) : std::nullopt;
}

void check(CronJob& job) {
  job.name = trim(job.name);
  if (job.name.empty()) throw Failure("Scheduled job name must not be empty");
  if (is_blank(job.payload.text)) throw Failure("Scheduled job payload text must not be empty");
  validate_cron_target(job.target);
  validate_cron_schedule(job.schedule);
}

bool fits(const CronJob& job, const ListCronJobsRequest& filter) {
  // The target kind is compared with whether there is a session target: asked for `workspace`, a
  // job with a session gives false == true and drops out.
  const auto* session = job.target.as<SessionTarget>();
  const auto session_id = filled(filter.session_id);
  return cron_workspace_matches(job.target.workspace(), filter.workspace_id, filter.workspace_path,
                                filter.remote_connection_id) &&
         (!session_id || (session && session->session_id == session_id)) &&
         (!filter.target_kind || (filter.target_kind == CronJobTargetKind::session) == !!session);
}

bool is_due(const CronJob& job, std::int64_t now) {
  return job.enabled && job.state.next_run_at_ms && *job.state.next_run_at_ms <= now;
}

// The next time of a job that lacks one or has a wrong one. Nothing when its own is right, or it
// was to run once and has.
std::optional<std::int64_t> mended_next_run(const CronJob& job, std::int64_t now) {
  const bool is_once = job.schedule.as<OnceSchedule>();
  const auto& known = job.state.next_run_at_ms;
  const auto& last = job.state.last_enqueued_at_ms;
  // A time that is already due stays, or its run would be lost. A job that runs once gets a time
  // if it has neither one nor a run behind it.
  if (!job.enabled || (is_once && (known || last)) || (known && *known <= now)) return std::nullopt;
  const auto next = next_run_of(job, known ? time_to_recompute_from(now, last) : now);
  // Just an earlier time replaces a known one: with 500 known, 300 takes its place and 700
  // doesn't.
  return next && (!known || *next < *known) ? next : std::nullopt;
}

// Whether a run of it has begun that will be followed to its end, in whatever process.
bool is_running(const CronJob& job) {
  // The beginning is that of run_id_of(), and the two have to agree; otherwise complete() would
  // cancel runs that are still going on.
  return job.state.active_turn_id.value_or("").starts_with("brask-cron-");
}

// An earlier version has ended in the middle of its last run, and nobody goes on with that.
bool is_lost(const CronJob& job) {
  return job.state.last_run_status == CronJobRunStatus::running && !is_running(job);
}

void refuse_past(const CronJob& job) {
  if (!job.enabled || !job.schedule.as<OnceSchedule>() || job.state.next_run_at_ms) return;
  throw Failure("invalid_trigger: schedule time must be in the future");
}

}  // namespace

std::string run_id_of(const CronJob& due) {
  // Job `cron_ab` with the time 1000 gives `brask-cron-cron_ab-1000`. This needs the job as it was
  // found due, because note_begin() moves the time on and the id would then be another.
  return fill_in("brask-cron-{}-{}", due.id, due.state.next_run_at_ms.value_or(0));
}

void CronJobs::tell(std::string_view reason, const std::string& id) const {
  events_.emit("cron://jobs-changed", {{"reason", reason}, {"jobId", id}});
}

std::vector<CronJob> CronJobs::list(const ListCronJobsRequest& filter) const {
  std::vector<CronJob> found;
  const auto file = file_.get();
  std::ranges::copy_if(file->jobs, std::back_inserter(found),
                       [&](const CronJob& job) { return fits(job, filter); });
  return found;
}

CronJob CronJobs::create(const CreateCronJobRequest& request) {
  const std::int64_t now = unix_milliseconds();
  CronJob job{.id = "cron_" + new_hex_id().substr(0, 12),
              .name = request.name,
              .schedule = request.schedule,
              .payload = request.payload,
              .report_policy = request.report_policy,
              .enabled = request.enabled,
              .target = request.target,
              .created_at_ms = now,
              .config_updated_at_ms = now,
              .updated_at_ms = now};
  check(job);
  // refuse_past() judges by this time, so it has to be set first. Both come before the file is
  // touched, so a refused job isn't added.
  job.state.next_run_at_ms = next_run_of(job, now);
  refuse_past(job);
  file_.change([&](CronJobsFile& file) { file.jobs.push_back(job); });
  changes_.update([](auto& count) { ++count; });
  tell("created", job.id);
  return job;
}

CronJob CronJobs::update(const UpdateCronJobCommandRequest& request) {
  const std::int64_t now = unix_milliseconds();
  const CronJob updated = file_.change([&](CronJobsFile& file) {
    const auto found = std::ranges::find(file.jobs, request.job_id, &CronJob::id);
    if (found == file.jobs.end()) throw Failure("Scheduled job not found: " + request.job_id);
    if (request.name) found->name = *request.name;
    if (request.schedule) found->schedule = *request.schedule;
    if (request.payload) found->payload = *request.payload;
    if (request.report_policy) found->report_policy = *request.report_policy;
    if (request.enabled) found->enabled = *request.enabled;
    if (request.target) found->target = *request.target;
    check(*found);
    found->config_updated_at_ms = found->updated_at_ms = now;
    found->state.pending_trigger_at_ms.reset();
    found->state.next_run_at_ms = next_run_of(*found, now);
    // A job that is to run once may have passed its time. It can still be renamed, but a request
    // that gives a schedule or switches it on has to leave it a time to come.
    if (request.schedule || request.enabled) refuse_past(*found);
    return *found;
  });
  changes_.update([](auto& count) { ++count; });
  tell("updated", updated.id);
  return updated;
}

bool CronJobs::remove(const std::string& id) {
  const auto is_it = [&](const CronJob& job) { return job.id == id; };
  // Looking first spares a change of the file for an unknown id. The count from change() still
  // decides, since somebody else may have deleted the job in between.
  if (std::ranges::none_of(file_.get()->jobs, is_it)) return false;
  if (file_.change([&](CronJobsFile& file) { return std::erase_if(file.jobs, is_it); }) == 0) {
    return false;
  }
  tell("deleted", id);
  return true;
}

void CronJobs::complete() {
  const std::int64_t now = unix_milliseconds();
  const auto file = file_.get();
  // This pass just reads, so the file isn't changed when all is in order. The change below tests
  // each job again, as its state may be another by then.
  if (std::ranges::none_of(file->jobs, [&](const auto& job) {
        return is_lost(job) || mended_next_run(job, now).has_value();
      })) {
    return;
  }
  file_.change([&](CronJobsFile& all) {
    for (CronJob& job : all.jobs) {
      if (is_lost(job)) {
        job.state.last_run_status = CronJobRunStatus::cancelled;
        job.state.last_error = "Brask has ended in the middle of it";
        job.state.active_turn_id.reset();
      }
      if (const auto next = mended_next_run(job, now)) job.state.next_run_at_ms = next;
    }
  });
}

std::optional<std::int64_t> CronJobs::next_run() const {
  std::optional<std::int64_t> first;
  const auto file = file_.get();
  for (const CronJob& job : file->jobs) {
    const auto& next = job.state.next_run_at_ms;
    // The result may lie in the past when a job is overdue, and is nothing when no job that is
    // switched on has a time.
    if (job.enabled && next && (!first || *next < *first)) first = next;
  }
  return first;
}

std::vector<CronJob> CronJobs::due(std::int64_t now) const {
  std::vector<CronJob> due;
  const auto file = file_.get();
  std::ranges::copy_if(file->jobs, std::back_inserter(due),
                       [&](const CronJob& job) { return is_due(job, now); });
  return due;
}

std::vector<CronJob> CronJobs::running() const {
  std::vector<CronJob> running;
  const auto file = file_.get();
  std::ranges::copy_if(file->jobs, std::back_inserter(running), is_running);
  return running;
}

void CronJobs::note_begin(const std::vector<CronJob>& jobs, std::int64_t now) {
  if (jobs.empty()) return;
  file_.change([&](CronJobsFile& file) {
    for (const CronJob& begun : jobs) {
      const auto job = std::ranges::find(file.jobs, begun.id, &CronJob::id);
      // The user may have given it another time meanwhile.
      if (job == file.jobs.end() || job->state.next_run_at_ms != begun.state.next_run_at_ms)
        continue;
      CronJobState& state = job->state;
      // finish() takes a run for an older one if this start is later than the time it is given as
      // `triggered`, so that has to be this same `now`.
      state.last_trigger_at_ms = state.last_enqueued_at_ms = state.last_run_started_at_ms = now;
      state.last_run_status = CronJobRunStatus::running;
      state.active_turn_id = run_id_of(begun);
      state.pending_trigger_at_ms.reset();
      job->updated_at_ms = now;
      // Switched off before the next time is worked out, so that next_run_of() gives none and the
      // job can't come due again.
      if (job->schedule.as<OnceSchedule>()) job->enabled = false;
      state.next_run_at_ms = next_run_of(*job, now);
    }
  });
}

void CronJobs::skip(const std::vector<CronJob>& jobs, std::int64_t now) {
  if (jobs.empty()) return;
  file_.change([&](CronJobsFile& file) {
    for (const CronJob& skipped : jobs) {
      const auto job = std::ranges::find(file.jobs, skipped.id, &CronJob::id);
      if (job == file.jobs.end() || job->state.next_run_at_ms != skipped.state.next_run_at_ms)
        continue;
      // A time passed over isn't a run, so what the record says about the last run stays.
      ++job->state.coalesced_run_count;
      job->state.next_run_at_ms = next_run_of(*job, now);
    }
  });
}

void CronJobs::hold_up(const std::string& id, const std::string& run_id, const std::string& what) {
  file_.change([&](CronJobsFile& file) {
    const auto job = std::ranges::find(file.jobs, id, &CronJob::id);
    // A run that is no longer the active one must not leave its message on the record; listeners
    // are told all the same.
    if (job == file.jobs.end() || job->state.active_turn_id != run_id) return;
    job->state.last_error = filled(what);
  });
  tell("stateChanged", id);
}

void CronJobs::finish(const CronJob& job, const std::string& run_id, std::int64_t triggered,
                      CronJobRunStatus status, const std::optional<std::string>& error) {
  const std::int64_t now = unix_milliseconds();
  // If the clock was set back, now 900 and triggered 1000 give 0; without the lower bound, -100
  // would become a huge unsigned number.
  const auto duration = static_cast<std::uint64_t>(std::max<std::int64_t>(now - triggered, 0));
  std::optional<CronJob> updated;  // unless somebody has deleted it
  attempt<Failure>("schedules", "How a scheduled job has ended isn't saved", [&] {
    const auto is_it = [&](const CronJob& it) { return it.id == job.id; };
    if (std::ranges::any_of(file_.get()->jobs, is_it)) {
      updated = file_.change([&](CronJobsFile& file) -> std::optional<CronJob> {
        const auto found = std::ranges::find_if(file.jobs, is_it);
        if (found == file.jobs.end()) return std::nullopt;
        // Say a run triggered at 1000 ends after another began at 2000: the record then stays as
        // it is, yet it is still returned and sent as job-updated below.
        CronJobState& state = found->state;
        // What the record says is about the run that began last, however long others take.
        if (state.last_run_started_at_ms.value_or(triggered) > triggered) return *found;
        state.last_run_finished_at_ms = found->updated_at_ms = now;
        state.last_duration_ms = duration;
        state.last_run_status = status;
        state.last_error = error;
        // The id of another run stays, so that running() goes on finding that one.
        if (state.active_turn_id == run_id) state.active_turn_id.reset();
        if (status == CronJobRunStatus::ok) state.consecutive_failures = 0;
        if (status == CronJobRunStatus::error &&
            state.consecutive_failures < std::numeric_limits<std::uint32_t>::max()) {
          ++state.consecutive_failures;
        }
        return *found;
      });
    }
  });
  // Built from the caller's copy of the job, so it goes out even if the job has been deleted
  // meanwhile. The job-updated event needs the stored record and is left out then.
  events_.emit("cron://job-executed", {{"jobId", job.id},
                                       {"name", job.name},
                                       {"status", to_word(status)},
                                       {"triggeredAtMs", triggered},
                                       {"finishedAtMs", now},
                                       {"durationMs", duration},
                                       {"error", error}});
  if (updated) events_.emit("cron://job-updated", to_json(*updated));
  tell("stateChanged", job.id);
}

}  // namespace brask
