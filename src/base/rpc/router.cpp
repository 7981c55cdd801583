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
  if (const auto place = spoilt_place(params)) {
    return RpcError{RpcError::kFailed, fill_in("'{}' has a zero character in it", *place)};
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
