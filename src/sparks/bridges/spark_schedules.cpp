/*
 * Keeps the scheduled jobs of each Spark in a JSON file in its directory, and runs them when they
 * are due. One loop, keep_time, asks find_due what to start and how long to wait, and gives each
 * due job a task of its own. A run, whether from the loop or asked for by id, claims its key in
 * running_, calls the worker, writes the outcome back and emits events. The files hold the lasting
 * state; running_ and unrecorded_ live only in memory. Whatever changes a file must set changes_,
 * or the loop sleeps on with its old times.
 */
#include "sparks/bridges/spark_schedules.h"

#include <algorithm>
#include <limits>

#include "base/files/entries_in.h"
#include "base/files/saved_document.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sparks/records/names.h"
#include "work/schedules/schedule.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kMostJobs = 16;
constexpr auto kLongestPause = std::chrono::seconds(30);
constexpr auto kShortestPause = std::chrono::milliseconds(100);
constexpr auto kFirstRetry = std::chrono::seconds(10);
constexpr auto kLastRetry = std::chrono::minutes(30);

auto find_job(auto& file, const std::string& id) {
  return std::ranges::find(file.jobs, id, &SparkScheduleJob::id);
}

// A job that a newer version has written, and that nobody here can read.
std::size_t erase_unreadable(SparkScheduleFile& file, const std::string& id) {
  return std::erase_if(file.jobs.unreadable, [&](const Json& job) { return job["id"] == id; });
}

[[noreturn]] void fail_unknown(const std::string& spark, const std::string& id) {
  throw Failure(fill_in("Schedule '{}' not found for spark '{}'", id, spark));
}

[[noreturn]] void fail_unreadable(const std::string& spark, const Failure& failure) {
  throw Failure(fill_in("Failed to read schedules for spark '{}': {}", spark, failure.what()));
}

std::optional<std::int64_t> next_or_none(const SparkScheduleJob& job, std::int64_t after) {
  try {
    return next_run_of(job.trigger, after);
  } catch (const Failure&) {
    return std::nullopt;
  }
}

}  // namespace

fs::path SparkSchedules::file(const std::string& spark) const {
  return store_.directory(spark) / "schedules.json";
}

// Nothing is made for a Spark that is gone.
auto SparkSchedules::change(const std::string& spark, auto change) {
  store_.existing_directory(spark);
  read(spark);  // jobs that nobody can read would be gone
  auto result = SavedDocument<SparkScheduleFile>(file(spark)).change(change);
  // Wakes keep_time, which may be waiting for a later job than the one just written. When `change`
  // throws, this isn't reached.
  changes_.set(true);
  return result;
}

SparkScheduleFile SparkSchedules::read(const std::string& spark) const {
  try {
    return read_json_file<SparkScheduleFile>(file(spark)).value_or(SparkScheduleFile());
  } catch (const Failure& failure) {
    fail_unreadable(spark, failure);
  }
}

std::vector<SparkScheduleJob> SparkSchedules::list(const std::string& spark) const {
  const SparkScheduleFile stored = read(spark);
  // Jobs that can't be read are left out as long as one can be. With none left, an empty list
  // would look like a Spark without jobs, so the first is parsed again for the error that it
  // gives.
  if (stored.jobs.empty() && !stored.jobs.unreadable.empty()) {
    try {
      from_json<SparkScheduleJob>(stored.jobs.unreadable.front());
    } catch (const JsonError& error) {
      fail_unreadable(spark, MalformedJsonFile(file(spark), error));
    }
  }
  return stored.jobs;
}

SparkScheduleJob SparkSchedules::add(const SparkScheduleJob& job, bool sets_status) {
  return change(job.spark_id, [&](SparkScheduleFile& file) {
    erase_unreadable(file, job.id);
    const auto known = find_job(file, job.id);
    if (known == file.jobs.end()) {
      // The limit holds for new ids only: with 16 jobs a seventeenth fails, but each of the 16 can
      // still be replaced.
      if (file.jobs.size() >= kMostJobs) {
        throw Failure(fill_in("Spark '{}' reached the maximum of {} scheduled jobs", job.spark_id,
                              kMostJobs));
      }
      return file.jobs.emplace_back(job);
    }
    SparkScheduleJob changed = job;
    changed.created_at = known->created_at;
    changed.run_count = known->run_count;
    changed.last_run_at = known->last_run_at;
    changed.last_error = known->last_error;
    changed.last_result_summary = known->last_result_summary;
    if (!sets_status) changed.status = known->status;
    // A paused job has no next run. For others the stored time outlives a registration with the
    // same trigger, or a page opened more often than its job runs could put the run off each time.
    // With a new trigger, the time that came with `job` counts.
    if (changed.status == SparkScheduleStatus::paused) {
      changed.next_run_at.reset();
    } else if (known->next_run_at && known->trigger == job.trigger) {
      changed.next_run_at = known->next_run_at;
    }
    return *known = std::move(changed);
  });
}

