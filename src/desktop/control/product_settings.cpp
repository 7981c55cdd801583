/*
 * Answers one command, product_control_invoke, whose "action" parameter picks between listing,
 * reading, changing and presenting settings. Listing, reading and changing share a fixed catalogue
 * that ties a capability and an option to a path in the configuration: reading looks that path up
 * in the store, and changing writes to it. Opening and executing go to the control surface
 * instead. A counter starts at 1 when the command is added and rises with each change made through
 * it, so that callers can see that something has moved.
 */
#include <algorithm>
#include <atomic>
#include <memory>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/elements.h"
#include "base/json/required_text.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/sanitize_identifier.h"
#include "desktop/commands.h"
#include "desktop/control/control_surface.h"
#include "settings/config/config_store.h"
#include "settings/config/key_path.h"

namespace brask {

namespace {

constexpr std::string_view kLoggingLevel = "logging.level";

// A null `usual` leaves defaultValue out altogether, which get takes to mean that there is nothing
// to fall back on.
Json option(const char* id, const char* type, std::string_view path, const Json& usual = {}) {
  Json option = {{"optionId", id}, {"type", type}, {"configPath", path}};
  if (!usual.is_null()) option.set("defaultValue", usual);
  return option;
}

Json capability(const char* id, const char* title, JsonArray options) {
  return {{"capabilityId", id},
          {"title", title},
          {"options", std::move(options)},
          {"operations", JsonArray()}};
}

// Built on the first call and kept from then on. options_of hands out spans into it and
// catalog_digest is computed once, so its contents must stay constant.
const JsonArray& catalog() {
  static const JsonArray all = {
      capability("setting.application.general", "Application General Settings",
                 {option("prevent-sleep", "boolean", "app.prevent_sleep", false),
                  option("launch-at-login", "boolean", "system.launch_at_login", false),
                  option("language", "string", "app.language")}),
      capability("setting.appearance.theme", "Appearance & Theme",
                 {option("theme", "string", "appearance.theme")}),
      capability("setting.logging", "Logging", {option("level", "string", kLoggingLevel)})};
  return all;
}

// For callers who keep the catalogue: another text, another digest.
const std::string& catalog_digest() {
  static const std::string digest = to_hex(sha256(write_json(catalog())));
  return digest;
}

// An unknown capability gives an empty span, not a failure: get then answers with no values, and
// change_in treats the option as one outside the catalogue.
std::span<const Json> options_of(std::string_view capability) {
  for (const Json& each : catalog()) {
    if (each["capabilityId"].text() == capability) return elements(each["options"]);
  }
  return {};
}

std::string capability_in(const Json& params) {
  return required_text(params, {"capabilityId", "capability_id"});
}

Json list(const Json& params) {
  const std::string query = to_lower(first_text(params, {"query"}).value_or(""));
  const std::uint64_t cursor = first_natural(params, {"cursor"}).value_or(0);
  const std::uint64_t limit = first_natural(params, {"limit"}).value_or(50);
  std::uint64_t total = 0;
  JsonArray items;
  for (const Json& each : catalog()) {
    // The query is sought in the entry's whole JSON text, so it matches ids, titles and paths, but
    // also member names such as "options".
    if (to_lower(write_json(each)).find(query) == std::string::npos) continue;
    // The total is raised before the page is looked at, so it counts matches outside the page too.
    // With three matches, cursor 1 and limit 1, the first is skipped, the second taken and the
    // third just counted.
    if (total++ >= cursor && items.size() < limit) items.push_back(each);
  }
  // In that example next is 2, below the total of 3, so there is more to fetch. From cursor 2 it
  // would be 3, and nextCursor null.
  const std::uint64_t next = cursor + items.size();
  return {{"items", items},
          {"catalogDigest", catalog_digest()},
          {"cursor", cursor},
          {"nextCursor", next < total ? Json(next) : Json()},
          {"totalCount", total}};
}

Json get(const Json& params, const ConfigStore& config, std::uint64_t revision) {
  // Held through the loop, because find_at_path returns pointers into this document.
  const auto document = config.document();
  JsonObject values;
  for (const Json& option : options_of(capability_in(params))) {
    const Json* value = find_at_path(*document, *option["configPath"].text());
    if (!value) value = option.find("defaultValue");
    // With neither a stored value nor a default, the option is left out rather than shown as null.
    if (value) values.set(*option["optionId"].text(), *value);
  }
  return {{"catalogDigest", catalog_digest()},
          {"revision", revision},
          {"currentOptionValues", values},
          {"controlAvailability",
           {{"status", "available"}, {"adapter", "daemon"}, {"readBack", true}}}};
}

struct Change {
  std::string capability;
  std::string option;
  std::string path;
  Json value;
};

Change change_in(const Json& params) {
  Change change{.capability = capability_in(params),
                .option = required_text(params, {"optionId", "option_id"})};
  // A pointer, so that a value of false still counts as given.
  const Json* const value = params.find("value");
  if (!value) throw Failure("Missing 'value' parameter");
  change.value = *value;
  const auto options = options_of(change.capability);
  const auto known = std::ranges::find_if(
      options, [&](const Json& it) { return it["optionId"].text() == change.option; });
  if (known == options.end()) {
    // An option outside the catalogue is stored too, under a prefix of its own. Cleaning the names
    // keeps a dot in them from adding a level: "my.cap" and "opt x" give
    // product_control.my_cap.opt_x.
    change.path = "product_control." + sanitize_identifier(change.capability) + "." +
                  sanitize_identifier(change.option);
    return change;
  }
  change.path = *(*known)["configPath"].text();
  // boolean() gives an optional, so false passes here while the text "yes" is refused.
  if ((*known)["type"].text() == "boolean" && !change.value.boolean()) {
    throw Failure("Option '" + change.option + "' requires a boolean value");
  }
  return change;
}

}  // namespace

// The handlers hold `config` and `surface` by reference, so both must outlive the command in
// `router`.
void add_product_control_command(Router& router, ConfigStore& config, ControlSurface& surface) {
  // Shared, because the handlers capture it by value and still have to see the same counter.
  const auto revision = std::make_shared<std::atomic<std::uint64_t>>(1);
  const auto configure = [=, &config](const Json& params, const EventBus& events) {
    const Change change = change_in(params);
    // Comes before the counter is raised: if the write throws, the revision stays as it was.
    config.set(change.path, change.value, events);
    // What the log follows stands elsewhere, as people and older versions have it.
    if (change.path == kLoggingLevel && log_level_named(change.value.text().value_or(""))) {
      config.set("app.logging.level", change.value, events);
    }
    return Json{{"catalogDigest", catalog_digest()},
                {"capabilityId", change.capability},
                {"optionId", change.option},
                {"revision", ++*revision},
                {"effectiveValue", change.value},
                {"changedPaths", JsonArray{change.path}},
                {"readBack", true}};
  };
  router.add("product_control_invoke", [=, &config, &surface](Call& call) {
    const Json& params = call.params();
    const std::string action = required_text(params, {"action"});
    if (action == "list" || action == "search") return list(params);
    // The revision is read before get takes the document, so the values may be newer than the
    // revision beside them, but not older.
    if (action == "get") return get(params, config, *revision);
    if (action == "configure") return configure(params, call.events());
    if (action == "open" || action == "execute") {
      // The capability has to be named, but isn't looked up in the catalogue.
      return surface.present({{"action", action},
                              {"capabilityId", capability_in(params)},
                              {"operationId", first_text(params, {"operationId", "operation_id"})},
                              {"itemId", first_text(params, {"itemId", "item_id"})},
                              {"arguments", params["arguments"]}},
                             call.events());
    }
    throw Failure("Unsupported product_control_invoke action: '" + action + "'");
  });
}

}  // namespace brask
