#include "work/jobs/job_calls.h"

#include <algorithm>

#include "agent/workspace/written_path.h"
#include "base/containers/once_each.h"
#include "base/files/is_within.h"
#include "base/json/path_text.h"
#include "base/rpc/json_rpc.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/in_quotes.h"
#include "base/text/utf8.h"
#include "work/jobs/job_requests.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

constexpr std::uint64_t kUsualLines = 80;
constexpr std::int64_t kNoSuchJob = -32001, kForbidden = -32005;  // for agents of other programs

[[noreturn]] void refuse(const std::string& text) {
  throw JsonRpcError(JsonRpcError::kInvalidParams, text);
}

template <class Request>
Request read(const Json& arguments) {
  try {
    return from_json<Request>(arguments);
  } catch (const JsonError& error) {
    const std::string text = error.what();
    const bool lacks_session = text.find("missing field `sessionId`") != text.npos;
    refuse(text + (lacks_session ? " (pass the active Brask sessionId)" : ""));
  }
}

std::string needed(const std::string& text, const char* name) {
  if (is_blank(text)) refuse(std::string(name) + " must not be empty");
  return std::string(trim(text));
}

// What the agent calls the shell. Here there is one for all.
std::string shell_label(const std::optional<std::string>& shell) {
  const std::string name = to_lower(filled(shell).value_or("auto"));
  if (name == "bash") return name;
  if (name == "auto" || name == "powershell") return "sh";
  refuse(
      fill_in(R"(shell must be one of "auto", "powershell", or "bash" (got {}))", in_quotes(name)));
}

// What goes wrong now isn't about the arguments.
template <class Work>
auto attempt(Work work) {
  try {
    return work();
  } catch (const JsonRpcError&) {
    throw;
  } catch (const MalformedJsonFile& error) {
    throw JsonRpcError(JsonRpcError::kInternal,
                       std::string("Invalid job metadata: ") + error.what());
  } catch (const Failure& failure) {
    throw JsonRpcError(JsonRpcError::kInternal, failure.what());
  }
}

template <class Found>
auto existing(Found found, const std::string& id) {
  if (!found) throw JsonRpcError(kNoSuchJob, "Background job not found: " + id);
  return *std::move(found);
}

bool may_read(const JobCaller& caller, const DaemonBackgroundJobView& job) {
  return !job.stays_here || caller.hearers.are_here_only() ||
         (!caller.session.empty() && caller.session == job.session_id);
}

// The project of the directory that an agent names, which is his own if that has it.
std::string project_path(const JobCaller& caller, const std::string& named) {
  const auto own = main_directory(caller.workspace);
  const auto wanted = main_directory(caller.workspace / filled(named).value_or(""));
  return to_utf8((is_within(wanted, own) ? own : wanted).native());
}

}  // namespace

std::string woken_session(const BackgroundJobs& jobs, const std::string& caller,
                          const std::string& named) {
  if (named == caller || jobs.knows_session(named)) return named;
  return caller;
}

std::filesystem::path job_directory(const std::filesystem::path& workspace,
                                    const std::optional<std::string>& named) {
  if (!path_text(named)) return workspace;
  return written_path(workspace, meant_path(workspace, *named));
}

Json start_job(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments) {
  const auto request = read<StartJobRequest>(arguments);
  NewJob job{
      .session_id = woken_session(jobs, caller.session, needed(request.session_id, "sessionId")),
      .caller = caller.session,
      .stays_here = caller.hearers.are_here_only(),
      .title = needed(request.title, "title"),
      .command = request.command,
      .on_complete_prompt = request.on_complete_prompt,
      .wake_on_complete = request.wake_on_complete};
  needed(request.command, "command");
  if (caller.may_prompt && !caller.may_prompt(job.session_id)) {
    throw JsonRpcError(
        kForbidden, fill_in("Session {} belongs to another workspace or service", job.session_id));
  }
  job.shell = shell_label(request.shell);
  job.workspace_path = project_path(caller, request.workspace_path);
  job.directory = job_directory(caller.workspace, request.cwd);
  std::error_code error;
  if (!std::filesystem::is_directory(job.directory, error)) {
    refuse("cwd does not exist or is not a directory: " + to_utf8(job.directory.native()));
  }
  if (job.session_id.empty() && job.wake_on_complete) {
    refuse(fill_in("Session not found: {} (pass the active Brask sessionId)", request.session_id));
  }
  if (job.session_id.empty()) job.session_id = trim(request.session_id);
  job.program = detect_shell(caller.shell);
  job.prepared = prepare_command(job.command, caller.environment, caller.unasked);
  return attempt([&] { return to_json(jobs.start(job)); });
}

Json job_status(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments) {
  const auto request = read<ReadJobRequest>(arguments);
  const auto lines =
      std::clamp<std::uint64_t>(request.tail_lines.value_or(kUsualLines), 1, kMostJobLines);
  const std::string id = needed(request.job_id, "jobId");
  return attempt([&] {
    const auto detail = existing(jobs.read(id, lines), id);
    const DaemonBackgroundJobView& job = detail.view;
    if (!may_read(caller, job)) {
      throw JsonRpcError(kForbidden,
                         fill_in("Background job {} is for models on this machine alone", id));
    }
    if (job.wake_on_complete && !job.is_running() && filled(request.session_id) == job.session_id) {
      jobs.has_read(job);
    }
    return to_json(detail);
  });
}

Json list_jobs(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments) {
  auto request = read<ListJobsRequest>(arguments);
  if (request.workspace_path || !request.session_id) {
    request.workspace_path = project_path(caller, request.workspace_path.value_or(""));
  }
  auto is_elsewhere = once_each([&](const std::string& place) {
    return project_path(caller, place) != *request.workspace_path;
  });
  auto found = jobs.all();
  std::erase_if(found, [&](const JobStore::Record& job) {
    return !may_read(caller, *job) || (job->dismissed && !request.include_dismissed) ||
           (request.session_id && job->session_id != request.session_id) ||
           (request.workspace_path && is_elsewhere(job->workspace_path));
  });
  std::ranges::sort(found, [](const JobStore::Record& a, const JobStore::Record& b) {
    return std::tie(b->started_at, a->id) < std::tie(a->started_at, b->id);
  });
  JsonArray answer;
  for (const JobStore::Record& job : found) answer.push_back(to_json(*job));
  return answer;
}

Json cancel_job(BackgroundJobs& jobs, const JobCaller& caller, const Json& arguments) {
  const std::string id = needed(read<JobTargetRequest>(arguments).job_id, "jobId");
  return attempt([&] {
    if (caller.may_stop && !caller.may_stop(existing(jobs.read(id, 1), id).view)) {
      throw JsonRpcError(kForbidden, fill_in("Background job {} belongs to another workspace", id));
    }
    return to_json(existing(jobs.cancel(id, caller.session), id));
  });
}

}  // namespace brask
