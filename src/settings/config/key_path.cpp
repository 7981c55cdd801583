#include "settings/config/key_path.h"

#include "base/text/trim.h"

namespace brask {

std::vector<std::string> parse_key_path(std::string_view path) {
  std::string_view rest = trim(path);
  if (rest.empty()) throw Failure("Config path must not be empty");
  std::vector<std::string> names;
  for (;;) {
    const std::size_t end = rest.find('.');
    names.emplace_back(rest.substr(0, end));
    if (names.back().empty()) throw Failure("Invalid config path: '" + std::string(path) + "'");
    if (end == std::string_view::npos) return names;
    rest.remove_prefix(end + 1);
  }
}

const Json* find_at_path(const Json& document, std::string_view path) {
  std::string_view rest = trim(path);
  if (rest.empty()) return nullptr;
  const Json* at = &document;
  for (;;) {
    const std::size_t end = rest.find('.');
    const std::string_view name = rest.substr(0, end);
    at = name.empty() ? nullptr : at->find(name);
    if (!at || end == std::string_view::npos) return at;
    rest.remove_prefix(end + 1);
  }
}

void set_at_path(Json& document, std::string_view path, Json value) {
  Json* at = &document;
  for (const auto& name : parse_key_path(path)) {
    if (at->array()) {
      throw Failure("Config path '" + std::string(trim(path)) +
                    "' leads through a list; write the whole list instead");
    }
    if (!at->object()) *at = JsonObject();
    at = &at->member(name);
  }
  *at = std::move(value);
}

bool remove_at_path(Json& document, std::string_view path) {
  const auto names = parse_key_path(path);
  Json* at = &document;
  for (std::size_t i = 0; i + 1 < names.size(); ++i) {
    JsonObject* members = at->object();
    at = members ? members->find(names[i]) : nullptr;
    if (!at) return false;
  }
  return at->object() && at->object()->erase(names.back());
}

}  // namespace brask
