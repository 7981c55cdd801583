// McpClient: a server that has been reached and greeted.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "extensions/mcp/connection.h"
#include "extensions/mcp/records.h"

namespace brask {

// For any thread. What it throws is a Failure.
class McpClient {
 public:
  // Waits until the server is ready to be asked. `calls` will have those that run.
  McpClient(const McpServerEntry& server, McpConnection::Handlers handlers,
            std::shared_ptr<McpCalls> calls = std::make_shared<McpCalls>());

  // `session_id` is the chat that it is for, if any.
  Json call(const std::string& method, McpConnection::Params params = {},
            const std::string& session_id = "") const;

  // Throws nothing but Cancelled: who can't be told will ask, or is gone.
  void tell(const std::string& method) const;

  // All that the server has. Who doesn't say that he has resources or prompts isn't asked for them:
  // a short script would end with that, or not answer.
  std::vector<McpToolInfo> list_tools() const;
  std::vector<McpResourceInfo> list_resources() const;
  std::vector<McpPromptInfo> list_prompts() const;

  bool is_open() const { return connection_->is_open(); }
  std::string end_reason() const { return connection_->end_reason(); }
  // Whoever waits for an answer gets an error. The server's program has ended then, if it has one
  // here.
  void close() const { connection_->close(); }

 private:
  JsonArray list(const std::string& what) const;

  const std::string server_id_;
  const McpServerEntry::Limits limits_;
  const std::shared_ptr<McpCalls> calls_;
  mutable std::atomic<std::uint64_t> last_call_ = 0;
  const std::shared_ptr<McpConnection> connection_;
  Json capabilities_;  // as the server names them
};

}  // namespace brask
