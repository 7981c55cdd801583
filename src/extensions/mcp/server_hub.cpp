/*
 * Keeps one record for each MCP server that was started or stopped here, and the list of tools
 * that the connected ones offer. A start puts in a record with a fresh turn, connects without
 * holding the lock on servers_, and writes its outcome only if its turn is still in place, so the
 * latest order holds. Closing connections and sending events also happen outside that lock, and
 * renew_tools makes the whole list anew after a change. A follower task listens to the event bus
 * and to workspace changes, and brings the hub into line with the saved document.
 */
#include "extensions/mcp/server_hub.h"

#include <algorithm>

#include "base/text/fill_in.h"
#include "extensions/mcp/mcp_tool.h"

namespace brask {

void tell_mcp_status(const EventBus& events, const std::string& id, McpStatus status,
                     const std::optional<std::string>& message) {
  events.emit("mcp://status-changed",
              {{"serverId", id}, {"status", to_word(status)}, {"statusMessage", message}});
}

namespace {

// Holds one place for as long as it lives and gives it back even when the start throws. Null means
// that there is no limit. A copy would give the same place back twice, so there are none.
struct TakenPlace {
  explicit TakenPlace(McpHub::Places* places) : places(places) {
    if (places) places->take();
  }
  ~TakenPlace() {
    if (places) places->send({});
  }
  TakenPlace(const TakenPlace&) = delete;
  TakenPlace& operator=(const TakenPlace&) = delete;

