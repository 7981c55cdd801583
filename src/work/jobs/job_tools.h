// The tools with which agents start commands that take long, and look after them.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "agent/turn/kernel_extension.h"
#include "work/jobs/job_calls.h"

namespace brask {

// One of these tools. Agents of other programs have them from `orchestration`.
struct JobToolEntry {
  const char* name;
  const char* description;
  Json schema;         // of its arguments
  bool knows_session;  // "sessionId" is the agent's own, unless he starts a job for another session
  Json (*run)(BackgroundJobs&, const JobCaller&, const Json&);

  // Puts the agent's session into its arguments.
  void complete(Json& arguments, const std::string& session) const;
};
std::span<const JobToolEntry> job_tool_entries();

// What a job does that the agent of `session` starts, and at its end to another one.
std::vector<PermissionIntent> job_intents(const BackgroundJobs& jobs, const std::string& session,
                                          const Json& arguments, const std::string& directory,
                                          bool powershell);

// Says what the agent of a session may do without asking the user.
using JobCallerOf =
    std::function<JobCaller(const std::filesystem::path& workspace, const std::string& session)>;

// Gives a session these tools, and tells its agent when to use them. A mode that only reads can't
// start or stop anything, and a session on another machine has none of them. What is beyond the
// limits of the caller the user has to allow himself. The jobs have to outlive it.
std::shared_ptr<KernelExtension> job_tools(BackgroundJobs& jobs, JobCallerOf caller);

}  // namespace brask
