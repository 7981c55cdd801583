// McpServerEntry: what the user has set for one MCP server.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/json/json.h"
#include "base/net/http_headers.h"
#include "base/process/environment.h"

namespace brask {

// "sse" is reached like "streamable-http".
enum class McpTransport { stdio, sse, streamable_http };
constexpr auto words(McpTransport) { return std::array{"stdio", "sse", "streamable-http"}; }

struct McpServerEntry {
  std::string id;
  std::string name;  // for people
  bool enabled = true;
  bool auto_start = false;
  McpTransport transport{};

  // Of a program on this machine.
  std::optional<std::string> command;
  std::vector<std::string> arguments;
  Environment environment;
  std::string directory;
  bool inherit_environment = true;

  // Of a server elsewhere. The headers are all that it is sent, with the login.
  std::optional<std::string> url;
  HttpHeaders headers;
  bool has_authorization = false;  // among the headers as the user wrote them
  bool oauth = false;
  bool xaa = false;

  struct Limits {
    Duration startup = std::chrono::seconds(15);
    Duration listing = std::chrono::seconds(15);  // each page of it
    Duration call = std::chrono::seconds(30);
  } limits;

  std::optional<Json> import_origin;

  bool is_remote() const { return transport != McpTransport::stdio; }
};

// An entry is never wrong as a whole: what can't be used has its default.
McpServerEntry read_mcp_server_entry(const std::string& id, const Json& entry);

// The entry that a request wants, made from the one there is.
Json changed_mcp_server_entry(Json entry, const Json& request);

}  // namespace brask
