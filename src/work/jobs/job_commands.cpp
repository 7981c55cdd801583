#include <algorithm>

#include "base/containers/once_each.h"
#include "base/json/path_text.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "work/commands.h"
#include "work/jobs/background_jobs.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

std::optional<std::string> job_id(const Call& call) {
  return trimmed_text(first_member(call.params(), {"jobId", "job_id"}));
}

Json list(const BackgroundJobs& jobs, const Call& call) {
  const Json& request = call.params();
  const auto session = trimmed_text(first_member(request, {"sessionId", "session_id"}));
  const auto workspace = path_text(first_member(request, {"workspacePath", "workspace_path"}));
  const bool all =
      first_member(request, {"includeDismissed", "include_dismissed"}).boolean().value_or(false);
  std::filesystem::path wanted;
  if (workspace) wanted = main_directory(*workspace);
  auto is_elsewhere = once_each([&](const std::string& place) {
    return !equal_ignoring_case(place, *workspace) && main_directory(place) != wanted;
  });
  auto found = jobs.all();
  std::erase_if(found, [&](const JobStore::Record& job) {
    return (job->dismissed && !all) || (session && job->session_id != session) ||
           (workspace && is_elsewhere(job->workspace_path));
  });
  // Those that run, and then the latest.
  std::ranges::sort(found, [](const JobStore::Record& a, const JobStore::Record& b) {
    if (a->is_running() != b->is_running()) return a->is_running();
    return std::tie(b->started_at, a->id) < std::tie(a->started_at, b->id);
  });
  JsonArray answer;
  for (const JobStore::Record& job : found) answer.push_back(to_json(*job));
  return answer;
}

// The job that a call names, after that has happened to it; null when there is none.
template <class Change>
Json changed(const Call& call, Change change) {
  const auto id = job_id(call);
  try {
    const auto job = id ? change(*id) : std::nullopt;
    return to_json(job);
  } catch (const MalformedJsonFile&) {
    return {};
  }
}

Json read(const BackgroundJobs& jobs, const Call& call) {
  constexpr std::uint64_t kUsualLines = 80;
  const auto id = job_id(call);
  if (!id) throw Failure("Missing 'jobId' parameter");
  const auto lines = first_member(call.params(), {"tailLines", "tail_lines"}).natural();
  try {
    const auto detail =
        jobs.read(*id, std::clamp<std::uint64_t>(lines.value_or(kUsualLines), 1, kMostJobLines));
    return to_json(detail);
  } catch (const MalformedJsonFile& error) {
    throw Failure(fill_in("Invalid job JSON for '{}': {}", *id, std::string(error.what())));
  } catch (const Failure& failure) {
    throw Failure(fill_in("Failed to read job '{}': {}", *id, std::string(failure.what())));
  }
}

}  // namespace

void add_job_commands(Router& router, BackgroundJobs& jobs) {
  router.add("brask_bg_job_list", [&](Call& call) { return list(jobs, call); });
  router.add("brask_bg_job_read", [&](Call& call) { return read(jobs, call); });
  router.add("brask_bg_job_cancel", urgent(), [&](Call& call) {
    return changed(call, [&](const std::string& id) { return jobs.cancel(id); });
  });
  // For the daemons of other windows.
  router.add("brask_bg_jobs_let_go", urgent(), [&](Call& call) -> Json {
    jobs.let_go_here(call.filled_text("sessionId", "session_id"));
    return true;
  });
  router.add("brask_bg_jobs_end", urgent(), [&](Call& call) -> Json {
    const auto turns = texts_in(call.params()["turnIds"]);
    jobs.end_turns_here(call.filled_text("sessionId", "session_id"), {turns.begin(), turns.end()});
    return true;
  });
  router.add("brask_bg_job_dismiss", [&](Call& call) {
    return changed(call, [&](const std::string& id) { return jobs.dismiss(id); });
  });
}

}  // namespace brask