  McpHub::Places* const places;
};

}  // namespace

// The follower goes first, since it could start servers while they are being closed. It is moved
// out so that its destructor runs after the lock on following_ is released.
McpHub::~McpHub() {
  { const Task<> last = std::move(*following_.lock()); }
  close_all();
}

void McpHub::start(const std::string& id, const Json& entry, const EventBus& events,
                   Places* places) {
  follow(events);
  const McpServerEntry wanted = read_mcp_server_entry(id, entry);
  // Kept apart from server.starting, its child: a stop or a newer start cancels only the child,
  // and the handler below tells the two cases apart by this token.
  const CancelToken outer = CancelToken::current();
  Server server{.turn = ++turns_,
                .status = McpStatus::starting,
                .name = wanted.name,
                .entry = entry,
                .starting = outer.child()};
  std::optional<Server> before;
  {
    // The old record leaves and the new one enters under one lock, so nobody finds the id missing
    // in between. The old connection is closed later, without the lock.
    const auto servers = servers_.lock();
    if (const auto old = servers->extract(id)) before = std::move(old.mapped());
    servers->emplace(id, server);
  }
  // Until it is connected, all that there is of it belongs to this function.
  try {
    const UseToken use(server.starting);
    end(before);
    // The record says starting by now, so this takes the old connection's tools off the list
    // before the new one is tried.
    renew_tools();
    tell_mcp_status(events, id, McpStatus::starting);
    // Taken only after the record is in place, so a server that waits here can be seen as starting
    // and can be stopped.
    const TakenPlace place(places);
    Server connected = connect(wanted, server.turn, events);
    connected.entry = entry;
    const Client client = connected.client;
    if (settle(id, std::move(connected), events)) {
      // The connection may end after connect and before settle. Then lose finds the status
      // starting and does nothing, so the question is asked again now that the record is
      // connected. If both notice the end, the second call finds the status failed and returns.
      if (!client->is_open()) lose(id, server.turn, client->end_reason(), events);
      return;
    }
  } catch (const Cancelled&) {
    // Here the caller itself was cancelled, so the server ends as stopped. When only the child
    // was, somebody else has already replaced the record, and the failure at the end reports that.
    if (outer.cancelled()) {
      server.status = McpStatus::stopped;
      settle(id, server, events);
      throw;
    }
  } catch (const std::exception& error) {
    server.status = McpStatus::failed;
    server.message = error.what();
    settle(id, server, events);
    throw;
  }
  throw Failure(fill_in("MCP server '{}' startup superseded", id));
}

McpHub::Server McpHub::connect(const McpServerEntry& entry, std::uint64_t turn,
                               const EventBus& events) {
  const auto calls = std::make_shared<McpCalls>();
  const McpInteractions::Server asking{entry.id, entry.name, calls};
  // The lost handler carries the turn, so a late word from an old connection can't mark its
  // successor as failed. Both handlers hold the hub itself, which must outlive the client.
  const auto client = std::make_shared<const McpClient>(
      entry,
      McpConnection::Handlers{
          .answer =
              [this, asking, events](const std::string& method,
                                     const McpConnection::Params& params) {
                return interactions_.answer(asking, method, params, events);
              },
          .lost = [this, id = entry.id, turn,
                   events](const std::string& reason) { lose(id, turn, reason, events); }},
      calls);
  // Only resources and prompts go through this helper. The tools are asked for directly, so a
  // failure there fails the whole start.
  const auto list = [](auto ask) -> decltype(ask()) {
    try {
      return ask();
    } catch (const Failure&) {
      return {};  // its tools are of use without these
    }
  };
  return {.turn = turn,
          .status = McpStatus::connected,
          .name = entry.name,
          .catalog = {.tools = client->list_tools(),
                      .resources = list([&] { return client->list_resources(); }),
                      .prompts = list([&] { return client->list_prompts(); })},
          .client = client};
}

// Puts the outcome of a start into its place. False when somebody else has had the last word.
bool McpHub::settle(const std::string& id, Server server, const EventBus& events) {
  // Copied before the swap, which leaves the old record in `server`. That one is then destroyed
  // after the lock is released.
  const McpStatus status = server.status;
  const auto message = server.message;
  {
    const auto servers = servers_.lock();
    const auto now = servers->find(id);
    // A start with turn 5 that finds turn 6, or no record at all, has been overtaken and leaves
    // everything as it is.
    if (now == servers->end() || now->second.turn != server.turn) return false;
    std::swap(now->second, server);
  }
  if (status == McpStatus::connected) renew_tools();
  tell_mcp_status(events, id, status, message);
  return true;
}

void McpHub::lose(const std::string& id, std::uint64_t turn, const std::string& reason,
                  const EventBus& events) {
  {
    const auto servers = servers_.lock();
    const auto server = servers->find(id);
    // A stop replaces the record before it closes the client, so an end that was asked for doesn't
    // match here and isn't reported as a failure.
    if (server == servers->end() || server->second.turn != turn ||
        server->second.status != McpStatus::connected) {
      return;
    }
    // The client stays in the record, which lets client() say that the connection closed and not
    // that there was none.
    server->second.status = McpStatus::failed;
    server->second.message = reason;
  }
  renew_tools();
  tell_mcp_status(events, id, McpStatus::failed, reason);
}

// Begins the follower once; later calls return at once, so the bus of the first call is the one
// that is followed. The subscription is made while the task is being created, not in its first
// step, so events sent in between aren't missed.
void McpHub::follow(const EventBus& events) {
  const auto following = following_.lock();
  if (*following) return;
  const CancelShield shield;
  *following = spawn([this, events, heard = events.subscribe()]() mutable {
    auto catalog_changes = workspaces_.revision().changes();
    std::optional<std::vector<std::filesystem::path>> opened = interactions_.opened();
    TaskGroup<> under_way;
    for (;;) {
      // Index 0 is a task of the group that has ended, 1 something from the bus, 2 a change of the
      // workspaces. If the bus gives something other than an event, the name stays empty and
      // matches nothing below.
      const auto next = wait_any(under_way.next(), heard, catalog_changes);
      if (next.index() == 0) continue;
      const auto* event = next.index() == 1
                              ? std::get_if<Broadcast<HostEvent>::Value>(&std::get<1>(next))
                              : nullptr;
      const std::string_view name = event ? (*event)->name : std::string_view();
      const auto start_all = [&](const std::vector<std::string>& ids) {
        for (const std::string& id : ids) {
          under_way.spawn([this, id, events] { start_as_written(id, events); });
        }
      };
      bool is_reload = name == "config://changed" && !(*event)->payload["importedKeys"].is_null();
      if (name == "mcp://servers-changed") {
        const Json& change = (*event)->payload;
        const std::string action(change["action"].text().value_or(""));
        const std::string id(change["serverId"].text().value_or(""));
        if (action == "update_auth" || action == "clear_auth") {
          // Started again without comparing entries. is_on includes failed servers, so one that
          // failed for want of a login gets another try.
          if (is_on(id)) start_all({id});
        } else {
          forget_missing();
          if (action == "toggle") stop_if_off(id, events);
        }
        // Another window has just started all servers, and this one may never have heard of some.
        if (action.starts_with("initialize")) start_all(left_out());
        is_reload = action == "initialize";
      }
      if (is_reload) {
        forget_missing();
        // outdated() is asked twice on purpose: servers that are switched off are stopped first
        // and no longer count as running, so the second list has only those to start again.
        for (const std::string& id : outdated()) stop_if_off(id, events);
        start_all(outdated());
      }
      if (next.index() != 2 && !name.starts_with("workspace-")) continue;
      // Servers are told only when the opened folders differ from those last seen. Without an
      // answer the old list is kept for the next comparison.
      if (auto now = interactions_.opened(); now && now != opened) {
        opened = std::move(now);
        under_way.spawn([this] { tell_all("notifications/roots/list_changed"); });
      }
    }
  });
}

void McpHub::tell_all(const std::string& method) const {
  TaskGroup<> telling;
  for (const std::string& id : known_servers()) {
    if (const Client client = look_up(id).client) {
      // Sent to all at once, so a slow server doesn't hold up the others. `method` is held by
      // reference, which the wait below allows.
      telling.spawn([client, &method] { client->tell(method); });
    }
  }
  while (!telling.empty()) wait_for(telling.next()).join();
}

void McpHub::start_as_written(const std::string& id, const EventBus& events) {
  const Json document = config_.document();
  const Json* entry = mcp_servers_of(document).find(id);
  if (!entry) return;
  try {
    start(id, *entry, events);
  } catch (const Failure&) {
    // The server's status says so.
  }
}

std::vector<std::string> McpHub::outdated() const {
  std::vector<std::string> ids;
  const Json document = config_.document();
  for (const auto now = servers_.lock(); const auto& [id, server] : *now) {
    const bool runs = server.status == McpStatus::connected || server.status == McpStatus::starting;
    const Json* entry = mcp_servers_of(document).find(id);
    // Compares what is saved with what the server was started from. Failed and stopped servers
    // aren't listed, nor those whose entry is gone, which forget_missing handles.
    if (runs && entry && entry->object() && *entry != server.entry) ids.push_back(id);
  }
  return ids;
}

// Those that start by themselves, and that nobody has started or stopped here.
std::vector<std::string> McpHub::left_out() const {
  std::vector<std::string> ids;
  const Json document = config_.document();
  for (const auto& [name, entry] : mcp_servers_of(document)) {
    std::string id(name);
    // Any status, even failed or stopped, means that this hub has dealt with the server already.
    if (!entry.object() || look_up(id).status) continue;
    const McpServerEntry server = read_mcp_server_entry(id, entry);
    if (server.enabled && server.auto_start) ids.push_back(std::move(id));
  }
  return ids;
}

void McpHub::stop_if_off(const std::string& id, const EventBus& events) {
  const Json document = config_.document();
  const Json* entry = mcp_servers_of(document).find(id);
  if (!entry || read_mcp_server_entry(id, *entry).enabled) return;
  const auto status = look_up(id).status;
  if (status != McpStatus::connected && status != McpStatus::starting) return;
  stop(id);
  tell_mcp_status(events, id, McpStatus::stopped);
}

void McpHub::forget_missing() {
  // In this order: what is started meanwhile may be new in the document.
  const auto known = known_servers();
  const Json document = config_.document();
  for (const std::string& id : known) {
    if (!mcp_servers_of(document).find(id)) forget(id);
  }
}

// Without a status the record goes altogether; with one, an empty record with a fresh turn takes
// its place. Either way a start that is still under way can't settle any more.
void McpHub::retire(const std::string& id, std::optional<McpStatus> status) {
  std::optional<Server> before;
  {
    const auto servers = servers_.lock();
    if (const auto old = servers->extract(id)) before = std::move(old.mapped());
    if (status) {
      Server& now = (*servers)[id];
      now = {.turn = ++turns_, .status = *status};
      // An idle server keeps the catalog it had, though its tools leave the list, which takes
      // connected servers only.
      if (before && status == McpStatus::uninitialized) now.catalog = before->catalog;
    }
  }
  end(before);
  renew_tools();
}

void McpHub::end(const std::optional<Server>& server) {
  if (!server) return;
  // A server that is still starting has no client in its record, so the token is the only way to
  // reach it.
  server->starting.cancel();
  if (server->client) server->client->close();
}

void McpHub::close_all() {
  const CancelShield shield;
  TaskGroup<> closing;
  for (const std::string& id : known_servers()) {
    if (look_up(id).status != McpStatus::stopped) closing.spawn([this, id] { stop(id); });
  }
  while (!closing.empty()) wait_for(closing.next()).join();
}

void McpHub::close_all(const EventBus& events) {
  for (const std::string& id : known_servers()) {
    // Told before closing, as is_on would no longer hold for the servers afterwards.
    if (is_on(id)) tell_mcp_status(events, id, McpStatus::stopped);
  }
  close_all();
}

McpHub::Known McpHub::look_up(const std::string& id) const {
  const auto servers = servers_.lock();
  const auto found = servers->find(id);
  // An unknown server has no status at all, which callers tell apart from one that is stopped.
  if (found == servers->end()) return {};
  const Server& server = found->second;
  return {server.status, server.message, server.catalog, server.client};
}

bool McpHub::is_on(const std::string& id) const {
  const auto status = look_up(id).status;
  // A failed server counts as on, since it was meant to run.
  return status && status != McpStatus::stopped && status != McpStatus::uninitialized;
}

std::vector<std::string> McpHub::known_servers() const {
  std::vector<std::string> ids;
  for (const auto now = servers_.lock(); const auto& [id, server] : *now) ids.push_back(id);
  return ids;
}

// Throws where look_up would give an empty client. The shared pointer keeps the client alive for
// the caller even if the record is replaced meanwhile.
McpHub::Client McpHub::client(const std::string& id) const {
  const auto servers = servers_.lock();
  const auto found = servers->find(id);
  if (found == servers->end() || !found->second.client) {
    throw Failure("MCP server not connected: " + id);
  }
  if (!found->second.client->is_open()) throw Failure("MCP server connection closed: " + id);
  return found->second.client;
}

void McpHub::note(const std::string& id, const Client& client, McpCatalog news) {
  const bool has_tools = news.tools.has_value();
  {
    const auto servers = servers_.lock();
    const auto found = servers->find(id);
    // News from a connection that has since been replaced is dropped. Of the rest, only the lists
    // that it brings replace the old ones.
    if (found == servers->end() || found->second.client != client) return;
    McpCatalog& catalog = found->second.catalog;
    if (news.tools) std::swap(catalog.tools, news.tools);
    if (news.resources) std::swap(catalog.resources, news.resources);
    if (news.prompts) std::swap(catalog.prompts, news.prompts);
  }
  if (has_tools) renew_tools();
}

void McpHub::renew_tools() {
  // Held from reading the document to the final swap, so that a slower renewal can't put an older
  // list over a newer one. The lock on servers_ is taken below, so callers must have released it.
  const auto alone = renewing_.lock();
  const Json document = config_.document();
  std::vector<std::shared_ptr<const McpTool>> tools;
  for (const auto now = servers_.lock(); const auto& [id, server] : *now) {
    if (server.status != McpStatus::connected || !server.catalog.tools) continue;
    const Json* entry = mcp_servers_of(document).find(id);
    // The saved name comes first, so a rename shows without a restart; the record's name serves
    // when the entry is gone.
    const std::string name = entry ? read_mcp_server_entry(id, *entry).name : server.name;
    const auto tool_names = mcp_tool_names(document, id, *server.catalog.tools);
    // Names and tools are paired by position, so mcp_tool_names has to keep the order of the
    // catalog.
    for (std::size_t at = 0; at < tool_names.size(); ++at) {
      const McpToolInfo& tool = (*server.catalog.tools)[at];
      tools.push_back(std::make_shared<McpTool>(*this, id, name, tool, tool_names[at]));
    }
  }
  // Sorted by server name, then tool name; equal pairs stay in the order in which they were
  // gathered.
  std::ranges::stable_sort(
      tools, {}, [](const auto& tool) { return std::pair(tool->server_name(), tool->name()); });
  Tools list = std::make_shared<const Tools::element_type>(std::move(tools));
  // The list is replaced as a whole, and the old one is let go after the lock. Whoever still holds
  // it goes on with a complete list.
  tools_.lock()->swap(list);
}

}  // namespace brask
