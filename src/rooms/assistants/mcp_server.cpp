/*
 * Turns HTTP calls to the bridge into answers for cloud assistants that speak MCP. serve_assistant
 * handles the health check itself, then finds the slug in the path, checks the token against the
 * stored endpoint and hands a POST body on as a JSON-RPC request. The method of that request picks
 * the catalogue, a tool or a subscription. No session is kept between calls, so each one outside
 * the health check has to show its token again.
 */
#include "rooms/assistants/mcp_server.h"

#include <algorithm>
#include <array>

#include "base/crypto/mac.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/rpc/json_rpc.h"
#include "base/text/lines.h"
#include "base/text/percent_decoded.h"
#include "base/text/trim.h"
#include "rooms/assistants/mcp_catalogue.json.h"

namespace brask {

namespace {

struct AssistantRequest {
  static constexpr bool object_only = true;
  std::optional<std::string> jsonrpc;
  // Keeps its initial value when parsing fails, and post still sends it back with the parse error.
  Json id;
  std::string method;
  Json params;

  static void fields(auto& f, auto& it) {
    f("jsonrpc", it.jsonrpc);
    f("id", it.id);
    f("method", it.method, required);
    f("params", it.params);
  }
};

HttpAnswer json_answer(const Json& body, int status = 200) {
  return {.status = status,
          .headers = {{"Content-Type", "application/json"}},
          .body = write_json(body)};
}

// From the Authorization header, else our own header, else the query. Empty when there is none.
std::string presented_token(const HttpCall& call) {
  // Length of "Bearer " with its space. The header is trimmed first, so a bare "Bearer" without a
  // token doesn't match, and the next places are tried.
  constexpr std::size_t kScheme = 7;
  const std::string_view login = trim(call.header("authorization").value_or(""));
  if (login.starts_with("Bearer ") || login.starts_with("bearer ")) {
    if (const auto token = trim(login.substr(kScheme)); !token.empty()) return std::string(token);
  }
  const std::string_view header = trim(call.header("x-brask-tavel-token").value_or(""));
  if (!header.empty()) return std::string(header);
  std::string_view query = call.target;
  // Drops the path: "/tavel/a/mcp?x=1&token=b%20" leaves "x=1&token=b%20", which the loop takes
  // apart pair by pair until "token" gives "b". The first pair of that name decides, even with an
  // empty value. Decoding comes after the split, so an encoded "&" stays part of the token.
  take_until('?', query);
  while (!query.empty()) {
    std::string_view value = take_until('&', query);
    if (take_until('=', value) == "token") return std::string(trim(percent_decoded(value)));
  }
  return "";
}

// The assistant's name in "/tavel/SLUG/mcp".
std::optional<std::string> slug_in(std::string_view path) {
  constexpr std::string_view kBegin = "/tavel/", kEnd = "/mcp";
  // The size check keeps one slash from being counted twice: "/tavel/mcp" begins with the one and
  // ends with the other, but its 10 characters are fewer than the 7 + 4 that both need, and
  // cutting both off would go past its end.
  if (!path.starts_with(kBegin) || !path.ends_with(kEnd) ||
      path.size() < kBegin.size() + kEnd.size()) {
    return std::nullopt;
  }
  path.remove_prefix(kBegin.size());
  path.remove_suffix(kEnd.size());
  // Looks for a slash before decoding, so "/tavel/a/b/mcp" has no slug. What decoding brings in is
  // judged by validate_endpoint_slug in authenticate.
  return path.find('/') == path.npos ? std::optional(percent_decoded(path)) : std::nullopt;
}

// The assistant of that name, when the call shows its token. Nobody learns what else is wrong.
std::optional<TavelEndpointRecord> authenticate(TavelBridge& bridge, const HttpCall& call,
                                                const std::string& slug) {
  const std::string token = presented_token(call);
  // An empty token is turned down before the store is asked, so it can't match an endpoint whose
  // stored token is empty.
  if (token.empty() || !MountedAgentInfo::validate_endpoint_slug(slug)) return std::nullopt;
  try {
    auto endpoint = bridge.store.endpoint(slug);
    if (!endpoint || !endpoint->enabled || !is_same_secret(endpoint->bearer_token, token)) {
      return std::nullopt;
    }
    return endpoint;
  } catch (const RoomError&) {
    // A store that can't be read looks like a wrong token: serve_assistant answers 401 to both.
    return std::nullopt;
  }
}

// Settles the protocol version. One of the three listed is given back as asked, so "2025-06-18"
// gets "2025-06-18"; anything else, also no version or one that isn't text, gets "2026-07-28".
Json handshake(const Json& catalogue, const Json& params) {
  constexpr std::array<std::string_view, 3> kOlder{"2025-03-26", "2025-06-18", "2025-11-25"};
  const Json* wanted = params.find("protocolVersion");
  if (!wanted) wanted = params["_meta"].find("io.modelcontextprotocol/protocolVersion");
  const std::string_view version = trim(wanted ? wanted->text().value_or("") : "");
  const bool is_older = std::ranges::find(kOlder, version) != kOlder.end();
  const Json& discovery = catalogue["discovery"];
  return {{"protocolVersion", is_older ? version : "2026-07-28"},
          {"capabilities", discovery["capabilities"]},
          {"serverInfo", discovery["serverInfo"]}};
}

// Errors leave here in two ways. A call without a tool name is a broken request and throws
// JsonRpcError; a tool that fails gives a normal result with "isError" and the text of the
// Failure, so that the assistant can read it and go on.
Json call_tool(TavelBridge& bridge, const TavelEndpointRecord& endpoint, const Json& params) {
  const auto name = params["name"].text();
  if (!name) throw JsonRpcError(JsonRpcError::kInvalidParams, "missing tool name");
  const auto content = [](const std::string& text) {
    return JsonArray{{{"type", "text"}, {"text", text}}};
  };
  try {
    const Json* arguments = params.find("arguments");
    const Json result =
        call_assistant_tool(bridge, endpoint, *name, arguments ? *arguments : Json(JsonObject()));
    return {{"content", content(write_json_pretty(result))},
            {"isError", false},
            {"structuredContent", result}};
  } catch (const Failure& failure) {
    return {{"content", content(failure.what())}, {"isError", true}};
  }
}

Json answer(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
            const AssistantRequest& request) {
  // Parsed at the first request and then shared by later ones, which just read it.
  static const Json catalogue = parse_json(mcp_catalogue_json);
  const std::string& method = request.method;
  if (method == "initialize") return handshake(catalogue, request.params);
  if (method == "ping") return JsonObject();
  if (method == "server/discover") return catalogue["discovery"];
  if (method == "tools/list") return {{"tools", list_assistant_tools()}};
  if (method == "events/list") return {{"events", catalogue["events"]}};
  if (method == "tools/call") return call_tool(bridge, endpoint, request.params);
  if (method == "events/subscribe") return subscribe_assistant(bridge, endpoint, request.params);
  if (method == "events/unsubscribe") {
    return unsubscribe_assistant(bridge, endpoint, request.params);
  }
  throw JsonRpcError(JsonRpcError::kNoSuchMethod, "method not found: " + method);
}

HttpAnswer post(TavelBridge& bridge, const TavelEndpointRecord& endpoint, const std::string& body) {
  AssistantRequest request;
  try {
    request = parse_record<AssistantRequest>(body);
  } catch (const JsonError& error) {
    return json_answer(json_rpc_response(
        request.id,
        JsonRpcError(JsonRpcError::kNoJson, std::string("parse error: ") + error.what())));
  }
  log_debug("brask_collab_room::tavel_bridge", [&] {
    return "collab_tavel_bridge: endpoint '" + endpoint.endpoint_slug + "' MCP POST method='" +
           request.method + "'";
  });
  // A notification wants no JSON-RPC response. It has to be caught before answer, which doesn't
  // know this method and would throw.
  if (request.method == "notifications/initialized") return json_answer({{"ok", true}}, 202);
  return json_answer(json_rpc_response(
      request.id, json_rpc_outcome([&] { return answer(bridge, endpoint, request); })));
}

// Gives 0 when the store can't be read, so that "/health" still answers.
std::size_t count_endpoints(TavelBridge& bridge) {
  try {
    return bridge.store.endpoints().size();
  } catch (const RoomError&) {
    return 0;
  }
}

}  // namespace

// Needs the path, the headers and the query, but not the body, so the server can ask as soon as it
// has the head. "/health" gives false, as it has no slug.
bool is_from_assistant(TavelBridge& bridge, const HttpCall& call) {
  const auto slug = slug_in(call.path());
  return slug && authenticate(bridge, call, *slug);
}

HttpAnswer serve_assistant(TavelBridge& bridge, const HttpCall& call) {
  if (call.path() == "/health") {
    if (call.method != "GET") return {.status = 405};
    return json_answer({{"ok", true},
                        {"service", "brask-collab-tavel-bridge"},
                        {"endpointsCount", count_endpoints(bridge)}});
  }
  const auto slug = slug_in(call.path());
  if (!slug) return {.status = 404};
  // Path and method are judged before the token, so 404 and 405 go out without asking the store.
  // The 401 below is the same for an unknown slug, a disabled endpoint and a wrong token.
  if (call.method != "POST" && call.method != "GET" && call.method != "DELETE") {
    return {.status = 405};
  }
  const auto endpoint = authenticate(bridge, call, *slug);
  if (!endpoint) return json_answer({{"error", "unauthorized"}}, 401);
  if (call.method == "POST") return post(bridge, *endpoint, call.body);
  // There is no session to end, so DELETE changes nothing and leaves subscriptions alone.
  if (call.method == "DELETE") return json_answer({{"ok", true}});
  return json_answer({{"ok", true},
                      {"transport", "streamable-http"},
                      {"endpointSlug", endpoint->endpoint_slug},
                      {"rolePreset", endpoint->role_preset},
                      {"events", JsonArray{kMentionedEvent}}});
}

}  // namespace brask
