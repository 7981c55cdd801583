/*
 * Instantiates the JSON code of both job records, and writes the present time as RFC 3339 text in
 * UTC.
 */
#include "work/jobs/job_record.h"

#include <chrono>

#include "base/json/record_code.h"
#include "base/time/rfc3339.h"

template struct brask::RecordCode<brask::DaemonBackgroundJobView>;
template struct brask::RecordCode<brask::DaemonBackgroundJobDetail>;

namespace brask {

std::string job_time() { return to_rfc3339(std::chrono::system_clock::now(), "+00:00"); }

}  // namespace brask
