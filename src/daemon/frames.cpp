/*
 * Builds each outgoing line as text around append_json, which adds the variable parts. A Reply
 * holding an RpcError becomes an error object with code and message, one holding Json becomes the
 * result, and an event goes out as a host/event call without an id.
 */
#include "daemon/frames.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<RpcRequestFrame>;

std::string response_line(std::string_view id, const Reply& reply) {
  std::string line = R"({"jsonrpc":"2.0","id":)";
  append_json(line, id);
  if (const auto* error = std::get_if<RpcError>(&reply)) {
    line += R"(,"error":{"code":)" + std::to_string(error->code) + R"(,"message":)";
    append_json(line, error->message);
    line += "}}\n";
  } else {
    line += R"(,"result":)";
    append_json(line, std::get<Json>(reply));
    line += "}\n";
  }
  return line;
}

std::string event_line(std::string_view name, const Json& payload) {
  std::string line = R"({"jsonrpc":"2.0","method":"host/event","params":{"event":)";
  append_json(line, name);
  line += R"(,"payload":)";
  append_json(line, payload);
  line += "}}\n";
  return line;
}

}  // namespace brask
