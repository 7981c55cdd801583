/*
 * Instantiates the JSON code of the cron records that are stored or come as requests, so that it
 * is compiled here.
 */
#include "work/schedules/cron_job_records.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::CronJob>;
template struct brask::RecordCode<brask::CronJobsFile>;
template struct brask::RecordCode<brask::ListCronJobsRequest>;
template struct brask::RecordCode<brask::CreateCronJobRequest>;
template struct brask::RecordCode<brask::UpdateCronJobCommandRequest>;
template struct brask::RecordCode<brask::DeleteCronJobRequest>;