SparkScheduleJob SparkSchedules::set_status(const std::string& spark, const std::string& id,
                                            SparkScheduleStatus status) {
  return change(spark, [&](SparkScheduleFile& file) {
    const auto job = find_job(file, id);
    if (job == file.jobs.end()) fail_unknown(spark, id);
    const std::int64_t now = unix_milliseconds();
    job->next_run_at.reset();
    if (status == SparkScheduleStatus::active) {
      job->next_run_at = next_run_of(job->trigger, now);
      job->consecutive_failures = 0;
    }
    job->status = status;
    job->updated_at = now;
    return *job;
  });
}

bool SparkSchedules::remove(const std::string& spark, const std::string& id) {
  if (!fs::exists(file(spark))) return false;
  return change(spark, [&](SparkScheduleFile& file) {
    const auto count = std::erase_if(file.jobs, [&](const auto& job) { return job.id == id; });
    return count + erase_unreadable(file, id) > 0;
  });
}

std::size_t SparkSchedules::remove_all(const std::string& spark) {
  if (!fs::exists(file(spark))) return 0;
  // Nothing is lost with a damaged document, which is set aside.
  const std::size_t count =
      SavedDocument<SparkScheduleFile>(file(spark)).change([](SparkScheduleFile& file) {
        // Not by way of the method `change`, which reads the file first and so would fail for a
        // damaged one. The exchange drops the unreadable entries too.
        return std::exchange(file.jobs, {}).size();
      });
  changes_.set(true);
  return count;
}

