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
#include "base/rpc/request_order.h"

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
  // How long a save waits for an earlier one of the same.
  explicit Router(Duration patience = std::chrono::seconds(10)) : order_(patience) {}
  Router(const Router&) = delete;
  Router& operator=(const Router&) = delete;

  // Throws when the name is taken. A command that changes what others may have changed, or that
  // may take long for a Spark, says so by its `taking`.
  void add(std::string name, const Taking& taking, Handler handler);
  void add(std::string name, Handler handler) { add(std::move(name), {}, std::move(handler)); }

  // Puts a handler in front of the one that has the name already, which it gets
  // to call or not. Throws when there is none.
  using Wrapper = std::function<Json(Call&, const Handler& wrapped)>;
  void wrap(std::string_view name, Wrapper wrapper);

  // How a request is taken; as usual when there is no such command.
  Taking taking_of(std::string_view name, const Json& params) const;

  // The place of a request among those that change the same, for who reads one request after the
  // other and has each run by a task of its own.
  using Turn = std::unique_ptr<RequestOrder::Turn>;
  Turn line_up(std::string_view name, const Json& params) const;

  // Runs a command here and now, or when its turn has come. Every outcome is a reply; only
  // Cancelled passes. No handler gets to see a path with a zero character in it. A handler that
  // dispatches what changes the same as itself waits for itself.
  Reply dispatch(std::string_view name, Json params, const EventBus& events, Turn turn) const;
  Reply dispatch(std::string_view name, Json params, const EventBus& events) const {
    Turn turn = line_up(name, params);
    return dispatch(name, std::move(params), events, std::move(turn));
  }

  // Every name, in byte order.
  std::vector<std::string> names() const;

 private:
  struct Command {
    Taking taking;
    Handler handler;
  };
  std::map<std::string, Command, std::less<>> commands_;
  mutable RequestOrder order_;
};

}  // namespace brask
