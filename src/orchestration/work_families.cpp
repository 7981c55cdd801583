// The tools of services that know themselves what agents may ask them: the Chief, background jobs,
// browsers and Sparks.
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "desktop/browsers/browser_commands.h"
#include "orchestration/tool_families.h"
#include "orchestration/workspace_scope.h"
#include "work/chief/chief_calls.h"
#include "work/chief/records/chief_failure.h"
#include "work/jobs/job_tools.h"

namespace brask {

namespace {

// Gives the Chief's faults the codes that agents get over JSON-RPC. The switch has no default, so
// a compiler can warn of a new fault that isn't listed; until it is, it counts as internal.
std::int64_t code_of(ChiefFault fault) {
  switch (fault) {
    case ChiefFault::not_found:
      return ToolCode::kNotFound;
    case ChiefFault::forbidden:
      return ToolCode::kForbidden;
    case ChiefFault::invalid:
      return JsonRpcError::kInvalidParams;
  }
  return JsonRpcError::kInternal;
}

// Picks four members of the status and leaves out the rest. The arguments are unused, but the
// signature has to fit the function pointer in browser_family().
Json profiles(FingerprintBrowsers& browsers, const Json&) {
  const Json status = browsers.status();
  return {{"defaultProfileId", status["defaultProfileId"]},
          {"installed", status["installed"]},
          {"profiles", status["profiles"]},
          {"runningInstances", status["runningInstances"]}};
}

Json stop(FingerprintBrowsers& browsers, const Json& arguments) {
  const auto profile = trimmed_text(arguments["profileId"]);
  // refuse_arguments() mustn't return, since the next line reads the profile without another
  // check.
  if (!profile) refuse_arguments("profileId is required");
  return {{"profileId", *profile}, {"stopped", browsers.stop(*profile)}};
}

// For members that a call can't do without. The error names the one at fault, as in
// "spark_invoke_tool requires toolName".
std::string needed(const Json& value, const char* name) {
  auto text = trimmed_text(value);
  if (!text) refuse_arguments(std::string("spark_invoke_tool requires ") + name);
  return *std::move(text);
}

Json run_job_tool(SessionStore& sessions, BackgroundJobs& jobs, const JobToolEntry& tool,
                  const ToolCaller& caller, const Json& arguments) {
  try {
    // The limits are made anew for each call from the caller's root and session. An empty session
    // stands for none, which job_caller() takes care not to match with a job.
    return tool.run(jobs, job_caller(sessions, caller.root, caller.session.value_or("")),
                    arguments);
  } catch (const JobCallError& failure) {
    // Translated here because the job tools bring their own codes, which would otherwise not reach
    // the agent.
    throw JsonRpcError(failure.code, failure.what());
  }
}

// Models in our own sessions know these members by other names as well.
void complete_arguments(const ToolCaller&, Json& arguments) {
  // The order matters where two names lead to the same member. {"spark_id": "a", "appId": "b"}
  // becomes {"sparkId": "a"}: the first sets it, and the second finds it set and is only erased. A
  // sparkId that was given itself wins over both.
  constexpr std::pair<std::string_view, std::string_view> kNames[] = {
      {"spark_id", "sparkId"},   {"appId", "sparkId"},        {"tool_name", "toolName"},
      {"auto_wake", "autoWake"}, {"timeout_ms", "timeoutMs"}, {"profile_id", "profileId"}};
  // Null when the arguments are no object; they then stay as they are, for the schema check to
  // judge.
  JsonObject* given = arguments.object();
  for (const auto& [other, name] : kNames) {
    const Json* value = given ? std::as_const(*given).find(other) : nullptr;
    if (!value) continue;
    // The value lies in the same object, so it is copied before set() may move the members.
    if (!given->find(name)) given->set(name, Json(*value));
    given->erase(other);
  }
  // Looked up after the loop, which may just have made this member from auto_wake.
  const Json* const wakes = given ? std::as_const(*given).find("autoWake") : nullptr;
  // A text becomes a boolean: "False" gives false, and any other text, even "no", gives true.
  if (wakes && wakes->text()) given->set("autoWake", !equal_ignoring_case(*wakes->text(), "false"));
}

}  // namespace

ToolFamily chief_family(const ChiefDesk& desk, bool for_sessions) {
  ToolFamily family;
  for (const ChiefCall& it : chief_calls()) {
    // Agents outside our sessions get only the calls whose names have this prefix.
    if (!for_sessions && !std::string_view(it.name).starts_with("super_agent_")) continue;
    family.push_back({it.name, it.description, it.schema,
                      [&desk, &it](const ToolCaller& caller, const Json& arguments) {
                        try {
                          return it.run(desk, arguments, {caller.root, caller.session});
                        } catch (const ChiefFailure& failure) {
                          throw JsonRpcError(code_of(failure.fault), failure.what());
                        }
                      }});
  }
  return family;
}

JobCaller job_caller(SessionStore& sessions, const std::filesystem::path& root,
                     const std::string& own) {
  // Root and session are captured by value, because the functions returned below outlive the
  // parameters. The session store is captured by reference and has to outlive them.
  const auto has_to_do_with = [=, &sessions](const std::string& session,
                                             const std::string& workspace) {
    // An agent's own session passes wherever it works. Without the test for empty, a caller
    // without a session would match a job that has none either.
    if (!own.empty() && session == own) return true;
    const WorkspaceStore& workspaces = sessions.workspaces();
    // Worked out at each question and not once, so that a change in the workspaces counts for a
    // JobCaller that already exists.
    const WorkspaceScope scope = workspace_scope(workspaces, {.root = root});
    return may_work_in(workspaces, scope, workspace, scope.is_assistant);
  };
  return {.workspace = root,
          .session = own,
          .may_stop =
              [=](const DaemonBackgroundJobView& job) {
                return has_to_do_with(job.session_id, job.workspace_path);
              },
          .may_prompt =
              [=, &sessions](const std::string& session) {
                const auto chat = sessions.find_metadata(session, {});
                // A session without metadata gets a yes, so this answer is no proof that the chat
                // exists. A chat without a workspace is judged by an empty path.
                return !chat || has_to_do_with(session, chat->workspace_path.value_or(""));
              }};
}

ToolFamily job_family(SessionStore& sessions, BackgroundJobs& jobs) {
  ToolFamily family;
  for (const JobToolEntry& it : job_tool_entries()) {
    family.push_back({it.name, it.description, it.input_schema(),
                      [&sessions, &jobs, &it](const ToolCaller& caller, const Json& arguments) {
                        return run_job_tool(sessions, jobs, it, caller, arguments);
                      },
                      [&it](const ToolCaller& caller, Json& arguments) {
                        // The completion draws on the caller's session. For an agent that works
                        // for a folder there is none, and the arguments go to the schema check as
                        // given.
                        if (caller.session) it.complete(arguments, *caller.session);
                      }});
  }
  return family;
}

ToolFamily browser_family(FingerprintBrowsers& browsers) {
  // Takes a plain function pointer, which a lambda without captures also converts to, as for the
  // status below.
  const auto tool = [&](const char* name, Json (*run)(FingerprintBrowsers&, const Json&)) {
    return catalogued_tool(name, [&browsers, run](const ToolCaller&, const Json& arguments) {
      return run(browsers, arguments);
    });
  };
  ToolFamily family{tool("fingerprint_browser_status",
                         [](FingerprintBrowsers& all, const Json&) { return all.status(); }),
                    tool("fingerprint_browser_list_profiles", profiles),
                    tool("fingerprint_browser_launch", launch_browser),
                    tool("fingerprint_browser_stop", stop)};
  // This is fingerprint_browser_stop, which so accepts profile_id as well. It has to stay last in
  // the list, or another tool gets the completion in its place.
  family.back().complete = complete_arguments;
  return family;
}

ToolFamily spark_family(SparkAccess sparks) {
  ToolFamily family{
      catalogued_tool("spark_list_tools",
                      [list = std::move(sparks.list)](const ToolCaller&, const Json& given) {
                        // The Spark is optional here: without one, list() is called with nothing.
                        return list(trimmed_text(given["sparkId"]));
                      }),
      catalogued_tool("spark_invoke_tool",
                      [call = std::move(sparks.call)](const ToolCaller&, const Json& given) {
                        const Json* params = given.find("params");
                        // The members are read in this order, so when both names are missing the
                        // error speaks of sparkId. A missing autoWake means true, as only false
                        // itself turns it off; complete_arguments() has made a boolean of a text
                        // by then.
                        return call({.spark = needed(given["sparkId"], "sparkId"),
                                     .tool = needed(given["toolName"], "toolName"),
                                     .params = params ? *params : Json(JsonObject()),
                                     .wakes = given["autoWake"] != Json(false),
                                     .timeout_ms = given["timeoutMs"].natural()});
                      })};
  for (ServerTool& tool : family) tool.complete = complete_arguments;
  return family;
}

}  // namespace brask
