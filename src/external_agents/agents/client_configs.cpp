#include "external_agents/agents/client_configs.h"

#include <algorithm>

#include "base/files/read_file.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/json/texts_in.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "external_agents/client/agent_failure.h"

namespace brask {

template struct RecordCode<AcpClientSubagentConfig>;

namespace {

constexpr const char* kSetting = "acp_clients";
constexpr std::size_t kLargestFile = 4 << 20;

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

void use_present_adapters(AcpClientConfigs& clients) {
  for (const Renamed& it : kRenamed) {
    const auto found = clients.find(std::string(it.id));
    if (found != clients.end() && found->second.command == it.command &&
        found->second.args == it.old_args) {
      found->second.args = find_known_agent(it.id)->args;
    }
  }
}

// What somebody wants to save, and hears of his mistakes. The clients stand in a member of their
// own, or are all there is.
AcpClientConfigs read_clients(const Json& value) {
  if (!value.object()) {
    throw AgentFailure(AgentFault::configuration, "ACP client config must be an object");
  }
  const bool is_wrapped = value.find("acpClients");
  AcpClientConfigs clients;
  try {
    clients = from_json<AcpClientConfigs>(is_wrapped ? value["acpClients"] : value);
  } catch (const JsonError& error) {
    throw fault(is_wrapped ? "Invalid ACP client config: {}" : "Invalid ACP client config map: {}",
                error.what());
  }
  use_present_adapters(clients);
  return clients;
}

// Earlier versions have called some agents otherwise.
std::string present_id(const std::string& id) {
  return id == "agy" ? "antigravity" : id == "brask-corvale" ? "corvale" : id;
}

// Whatever people or earlier versions have written for an agent: what is missing or means nothing
// is as usual, and costs neither the rest nor the other agents.
AcpClientConfig read_client(const std::string& id, const Json& entry) {
  const KnownAgent* const known = find_known_agent(present_id(id));
  AcpClientConfig client = known ? known->config() : AcpClientConfig{.command = id};
  const auto command = trimmed_text(entry["command"]);
  if (command && command != client.command) {
    client.command = *command;
    client.args.clear();
  }
  if (auto args = texts_in(entry["args"]); !args.empty()) client.args = std::move(args);
  if (const JsonObject* variables = entry["env"].object()) {
    for (const auto& [name, value] : *variables) {
      if (value.text()) client.env.emplace(name, *value.text());
    }
  }
  client.name = trimmed_text(entry["name"]);
  client.gemini_dir = first_text(entry, {"geminiDir", "gemini_dir"});
  client.default_model = trimmed_text(first_member(entry, {"defaultModel", "default_model"}));
  client.enabled = entry["enabled"].boolean().value_or(true);
  client.readonly = entry["readonly"].boolean().value_or(false);
  const Json& subagent = entry["subagent"];
  client.subagent = {.enabled = subagent["enabled"].boolean().value_or(true),
                     .description = trimmed_text(subagent["description"]),
                     .best_for = trimmed_text(subagent["bestFor"])};
  const auto mode = first_member(entry, {"permissionMode", "permission_mode"}).text();
  client.permission_mode =
      from_word<AcpClientPermissionMode>(mode.value_or("")).value_or(AcpClientPermissionMode::ask);
  return client;
}

// Nothing when the document names no agents, not even none.
std::optional<AcpClientConfigs> clients_of(const Json& document) {
  const Json* map = nullptr;
  for (const char* name : {"acpClients", "acp_clients"}) {
    if (!map && document[name].object()) map = &document[name];
  }
  // In the settings they may be all there is.
  if (!map && document.object() && !document.object()->empty()) map = &document;
  if (!map) return std::nullopt;
  AcpClientConfigs clients;
  for (const auto& [id, entry] : *map->object()) {
    const std::string name{std::string_view(id)};
    clients.emplace(name, read_client(name, entry));
  }
  use_present_adapters(clients);
  return clients;
}

Json to_settings(const AcpClientConfigs& clients) { return {{"acpClients", to_json(clients)}}; }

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
  return {.name = filled(name), .command = command, .args = args};
}

AcpClientConfigs AgentClients::configured() const {
  const auto document = settings_.document();
  if (auto clients = clients_of((*document)[kSetting])) return *std::move(clients);
  // Earlier versions, and people, have written them into files beside the settings.
  const std::filesystem::path data = settings_.path().parent_path().parent_path();
  std::error_code error;
  for (const char* name : {"acp_config.json", "acp.json"}) {
    if (!std::filesystem::is_regular_file(data / name, error)) continue;
    try {
      const auto text = readable_file(data / name, kLargestFile);
      return clients_of(parse_json(text.value_or(""))).value_or(AcpClientConfigs());
    } catch (const JsonError& fault) {
      log_warning("agents", (data / name).string() + " isn't read: " + fault.what());
      break;
    }
  }
  return {};
}

AcpClientConfigs AgentClients::all() const {
  AcpClientConfigs clients = configured();
  for (const KnownAgent& it : known_agents()) clients.try_emplace(it.id, it.config());
  return clients;
}

std::optional<AcpClientConfig> AgentClients::find(const std::string& id) const {
  auto clients = all();
  auto found = clients.find(id);
  if (found == clients.end()) found = clients.find(present_id(id));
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
    AcpClientConfigs clients = clients_of(std::as_const(document)[kSetting]).value_or(configured());
    const auto found = clients.find(id);
    if (found == clients.end()) throw Failure(fill_in("ACP client '{}' is not configured", id));
    found->second.subagent = std::move(subagent);
    document.set(kSetting, to_settings(std::move(clients)));
  });
}

}  // namespace brask
