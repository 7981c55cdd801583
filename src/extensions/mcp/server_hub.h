// McpHub: the user's MCP servers as they are now, and what they offer.
//
//   hub.start("docs", entry, events);
//   const Json page = hub.client("docs")->call("resources/read", Json{{"uri", uri}});
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/channel.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "extensions/mcp/client.h"
#include "extensions/mcp/interactions.h"
#include "extensions/mcp/mcp_config.h"

namespace brask {

class McpTool;

// What a server has said it has. What nobody has asked it for yet is missing.
struct McpCatalog {
  std::optional<std::vector<McpToolInfo>> tools = {};
  std::optional<std::vector<McpResourceInfo>> resources = {};
  std::optional<std::vector<McpPromptInfo>> prompts = {};
};

// For any number of tasks. Of several who start or stop one server at once the last wins. Every
// change of a server's status is told by an event, unless the function says otherwise. What the
// user deletes or switches off in another window ends here as well, and a server that runs gets
// another login when he changes that.
class McpHub {
 public:
  using Client = std::shared_ptr<const McpClient>;

  // Both have to outlive it.
  McpHub(const McpConfig& config, const WorkspaceStore& workspaces)
      : config_(config), workspaces_(workspaces), interactions_(workspaces) {}
  ~McpHub();

  // Whoever starts many servers puts as many of these in here as may connect at once.
  struct Place {};
  using Places = Channel<Place>;

  // From here on, or the first start, events tell what the user changes in any window.
  void follow(const EventBus& events);

  // Waits until the server is connected and has said what it offers; a connection that there was
  // ends first. Throws Failure when that can't be, or somebody else has the last word, also while
  // it waits for one of the `places`.
  void start(const std::string& id, const Json& entry, const EventBus& events,
             Places* places = nullptr);

  // All of these wait until nothing of the server runs any more, and tell nobody.
  void stop(const std::string& id) { retire(id, McpStatus::stopped); }
  // As if it had never been started. What it offers is still known.
  void set_idle(const std::string& id) { retire(id, McpStatus::uninitialized); }
  void forget(const std::string& id) { retire(id, {}); }
  // Those that the document doesn't have any more.
  void forget_missing();
  void close_all();
  // The same, and tells of each that has run.
  void close_all(const EventBus& events);

  struct Known {
    std::optional<McpStatus> status = {};  // unless nobody has ever started or stopped it
    std::optional<std::string> message = {};
    McpCatalog catalog = {};
    Client client = {};  // while it is connected
  };
  Known look_up(const std::string& id) const;
  // Whether somebody has started it and nobody has stopped it, however it goes.
  bool is_on(const std::string& id) const;
  std::vector<std::string> known_servers() const;

  // Throws Failure unless the server is connected.
  Client client(const std::string& id) const;

  // Notes what the server has said meanwhile, unless it has another connection now, or none.
  void note(const std::string& id, const Client& client, McpCatalog news);

  // The tools of all connected servers, for agents. The same list as long as nothing changes.
  using Tools = std::shared_ptr<const std::vector<std::shared_ptr<const McpTool>>>;
  Tools tools() const { return *tools_.lock(); }
  // Makes the list anew, for whoever has changed the names of servers.
  void renew_tools();

  McpInteractions& interactions() { return interactions_; }

 private:
  struct Server {
    std::uint64_t turn = 0;  // of whoever had the last word
    McpStatus status{};
    std::optional<std::string> message = {};
    std::string name = {};
    Json entry = {};  // by which it was started
    McpCatalog catalog = {};
    Client client = {};
    CancelToken starting = {};
  };

  void stop_if_off(const std::string& id, const EventBus& events);
  // Those that run by another entry than the document has by now.
  std::vector<std::string> outdated() const;
  void start_as_written(const std::string& id, const EventBus& events);
  std::vector<std::string> left_out() const;
  void tell_all(const std::string& method) const;
  void retire(const std::string& id, std::optional<McpStatus> status);
  static void end(const std::optional<Server>& server);
  Server connect(const McpServerEntry& entry, std::uint64_t turn, const EventBus& events);
  bool settle(const std::string& id, Server server, const EventBus& events);
  void lose(const std::string& id, std::uint64_t turn, const std::string& reason,
            const EventBus& events);

  const McpConfig& config_;
  const WorkspaceStore& workspaces_;
  McpInteractions interactions_;
  std::atomic<std::uint64_t> turns_ = 0;
  Guarded<std::map<std::string, Server>> servers_;
  FairMutex renewing_;  // one list is made after the other, so the newest stays
  Guarded<Tools> tools_{std::make_shared<const Tools::element_type>()};
  Guarded<Task<>> following_;
};

void tell_mcp_status(const EventBus& events, const std::string& id, McpStatus status,
                     const std::optional<std::string>& message = {});

}  // namespace brask
