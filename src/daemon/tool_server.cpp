#include "daemon/tool_server.h"

#include <utility>
#include <vector>

#include "agent/permission/judge.h"
#include "agent/workspace/local_workspace.h"
#include "base/text/utf8.h"
#include "chat/requests/permission_broker.h"
#include "orchestration/session_tools.h"
#include "orchestration/tool_families.h"
#include "settings/config/global_config.h"
#include "work/chief/chief_context.h"
#include "work/chief/records/chief_prompt.h"

namespace brask {

namespace {

SparkAccess spark_access(SparkServices& sparks) {
  return {.list = [&sparks](const std::optional<std::string>& spark) -> Json {
            return sparks.surfaces.list_agent_tools(spark);
          },
          .call =
              [&sparks](const SparkAccess::Call& call) {
                return sparks.surfaces.invoke_agent_tool({.spark = call.spark,
                                                          .tool = call.tool,
                                                          .params = call.params,
                                                          .wakes = call.wakes,
                                                          .timeout_ms = call.timeout_ms});
              }};
}

// Our own sessions have the tools for memories and background jobs from these services themselves.
enum class Callers { all, sessions, others };

AgentTools agent_tools(Services& services, BackgroundWork& work, ChiefServices& chief,
                       DesktopServices& desktop, SparkServices& sparks) {
  using enum Callers;
  const std::pair<ToolFamily, Callers> families[] = {
      {worker_family(services.workspaces, work.workers, chief.store), all},
      {item_family(work.items, services.events), all},
      {chat_family(services.sessions, services.events), all},
      {board_family(), all},
      {memory_family(services.workspaces, services.memory), others},
      {chief_glance_family(chief.desk), sessions},
      {chief_family(chief.desk), all},
      {job_family(services.sessions, services.models, work.jobs), others},
      {browser_family(desktop.browsers), all},
      {spark_family(spark_access(sparks)), all}};
  const auto tools_for = [&](Callers callers) {
    std::vector<ToolFamily> theirs;
    for (const auto& [family, whom] : families) {
      if (whom == all || whom == callers) theirs.push_back(family);
    }
    return ToolHost(std::move(theirs));
  };
  return {.for_others = tools_for(others), .for_sessions = tools_for(sessions)};
}

// As the user has it for all agents: what he forbids, or would be asked about by a rule, an agent
// doesn't do that has no chat.
ApprovalDecision allowed_by_rules(const Services& services, const std::filesystem::path& root,
                                  const ToolQuestion& question) {
  using Mode = DaemonPermissionMode;
  try {
    const PermissionRuleLists lists = services.rules.of("", root);
    RealPaths paths(std::make_shared<LocalWorkspacePort>(root));
    const auto preset = parse_permission_mode(services.config.config()->chosen.permission_preset);
    const Standing standing{.mode = preset == Mode::read_only ? Mode::read_only : Mode::full_access,
                            .rules = lists,
                            .is_other_program = true};
    const Verdict verdict = judge(standing, question.tool, question.intents, {}, paths);
    if (verdict.effect == PermissionEffect::allow) return ApprovalDecision::approve();
    return ApprovalDecision::deny(verdict.why);
  } catch (const Failure& failure) {
    return ApprovalDecision::deny(failure.what());
  }
}

// Corvale works for us with the user's models, so what is said to him may be for this machine only.
std::optional<std::string> local_model(Services& services, const std::string& session) {
  const auto chat = services.sessions.find_metadata(session);
  const auto model = chat ? own_model_of(*chat) : std::nullopt;
  if (!model || !services.models.hearers_in_chat(*model).are_here_only()) return std::nullopt;
  const auto found = services.models.model_of_chat(*model);
  return found && !found->fallback_from ? found->model.catalog_model_id : *model;
}

}  // namespace

ToolServerServices::ToolServerServices(Services& services, BackgroundWork& work,
                                       ChiefServices& chief, DesktopServices& desktop,
                                       SparkServices& sparks,
                                       ExternalAgentServices& external_agents)
    : tools(agent_tools(services, work, chief, desktop, sparks)),
      server(tools.for_others,
             {.only_reads =
                  [&sessions = external_agents.sessions](const std::string& session) {
                    return sessions.may_only_read(session);
                  },
              .allows =
                  [&sessions = external_agents.sessions](const std::string& session,
                                                         const ToolQuestion& it) {
                    return sessions.may_call(session, {.tool = it.tool,
                                                       .title = question_about(it.tool),
                                                       .arguments = it.arguments,
                                                       .intents = it.intents,
                                                       .is_own_work = it.is_own_work});
                  },
              .allows_in =
                  [&services](const std::filesystem::path& root, const ToolQuestion& question) {
                    return allowed_by_rules(services, root, question);
                  },
              .local_model =
                  [&services](const std::string& session) {
                    return local_model(services, session);
                  }}) {
  services.session_parts.extensions.push_back(session_tools(tools.for_sessions));
  external_agents.tool_server = [this](const AgentLaunch& launch) {
    const auto root = launch.place.root.here();
    return root ? server.endpoint(to_utf8(root->native()), launch.session_id) : std::nullopt;
  };
  external_agents.duties = [this, &chief](const AssistantContext& assistant) {
    if (!server.url()) return std::optional<std::string>();
    return std::optional(assistant.is_chief ? chief_context(chief.desk)
                                            : build_l1_subagent_delegation_prompt(assistant.id));
  };
}

void ToolServerServices::connect(Router& router, Lifecycle& lifecycle) {
  add_orchestration_commands(router, server);
  lifecycle.later.push_back({"The tools for other agents", [this] { server.start(); }});
  lifecycle.stop.push_back({"The tools for other agents", [this] { server.stop(); }});
}

}  // namespace brask
