// Router: the table of commands, by name.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/json.h"
#include "base/rpc/call.h"

namespace brask {

// Why a call got no result.
struct RpcError {
  static constexpr int kNoSuchCommand = -32601;
  static constexpr int kFailed = -32000;

  int code;
  std::string message;
};
using Reply = std::variant<Json, RpcError>;

// A handler runs on a thread of its own, answers with its result and fails by
// throwing; the text goes to the caller as it is. Many run at once.
using Handler = std::function<Json(Call&)>;

// Filled while the daemon starts, only read afterwards.
class Router {
 public:
  Router() = default;
  Router(const Router&) = delete;
  Router& operator=(const Router&) = delete;

  // Throws when the name is taken.
  void add(std::string name, Handler handler);

  // Puts a handler in front of the one that has the name already, which it gets
  // to call or not. Throws when there is none.
  using Wrapper = std::function<Json(Call&, const Handler& wrapped)>;
  void wrap(std::string_view name, Wrapper wrapper);

  // Runs a command here and now. Every outcome is a reply; only Cancelled passes. No handler gets
  // to see a path with a zero character in it.
  Reply dispatch(std::string_view name, Json params, const EventBus& events) const;

  // Every name, in byte order.
  std::vector<std::string> names() const;

 private:
  std::map<std::string, Handler, std::less<>> handlers_;
};

}  // namespace brask
