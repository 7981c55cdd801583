#include "external_agents/client_commands.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/text/filled.h"
#include "base/text/sanitize_identifier.h"
#include "external_agents/agents/agent_requirements.h"

namespace brask {

namespace {

// The name of the tool that asks an agent.
std::string prompt_tool(const std::string& client_id) {
  std::string name = sanitize_identifier(client_id);
  name.erase(0, name.find_first_not_of('_'));
  name.erase(name.find_last_not_of('_') + 1);
  return "acp__" + name + "__prompt";
}

// How lists show an agent, of which so many run. What it's started with may hold keys.
Json client_info(const std::string& id, const AcpClientConfig& config, std::int64_t running,
                 const std::string& status) {
  return {{"id", id},
          {"name", config.name.value_or(id)},
          {"command", config.command},
          {"args", JsonArray(config.args.begin(), config.args.end())},
          {"enabled", config.enabled},
          {"readonly", config.readonly},
          {"subagent", to_json(config.subagent)},
          {"permissionMode", to_word(config.permission_mode)},
          {"status", status},
          {"toolName", prompt_tool(id)},
          {"sessionCount", running}};
}

struct ClientRequest {
  std::string id;
  std::optional<std::string> connection;  // to another machine

  static void fields(auto& f, auto& it) {
    f("clientId", it.id, required, alias("client_id"));
    f("remoteConnectionId", it.connection, alias("remote_connection_id"));
  }
};

struct StartRequest {
  std::string id;
  std::optional<std::string> session;

  static void fields(auto& f, auto& it) {
    f("clientId", it.id, required, alias("client_id"));
    f("sessionId", it.session, alias("session_id"));
  }
};

struct MachineRequest {
  std::string connection;

  static void fields(auto& f, auto& it) {
    f("remoteConnectionId", it.connection, required, alias("remote_connection_id"));
  }
};

struct ProbeRequest {
  std::optional<std::string> connection;
  bool anew = false;

  static void fields(auto& f, auto& it) {
    f("remoteConnectionId", it.connection, alias("remote_connection_id"));
    f("force", it.anew, alias("forceRefresh"), alias("force_refresh"));
  }
};

struct SubagentRequest {
  std::string client_id;
  bool enabled = true;
  std::optional<std::string> description;
  std::optional<std::string> best_for;

  static void fields(auto& f, auto& it) {
    f("clientId", it.client_id, required, alias("client_id"));
    f("enabled", it.enabled, required);
    f("description", it.description);
    f("bestFor", it.best_for, alias("best_for"));
  }
};

Json list_clients(const AgentCatalog& agents) {
  JsonArray list;
  const auto known = agents.sessions.agents();
  for (const auto& [id, config] : agents.clients.all()) {
    const auto count = [&](auto is) {
      return std::ranges::count_if(known,
                                   [&](const auto& it) { return it->client_id == id && is(*it); });
    };
    const auto starting = count([](const AgentSession& it) { return it.is_starting(); });
    const auto running =
        count([](const AgentSession& it) { return it.is_running() && !it.is_starting(); });
    list.push_back(client_info(id, config, running,
                               running > 0    ? "running"
                               : starting > 0 ? "starting"
                                              : agents.sessions.fate(id).value_or("configured")));
  }
  return list;
}

// Ends the agents that the user has switched off, or thrown out.
void reload_clients(const AgentCatalog& agents) {
  const auto clients = agents.clients.all();
  std::vector<std::string> gone;
  for (const auto& agent : agents.sessions.agents()) {
    const auto found = clients.find(agent->client_id);
    if (found == clients.end() || !found->second.enabled) gone.push_back(agent->client_id);
  }
  for (const std::string& id : gone) agents.sessions.stop_agents(id, "config_disabled");
}

// What was found on other machines depends on the settings as well.
void settings_have_changed(const AgentCatalog& agents) {
  agents.requirements.clear();
  reload_clients(agents);
}

std::string settings_text(const Call& call) {
  for (const Json* place : {&call.params(), &call.raw_params()}) {
    for (const char* name : {"jsonConfig", "json_config"}) {
      const Json* value = place->find(name);
      if (!value) continue;
      if (const auto text = value->text()) return std::string(*text);
      break;
    }
  }
  if (const auto text = call.raw_params().text()) return std::string(*text);
  throw Failure("Missing 'jsonConfig' string parameter");
}

void start_client(const AgentCatalog& agents, const Call& call) {
  const auto wish = call.read<StartRequest>();
  const std::string& client = wish.id;
  const auto named = filled(wish.session);
  const std::string session = named ? *named : "acp-manual-" + new_hex_id();
  const SessionScope scope = SessionScope::of(call);
  const auto agent = agents.sessions.agent(session, client, scope, false);
  agent->talk.lock()->start(agents.sessions.place_of(session, scope));
}

Json probe(const AgentCatalog& agents, const std::optional<std::string>& connection, bool anew) {
  if (!connection) return to_json(probe_agents(agents.clients.configured()));
  if (!anew) return agents.requirements.of(*connection);
  Json probes = to_json(probe_agents(agents.clients.configured(), agents.ssh.target(*connection)));
  agents.requirements.keep(*connection, probes);
  return probes;
}

}  // namespace

constexpr Taking kSavesAgents = saves("external agents");

void add_client_commands(Router& router, const AgentCatalog& agents) {
  router.add("initialize_acp_clients", [=](Call&) {
    reload_clients(agents);
    return Json();
  });
  for (const char* name : {"get_acp_clients", "list_acp_clients"}) {
    router.add(name, [=](Call&) { return list_clients(agents); });
  }
  for (const char* name : {"load_acp_json_config", "get_acp_json_config"}) {
    router.add(name, [=](Call&) { return Json(agents.clients.text()); });
  }
  router.add("save_acp_json_config", kSavesAgents, [=](Call& call) {
    agents.clients.save(settings_text(call));
    settings_have_changed(agents);
    return Json();
  });
  router.add("set_acp_client_subagent_config", kSavesAgents, [=](Call& call) {
    const auto wish = call.read<SubagentRequest>();
    agents.clients.set_subagent(wish.client_id,
                                {wish.enabled, filled(wish.description), filled(wish.best_for)});
    settings_have_changed(agents);
    return Json();
  });
  router.add("get_acp_client_models", [=](Call& call) {
    const auto wish = call.read<ClientRequest>();
    if (filled(wish.connection)) {
      throw Failure("ACP model discovery is not available for SSH workspaces");
    }
    return to_json(agents.models.of(wish.id));
  });

  router.add("probe_acp_client_requirements", [=](Call& call) {
    const auto wish = call.read_or_default<ProbeRequest>();
    return probe(agents, filled(wish.connection), wish.anew);
  });
  router.add("refresh_remote_acp_client_requirements", [=](Call& call) {
    return probe(agents, call.read<MachineRequest>().connection, true);
  });
  router.add("predownload_acp_client_adapter", [=](Call& call) {
    download_adapter(call.read<ClientRequest>().id, agents.clients.configured());
    return Json();
  });
  router.add("install_acp_client_cli", [=](Call& call) {
    const auto wish = call.read<ClientRequest>();
    const auto connection = filled(wish.connection);
    install_agent(wish.id, agents.clients.configured(),
                  connection ? std::optional(agents.ssh.target(*connection)) : std::nullopt);
    return Json();
  });

  router.add("start_acp_client", [=](Call& call) {
    start_client(agents, call);
    return Json();
  });
  router.add("stop_acp_client", [=](Call& call) {
    agents.sessions.stop_agents(call.read<ClientRequest>().id, "manual_stop");
    return Json();
  });
}

}  // namespace brask
