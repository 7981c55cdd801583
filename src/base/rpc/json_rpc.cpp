/*
 * Writes and reads JSON-RPC messages. A handler's result or exception becomes an outcome, which
 * json_rpc_response() puts under "result" or "error"; read_json_rpc_response() turns such a
 * message back into an id and an outcome.
 */
#include "base/rpc/json_rpc.h"

#include <utility>

#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// The ids 7 and "7" both give "7". Text that is no number stays as it is; an id of another type
// gives nothing.
std::optional<std::string> response_id(const Json& id) {
  if (const auto number = id.natural()) return std::to_string(*number);
  const auto text = id.text();
  if (!text) return std::nullopt;
  const auto number = parse_number<std::uint64_t>(*text);
  return number ? std::to_string(*number) : std::string(*text);
}

JsonRpcError read_error(const Json& error) {
  const Json* data = error.find("data");
  return {error["code"].integer().value_or(JsonRpcError::kFailed),
          std::string(error["message"].text().value_or("Unknown JSON-RPC error")),
          data ? std::optional(*data) : std::nullopt};
}

}  // namespace

JsonRpcOutcome json_rpc_outcome(const std::function<Json()>& answer) {
  try {
    return answer();
  } catch (const JsonRpcError& error) {
    // Has to be caught before std::exception, which would replace its code with kInternal and drop
    // its data.
    return error;
  } catch (const std::exception& error) {
    return JsonRpcError(JsonRpcError::kInternal, error.what());
  }
}

std::optional<JsonRpcResponse> read_json_rpc_response(const Json& message) {
  auto id = response_id(message["id"]);
  if (!id) return std::nullopt;
  if (const Json& error = message["error"]; !error.is_null()) {
    return JsonRpcResponse{*std::move(id), read_error(error)};
  }
  // A "result" that is null still counts as one; only a missing member makes this no response.
  const Json* result = message.find("result");
  if (!result) return std::nullopt;
  return JsonRpcResponse{*std::move(id), *result};
}

Json json_rpc_response(const Json& id, const JsonRpcOutcome& outcome) {
  Json response = {{"id", id}, {"jsonrpc", "2.0"}};
  if (const auto* error = std::get_if<JsonRpcError>(&outcome)) {
    response.set("error", {{"code", error->code}, {"message", error->what()}});
    if (error->data && !error->data->is_null()) response.member("error").set("data", *error->data);
  } else {
    response.set("result", std::get<Json>(outcome));
  }
  return response;
}

Json json_rpc_request(std::optional<Json> id, std::string_view method, std::optional<Json> params) {
  Json request = {{"jsonrpc", "2.0"}, {"method", method}};
  if (id) request.set("id", *std::move(id));
  if (params) request.set("params", *std::move(params));
  return request;
}

Json id_before(std::string_view line, std::size_t end) {
  if (end == line.npos) return nullptr;
  std::string_view head = trim(line.substr(0, end));
  // With `end` at the quote that opens "params", `{"id":7,"params":...` leaves `{"id":7,`. Without
  // the comma and with a brace added it parses as `{"id":7}`. A head cut inside a nested object
  // stays unbalanced, which gives null.
  if (head.ends_with(',')) head.remove_suffix(1);
  try {
    return parse_json(std::string(head) + "}")["id"];
  } catch (const JsonError&) {
    return nullptr;
  }
}

}  // namespace brask
