// The messages of JSON-RPC 2.0, as other programs write them: whoever isn't quite right is
// still understood.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/json/json.h"

namespace brask {

// Why a request got no result: the other side's own words and code.
class JsonRpcError : public Failure {
 public:
  static constexpr std::int64_t kNoJson = -32700;
  static constexpr std::int64_t kInvalidParams = -32602;
  static constexpr std::int64_t kNoSuchMethod = -32601;
  static constexpr std::int64_t kInternal = -32603;
  static constexpr std::int64_t kFailed = -32000;

  JsonRpcError(std::int64_t code, const std::string& message, std::optional<Json> data = {})
      : Failure(message), code(code), data(std::move(data)) {}

  std::int64_t code;
  std::optional<Json> data;
};

using JsonRpcOutcome = std::variant<Json, JsonRpcError>;

// What becomes of a request: the result of `answer`, or what it throws.
JsonRpcOutcome json_rpc_outcome(const std::function<Json()>& answer);

struct JsonRpcResponse {
  std::string id;  // a number is the same as its text
  JsonRpcOutcome outcome;
};

// Nothing when the message is no response. Having no "jsonrpc" doesn't matter, and an error
// counts before a result.
std::optional<JsonRpcResponse> read_json_rpc_response(const Json& message);

// Answers the request with that id, which goes back exactly as it came.
Json json_rpc_response(const Json& id, const JsonRpcOutcome& outcome);

// The id of a message that can't be read as a whole: most programs write it before the largest
// part, which begins at `end`. Null when nobody can tell, or when there is no such part (npos).
Json id_before(std::string_view line, std::size_t end);

// Without an id it is a notification.
Json json_rpc_request(std::optional<Json> id, std::string_view method, std::optional<Json> params);

}  // namespace brask
