/*
 * Binds the commands for scheduled prompts to CronJobs: a handler reads the request from the call,
 * lets CronJobs do the work and answers with JSON.
 */
#include "work/commands.h"
#include "work/schedules/cron_jobs.h"

namespace brask {

// Names the member that update and delete requests both carry; a request to create has no id yet.
constexpr Taking kSavesJob = saves("scheduled prompt", {"jobId"});

void add_cron_commands(Router& router, CronJobs& jobs) {
  router.add("list_cron_jobs", [&](Call& call) {
    return to_json(jobs.list(call.read_leniently<ListCronJobsRequest>()));
  });
  router.add("create_cron_job",
             [&](Call& call) { return to_json(jobs.create(call.read<CreateCronJobRequest>())); });
  router.add("update_cron_job", kSavesJob, [&](Call& call) {
    return to_json(jobs.update(call.read<UpdateCronJobCommandRequest>()));
  });
  router.add("delete_cron_job", kSavesJob, [&](Call& call) -> Json {
    return jobs.remove(call.read<DeleteCronJobRequest>().job_id);
  });
  // Older daemons waited with all jobs until the application said this.
  router.add("notify_cron_host_ready", [](Call&) { return Json(); });
}

}  // namespace brask
