/*
 * Keeps handlers by name and turns each request into a reply. A request's parameters first decide
 * how it is taken, which gives it a turn or none; dispatch() then waits for that turn and runs the
 * handler. Lining up has to happen in the order of arrival, while dispatching may happen on many
 * threads.
 */
#include "base/rpc/router.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "base/rpc/named_places.h"
#include "base/text/fill_in.h"

namespace brask {

void Router::add(std::string name, const Taking& taking, Handler handler) {
  const auto [at, added] = commands_.try_emplace(std::move(name), taking, std::move(handler));
  if (!added) throw std::logic_error("Two commands are named '" + at->first + "'");
}

void Router::wrap(std::string_view name, Wrapper wrapper) {
  const auto found = commands_.find(name);
  if (found == commands_.end()) {
    throw std::logic_error("There is no command '" + std::string(name) + "' to wrap");
  }
  Handler& handler = found->second.handler;
  // The old handler moves into the closure before the new one takes its place, so wrapping twice
  // nests: the last wrapper runs first.
  handler = [wrapped = std::move(handler), wrapper = std::move(wrapper)](Call& call) {
    return wrapper(call, wrapped);
  };
}

Taking Router::taking_of(std::string_view name, const Json& params) const {
  const auto found = commands_.find(name);
  if (found == commands_.end()) return {};
  Taking taking = found->second.taking;
  if (taking.goes_to_worker &&
      taking.goes_to_worker(request_in(params)["method"].text().value_or(""))) {
    taking.place = Taking::Place::for_worker;
  }
  if (taking.operations.front().empty()) return taking;
  const std::string_view operation = request_in(params)["op"].text().value_or("");
  const auto& all = taking.operations;
  // Unused places in the array are empty texts, so a missing "op" would match one of them. A match
  // returns a fresh Taking, which drops order and subject, so the request gets no turn.
  if (!operation.empty() && std::ranges::find(all, operation) != all.end()) return for_spark();
  taking.place = Taking::Place::usual;
  return taking;
}

Router::Turn Router::line_up(std::string_view name, const Json& params) const {
  return order_.line_up(taking_of(name, params), params);
}

Reply Router::dispatch(std::string_view name, Json params, const EventBus& events,
                       Turn turn) const {
  const auto found = commands_.find(name);
  if (found == commands_.end()) {
    return RpcError{RpcError::kNoSuchCommand, "Unknown daemon command '" + std::string(name) + "'"};
  }
  if (const auto place = spoilt_place(params)) {
    return RpcError{RpcError::kFailed, fill_in("'{}' has a zero character in it", *place)};
  }
  try {
    // Inside the try, so that a refused turn becomes a reply too. The turn is held until the
    // handler has returned.
    if (turn) turn->begin();
    Call call(std::move(params), events);
    return found->second.handler(call);
  } catch (const std::exception& error) {
    return RpcError{RpcError::kFailed, error.what()};
  }
}

std::vector<std::string> Router::names() const {
  std::vector<std::string> names;
  names.reserve(commands_.size());
  for (const auto& [name, command] : commands_) names.push_back(name);
  return names;
}

}  // namespace brask
