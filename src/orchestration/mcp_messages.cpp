#include "orchestration/mcp_messages.h"

#include <algorithm>
#include <array>

#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::int64_t kNoRequest = -32600;
// The first is the one that we'd rather speak.
constexpr std::array<std::string_view, 3> kVersions{"2025-11-25", "2025-06-18", "2025-03-26"};
constexpr const char* kInstructions =
    "Brask orchestration server. Workers are isolated agent processes; items are durable "
    "mail-ledger records. Pass expectedVersion for every item mutation. Scoped workspace root: {}.";

Json read_request(std::string_view message) {
  Json request;
  try {
    request = parse_json(message);
  } catch (const JsonError& error) {
    throw JsonRpcError(JsonRpcError::kNoJson, std::string("Invalid JSON: ") + error.what());
  }
  const auto refuse = [](const char* text) { throw JsonRpcError(kNoRequest, text); };
  if (!request.object()) refuse("Request must be a JSON object");
  const Json* version = request.find("jsonrpc");
  if (version && *version != Json("2.0")) {
    refuse("Unsupported jsonrpc version; expected \"2.0\"");
  }
  if (!std::as_const(request)["method"].text()) refuse("Missing method");
  return request;
}

Json initialize(const ToolCaller& caller, const Json& params) {
  const auto wanted = std::ranges::find(kVersions, params["protocolVersion"].text().value_or(""));
  return {{"capabilities", {{"tools", {{"listChanged", false}}}}},
          {"instructions", fill_in(kInstructions, to_utf8(caller.root.native()))},
          {"protocolVersion", wanted == kVersions.end() ? kVersions.front() : *wanted},
          {"serverInfo", {{"name", "brask-orchestration"}, {"version", "1.2.0"}}}};
}

Json call_tool(const ToolHost& host, const ToolCaller& caller, const Json& params) {
  if (!params.object()) refuse_arguments("tools/call params must be an object");
  const auto name = params["name"].text();
  if (!name) refuse_arguments("tools/call requires a string name");
  const Json* arguments = params.find("arguments");
  // Models write an object as a text now and then, which the tools for memories understand.
  const bool is_written = arguments && arguments->text() && name->starts_with("memory_");
  if (arguments && !arguments->object() && !is_written) {
    refuse_arguments("tools/call arguments must be an object");
  }
  const Json value = host.call(caller, *name, arguments ? *arguments : Json(JsonObject()));
  return {{"content", JsonArray{{{"type", "text"}, {"text", write_json(value)}}}},
          {"isError", false}};
}

Json answer(const ToolHost& host, const ToolCaller& caller, std::string_view method,
            const Json& params) {
  if (method == "ping") return JsonObject();
  if (method == "initialize") return initialize(caller, params);
  if (method == "tools/call") return call_tool(host, caller, params);
  throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found: " + std::string(method));
}

}  // namespace

std::optional<std::string> answer_mcp(const ToolHost& host, const ToolCaller& caller,
                                      std::string_view message) {
  if (is_blank(message)) return std::nullopt;
  const auto read = json_rpc_outcome([&] { return read_request(trim(message)); });
  const Json* request = std::get_if<Json>(&read);
  if (!request) return write_json(json_rpc_response({}, read)) + "\n";
  const Json& id = (*request)["id"];
  if (id.is_null()) return std::nullopt;
  const std::string_view method = *(*request)["method"].text();
  if (method == "tools/list") {
    // The list is long, and always the same.
    return R"({"id":)" + write_json(id) + R"(,"jsonrpc":"2.0","result":)" + host.listing() + "}\n";
  }
  const Json* params = request->find("params");
  const auto outcome = json_rpc_outcome(
      [&] { return answer(host, caller, method, params ? *params : Json(JsonObject())); });
  return write_json(json_rpc_response(id, outcome)) + "\n";
}

}  // namespace brask
