#include "settings/config/redaction.h"

#include <algorithm>
#include <array>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"

namespace brask {

namespace {

Json redact(const Json& value) {
  if (const JsonArray* items = value.array()) {
    JsonArray redacted;
    for (const Json& item : *items) redacted.push_back(redact(item));
    return redacted;
  }
  if (const JsonObject* members = value.object()) {
    JsonObject redacted;
    for (const auto& [name, member] : *members) {
      redacted.set(name, is_sensitive_config_key(name) ? Json(kRedacted) : redact(member));
    }
    return redacted;
  }
  return value;
}

}  // namespace

bool is_sensitive_config_key(std::string_view key) {
  const std::string name = to_lower(key);
  constexpr std::array<std::string_view, 7> kHarmless = {
      "hotkey", "hotkeys", "keyword", "keywords", "keyboard", "keybinding", "keybindings"};
  if (std::ranges::find(kHarmless, name) != kHarmless.end()) return false;
  if (contains_any(name, {"secret", "token", "password", "passphrase", "credential",
                          "authorization", "bearer", "cookie", "api_key", "apikey", "webhook"})) {
    return true;
  }
  return contains_any(name, {"key"}) &&
         !contains_any(name, {"keyboard", "hotkey", "keyword", "keybinding"});
}

Json redact_config_value(std::string_view path, const Json& value) {
  while (!path.empty()) {
    const std::string_view name = path.substr(0, path.find('.'));
    if (is_sensitive_config_key(name)) return kRedacted;
    path.remove_prefix(std::min(path.size(), name.size() + 1));
  }
  return redact(value);
}

std::optional<std::string> find_redacted_overwrite(const Json& existing, const Json& incoming,
                                                   const std::string& path) {
  if (incoming.text() == kRedacted) {
    const auto secret = existing.text();
    if (secret && !secret->empty() && *secret != kRedacted) return path;
  }
  if (const JsonArray* items = incoming.array()) {
    const JsonArray* known = existing.array();
    for (std::size_t at = 0; at < items->size(); ++at) {
      const Json before = known && at < known->size() ? (*known)[at] : Json();
      const std::string place = path + "[" + std::to_string(at) + "]";
      if (auto found = find_redacted_overwrite(before, (*items)[at], place)) return found;
    }
  }
  if (const JsonObject* members = incoming.object()) {
    for (const auto& [name, member] : *members) {
      const std::string place = (path.empty() ? "" : path + ".") + std::string(name);
      if (auto found = find_redacted_overwrite(existing[name], member, place)) return found;
    }
  }
  return std::nullopt;
}

}  // namespace brask
