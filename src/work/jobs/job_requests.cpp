/*
 * Instantiates the JSON code of the four requests that calls about background jobs carry.
 */
#include "work/jobs/job_requests.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::StartJobRequest>;
template struct brask::RecordCode<brask::ReadJobRequest>;
template struct brask::RecordCode<brask::ListJobsRequest>;
template struct brask::RecordCode<brask::JobTargetRequest>;
