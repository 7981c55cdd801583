#include "external_agents/agents/client_configs.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "external_agents/client/agent_failure.h"

namespace brask {

template struct RecordCode<AcpClientSubagentConfig>;

namespace {

constexpr const char* kSetting = "acp_clients";

struct AcpClientConfigFile {
  AcpClientConfigs clients;

  static void fields(auto& f, auto& it) { f("acpClients", it.clients); }
};

// Adapters and arguments that have changed their names since.
struct Renamed {
  std::string_view id;
  std::string_view command;
  std::vector<std::string> old_args;
};
const Renamed kRenamed[] = {
    {"claude-code", "npx", {"--yes", "@zed-industries/claude-code-acp@latest"}},
    {"codex", "npx", {"--yes", "@zed-industries/codex-acp@latest"}},
    {"antigravity", "agy", {"acp"}},
};

AgentFailure fault(std::string_view text, const std::string& why) {
  return {AgentFault::configuration, fill_in(text, why)};
}

// The clients stand in a member of their own, or are all there is.
AcpClientConfigs read_clients(const Json& value) {
  if (!value.object()) {
    throw AgentFailure(AgentFault::configuration, "ACP client config must be an object");
  }
  const bool is_wrapped = value.find("acpClients");
  AcpClientConfigs clients;
  try {
    clients =
        from_json<AcpClientConfigFile>(is_wrapped ? value : Json{{"acpClients", value}}).clients;
  } catch (const JsonError& error) {
    throw fault(is_wrapped ? "Invalid ACP client config: {}" : "Invalid ACP client config map: {}",
                error.what());
  }
  for (const Renamed& it : kRenamed) {
    const auto found = clients.find(std::string(it.id));
    if (found != clients.end() && found->second.command == it.command &&
        found->second.args == it.old_args) {
      found->second.args = find_known_agent(it.id)->args;
    }
  }
  return clients;
}

Json to_settings(AcpClientConfigs clients) {
  return to_json(AcpClientConfigFile{std::move(clients)});
}

}  // namespace

const std::vector<KnownAgent>& known_agents() {
  static const std::vector<KnownAgent> all = {
      {.id = "corvale",
       .name = "Brask Corvale",
       .command = "brask-corvale",
       .args = {"acp"},
       .tool = "brask-corvale"},
      {.id = "opencode",
       .command = "opencode",
       .args = {"acp"},
       .tool = "opencode",
       .package = "opencode-ai"},
      {.id = "antigravity",
       .name = "Antigravity",
       .command = "agy",
       .args = {"acp", "--process-per-session"},
       .tool = "agy"},
      {.id = "dsh",
       .command = "dsh",
       .args = {"--profile", "marivex-acp"},
       .tool = "dsh",
       .package = "@deepseek-ai/dsh",
       .profile = "marivex-acp"},
      {.id = "omp", .command = "omp", .args = {"acp"}, .tool = "omp"},
      {.id = "cursor", .command = "agent", .args = {"acp"}, .tool = "agent"},
      {.id = "claude-code",
       .command = "npx",
       .args = {"--yes", "@agentclientprotocol/claude-agent-acp@latest"},
       .tool = "claude",
       .package = "@anthropic-ai/claude-code",
       .adapter = "@agentclientprotocol/claude-agent-acp",
       .adapter_tool = "claude-agent-acp"},
      {.id = "codex",
       .command = "npx",
       .args = {"--yes", "@agentclientprotocol/codex-acp@latest"},
       .tool = "codex",
       .package = "@openai/codex",
       .adapter = "@agentclientprotocol/codex-acp",
       .adapter_tool = "codex-acp"},
  };
  return all;
}

const KnownAgent* find_known_agent(std::string_view id) {
  const auto found = std::ranges::find(known_agents(), id, &KnownAgent::id);
  return found == known_agents().end() ? nullptr : &*found;
}

AcpClientConfig KnownAgent::config() const {
  return {.name = name.empty() ? std::nullopt : std::optional(std::string(name)),
          .command = std::string(command),
          .args = args};
}

AcpClientConfigs AgentClients::configured() const {
  const auto document = settings_.document();
  const Json* clients = document->find(kSetting);
  return clients && !clients->is_null() ? read_clients(*clients) : AcpClientConfigs();
}

AcpClientConfigs AgentClients::all() const {
  AcpClientConfigs clients = configured();
  for (const KnownAgent& it : known_agents()) clients.try_emplace(std::string(it.id), it.config());
  return clients;
}

std::optional<AcpClientConfig> AgentClients::find(const std::string& id) const {
  auto clients = all();
  const auto found = clients.find(id);
  return found == clients.end() ? std::nullopt : std::optional(std::move(found->second));
}

std::string AgentClients::text() const { return write_json_pretty(to_settings(configured())); }

void AgentClients::save(std::string_view text) {
  Json clients;
  try {
    clients = to_settings(read_clients(parse_json(text)));
  } catch (const JsonError& error) {
    throw fault("Invalid ACP client JSON config: {}", error.what());
  }
  settings_.edit([&](Json& document) { document.set(kSetting, std::move(clients)); });
}

void AgentClients::set_subagent(const std::string& id, AcpClientSubagentConfig subagent) {
  settings_.edit([&](Json& document) {
    const Json* now = std::as_const(document).find(kSetting);
    AcpClientConfigs clients = now && !now->is_null() ? read_clients(*now) : AcpClientConfigs();
    const auto found = clients.find(id);
    if (found == clients.end()) throw Failure(fill_in("ACP client '{}' is not configured", id));
    found->second.subagent = std::move(subagent);
    document.set(kSetting, to_settings(std::move(clients)));
  });
}

}  // namespace brask
