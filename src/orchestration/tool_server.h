// ToolServer: the tools for agents of other programs, over the Model Context Protocol on an address
// that only this machine can reach.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "base/net/http_server.h"
#include "base/rpc/router.h"
#include "orchestration/loopback_access.h"
#include "orchestration/tool_host.h"

namespace brask {

struct McpEndpoint {
  std::string url;
  std::string token;  // for a header "Authorization: Bearer …"
};

// For any number of tasks, but for start() and stop().
class ToolServer {
 public:
  // What the user lets the agent of a session do.
  struct Rights {
    std::function<bool(const std::string& session)> only_reads;
    // May ask him, and wait for that.
    std::function<ApprovalDecision(const std::string& session, const ToolQuestion&)> allows;
    // The same of an agent that works for a folder, where nobody can be asked.
    std::function<ApprovalDecision(const std::filesystem::path& root, const ToolQuestion&)>
        allows_in;
    // As ToolCaller has it.
    std::function<std::optional<std::string>(const std::string& session)> local_model;
  };

  // The host has to outlive it.
  ToolServer(const ToolHost& host, Rights rights) : host_(host), rights_(std::move(rights)) {}

  // Without an address that can be had there is no server, which the log tells. Sessions of ours
  // don't need it.
  void start();
  // Cancels the calls that still run.
  void stop();

  // "http://127.0.0.1:40123/mcp", while it runs.
  std::optional<std::string> url() const { return *url_.lock(); }
  // For an agent that works in that directory, in a chat of ours if he has a session. Nothing while
  // there is no server, or when the directory isn't one of this machine.
  std::optional<McpEndpoint> endpoint(std::string_view root,
                                      const std::optional<std::string>& session = {}) const;

  const ToolHost& host() const { return host_; }

 private:
  HttpAnswer answer(const HttpCall& call) const;

  const ToolHost& host_;
  const Rights rights_;
  const LoopbackAccess access_;
  std::unique_ptr<HttpServer> server_;
  Guarded<std::optional<std::string>> url_;
};

// The commands with which the application shows the server, and tells other agents of it. It has to
// outlive the router.
void add_orchestration_commands(Router& router, const ToolServer& server);

}  // namespace brask
