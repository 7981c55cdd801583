// The tools for background jobs, for agents of other programs. What they are stands in
// work/jobs/job_tools, since our own sessions have them from there.
#include "orchestration/tool_families.h"
#include "orchestration/workspace_scope.h"
#include "work/jobs/job_tools.h"

namespace brask {

JobCaller job_caller(SessionStore& sessions, const DaemonModelCatalog& models,
                     const std::filesystem::path& root, const std::string& own) {
  const auto hearers_in = [&models](const std::optional<SessionMetadata>& chat) {
    return chat ? models.hearers_in_chat(own_model_of(*chat)) : Hearers::as_chosen();
  };
  const auto here = own.empty() ? std::nullopt : sessions.find_metadata(own, {});
  const Hearers hearers = hearers_in(here);
  const auto has_to_do_with = [=, &sessions](const std::string& session,
                                             const std::string& workspace) {
    if (!own.empty() && session == own) return true;
    const WorkspaceStore& workspaces = sessions.workspaces();
    const WorkspaceScope scope = workspace_scope(workspaces, {.root = root});
    return may_work_in(workspaces, scope, workspace, scope.is_assistant);
  };
  return {.workspace = root,
          .hearers = hearers,
          .session = own,
          .may_stop =
              [=](const DaemonBackgroundJobView& job) {
                return has_to_do_with(job.session_id, job.workspace_path);
              },
          .may_prompt =
              [=, &sessions](const std::string& session) {
                const auto chat = sessions.find_metadata(session, {});
                return !chat || (has_to_do_with(session, chat->workspace_path.value_or("")) &&
                                 (!hearers.are_here_only() || hearers_in(chat).are_here_only()));
              }};
}

ToolFamily job_family(SessionStore& sessions, const DaemonModelCatalog& models,
                      BackgroundJobs& jobs) {
  ToolFamily family;
  for (const JobToolEntry& it : job_tool_entries()) {
    family.push_back(
        {it.name, it.description, it.schema,
         [&sessions, &models, &jobs, &it](const ToolCaller& caller, const Json& arguments) {
           const auto own = caller.session.value_or("");
           JobCaller by = job_caller(sessions, models, caller.root, own);
           by.unasked = caller.unasked;
           return it.run(jobs, by, arguments);
         },
         [&it](const ToolCaller& caller, Json& arguments) {
           if (caller.session) it.complete(arguments, *caller.session);
         }});
    ServerTool& tool = family.back();
    if (tool.name == "job_start") {
      tool.intents = [&jobs](const ToolCaller& caller, const Json& arguments) {
        return job_intents(jobs, caller.session.value_or(""), arguments, caller.root, false);
      };
    } else if (tool.name == "job_cancel") {
      tool.is_own_work = [&jobs](const ToolCaller& caller, const Json& arguments) {
        const auto job = jobs.read(std::string(arguments["jobId"].text().value_or("")), 1);
        return job && job->view.session_id == caller.session;
      };
    }
  }
  return family;
}

}  // namespace brask
