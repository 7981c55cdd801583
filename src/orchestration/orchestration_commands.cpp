#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "orchestration/agent_injection.h"
#include "orchestration/tool_server.h"

namespace brask {

namespace {

struct BuildMcpInjectionRequest {
  std::string harness;
  std::string workspace_root;
  bool prefer_http = false;

  static void fields(auto& f, auto& it) {
    f("harness", it.harness, required);
    f("workspaceRoot", it.workspace_root, required, alias("workspace_root"));
    f("preferHttp", it.prefer_http, alias("prefer_http"));
  }
};

Json status(const ToolServer& server) {
  Json status{{"running", false}, {"toolCount", server.host().tools().size()}};
  constexpr std::pair<const char*, const char*> kFamilies[] = {
      {"memoryToolsEnabled", "memory_search"},
      {"superAgentToolsEnabled", "super_agent_overview"},
      {"backgroundJobToolsEnabled", "job_start"},
      {"fingerprintBrowserToolsEnabled", "fingerprint_browser_status"}};
  for (const auto& [flag, tool] : kFamilies) status.set(flag, server.host().has(tool));
  const auto url = server.url();
  if (!url) return status;
  status.set("running", true);
  status.set("endpoint", *url);
  status.set("url", *url);
  const std::string_view address = std::string_view(*url).substr(7, url->find('/', 7) - 7);
  status.set("boundAddress", address);
  status.set("port", parse_number<std::uint16_t>(address.substr(address.find(':') + 1)));
  return status;
}

Json build_injection(const ToolServer& server, const Call& call) {
  const auto request =
      call.read<BuildMcpInjectionRequest>("Invalid brask_mcp_build_injection params");
  if (!server.url()) throw Failure("Brask Orchestration MCP server is not running");
  const AgentHarness* harness = find_harness(request.harness);
  if (!harness) throw Failure(fill_in("Unsupported ACP harness: '{}'", request.harness));
  const std::string& root = request.workspace_root;
  const auto endpoint = server.endpoint(root);
  if (!endpoint) throw Failure("workspace is not a local workspace");
  // The agent reads the path as it stands.
  if (!root.starts_with('/')) {
    throw Failure("workspace root must be an absolute path: " + root);
  }
  return injection(*harness, root, *endpoint, request.prefer_http);
}

}  // namespace

void add_orchestration_commands(Router& router, const ToolServer& server) {
  router.add("brask_mcp_server_status", [&](Call&) { return status(server); });
  router.add("brask_mcp_build_injection",
             [&](Call& call) { return build_injection(server, call); });
}

}  // namespace brask
