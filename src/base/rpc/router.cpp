#include "base/rpc/router.h"

#include <algorithm>
#include <array>
#include <optional>
#include <stdexcept>
#include <utility>

#include "base/text/ascii.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// Whether a parameter names a place, or something that files are named after.
bool names_place(std::string_view parameter) {
  constexpr std::array<std::string_view, 16> kEnds = {
      "path", "paths", "dir",    "directory", "directories", "cwd",    "root",        "roots",
      "file", "files", "folder", "source",    "sources",     "target", "destination", "name"};
  const std::string lower = to_lower(parameter);
  return std::ranges::any_of(kEnds, [&](std::string_view end) { return lower.ends_with(end); });
}

// The parameter that names a place with a zero character in it. For the system a path ends there,
// while our texts go on, so something else would be walked through, written or deleted than what
// was looked at. Records that are stored whole may have such texts deep inside.
std::optional<std::string_view> spoilt_place(const Json& params, int levels = 3) {
  const auto is_spoilt = [](const Json& value) {
    return value.text() && value.text()->find('\0') != std::string_view::npos;
  };
  const JsonObject* const members = params.object();
  if (!members || levels == 0) return std::nullopt;
  for (const auto& [name, value] : *members) {
    if (const JsonArray* const list = value.array()) {
      if (names_place(name) && std::ranges::any_of(*list, is_spoilt)) return name;
    } else if (value.object()) {
      if (const auto inner = spoilt_place(value, levels - 1)) return inner;
    } else if (is_spoilt(value) && names_place(name)) {
      return name;
    }
  }
  return std::nullopt;
}

}  // namespace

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
