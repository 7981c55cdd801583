/*
 * Masks secrets in settings by the names of their members, and puts them back when masked settings
 * return. Both redaction and restoring build new values and leave their arguments as they were.
 * Restoring works only within list entries matched by id; find_redacted_overwrite compares two
 * values and reports the first place where a mask would still replace a real secret.
 */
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
      // A sensitive name masks the whole member, even an object or a list, without looking inside.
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
  // These words count before the exceptions below, so "hotkey_token" is a secret although it
  // contains "hotkey".
  if (contains_any(name, {"secret", "token", "password", "passphrase", "credential",
                          "authorization", "bearer", "cookie", "api_key", "apikey", "webhook"})) {
    return true;
  }
  // "signingKey" becomes "signingkey" and is a secret; "keyboard_layout" has "key" too but is
  // excepted.
  return contains_any(name, {"key"}) &&
         !contains_any(name, {"keyboard", "hotkey", "keyword", "keybinding"});
}

Json redact_config_value(std::string_view path, const Json& value) {
  // A sensitive name at any step masks the value: "ai.api_key.value" loses "ai." first, then
  // "api_key" matches. The last name has no dot behind it, so the min keeps remove_prefix within
  // the path.
  while (!path.empty()) {
    const std::string_view name = path.substr(0, path.find('.'));
    if (is_sensitive_config_key(name)) return kRedacted;
    path.remove_prefix(std::min(path.size(), name.size() + 1));
  }
  return redact(value);
}

namespace {

// The same for one entry.
Json unmasked(const Json& stored, const Json& incoming) {
  // With nothing stored the mask stays as it came.
  if (incoming.text() == kRedacted && !stored.is_null()) return stored;
  const JsonObject* const members = incoming.object();
  // Lists inside a matched entry go back to with_stored_secrets, which matches their entries by id
  // in turn.
  if (!members || !stored.object()) return with_stored_secrets(stored, incoming);
  JsonObject whole;
  // Only incoming members are copied, so one that was removed isn't revived from the stored entry.
  for (const auto& [name, member] : *members) whole.set(name, unmasked(stored[name], member));
  return whole;
}

}  // namespace

Json with_stored_secrets(const Json& stored, const Json& incoming) {
  // A mask in an object outside a matched list entry is not replaced; this only descends in search
  // of lists.
  if (const JsonObject* const members = incoming.object()) {
    JsonObject whole;
    for (const auto& [name, member] : *members) {
      whole.set(name, with_stored_secrets(stored[name], member));
    }
    return whole;
  }
  const JsonArray* const items = incoming.array();
  const JsonArray* const known = stored.array();
  if (!items || !known) return incoming;
  JsonArray whole;
  for (const Json& item : *items) {
    // Position doesn't matter, and the first stored entry with the id wins. An item without a text
    // id matches nothing and is kept as sent.
    const auto same = std::ranges::find_if(
        *known, [&](const Json& other) { return item["id"].text() && other["id"] == item["id"]; });
    whole.push_back(same == known->end() ? item : unmasked(*same, item));
  }
  return whole;
}

std::optional<std::string> find_redacted_overwrite(const Json& existing, const Json& incoming,
                                                   const std::string& path) {
  if (incoming.text() == kRedacted) {
    const auto secret = existing.text();
    // An empty text or a stored mask is no secret that could be lost.
    if (secret && !secret->empty() && *secret != kRedacted) return path;
  }
  if (const JsonArray* items = incoming.array()) {
    const JsonArray* known = existing.array();
    for (std::size_t at = 0; at < items->size(); ++at) {
      // Entries are paired by position here, not by id; one beyond the stored list is compared
      // with null.
      const Json before = known && at < known->size() ? (*known)[at] : Json();
      const std::string place = path + "[" + std::to_string(at) + "]";
      if (auto found = find_redacted_overwrite(before, (*items)[at], place)) return found;
    }
  }
  if (const JsonObject* members = incoming.object()) {
    for (const auto& [name, member] : *members) {
      // No dot before the first name: the place grows from "ai" to "ai.models", "ai.models[1]" and
      // "ai.models[1].api_key".
      const std::string place = (path.empty() ? "" : path + ".") + std::string(name);
      if (auto found = find_redacted_overwrite(existing[name], member, place)) return found;
    }
  }
  return std::nullopt;
}

}  // namespace brask
