#include "base/rpc/router.h"

#include <stdexcept>
#include <utility>

namespace brask {

void Router::add(std::string name, Handler handler) {
  const auto [at, added] = handlers_.try_emplace(std::move(name), std::move(handler));
  if (!added) throw std::logic_error("Two commands are named '" + at->first + "'");
}

void Router::wrap(std::string_view name, Wrapper wrapper) {
  const auto found = handlers_.find(name);
  if (found == handlers_.end()) {
    throw std::logic_error("There is no command '" + std::string(name) + "' to wrap");
  }
  found->second = [wrapped = std::move(found->second), wrapper = std::move(wrapper)](Call& call) {
    return wrapper(call, wrapped);
  };
}

Reply Router::dispatch(std::string_view name, Json params, const EventBus& events) const {
  const auto found = handlers_.find(name);
  if (found == handlers_.end()) {
    return RpcError{RpcError::kNoSuchCommand, "Unknown daemon command '" + std::string(name) + "'"};
  }
  try {
    Call call(std::move(params), events);
    return found->second(call);
  } catch (const std::exception& error) {
    return RpcError{RpcError::kFailed, error.what()};
  }
}

std::vector<std::string> Router::names() const {
  std::vector<std::string> names;
  names.reserve(handlers_.size());
  for (const auto& [name, handler] : handlers_) names.push_back(name);
  return names;
}

}  // namespace brask
