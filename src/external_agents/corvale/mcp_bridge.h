// McpBridge: lets the model of a Corvale session use MCP servers from its shell, by the command
// `brask-mcp`. What the servers can do costs no room in the conversation until the model asks.
#pragma once

#include <filesystem>
#include <string>

#include "base/net/http_server.h"
#include "external_agents/corvale/mcp_calls.h"

namespace brask {

// The command works as long as this lives, and for nobody who hasn't read it.
class McpBridge {
 public:
  // Writes the command into the session's directory. Throws std::system_error when that can't be.
  McpBridge(McpServers servers, const std::filesystem::path& session);

  // Has to be on the PATH of the model's shell.
  const std::filesystem::path& programs() const { return programs_; }
  // Tells what servers there are.
  const std::filesystem::path& list() const { return list_; }
  // Tells the model how to use them.
  std::string note() const;

 private:
  bool knows(const HttpCall& call) const;
  HttpAnswer answer(const HttpCall& call) const;
  HttpAnswer list_tools(const HttpCall& call) const;
  HttpAnswer call_tool(const HttpCall& call) const;
  void write_list() const;
  void write_command() const;

  const McpServers servers_;
  const std::filesystem::path programs_;
  const std::filesystem::path list_;
  const std::filesystem::path outputs_;
  const std::string secret_;
  const HttpServer server_;
};

}  // namespace brask
