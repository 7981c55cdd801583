/*
 * Registers the commands that gather material for looking into a fault: one exports a bundle, one
 * appends chat entries to a log, and one tells when the daemon started. A bundle begins as the
 * object that `state` returns, gains the time, the machine and a masked copy of the configuration,
 * and is written to a file whose path is the answer. Masking goes in steps that build on each
 * other: redaction of settings, removal of the proxy's login, then a search of the remaining texts
 * for secrets.
 */
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <functional>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/json/elements.h"
#include "base/text/address_logins.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "base/time/wall_clock.h"
#include "desktop/commands.h"
#include "models/channels/settings_secrets.h"
#include "models/providers/mask_secrets.h"
#include "settings/config/config_store.h"
#include "settings/config/redaction.h"
#include "settings/host_platform.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Keeps the names, so that a reader can still see which variables are set.
Json hidden(const JsonObject& variables) {
  JsonObject masked;
  for (const auto& variable : variables) masked.set(variable.name, kRedacted);
  return masked;
}

// Builds a masked copy from the leaves up. Numbers, booleans and null come back unchanged, since
// only texts are searched.
Json with_masks(const Json& value, const std::vector<std::string>& secrets) {
  if (const auto text = value.text()) return mask_secrets(*text, secrets, false);
  if (const JsonArray* items = value.array()) {
    JsonArray masked;
    for (const Json& item : *items) masked.push_back(with_masks(item, secrets));
    return masked;
  }
  if (const JsonObject* members = value.object()) {
    JsonObject masked;
    for (const auto& [name, member] : *members) {
      // What a variable is called doesn't say whether it's a secret.
      const JsonObject* const variables =
          std::string_view(name) == "env" ? member.object() : nullptr;
      // An "env" that isn't an object has no variables to hide and is masked like other members.
      masked.set(name, variables ? hidden(*variables) : with_masks(member, secrets));
    }
    return masked;
  }
  return value;
}

// People send this to others. So it has no secrets either that are only a part of a setting, such
// as the login of a proxy.
Json settings_for_others(const Json& document) {
  Json settings = redact_config_value("", document);
  if (const auto proxy = settings["ai"]["proxy"]["url"].text()) {
    settings.member("ai").member("proxy").set("url", without_login(std::string(*proxy)));
  }
  auto secrets = secrets_in({settings});
  // The settings are already redacted, so the placeholder itself can turn up among the secrets
  // found. Left in, it would be masked in its turn wherever it stands.
  std::erase(secrets, kRedacted);
  return with_masks(settings, secrets);
}

Json export_bundle(const fs::path& directory, const ConfigStore& config, JsonObject bundle) {
  // Set on top of what `state` gave, so these members win over any of the same name.
  bundle.set("generatedAt", rfc3339_now());
  bundle.set("platform", kHostMachine.system);
  bundle.set("arch", kHostMachine.processor);
  bundle.set("configSnapshot", settings_for_others(*config.document()));
  // The process id keeps two daemons that export in the same second from writing to the same file.
  const fs::path path = directory / "diagnostics" /
                        ("brask-diagnostics-" + std::to_string(unix_seconds()) + "-" +
                         std::to_string(::getpid()) + ".json");
  atomic_write_json(path, bundle, {.mode = kOwnerOnly});
  return {{"bundlePath", to_utf8(path.native())}};
}

// What the application notes of its chats, a line for each entry.
Json append_entries(const fs::path& directory, const Json& entries) {
  if (!entries.array()) throw Failure("Missing 'entries' array parameter");
  std::error_code error;
  fs::create_directories(directory / "logs", error);
  if (error) throw Failure("Failed to create logs directory: " + os_error(error));
  const fs::path path = directory / "logs" / "flow-chat-diagnostics.jsonl";
  // The latest are worth keeping: those in the file, and as many before them.
  constexpr std::uintmax_t kMostBytes = 8 << 20;
  // Looked at before writing, so one call can take the file past the 8 MiB. A log that doesn't
  // exist yet sets `error` and skips the move. The move replaces the older file, and if it fails,
  // the entries go on into the current one.
  if (const auto size = fs::file_size(path, error); !error && size > kMostBytes) {
    fs::rename(path, directory / "logs" / "flow-chat-diagnostics.old.jsonl", error);
  }
  // O_CREAT starts a new log after a move, and O_APPEND puts the writes at the end of whatever is
  // there.
  const Descriptor log(::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, kOwnerOnly));
  if (!log) throw Failure("Failed to open diagnostics log: " + os_error(errno));
  std::string lines;
  for (const Json& entry : elements(entries)) lines += write_json(entry) + "\n";
  or_os_error("Failed to write diagnostic entry", [&] { write_all(log.get(), lines); });
  // An empty array gives 0, though the log has been created by then.
  return entries.array()->size();
}

// When the daemon has started, and when somebody asked.
Json startup_trace(const std::string& id, Deadline start) {
  // Both times are counted from the moment the command was registered, so the first event is at 0.
  const auto event = [&](const char* phase, const char* step, std::int64_t at) {
    return Json{
        {"traceId", id},        {"phase", phase}, {"atMs", at},     {"sinceProcessStartMs", at},
        {"category", "daemon"}, {"step", step},   {"durationMs", 0}};
  };
  constexpr auto kCommand = "get_startup_native_trace";
  // Dividing one duration by another gives a plain count of whole milliseconds, with the rest cut
  // off.
  Json asked =
      event("snapshot_read", kCommand, (Clock::now() - start) / std::chrono::milliseconds(1));
  asked.set("command", kCommand);
  return {{"traceId", id},
          {"events", JsonArray{event("daemon_started", "infra_ext_init", 0), std::move(asked)}}};
}

}  // namespace

// `config` is held by reference and must outlive the router's commands; the directory and `state`
// are copied into them.
void add_diagnostics_commands(Router& router, const fs::path& directory, const ConfigStore& config,
                              std::function<JsonObject()> state) {
  router.add("export_diagnostics_bundle",
             [=, &config](Call&) { return export_bundle(directory, config, state()); });
  router.add("append_flow_chat_diagnostics",
             [=](Call& call) { return append_entries(directory, call.params()["entries"]); });
  // The id and the start are fixed here, once, so later calls give the same trace id and a growing
  // time.
  router.add("get_startup_native_trace", [id = "daemon-" + new_uuid(), start = Clock::now()](
                                             Call&) { return startup_trace(id, start); });
}

}  // namespace brask
