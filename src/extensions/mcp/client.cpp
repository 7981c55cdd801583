/*
 * Reaches an MCP server, greets it, and then passes calls and list requests to the connection. The
 * constructor does the whole handshake, first "initialize" and then "notifications/initialized",
 * so a client that exists can be asked at once. Errors of the connection are JsonRpcErrors, which
 * are turned into Failures here, or into a log line when a notification fails. The capabilities
 * from the greeting decide later which lists are asked for.
 */
#include "extensions/mcp/client.h"

#include <iterator>

#include "base/log/log.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// What the entry lacks is found out before anything is connected or started.
std::shared_ptr<McpConnection> reach(const McpServerEntry& server,
                                     McpConnection::Handlers handlers) {
  if (server.is_remote()) {
    if (!server.url) throw Failure("Remote MCP server missing 'url'");
    return connect_by_http(server, std::move(handlers));
  }
  if (!server.command) throw Failure("Local MCP server missing 'command'");
  return connect_by_stdio(server, std::move(handlers));
}

// With code -32000, text "Busy" and data 5 this gives "JSON-RPC error -32000: Busy (5)".
std::string words_of(const JsonRpcError& error) {
  return fill_in("JSON-RPC error {}: {}{}", error.code, error.what(),
                 error.data ? " (" + write_json(*error.data) + ")" : "");
}

}  // namespace

McpClient::McpClient(const McpServerEntry& server, McpConnection::Handlers handlers,
                     std::shared_ptr<McpCalls> calls)
    : server_id_(server.id),
      limits_(server.limits),
      calls_(std::move(calls)),
      connection_(reach(server, std::move(handlers))) {
  constexpr const char* kReady = "notifications/initialized";
  try {
    // Has to come before any other message. Both steps of the greeting get the full startup limit,
    // each for itself.
    const Json answer =
        connection_->request("initialize",
                             Json{{"protocolVersion", "2024-11-05"},
                                  {"capabilities",
                                   {{"roots", {{"listChanged", true}}},
                                    {"sampling", JsonObject()},
                                    {"elicitation", JsonObject()}}},
                                  {"clientInfo", {{"name", "brask-daemon"}, {"version", "1.2.0"}}}},
                             limits_.startup);
    capabilities_ = answer["capabilities"];
  } catch (const JsonRpcError& error) {
    // Nobody gets hold of a client whose constructor throws, so the connection has to be closed
    // here.
    connection_->close();
    throw Failure("MCP initialize failed: " + words_of(error));
  }
  try {
    connection_->notify(kReady, limits_.startup);
  } catch (const JsonRpcError& error) {
    connection_->close();
    throw Failure(fill_in("MCP {} failed: {}", kReady, error.what()));
  }
}

Json McpClient::call(const std::string& method, McpConnection::Params params,
                     const std::string& session_id) const {
  // Keeps the call in the shared map for just as long as it runs. The destructor takes it out on
  // every way out, be it an answer, an error or a cancellation.
  struct Running {
    McpCalls& calls;
    const std::uint64_t id;
    Running(McpCalls& calls, std::uint64_t id, const std::string& session_id)
        : calls(calls), id(id) {
      calls.update([&](auto& now) { now.emplace(id, session_id); });
    }
    ~Running() {
      calls.update([&](auto& now) { now.erase(id); });
    }
  } const running(*calls_, ++last_call_, session_id);
  try {
    return connection_->request(method, std::move(params), limits_.call);
  } catch (const JsonRpcError& error) {
    throw Failure(words_of(error));
  }
}

void McpClient::tell(const std::string& method) const {
  try {
    connection_->notify(method, limits_.call);
  } catch (const JsonRpcError& error) {
    log_warning("mcp", fill_in("'{}' wasn't told {}: {}", server_id_, method, error.what()));
  }
}

JsonArray McpClient::list(const std::string& what) const {
  // Tools are asked for even when the server doesn't name them among its capabilities.
  if (what != "tools" && capabilities_[what].is_null()) return {};
  constexpr int kMostPages = 10;  // some servers never say that it is the last
  const std::string method = what + "/list";
  JsonArray items;
  McpConnection::Params params;
  for (int page = 0; page < kMostPages; ++page) {
    Json answer;
    try {
      answer = connection_->request(method, params, limits_.listing);
    } catch (const JsonRpcError& error) {
      // No error: the result is what the pages so far have brought, which is nothing if the first
      // one is refused.
      if (error.code == JsonRpcError::kNoSuchMethod) break;
      throw Failure(fill_in("{} failed: {}", method, words_of(error)));
    }
    const Json cursor = std::as_const(answer)["nextCursor"];
    if (JsonArray* more = answer.array(what)) {
      std::ranges::move(*more, std::back_inserter(items));
    }
    // A cursor that is missing, empty or not a text means that this was the last page.
    if (cursor.text().value_or("").empty()) break;
    // Reached on the tenth page if it still names another one. The loop ends then, and the items
    // read so far are returned.
    if (page + 1 == kMostPages) {
      log_warning("mcp", fill_in("What '{}' lists as {} goes on after {} pages, which nobody reads",
                                 server_id_, what, kMostPages));
    }
    params = Json{{"cursor", cursor}};
  }
  return items;
}

std::vector<McpToolInfo> McpClient::list_tools() const {
  return read_mcp_tools(list("tools"), server_id_);
}
std::vector<McpResourceInfo> McpClient::list_resources() const {
  return read_mcp_resources(list("resources"));
}
std::vector<McpPromptInfo> McpClient::list_prompts() const {
  return read_mcp_prompts(list("prompts"));
}

}  // namespace brask
