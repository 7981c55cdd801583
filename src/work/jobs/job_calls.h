// The four calls with which agents start background jobs and look after them, whoever passes them
// on.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "models/hearers.h"
#include "models/shell_settings.h"
#include "work/jobs/background_jobs.h"

namespace brask {

// Whose call it is.
struct JobCaller {
  std::filesystem::path workspace;
  Hearers hearers;                                 // of what he says
  std::string session = {};                        // nothing for who works outside our chats
  std::optional<ShellEnvPolicy> environment = {};  // what his commands get of ours
  std::optional<std::string> shell = {};           // that runs them, if the user has chosen one
  bool unasked = false;                            // as ApprovalDecision has it
  // Which jobs he may stop: any, unless it says otherwise.
  std::function<bool(const DaemonBackgroundJobView& job)> may_stop = nullptr;
  // Which sessions he may have prompted when a job ends, in the same way.
  std::function<bool(const std::string& session)> may_prompt = nullptr;
};

// The session that is told of a job's end: the one that the agent names or, if nobody knows that,
// his own. Blank when he has none either.
std::string woken_session(const BackgroundJobs& jobs, const std::string& caller,
                          const std::string& named);

// Where a job runs whose call names that directory, if any. It is judged there as well.
std::filesystem::path job_directory(const std::filesystem::path& workspace,
                                    const std::optional<std::string>& named);

// Each takes what the agent says, and throws JsonRpcError. Jobs that a model on this machine has
// begun are there for others only where it was in their own session.
Json start_job(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments);
Json job_status(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments);
Json list_jobs(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments);
Json cancel_job(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments);

}  // namespace brask
