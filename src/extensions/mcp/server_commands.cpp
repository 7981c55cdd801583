/*
 * Answers the commands by which the application lists, changes, starts and stops MCP servers. A
 * command that changes the document does so in one edit through McpConfig and keeps a copy of what
 * was saved; the hub, where it is concerned, is brought into line after that, and the events and
 * the answer are made from the copy. Descriptions join what an entry says with what the hub knows
 * of the server at that moment. The handlers hold the config and the hub by reference, so both
 * must outlive the router's use of them.
 */
#include "base/async/task.h"
#include "base/json/only_filled.h"
#include "base/process/tools.h"
#include "base/text/fill_in.h"
#include "extensions/mcp/mcp_commands.h"

namespace brask {

namespace {

// Where the program of a server is, as far as we know.
void add_command(JsonObject& info, const std::string& command) {
  // The availability is set in either case, the source and the path only for a program that was
  // found. When the path can't be resolved, the error code keeps canonical from throwing, and the
  // path is given as it was found.
  const auto found = find_tool(command);
  info.set("commandAvailable", found.has_value());
  if (!found) return;
  info.set("commandSource", "system");
  std::error_code error;
  const auto canonical = std::filesystem::canonical(*found, error);
  info.set("commandResolvedPath", (error ? *found : canonical).native());
}

// These commands take the plain "id" as well.
std::string any_server_id(const Call& call, const char* missing) {
  // The server's own parameter wins over "id" when a request has both. `missing` is only the
  // wording of the failure, so it has to name what the command accepts.
  if (auto id = call.optional_filled_text("serverId", "server_id")) return *id;
  if (auto id = call.optional_filled_text("id")) return *id;
  throw Failure(fill_in("Missing {} parameter", missing));
}

constexpr const char* kEitherId = "'serverId' or 'id'";

Failure not_found(const std::string& id) {
  return Failure(fill_in("MCP server '{}' not found", id));
}

Json get_servers(const McpConfig& config, const McpHub& hub) {
  const Json document = config.document();
  JsonArray all;
  for (const auto& [id, entry] : mcp_servers_of(document)) {
    // An entry that isn't an object is left out here, though tell_mcp_servers still counts it.
    if (entry.object()) all.push_back(describe_mcp_server(std::string(id), entry, hub));
  }
  return all;
}

// Lets `change` make the new entry of one server. Gives the document as it was saved.
Json change_entry(McpConfig& config, const std::string& id,
                  const std::function<Json(const Json* now)>& change) {
  // The new entry is made inside the edit, from the entry that is there at that moment, so
  // `change` can check and decide on the same document that is written. It gets null when there is
  // no such entry. When it throws, neither the set nor the copy below happens. The copy is taken
  // after the set, so what callers announce is this edit, whatever is saved later.
  Json saved;
  config.edit([&](Json& document) {
    JsonObject& servers = *document.object("mcpServers");
    servers.set(id, change(std::as_const(servers).find(id)));
    saved = document;
  });
  return saved;
}

Json add_server(Call& call, McpConfig& config, const McpHub& hub) {
  const std::string id = any_server_id(call, kEitherId);
  const Json document = change_entry(config, id, [&](const Json* now) {
    // Whatever is stored under the id blocks the add, even if it isn't an object. Update and
    // toggle take such an entry for not found.
    if (now) throw Failure(fill_in("MCP server '{}' already exists", id));
    return changed_mcp_server_entry(JsonObject(), call.params());
  });
  Json info = describe_mcp_server(id, mcp_server_entry(document, id), hub);
  tell_mcp_servers(call.events(), "add", id, document);
  tell_mcp_status(call.events(), info);
  return info;
}

// One that runs goes on as it was started.
Json update_server(Call& call, McpConfig& config, McpHub& hub) {
  const std::string id = any_server_id(call, kEitherId);
  const Json document = change_entry(config, id, [&](const Json* now) {
    if (!now || !now->object()) throw not_found(id);
    return changed_mcp_server_entry(*now, call.params());
  });
  // The connection stays, but the tools carry the server's name as the document has it, so a new
  // name needs a new list.
  hub.renew_tools();
  tell_mcp_servers(call.events(), "update", id, document);
  return describe_mcp_server(id, mcp_server_entry(document, id), hub);
}

Json toggle_server(Call& call, McpConfig& config, McpHub& hub) {
  const std::string id = any_server_id(call, kEitherId);
  bool enabled = false;
  const Json document = change_entry(config, id, [&](const Json* now) {
    if (!now || !now->object()) throw not_found(id);
    Json entry = *now;
    // Without a state in the request the present one is flipped. An entry that lacks "enabled"
    // counts as on: its boolean() is empty, empty == false gives false, and the server goes off.
    // With "enabled": false the comparison gives true, and it goes on.
    enabled = call.value("enabled").boolean().value_or((*now)["enabled"].boolean() == false);
    entry.set("enabled", enabled);
    return entry;
  });
  // This comes after the edit, so a toggle that was refused leaves the hub as it was. A server
  // that is already connected keeps its connection when it is switched on.
  if (!enabled) {
    hub.stop(id);
  } else if (hub.look_up(id).status != McpStatus::connected) {
    hub.set_idle(id);
  }
  // Described only now, so that the answer and the event have the status after the switch.
  Json info = describe_mcp_server(id, mcp_server_entry(document, id), hub);
  tell_mcp_servers(call.events(), "toggle", id, document);
  tell_mcp_status(call.events(), info);
  return info;
}

Json delete_server(Call& call, McpConfig& config, McpHub& hub) {
  const std::string id = any_server_id(call, "'serverId'");
  Json saved;
  config.edit([&](Json& document) {
    // The entry leaves the document before the hub forgets the server. A start asked for by id in
    // between finds no entry and fails, so it can't bring the server back.
    if (!document.object("mcpServers")->erase(id)) throw not_found(id);
    saved = document;
  });
  hub.forget(id);
  tell_mcp_status(call.events(), id, McpStatus::stopped);
  tell_mcp_servers(call.events(), "delete", id, saved);
  return nullptr;
}

Json save_document(Call& call, McpConfig& config, McpHub& hub) {
  const std::string text = call.text("jsonConfig", "json_config");
  const auto expected = call.optional_filled_text("expectedFingerprint", "expected_fingerprint");
  Json saved;
  config.edit([&](Json& document) {
    // Compared inside the edit with the document that is about to be replaced, so a change made
    // since the caller loaded its text is refused and not overwritten. A request without a
    // fingerprint replaces whatever is there.
    if (expected && *expected != McpConfig::fingerprint(document)) {
      throw Failure("MCP configuration changed; reload before saving");
    }
    try {
      // When the text can't be parsed, the exception comes before the assignment, and the document
      // keeps its old content.
      document = parse_json(text);
    } catch (const JsonError& error) {
      throw Failure(fill_in("JSON parsing failed: {}. Please check JSON format", error.what()));
    }
    saved = document;
  });
  // The new text may lack servers that the hub still has, and may rename others. Those that stay
  // run on with the entry they were started with.
  hub.forget_missing();
  hub.renew_tools();
  tell_mcp_servers(call.events(), "save_json", {}, saved);
  return nullptr;
}

// Brings every server into the state that its entry asks for. With `keep_connected` those that
// work are left alone.
Json initialize(Call& call, const McpConfig& config, McpHub& hub, bool keep_connected) {
  constexpr std::size_t kMostStarts = 4;
  const EventBus& events = call.events();
  hub.follow(events);
  const Json document = config.document();
  hub.forget_missing();
  std::vector<std::string> to_start;
  for (const auto& [name, entry] : mcp_servers_of(document)) {
    const std::string id(name);
    if (!entry.object()) continue;
    const auto known = hub.look_up(id);
    // Only a connected server is passed over. One that failed or is still starting is handled like
    // the rest, also with `keep_connected`.
    if (keep_connected && known.status == McpStatus::connected) continue;
    const McpServerEntry server = read_mcp_server_entry(id, entry);
    if (!server.enabled) {
      hub.stop(id);
      tell_mcp_status(events, id, McpStatus::stopped);
    } else if (server.auto_start) {
      to_start.push_back(id);
    } else {
      hub.set_idle(id);
      tell_mcp_status(events, id, McpStatus::uninitialized);
    }
  }
  // All begin now, so whoever stops one that still waits for its place has the last word.
  McpHub::Places places;
  // Each start takes one of these and gives it back at its end. With ten servers to start, four
  // connect at once and six wait, already shown as starting.
  for (std::size_t place = 0; place < kMostStarts; ++place) places.send({});
  TaskGroup<> starts;
  for (const std::string& id : to_start) {
    // `id` is copied, but the document and the places are held by reference, so the loop below has
    // to empty the group before they go away.
    starts.spawn([&, id] { hub.start(id, mcp_server_entry(document, id), events, &places); });
  }
  // Each start is waited for by itself, so that one failure doesn't end the wait for the others.
  while (!starts.empty()) {
    try {
      wait_for(starts.next()).join();
    } catch (const std::exception&) {
      // The server's status says so.
    }
  }
  // The hub's follower acts on this word: both start servers that it has never heard of, but only
  // "initialize" also renews those whose entry has changed.
  tell_mcp_servers(events, keep_connected ? "initialize_non_destructive" : "initialize", {},
                   document);
  return nullptr;
}

Json start_server(Call& call, const McpConfig& config, McpHub& hub) {
  const std::string id = mcp_server_id(call);
  // The entry is looked up at the moment of the start, so a restart picks up what was saved since
  // the last one.
  hub.start(id, mcp_server_entry(config.document(), id), call.events());
  return nullptr;
}

Json stop_server(Call& call, const McpConfig& config, McpHub& hub) {
  const std::string id = mcp_server_id(call);
  // It may still run when nobody could start it any more.
  if (!mcp_servers_of(config.document()).find(id)) throw not_found(id);
  hub.stop(id);
  tell_mcp_status(call.events(), id, McpStatus::stopped);
  return nullptr;
}

}  // namespace

Json describe_mcp_server(const std::string& id, const Json& entry, const McpHub& hub) {
  const McpServerEntry server = read_mcp_server_entry(id, entry);
  const auto known = hub.look_up(id);
  // Used only when the hub has no status for the server. An entry with just a command is enabled
  // without auto start, so it shows as uninitialized; with "autoStart": true it would show as
  // starting, and with "enabled": false as stopped.
  const McpStatus usual = !server.enabled     ? McpStatus::stopped
                          : server.auto_start ? McpStatus::starting
                                              : McpStatus::uninitialized;
  JsonObject info = only_filled({{"id", id},
                                 {"name", server.name},
                                 {"status", to_word(known.status.value_or(usual))},
                                 {"statusMessage", known.message},
                                 {"serverType", server.is_remote() ? "Remote" : "Local"},
                                 {"transport", to_word(server.transport)},
                                 {"enabled", server.enabled},
                                 {"autoStart", server.auto_start},
                                 {"url", server.url},
                                 {"command", server.command},
                                 {"startSupported", true}});
  if (server.import_origin) info.set("importOrigin", *server.import_origin);
  // has_authorization looks only at the headers as written, so a server with just an "authToken"
  // has authConfigured false although a header is made from the token.
  if (server.is_remote()) {
    info.set("authConfigured", server.has_authorization);
    if (server.has_authorization) info.set("authSource", "headers");
    info.set("oauthEnabled", server.oauth);
    info.set("xaaEnabled", server.xaa);
  } else if (server.command) {
    add_command(info, *server.command);
  }
  return info;
}

void tell_mcp_status(const EventBus& events, const Json& server) {
  events.emit("mcp://status-changed", {{"serverId", server["id"]},
                                       {"status", server["status"]},
                                       {"statusMessage", server["statusMessage"]}});
}

std::string mcp_server_id(const Call& call) { return call.filled_text("serverId", "server_id"); }

// The result points into `document`, which must therefore outlive it. Passing a temporary works
// only while the reference is used within the same full expression, as the callers here do.
const Json& mcp_server_entry(const Json& document, const std::string& id) {
  const Json* entry = mcp_servers_of(document).find(id);
  if (!entry || !entry->object()) throw not_found(id);
  return *entry;
}

void tell_mcp_servers(const EventBus& events, std::string_view action,
                      const std::optional<std::string>& id, const Json& document) {
  events.emit("mcp://servers-changed",
              {{"action", action}, {"serverId", id}, {"count", mcp_servers_of(document).size()}});
}

constexpr const char* kServers = "MCP servers";
constexpr Taking kSavesServers = saves(kServers);
// What came last holds. A stop waits a moment only behind a start that hangs, and then ends it.
constexpr Taking kSwitchesServer =
    after_saving(kServers, types_into("MCP server", {"serverId", "server_id"}));

void add_mcp_server_commands(Router& router, McpConfig& config, McpHub& hub) {
  router.add("initialize_mcp_servers",
             [&](Call& call) { return initialize(call, config, hub, false); });
  router.add("initialize_mcp_servers_non_destructive",
             [&](Call& call) { return initialize(call, config, hub, true); });
  router.add("get_mcp_servers", [&](Call&) { return get_servers(config, hub); });
  router.add("get_mcp_server", [&](Call& call) {
    const std::string id = any_server_id(call, "'serverId'");
    return describe_mcp_server(id, mcp_server_entry(config.document(), id), hub);
  });
  router.add("add_mcp_server", kSavesServers,
             [&](Call& call) { return add_server(call, config, hub); });
  router.add("update_mcp_server", kSavesServers,
             [&](Call& call) { return update_server(call, config, hub); });
  router.add("toggle_mcp_server", kSavesServers,
             [&](Call& call) { return toggle_server(call, config, hub); });
  router.add("delete_mcp_server", kSavesServers,
             [&](Call& call) { return delete_server(call, config, hub); });
  router.add("start_mcp_server", kSwitchesServer,
             [&](Call& call) { return start_server(call, config, hub); });
  // A start ends the connection that there is.
  router.add("restart_mcp_server", kSwitchesServer,
             [&](Call& call) { return start_server(call, config, hub); });
  router.add("stop_mcp_server", kSwitchesServer,
             [&](Call& call) { return stop_server(call, config, hub); });
  router.add("get_mcp_server_status", [&](Call& call) {
    const std::string id = mcp_server_id(call);
    // Taken from the whole description, so that a server unknown to the hub has the same fallback
    // status as in get_mcp_server.
    return describe_mcp_server(id, mcp_server_entry(config.document(), id), hub).take("status");
  });
  router.add("load_mcp_json_config", [&](Call&) {
    // Text and fingerprint are made from one copy and so belong together. The caller hands the
    // fingerprint back as "expectedFingerprint" when it saves.
    const Json document = config.document();
    return Json{{"jsonConfig", write_json_pretty(document)},
                {"fingerprint", McpConfig::fingerprint(document)}};
  });
  router.add("save_mcp_json_config", kSavesServers,
             [&](Call& call) { return save_document(call, config, hub); });
}

}  // namespace brask
