/*
 * Recognises agent programs by their names and works out what each needs to reach the tool server.
 * Both lookups end in one constant table and return pointers into it, so nobody has to free them
 * and they stay valid. The environment is built in one place, and the full injection wraps it
 * together with the command line, the transport and the settings file.
 */
#include "orchestration/agent_injection.h"

#include <algorithm>
#include <iterator>

#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr AgentHarness kHarnesses[] = {
    {"brask", "", "env_only"},
    {"antigravity", "", "env_only"},
    {"claude-code", ".mcp.json", "json_mcp_servers"},
    {"omp", ".omp/mcp.json", "json_mcp_servers"},
    {"codex", "config.toml", "toml_mcp_servers"},
    {"opencode", "opencode.json", "json_opencode"},
};

// Compares exactly, so callers bring the name into lower case first, as it stands in the table.
const AgentHarness* named(std::string_view name) {
  const auto found = std::ranges::find(kHarnesses, name, &AgentHarness::name);
  return found == std::end(kHarnesses) ? nullptr : found;
}

// "C:\Tools\Codex.EXE" is "codex".
std::string program_name(std::string_view command) {
  // Without a slash find_last_of gives npos, and npos + 1 is 0, so a bare "codex" loses nothing.
  command.remove_prefix(command.find_last_of("/\\") + 1);
  std::string name = to_lower(trim(command));
  if (name.ends_with(".exe")) name.resize(name.size() - 4);
  return name;
}

}  // namespace

const AgentHarness* find_harness(std::string_view text) {
  constexpr std::pair<std::string_view, std::string_view> kOthers[] = {
      {"dsh", "brask"},          {"builtin", "brask"},      {"agy", "antigravity"},
      {"claude", "claude-code"}, {"oh-my-pi", "omp"},       {"oh_my_pi", "omp"},
      {"open-code", "opencode"}, {"open_code", "opencode"}, {"claude_code", "claude-code"}};
  const std::string name = to_lower(trim(text));
  const auto other = std::ranges::find(kOthers, name, [](const auto& it) { return it.first; });
  // "OH-MY-PI" is lowered to "oh-my-pi" and then becomes "omp". A name that is no alias is looked
  // up as it is, so "codex" needs no line among the others.
  return named(other == std::end(kOthers) ? std::string_view(name) : other->second);
}

const AgentHarness* harness_of_client(std::string_view client_id, std::string_view command) {
  const std::string id = to_lower(trim(client_id)), program = program_name(command);
  const auto has = [&](std::string_view part) { return id.find(part) != id.npos; };
  // The first match wins, so the order decides for an id with several names: "claude-codex" is
  // claude-code. The short names "agy", "omp" and "dsh" must be the entire id, because they can
  // stand inside other words, as "omp" does in "computer".
  if (has("antigravity") || id == "agy" || program == "agy") return named("antigravity");
  if (has("claude") || program == "claude") return named("claude-code");
  if (id == "omp" || has("oh-my-pi") || program == "omp") return named("omp");
  if (has("codex") || program == "codex") return named("codex");
  if (has("opencode") || program == "opencode") return named("opencode");
  if (id == "brask" || id == "dsh" || program == "dsh") return named("brask");
  return nullptr;
}

std::map<std::string, std::string> injected_environment(const AgentHarness& harness,
                                                        const std::string& root,
                                                        const McpEndpoint& server, bool over_http) {
  std::map<std::string, std::string> variables{
      {"BRASK_MCP_TRANSPORT", over_http ? "http" : "stdio"},
      {"BRASK_MCP_TOKEN", server.token},
      {"BRASK_MCP_WORKSPACE", root},
      {"BRASK_MCP_HARNESS", std::string(harness.name)}};
  if (over_http) variables["BRASK_MCP_URL"] = server.url;
  return variables;
}

Json injection(const AgentHarness& harness, const std::string& root, const McpEndpoint& server,
               bool over_http) {
  JsonArray arguments{"mcp", "serve"};
  // Only HTTP is spelled out: "mcp serve --transport http" against a plain "mcp serve". The token
  // goes into the environment and not into the arguments.
  if (over_http) arguments.insert(arguments.end(), {"--transport", "http"});
  JsonObject environment;
  for (const auto& [name, value] : injected_environment(harness, root, server, over_http)) {
    environment.set(name, value);
  }
  Json result{{"harness", harness.name},
              {"serverName", "brask-orchestration"},
              {"transport", over_http ? "http" : "stdio"},
              {"command", "brask"},
              {"args", std::move(arguments)},
              {"env", std::move(environment)},
              {"format", harness.format}};
  // Without a settings file the member is missing rather than empty, so a reader can ask whether
  // it is there.
  if (!harness.settings_file.empty()) result.set("configPath", harness.settings_file);
  return result;
}

}  // namespace brask