void SparkSchedules::keep_time() {
  auto changes = changes_.changes();
  for (TaskGroup<> runs;;) {
    Duration pause = kLongestPause;
    attempt("sparks", "Schedules of Sparks can't be read", [&] {
      const Due due = find_due();
      for (const SparkScheduleJob& job : due.jobs) {
        // The job is copied, as `due` may be gone while the task still runs. A failure is logged
        // within the task and doesn't end the loop.
        runs.spawn([this, job] {
          attempt("sparks", "Spark scheduled job execution error", [&] { run(job); });
        });
      }
      const std::int64_t left = due.next - unix_milliseconds();
      // A job due in 5,000 ms gives a pause of 5 seconds, one already past gives 100 ms, and no
      // job at all 30 seconds. The minimum is taken as a plain number first, because the huge
      // `left` of the last case might not fit into a Duration.
      pause = std::clamp<Duration>(std::chrono::milliseconds(std::min<std::int64_t>(left, 30'000)),
                                   kShortestPause, kLongestPause);
    });
    const Deadline next = after(pause);
    // Index 2 is a run that has ended: it is collected and the wait goes on. `next` is a point in
    // time, so this doesn't lengthen the pause.
    while (wait_any(changes, at(next), runs.next()).index() == 2) {
    }
    // What changes often is looked at in one go.
    sleep_for(kShortestPause);
  }
}

// Others write jobs without their next run, and a clock that was ahead has put some too late.
std::vector<SparkScheduleJob> SparkSchedules::list_complete(const std::string& spark,
                                                            std::int64_t now) {
  // Gives a time only where the stored one must change. At 9:00, a stored 8:30 is due and stays; a
  // stored 12:00 for which 10:00 is computed becomes 10:00; a stored 10:00 with 12:00 computed
  // stays.
  const auto mended = [&](const SparkScheduleJob& job) -> std::optional<std::int64_t> {
    const bool is_right = job.next_run_at && *job.next_run_at <= now;
    if (is_right || job.status == SparkScheduleStatus::paused) return std::nullopt;
    const auto next = next_or_none(job, time_to_recompute_from(now, job.last_run_at));
    return next && (!job.next_run_at || *next < *job.next_run_at) ? next : std::nullopt;
  };
  auto jobs = list(spark);
  // Writing sets changes_ and so wakes keep_time again, which is why the file is left alone unless
  // a job needs a new time.
  if (std::ranges::none_of(jobs, [&](const auto& job) { return mended(job).has_value(); })) {
    return jobs;
  }
  return change(spark, [&](SparkScheduleFile& file) -> std::vector<SparkScheduleJob> {
    for (SparkScheduleJob& job : file.jobs) {
      if (const auto next = mended(job)) job.next_run_at = next;
    }
    return file.jobs;
  });
}

// The copy of running_ must come before the files are read. Taken afterwards, it could miss a run
// that ended in between, and the job, read with its old time, would be started a second time.
SparkSchedules::Due SparkSchedules::find_due() {
  const std::int64_t now = unix_milliseconds();
  // Those that have ended since then are noted in the files, which are read later.
  const std::set<Key> running = *running_.lock();
  Due due = {{}, std::numeric_limits<std::int64_t>::max()};
  for (const fs::path& directory : entries_in(store_.root())) {
    const std::string spark = directory.filename();
    std::error_code ignored;
    if (!is_valid_spark_id(spark) || !fs::is_regular_file(file(spark), ignored)) continue;
    const std::string unreadable =
        fill_in("Skipping unreadable spark schedule file {}", file(spark).string());
    attempt("sparks", unreadable, [&] {
      for (SparkScheduleJob& job : list_complete(spark, now)) {
        if (job.status == SparkScheduleStatus::paused) continue;
        job.spark_id = spark;
        // A running job counts neither as due nor for `next`: its end sets changes_, and the loop
        // looks again.
        if (!job.next_run_at || running.contains({spark, job.id})) continue;
        std::int64_t when = *job.next_run_at;
        {
          const auto unrecorded = unrecorded_.lock();
          const auto retry = unrecorded->find({spark, job.id});
          if (retry != unrecorded->end()) {
            const auto left =
                std::chrono::ceil<std::chrono::milliseconds>(retry->second.at - Clock::now());
            // Turns the rest of the wait into wall time, rounded up so as not to be early: 2,500.2
            // ms left at a `now` of 1,000,000 give 1,002,501. Once the wait is over the rest is
            // negative and holds nothing back.
            when = std::max(when, now + left.count());
          }
        }
        if (when <= now) {
          due.jobs.push_back(std::move(job));
        } else {
          due.next = std::min(due.next, when);
        }
      }
    });
  }
  return due;
}

Json SparkSchedules::run(const std::string& spark, const std::string& id) {
  std::vector<SparkScheduleJob> jobs = list(spark);
  const auto job = std::ranges::find(jobs, id, &SparkScheduleJob::id);
  if (job == jobs.end()) fail_unknown(spark, id);
  job->spark_id = spark;
  return run(*job);
}

Json SparkSchedules::run(const SparkScheduleJob& job) {
  const auto skipped = [&](const char* reason) -> Json {
    return {{"skipped", true}, {"reason", reason}, {"jobId", job.id}};
  };
  const Key key = {job.spark_id, job.id};
  // One insertion both asks and claims, so that of two callers at the same moment just one goes
  // on.
  if (!running_.lock()->insert(key).second) return skipped("already_in_flight");
  struct Ending {
    SparkSchedules& all;
    const Key& key;
    bool has_run = false;
    // The key goes before changes_ is set: a loop woken earlier could still find the job among
    // those that run.
    ~Ending() {
      all.running_.lock()->erase(key);
      // Whoever has looked since its end was noted took it for a job that still runs.
      if (has_run) all.changes_.set(true);
    }
  };
  Ending ending{*this, key};
  // Declared after `ending` and so released before it: a loop woken by the end of this run finds
  // the permit free. A job skipped for want of one stays due but sets no change, or the loop would
  // try it again at once.
  const auto permit = runs_.try_take();
  if (!permit) return skipped("concurrency_limited");
  ending.has_run = true;
  return run_alone(job);
}

Json SparkSchedules::run_alone(const SparkScheduleJob& job) {
  const std::int64_t now = unix_milliseconds();
  // Computed before the call, from the start of the run, so that a slow worker doesn't shift the
  // schedule.
  const auto next = next_or_none(job, now);
  JsonObject outcome = {{"jobId", job.id}, {"ranAt", now}, {"nextRunAt", next}};
  bool is_allowed = false;
  try {
    const SparkRecord spark = allowed_spark(job);
    is_allowed = true;
    const Json result = call(job, spark, now);
    tell_projections(job, result);
    const CancelShield shield;  // or it would run again
    record(job, now, next, std::nullopt, result);
    outcome.set("ok", true);
    outcome.set("result", result);
    tell(job, "schedule.tick", outcome);
    return outcome;
  } catch (const std::exception& failure) {
    // A failed run gets its next time as well, so the job stays on schedule. Events go out only if
    // the Spark was allowed to run it; the caller gets the failure either way.
    record(job, now, next, failure.what(), {});
    if (is_allowed) {
      outcome.set("ok", false);
      outcome.set("error", failure.what());
      tell(job, "schedule.error", outcome);
    }
    throw;
  }
}

SparkRecord SparkSchedules::allowed_spark(const SparkScheduleJob& job) const {
  const auto turn = store_.lock(job.spark_id);
  SparkRecord spark = store_.load(job.spark_id);
  store_.require(job.spark_id, SparkPermission::schedule,
                 "Schedule run denied: brask bus capability schedule.run requires permission "
                 "schedule");
  return spark;
}

Json SparkSchedules::call(const SparkScheduleJob& job, const SparkRecord& spark, std::int64_t now) {
  const SparkWorkerSpec spec = worker_spec(store_, spark, std::nullopt);
  const auto& node = spec.host.permissions.node;
  // A missing `node` entry counts as enabled, so a Spark that isn't isolated needs only a worker
  // script that isn't blank.
  const bool has_worker =
      !spark.is_isolated() && (!node || node->enabled) && !is_blank(spark.source.worker_js);
  // Otherwise its page hears of it, if one is open.
  if (!has_worker) {
    return {{"triggered", true}, {"mode", "event"}, {"jobId", job.id}, {"params", job.params}};
  }
  return workers_.call(spec, job.method,
                       {{"jobId", job.id},
                        {"name", job.name},
                        {"sparkId", job.spark_id},
                        {"params", job.params},
                        {"triggeredAt", now}});
}

void SparkSchedules::record(const SparkScheduleJob& job, std::int64_t ran_at,
                            std::optional<std::int64_t> next,
                            const std::optional<std::string>& error, const Json& result) {
  const Key key = {job.spark_id, job.id};
  const std::string lost = fill_in("Failed to record run for schedule '{}'", job.id);
  const bool is_recorded = attempt("sparks", lost, [&] {
    // Without the file, or without the job in it, there is nothing left to note. Both count as
    // recorded, so no retry is kept for a job that was removed during its run.
    if (fs::exists(file(job.spark_id))) {
      change(job.spark_id, [&](SparkScheduleFile& file) {
        const auto stored = find_job(file, job.id);
        if (stored == file.jobs.end()) return false;
        stored->last_run_at = stored->updated_at = ran_at;
        ++stored->run_count;
        stored->consecutive_failures = error ? stored->consecutive_failures + 1 : 0;
        stored->last_error = error ? std::optional(shortened(*error, 10'000)) : std::nullopt;
        if (!error)
          stored->last_result_summary = is_too_long_for_schedule(result) ? Json() : result;
        // Goes by the status in the file, not in `job`: one paused during its run stays without a
        // next time.
        stored->next_run_at = stored->status == SparkScheduleStatus::active ? next : std::nullopt;
        return true;
      });
    }
    unrecorded_.lock()->erase(key);
  });
  if (is_recorded) return;
  const auto unrecorded = unrecorded_.lock();
  // A new entry starts at half of kFirstRetry, because the next line doubles it: 5 seconds become
  // 10 on the first failure, then 20, 40 and so on up to 1280, and from the ninth on the 30
  // minutes of kLastRetry.
  Retry& retry = unrecorded->try_emplace(key, Retry{{}, kFirstRetry / 2}).first->second;
  retry.pause = std::min<Duration>(retry.pause * 2, kLastRetry);
  retry.at = after(retry.pause);
}

void SparkSchedules::tell(const SparkScheduleJob& job, std::string_view type,
                          JsonObject payload) const {
  payload.set("type", type);
  payload.set("name", job.name);
  events_.emit("spark://bus-event:" + job.spark_id, std::move(payload));
}

// A job may change what the application shows of the Spark while its page is closed.
void SparkSchedules::tell_projections(const SparkScheduleJob& job, const Json& result) const {
  const Json* widget = result.find("sidebarWidget");
  if (!widget) widget = result.find("sidebar_widget");
  if (!widget && !result.find("island")) return;
  events_.emit("spark://surface-projection", {{"appId", job.spark_id},
                                              {"sparkId", job.spark_id},
                                              {"source", "schedule"},
                                              {"jobId", job.id},
                                              {"island", result["island"]},
                                              {"sidebarWidget", widget ? *widget : Json()},
                                              {"updatedAt", unix_milliseconds()}});
}

}  // namespace brask
