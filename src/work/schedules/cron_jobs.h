// CronJobs: the prompts that users have sent by the clock.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/watched.h"
#include "base/files/saved_document.h"
#include "base/rpc/event_bus.h"
#include "settings/project_move.h"
#include "work/schedules/cron_job_records.h"

namespace brask {

// The run for which a job is due. Its turn has the same id.
std::string run_id_of(const CronJob& due);

// For any number of tasks and processes. Changes are on disk when a call returns, and are told as
// "cron://jobs-changed". Everything throws Failure.
class CronJobs {
 public:
  CronJobs(const std::filesystem::path& file, const EventBus& events)
      : file_(file, {.mode = kOwnerOnly}), events_(events) {}

  std::vector<CronJob> list(const ListCronJobsRequest& filter) const;
  CronJob create(const CreateCronJobRequest& request);
  CronJob update(const UpdateCronJobCommandRequest& request);
  // False when there is no such job.
  bool remove(const std::string& id);

  // Brings the jobs of a project up to date whose folder was renamed.
  void follow(const ProjectMove& move) { move.follow_in(file_.path()); }

  // Tells when a job may be due earlier than before.
  const Watched<std::uint64_t>& changes() const { return changes_; }

  // Gives jobs a next time that have none yet, though they should, or one that a wrong clock has
  // put too late.
  void complete();
  // The jobs whose time has come. They stay due until somebody says that they have begun.
  std::vector<CronJob> due(std::int64_t now) const;
  void note_begin(const std::vector<CronJob>& jobs, std::int64_t now);
  // These jobs go without their present run, which is counted.
  void skip(const std::vector<CronJob>& jobs, std::int64_t now);
  // The jobs with a run that hasn't ended, as far as anybody knows.
  std::vector<CronJob> running() const;
  // When the next job is due, if any is.
  std::optional<std::int64_t> next_run() const;
  // What a run waits for stands in the record as long as it does.
  void hold_up(const std::string& id, const std::string& run_id, const std::string& what);
  // How a run has ended that began at `triggered`. Never fails.
  void finish(const CronJob& job, const std::string& run_id, std::int64_t triggered,
              CronJobRunStatus status, const std::optional<std::string>& error);

 private:
  void tell(std::string_view reason, const std::string& id) const;

  SavedDocument<CronJobsFile> file_;
  const EventBus events_;
  Watched<std::uint64_t> changes_;
};

}  // namespace brask
