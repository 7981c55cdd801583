/*
 * Serves the commands that deal with what MCP servers offer: tools, resources, prompts, the
 * interfaces of tools, and the user's decisions on questions of a server. The configuration
 * document says which servers there are, and the hub has their clients and the lists they gave
 * last. Listing commands prefer a list that the hub knows, and fall back to one kept in the
 * server's entry; fresh lists are noted in the hub for the next call. Commands that read or call
 * something go to the client, and its Failures pass through to the caller.
 */
#include "base/async/task.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "extensions/mcp/mcp_commands.h"
#include "extensions/mcp/mcp_tool.h"

namespace brask {

namespace {

using Known = McpHub::Known;

// Nothing but a real true counts; a text "true" or a number doesn't.
bool wants_refresh(const Call& call) { return call.value("refresh").boolean() == true; }

// A kind of thing that servers list: how to ask for it, and where it is kept.
template <class Info>
struct Listing {
  // Members are named by pointers, so the templates below work for tools, resources and prompts
  // alike.
  std::vector<Info> (McpClient::*ask)() const;
  std::optional<std::vector<Info>> McpCatalog::*known;
  std::initializer_list<std::string_view> in_entry;  // what the entry keeps of earlier lists
  // Resources and prompts have readers that need no server id, so theirs are wrapped to fit this
  // type.
  std::vector<Info> (*read)(const Json& items, const std::string& server_id);
};
const Listing<McpToolInfo> kTools{
    &McpClient::list_tools, &McpCatalog::tools, {"cachedTools", "tools"}, &read_mcp_tools};
const Listing<McpResourceInfo> kResources{
    &McpClient::list_resources,
    &McpCatalog::resources,
    {"cachedResources", "resources"},
    [](const Json& items, const std::string&) { return read_mcp_resources(items); }};
const Listing<McpPromptInfo> kPrompts{
    &McpClient::list_prompts,
    &McpCatalog::prompts,
    {"cachedPrompts", "prompts"},
    [](const Json& items, const std::string&) { return read_mcp_prompts(items); }};

template <class Info>
std::vector<Info> ask_again(McpHub& hub, const std::string& id, const McpHub::Client& client,
                            const Listing<Info>& listing) {
  std::vector<Info> all = (*client.*listing.ask)();
  // Only the list that was asked for is set. The other two stay empty optionals, which differs
  // from a server that has none.
  McpCatalog news;
  news.*listing.known = all;
  hub.note(id, client, std::move(news));
  return all;
}

// Asks no server.
template <class Info>
std::vector<Info> known_items(const std::string& id, const Json& entry, const Known& known,
                              const Listing<Info>& listing) {
  // An empty list that the hub knows counts as known, and the entry isn't consulted then.
  if (const auto& all = known.catalog.*listing.known) return *all;
  return listing.read(first_member(entry, listing.in_entry), id);
}

// Tries in this order: a refresh if wanted, the list in the hub, nothing for a stopped server, the
// server itself if its connection is open, and last the list in its entry.
template <class Info>
Json list(Call& call, const McpConfig& config, McpHub& hub, const Listing<Info>& listing) {
  const std::string id = mcp_server_id(call);
  // Kept in a local, since `entry` may refer into it until the end of the function.
  const Json document = config.document();
  const Json& entry = mcp_server_entry(document, id);
  if (wants_refresh(call)) return to_json(ask_again(hub, id, hub.client(id), listing));
  const Known known = hub.look_up(id);
  if (!(known.catalog.*listing.known)) {
    // A stopped server that was never listed shows nothing, even if its entry still has an earlier
    // list.
    if (known.status == McpStatus::stopped) return JsonArray();
    if (known.client && known.client->is_open()) {
      return to_json(ask_again(hub, id, known.client, listing));
    }
  }
  return to_json(known_items(id, entry, known, listing));
}

// Asks all at once. Those that don't answer keep the list they have.
void refresh_all_tools(McpHub& hub, const Json& document) {
  TaskGroup<> asking;
  for (const auto& [name, entry] : mcp_servers_of(document)) {
    // The task outlives this turn of the loop, so it gets copies of the id and the client. The hub
    // is taken by reference, as the function waits for all tasks before it returns.
    const std::string id(name);
    const auto client = hub.look_up(id).client;
    // Starts no server: those without an open connection are left out.
    if (!client || !client->is_open()) continue;
    asking.spawn([&hub, id, client] {
      try {
        ask_again(hub, id, client, kTools);
      } catch (const Failure&) {
        // The user asked for what there is.
      }
    });
  }
  while (!asking.empty()) wait_for(asking.next()).join();
}

Json list_tools(Call& call, const McpConfig& config, McpHub& hub) {
  const auto wanted = call.optional_filled_text("serverId", "server_id");
  const Json document = config.document();
  // Called for its check alone: a server that is asked for by name has to be in the document.
  if (wanted) mcp_server_entry(document, *wanted);
  if (wants_refresh(call)) {
    // One server's fresh list is the answer itself, and its failure reaches the caller. A refresh
    // of all swallows failures and goes on to the gathering below.
    if (wanted) return to_json(ask_again(hub, *wanted, hub.client(*wanted), kTools));
    refresh_all_tools(hub, document);
  }
  JsonArray all;
  for (const auto& [name, entry] : mcp_servers_of(document)) {
    const std::string id(name);
    if (!entry.object() || (wanted && id != *wanted)) continue;
    const Known known = hub.look_up(id);
    // The same rule as for the other lists: stopped and never listed means that it adds nothing.
    if (!known.catalog.tools && known.status == McpStatus::stopped) continue;
    for (const McpToolInfo& tool : known_items(id, entry, known, kTools)) {
      all.push_back(to_json(tool));
    }
  }
  return all;
}

// Asks a server that has to be in the document.
Json ask(const McpConfig& config, const McpHub& hub, const std::string& id,
         const std::string& method, Json params) {
  mcp_server_entry(config.document(), id);
  return hub.client(id)->call(method, std::move(params));
}

Json read_resource(Call& call, const McpConfig& config, const McpHub& hub) {
  const std::string id = mcp_server_id(call);
  // The specific names go before the plain "uri", which is looked at only if neither of them is
  // filled.
  auto uri = call.optional_filled_text("resourceUri", "resource_uri");
  if (!uri) uri = call.optional_filled_text("uri");
  if (!uri) throw Failure("Missing 'resourceUri' parameter");
  return ask(config, hub, id, "resources/read", {{"uri", *uri}});
}

Json get_prompt(Call& call, const McpConfig& config, const McpHub& hub) {
  const std::string id = mcp_server_id(call);
  auto name = call.optional_filled_text("promptName", "prompt_name");
  if (!name) name = call.optional_filled_text("name");
  if (!name) throw Failure("Missing 'promptName' parameter");
  Json params{{"name", *name}};
  // Absent or null arguments are left out of the message instead of being sent as null.
  if (const Json& arguments = call.value("arguments"); !arguments.is_null()) {
    params.set("arguments", arguments);
  }
  return ask(config, hub, id, "prompts/get", std::move(params));
}

// Where the interface of a tool is, which the application shows beside its results.
Json tool_ui(Call& call, const McpConfig& config, const McpHub& hub) {
  const std::string wanted = call.filled_text("toolName", "tool_name");
  const Json document = config.document();
  // Goes through the servers in the document's order, and the first match wins. A bare tool name
  // that two servers share therefore leads to the earlier one.
  for (const auto& [name, entry] : mcp_servers_of(document)) {
    if (!entry.object()) continue;
    const std::string id(name);
    const auto tools = known_items(id, entry, hub.look_up(id), kTools);
    // Runs parallel to `tools`: the name at an index belongs to the tool at the same index.
    const auto names = mcp_tool_names(document, id, tools);
    for (std::size_t at = 0; at < tools.size(); ++at) {
      const McpToolInfo& tool = tools[at];
      // For a tool "query" of the server "db", "query" and "mcp__db__query" both match, and so
      // does the name that mcp_tool_names gives it.
      if (wanted == tool.name || wanted == "mcp__" + id + "__" + tool.name || wanted == names[at]) {
        return tool.ui_resource_uri;
      }
    }
  }
  // An unknown tool gives null, not an error.
  return nullptr;
}

Json fetch_app(Call& call, const McpConfig& config, const McpHub& hub) {
  const std::string id = mcp_server_id(call);
  const std::string uri = call.filled_text("resourceUri", "resource_uri");
  // Checked before the server is asked, so this command reads no other kind of resource.
  if (!uri.starts_with("ui://")) throw Failure("Resource URI must use ui:// scheme");
  const Json result = ask(config, hub, id, "resources/read", {{"uri", uri}});
  JsonArray contents;
  for (const Json& item : elements(result["contents"])) {
    // An item that doesn't name its own URI gets the one that was asked for.
    const Json* own_uri = item.find("uri");
    const Json& ui = item["_meta"]["ui"];
    // Brings both spellings that servers use into one shape.
    contents.push_back({{"uri", own_uri ? *own_uri : Json(uri)},
                        {"content", first_member(item, {"text", "content"})},
                        {"blob", item["blob"]},
                        {"mimeType", first_member(item, {"mimeType", "mime_type"})},
                        {"csp", ui["csp"]},
                        {"permissions", ui["permissions"]}});
  }
  return {{"contents", std::move(contents)}};
}

// What such an interface asks its server, as far as it may.
Json send_app_message(Call& call, const McpConfig& config, const McpHub& hub) {
  // Lets through just "ping", "tools/call" and "resources/read", and builds their params anew from
  // the members named here, so that others don't reach the server. A Failure of the server is
  // thrown to the caller and doesn't become the "error" of the answer.
  const std::string id = mcp_server_id(call);
  mcp_server_entry(config.document(), id);
  const auto client = hub.client(id);
  const auto method = call.optional_filled_text("method");
  if (!method) throw Failure("Missing method");
  const Json& message = call.params();
  const Json& params = message["params"];
  // Carries the id of the message, so that the interface can match the answer to its request.
  Json answer{{"jsonrpc", "2.0"}, {"id", message["id"]}};
  if (method == "ping") {
    answer.set("result", client->call("ping", Json(JsonObject())));
  } else if (method == "tools/call") {
    if (!params["name"].text()) throw Failure("tools/call: missing name");
    // Arguments that aren't there become an empty object.
    const Json* arguments = params.find("arguments");
    answer.set("result",
               client->call("tools/call",
                            Json{{"name", params["name"]},
                                 {"arguments", arguments ? *arguments : Json(JsonObject())}}));
  } else if (method == "resources/read") {
    if (!params["uri"].text()) throw Failure("resources/read: missing uri");
    answer.set("result", client->call("resources/read", Json{{"uri", params["uri"]}}));
  } else {
    // An unknown method is answered in the protocol's own form, without asking the server.
    answer.set("error", {{"code", JsonRpcError::kNoSuchMethod},
                         {"message", "Method not found: " + *method}});
  }
  return answer;
}

// The tools as agents have them.
Json chat_catalog(Call& call, const McpHub& hub) {
  if (first_member(call.params(), {"workspaceKind", "workspace_kind"}).text() == "remote") {
    throw Failure("MCP chat discovery is unsupported for remote workspaces");
  }
  JsonArray tools;
  // Held in a local so that the list stays alive while the loop goes through it.
  const auto offered = hub.tools();
  for (const auto& tool : *offered) tools.push_back(tool->chat_entry());
  return {{"tools", std::move(tools)}, {"modeRestricted", false}};
}

// What the user says to a question of a server.
JsonRpcOutcome decision_of(const Call& call) {
  // The code of a refusal for which the caller gave no whole number.
  constexpr std::int64_t kRefused = -32600;
  const Json& said = call.params();
  // Anything but a true "approve" is a refusal, a missing one too.
  if (call.value("approve").boolean() == true) {
    // An approval without a result still needs one to send, hence the empty object.
    return said["result"].is_null() ? Json(JsonObject()) : said["result"];
  }
  Json error;
  // A whole "error" goes before the single fields, which are not looked at then.
  if (const Json* whole = said.find("error")) {
    error = *whole;
  } else {
    error = {{"message", first_member(said, {"errorMessage", "error_message"})},
             {"code", first_member(said, {"errorCode", "error_code"})},
             {"data", first_member(said, {"errorData", "error_data"})}};
  }
  const Json& told = error;
  const Json& data = told["data"];
  // With nothing but "approve": false this is code -32600, the standard text and no data.
  return JsonRpcError(
      told["code"].integer().value_or(kRefused),
      trimmed_text(told["message"]).value_or("User rejected MCP interaction request"),
      data.is_null() ? std::nullopt : std::optional(data));
}

}  // namespace

// The handlers keep references to `config` and `hub`, so both have to outlive the router.
void add_mcp_content_commands(Router& router, const McpConfig& config, McpHub& hub) {
  router.add("list_mcp_tools", [&](Call& call) { return list_tools(call, config, hub); });
  router.add("list_mcp_resources", [&](Call& call) { return list(call, config, hub, kResources); });
  router.add("read_mcp_resource", [&](Call& call) { return read_resource(call, config, hub); });
  router.add("list_mcp_prompts", [&](Call& call) { return list(call, config, hub, kPrompts); });
  router.add("get_mcp_prompt", [&](Call& call) { return get_prompt(call, config, hub); });
  router.add("get_mcp_tool_ui_uri", [&](Call& call) { return tool_ui(call, config, hub); });
  router.add("fetch_mcp_app_resource", [&](Call& call) { return fetch_app(call, config, hub); });
  router.add("send_mcp_app_message",
             [&](Call& call) { return send_app_message(call, config, hub); });
  router.add("get_chat_mcp_catalog", [&](Call& call) { return chat_catalog(call, hub); });
  router.add("submit_mcp_interaction_response", [&](Call& call) {
    hub.interactions().submit(call.filled_text("interactionId", "interaction_id"),
                              decision_of(call));
    return Json();
  });
}

}  // namespace brask
