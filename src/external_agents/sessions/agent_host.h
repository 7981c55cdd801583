// AgentHost: what the sessions of agents need of the program around them. Any task calls it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/agent_connection.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/session_options.h"
#include "sessions/place/work_place.h"
#include "sessions/store/session_store.h"

namespace brask {

// Which agent to start, and for what.
struct AgentLaunch {
  std::string client_id;
  std::string session_id;
  WorkPlace place;
  AcpSessionLaunchOverrides overrides;
};

// How agents are started, and what they work with.
struct AgentSetup {
  // Throws AgentFailure when there is no such client, or it can't be started.
  std::function<AgentTransport(const AgentLaunch&)> launch;
  // Has a look at an agent that has answered, and gives what the options of its sessions say
  // besides. Throws AgentFailure when it isn't the agent that was meant, or too old.
  std::function<JsonObject(const AgentLaunch&, const acp::InitializeResponse&)> greet =
      [](const auto&...) { return JsonObject(); };
  // The model that a client's new sessions begin with, unless their agent is to decide.
  std::function<std::optional<std::string>(const std::string& client_id)> default_model =
      [](const auto&) { return std::nullopt; };
  // What the user has set for the agents in a workspace, where their session doesn't say.
  std::function<AcpSessionLaunchOverrides(const SessionScope&)> workspace_wishes = [](const auto&) {
    return AcpSessionLaunchOverrides();
  };
  // The account that an agent is to work with now; nothing for those without.
  std::function<std::optional<std::string>(const AgentLaunch&)> account = [](const auto&) {
    return std::nullopt;
  };
  // Whether a conversation of the agent lies with another account than that one.
  std::function<bool(const AgentLaunch&, const std::string& remote_id, const std::string& account)>
      is_elsewhere = [](const auto&...) { return false; };
  // Keeps what an agent on this machine offers, for when none runs.
  std::function<void(const std::string& client_id, const std::optional<std::string>& account,
                     const std::vector<AcpSessionModelOption>& models)>
      keep_models = [](const auto&...) {};
  // Servers that the agent may use.
  std::function<std::vector<acp::McpServer>(const AgentLaunch&)> mcp_servers = [](const auto&) {
    return std::vector<acp::McpServer>();
  };
};

struct AgentHost {
  SessionStore& store;
  AgentSetup setup;
  // Hears of each session whose agent has been started.
  std::function<void(const std::string& session_id, const std::string& client_id)> started;
  // Hears of agents that have ended by themselves, as AgentConnection::Handlers have it.
  std::function<void(const std::string& client_id, bool failed)> fallen;
  std::function<acp::PermissionResponse(const std::string& session_id, const std::string& client_id,
                                        const acp::PermissionRequest&)>
      permit;
  // Answers "elicitation/create", which only Antigravity's agent may ask.
  std::function<Json(const std::string& session_id, const Json& params)> fill_in_form;
};

}  // namespace brask
