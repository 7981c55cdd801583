// The lines that the daemon and the desktop shell exchange: JSON-RPC 2.0, one
// object a line.
#pragma once

#include <string>
#include <string_view>

#include "base/json/record.h"
#include "base/rpc/event_bus.h"
#include "base/rpc/router.h"

namespace brask {

inline constexpr int kProtocolVersion = 1;

// Codes of the line server's own refusals, beside those of RpcError.
inline constexpr int kUnreadableFrame = -32700;
inline constexpr int kUnsupportedVersion = -32600;
inline constexpr int kBusy = -32001;
inline constexpr int kFrameTooLong = -32002;

// What the shell asks. An id is always a text.
struct RpcRequestFrame {
  std::string jsonrpc;
  std::string id;
  std::string method;
  Json params;

  static void fields(auto& f, auto& frame) {
    f("jsonrpc", frame.jsonrpc, required);
    f("id", frame.id, required);
    f("method", frame.method, required);
    f("params", frame.params);
  }
};

// Each gives one whole line with its line feed.
std::string response_line(std::string_view id, const Reply& reply);
std::string event_line(std::string_view name, const Json& payload);

}  // namespace brask
