#include "base/text/ascii.h"
#include "extensions/mcp/mcp_commands.h"

namespace brask {

namespace {

// Lets `change` have the headers of a server, null when it has none that can be used. Gives the
// document as it was saved. Where the server is on, the hub hears of it, connects it anew and tells
// what came of that.
Json change_headers(Call& call, McpConfig& config, const char* action,
                    const std::function<void(Json& headers)>& change) {
  const std::string id = mcp_server_id(call);
  Json saved;
  config.edit([&](Json& document) {
    mcp_server_entry(document, id);
    Json& entry = *document.object("mcpServers")->find(id);
    Json headers = std::as_const(entry)["headers"];
    if (!headers.object()) headers = nullptr;
    change(headers);
    if (!headers.is_null()) entry.set("headers", std::move(headers));
    saved = document;
  });
  tell_mcp_servers(call.events(), action, id, saved);
  return saved;
}

// The case of a header's name doesn't count.
JsonObject without_login(const Json& headers) {
  JsonObject others;
  if (!headers.object()) return others;
  for (const auto& [name, value] : *headers.object()) {
    if (!equal_ignoring_case(name, "authorization")) others.set(name, value);
  }
  return others;
}

Json set_login(Call& call, McpConfig& config, const McpHub& hub) {
  const std::string id = mcp_server_id(call);
  const std::string value = call.filled_text("authorizationValue", "authorization_value");
  const bool is_on = hub.is_on(id);
  const Json saved = change_headers(call, config, "update_auth", [&](Json& headers) {
    headers = without_login(headers);
    headers.set("Authorization", value);
  });
  if (!is_on) {
    tell_mcp_status(call.events(), describe_mcp_server(id, mcp_server_entry(saved, id), hub));
  }
  return nullptr;
}

Json clear_login(Call& call, McpConfig& config) {
  change_headers(call, config, "clear_auth", [](Json& headers) {
    if (headers.object()) headers = without_login(headers);
  });
  call.events().emit(
      "mcp://status-changed",
      {{"serverId", mcp_server_id(call)}, {"status", "NeedsAuth"}, {"statusMessage", nullptr}});
  return nullptr;
}

}  // namespace

constexpr Taking kSavesServers = saves("MCP servers");

void add_mcp_login_commands(Router& router, McpConfig& config, const McpHub& hub) {
  router.add("update_mcp_remote_auth", kSavesServers,
             [&](Call& call) { return set_login(call, config, hub); });
  router.add("clear_mcp_remote_auth", kSavesServers,
             [&](Call& call) { return clear_login(call, config); });
  // Nobody can sign in by way of a browser yet, so there never is such an attempt.
  router.add("start_mcp_remote_oauth", [&](Call& call) -> Json {
    mcp_server_entry(config.document(), mcp_server_id(call));
    throw Failure(
        "Remote MCP OAuth login is not yet supported by brask-daemon. Configure a Bearer token or "
        "custom headers instead.");
  });
  for (const char* name : {"get_mcp_remote_oauth_session", "cancel_mcp_remote_oauth"}) {
    router.add(name, urgent(), [](Call& call) {
      mcp_server_id(call);
      return Json();
    });
  }
}

}  // namespace brask
