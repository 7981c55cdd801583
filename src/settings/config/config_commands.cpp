/*
 * Connects the commands for settings to the ConfigStore. The reading commands take a document from
 * the store and look up paths in it; the changing ones pass the caller's events on to the store
 * and are registered with kSavesSettings. What is wrong with the parameters ends in a Failure
 * before the store is asked to change anything.
 */
#include "base/text/trim.h"
#include "settings/commands.h"
#include "settings/config/config_store.h"
#include "settings/config/key_path.h"

namespace brask {

namespace {

const Json& value_at(const Json& document, std::string_view path) {
  const Json* value = find_at_path(document, path);
  if (!value) throw Failure("Config path not found: '" + std::string(path) + "'");
  return *value;
}

Json get_config(Call& call, const ConfigStore& store) {
  // Held until the end of the call, because value_at gives a reference into this document and the
  // result is copied from there.
  const auto document = store.document();
  const auto path = call.value("path").text();
  return path && !is_blank(*path) ? value_at(*document, trim(*path)) : *document;
}

Json get_configs(Call& call, const ConfigStore& store) {
  const JsonArray* paths = call.value("paths").array();
  if (!paths) throw Failure("Missing 'paths' array parameter");
  for (const Json& path : *paths) {
    if (!path.text()) throw Failure("All entries in 'paths' must be strings");
  }
  // Fetched once, after all paths have been checked, so that the values come from one document. A
  // single unknown path fails the whole call.
  const auto document = store.document();
  JsonObject values;
  for (const Json& path : *paths) {
    const auto name = trim(*path.text());
    // The key is the trimmed path, so " app.language" and "app.language" share one entry in the
    // answer.
    values.set(name, value_at(*document, name));
  }
  return values;
}

Json set_config(Call& call, ConfigStore& store) {
  const std::string path = call.text("path");
  const Json* value = call.params().find("value");
  // Tests whether the parameter is there, not what it holds.
  if (!value) throw Failure("Missing 'value' parameter");
  store.set(path, *value, call.events());
  return "Configuration updated successfully";
}

Json reset_config(Call& call, ConfigStore& store) {
  const Json& path = call.value("path");
  // Only a missing or null path means a full reset. Blank text is refused below, so an empty input
  // field can't wipe all settings.
  if (path.is_null()) {
    store.reset(call.events());
  } else if (path.text() && !is_blank(*path.text())) {
    store.remove(*path.text(), call.events());
  } else {
    throw Failure("Expected a non-empty config path or no path for a full reset");
  }
  return "Configuration reset";
}

}  // namespace

constexpr Taking kSavesSettings = saves("settings");

// The handlers hold the store by reference, so it has to outlive the router.
void add_config_commands(Router& router, ConfigStore& store) {
  router.add("get_config", [&](Call& call) { return get_config(call, store); });
  router.add("get_configs", [&](Call& call) { return get_configs(call, store); });
  router.add("set_config", kSavesSettings, [&](Call& call) { return set_config(call, store); });
  router.add("get_all_config", [&](Call&) { return *store.document(); });
  router.add("reset_config", kSavesSettings, [&](Call& call) { return reset_config(call, store); });
  // Does the same full reset as "reset_config" without a path, but tells the caller where the
  // backup lies.
  router.add("reset_config_with_backup", kSavesSettings, [&](Call& call) {
    return Json{{"backupPath", store.reset(call.events()).string()}};
  });
  router.add("reload_config", kSavesSettings, [&](Call&) {
    store.reload();
    return Json();
  });
}

}  // namespace brask
