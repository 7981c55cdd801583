// McpInteractions: what MCP servers ask of us. Some of it only the user can answer.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/rpc/event_bus.h"
#include "base/rpc/json_rpc.h"
#include "extensions/mcp/connection.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

class McpInteractions {
 public:
  explicit McpInteractions(const WorkspaceStore& workspaces) : workspaces_(workspaces) {}

  struct Server {
    std::string id;
    std::string name;
    std::shared_ptr<const McpCalls> calls;
  };
  // Answers a request of the server, or throws a JsonRpcError. It may wait for minutes for the
  // user, who hears of it by an event, and of its end by another. A cancelled wait withdraws the
  // question, and so does the end of the calls that ran when the server asked: it is about one of
  // them, and no server says which. When all are for one chat, the event names that.
  Json answer(const Server& server, const std::string& method, const std::optional<Json>& params,
              const EventBus& events);

  // The directories that the user has opened, as far as they are on this machine. Nothing when
  // nobody can tell, since the catalogue is damaged.
  std::optional<std::vector<std::filesystem::path>> opened() const;

  // Whether a question of that id waits for the user.
  bool is_open(const std::string& interaction_id) const {
    return waiting_.lock()->contains(interaction_id);
  }
  // What the application was told of all questions that wait for the user.
  std::vector<HostEvent> told() const;
  // What the user says. Throws Failure when nobody waits for it.
  void submit(const std::string& interaction_id, JsonRpcOutcome decision);

 private:
  struct Question {
    HostEvent told;
    Watched<std::optional<JsonRpcOutcome>> decision;
  };

  Json ask_user(const Server& server, const std::string& method, const std::optional<Json>& params,
                const EventBus& events);
  Json roots() const;

  const WorkspaceStore& workspaces_;
  Guarded<std::map<std::string, std::shared_ptr<Question>>> waiting_;
};

}  // namespace brask
