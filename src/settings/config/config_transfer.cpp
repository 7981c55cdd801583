/*
 * Answers the commands that export and import all settings, validate them and report on the health
 * of their file. Export and import go through the ConfigStore, which does the checking, the backup
 * and the writing; the code here shapes the data and tells the user what an import has changed.
 * Validation and health share one report, which starts as valid and collects findings. Health
 * reads the file itself, while validation looks at the store's document. The commands hold a
 * reference to the store, so it has to outlive them.
 */
#include "settings/config/config_transfer.h"

#include <system_error>

#include "base/files/read_file.h"
#include "base/json/as_list.h"
#include "base/json/elements.h"
#include "base/log/log.h"
#include "base/text/byte_order_mark.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/time/rfc3339.h"
#include "settings/config/account_guard.h"
#include "settings/config/chosen_settings.h"
#include "settings/config/key_path.h"
#include "settings/config/load_config.h"
#include "settings/config/permission_config.h"

namespace brask {

namespace {

// What a look at a document finds, in two forms.
Json nothing_found() {
  // Valid until the first error is added; warnings leave it so.
  return {{"valid", true},
          {"errors", JsonArray()},
          {"warnings", JsonArray()},
          {"diagnostics", JsonArray()}};
}

// `list` is "errors" or "warnings".
void add(Json& report, std::string_view list, std::string_view path, std::string_view message,
         std::string_view code) {
  const bool is_error = list == "errors";
  Json finding = {{"path", path}, {"message", message}, {"code", code}};
  report.array(list)->push_back(finding);
  // The copy pushed above keeps its three members. Only the one for "diagnostics" also gets
  // severity and recoverability.
  finding.set("severity", is_error ? "error" : "warning");
  finding.set("recoverability", is_error ? "defaults_used" : "auto_fix");
  report.array("diagnostics")->push_back(std::move(finding));
  if (is_error) report.set("valid", false);
}

// What agents may do from now on without asking, and what runs by itself. Whoever takes over
// somebody's settings may not know.
JsonArray told_of_import(const Json& before, const Json& after) {
  JsonArray all;
  const ChosenSettings old(before), now(after);
  // No preset means the same as "ask", so choosing "ask" for the first time isn't told as a
  // change.
  const auto named = [](const ChosenSettings& chosen) {
    return "'" + (chosen.permission_preset.empty() ? "ask" : chosen.permission_preset) + "'";
  };
  if (named(old) != named(now)) {
    all.push_back(fill_in("What agents may do without asking has changed from {} to {}", named(old),
                          named(now)));
  }
  if (PermissionRules(before) != PermissionRules(after)) {
    all.push_back("The rules for what agents may do have changed");
  }
  // The return type has to be written out. Without it the lambda would return a copy, and
  // `servers` below would point into a temporary.
  const auto servers_of = [](const Json& document) -> const Json& {
    return document["mcp_servers"]["mcpServers"];
  };
  if (const JsonObject* const servers = servers_of(after).object()) {
    for (const auto& [id, server] : *servers) {
      const auto program = server["command"].text();
      // Skips servers without a command, such as those with just a URL, those switched off, and
      // those that are the same as before. A server that says nothing of "enabled" is told.
      if (!program || server["enabled"] == false || server == servers_of(before)[id]) continue;
      std::string line(*program);
      // "npx" with ["-y", "tickets"] becomes "npx -y tickets". An argument that isn't text leaves
      // only its blank.
      for (const Json& argument : elements(server["args"])) {
        line += " " + std::string(argument.text().value_or(""));
      }
      all.push_back(fill_in("The MCP server '{}' runs: {}", id, line));
    }
  }
  // If anything about the hooks differs, all of them are listed below, also those that were there
  // before.
  if (now.shell_hooks == old.shell_hooks || !now.shell_hooks.object()) return all;
  for (const auto& [moment, hooks] : *now.shell_hooks.object()) {
    for (const Json& hook : elements(hooks)) {
      // A hook is either the command itself or an object with a "command". Others are passed over.
      const auto command = hook.text() ? hook.text() : hook["command"].text();
      if (command) all.push_back(fill_in("A hook runs at '{}': {}", moment, *command));
    }
  }
  return all;
}

// What protects the user is named also where he has never chosen it. Else somebody else's choice
// would stay when he goes back to his own settings.
Json whole_config(const ConfigStore& store, const Json& mcp_servers) {
  // A copy, so that the changes below don't reach the store.
  Json config = *store.document();
  config.object()->erase(kSavedMcpServers);
  // The servers come from the caller, since they may stand outside this document. They replace
  // whatever it holds.
  config.set("mcp_servers", mcp_servers);
  for (const auto& [path, standard] : {std::pair<const char*, Json>("acp_clients", JsonObject()),
                                       {"tool_permissions.policy.preset", "ask"}}) {
    // Null counts as never chosen. A document without "tool_permissions" gets {"policy":
    // {"preset": "ask"}} there.
    const Json* const chosen = find_at_path(config, path);
    if (!chosen || chosen->is_null()) set_at_path(config, path, standard);
  }
  return config;
}

// Only a missing parameter fails the call. Whatever else goes wrong is told in the report, with
// "success" false and one text in "errors".
Json import_config(Call& call, ConfigStore& store) {
  const Json* data = call.params().find("configData");
  if (!data) data = call.params().find("config_data");
  if (!data) throw Failure("Missing 'configData' parameter");
  // An export has its settings under "config", next to version and date. Data without such an
  // object is taken as the settings themselves, for instance {"x.y": 2}.
  const Json& inner = (*data)["config"];
  const JsonObject* const values = inner.object() ? inner.object() : data->object();
  JsonObject report = {{"success", false},
                       {"importedKeys", JsonArray()},
                       {"errors", JsonArray()},
                       {"warnings", JsonArray()}};
  if (!values) {
    report.set("errors", JsonArray{"Imported configuration must be a JSON object"});
    return report;
  }
  report.set("backupPath", nullptr);
  try {
    // Has to be fetched before the import, as the warnings compare it with what the store holds
    // afterwards.
    const auto before = store.document();
    const ConfigStore::Import done =
        store.import(*values, inner.object() != nullptr, call.events());
    report.set("success", true);
    report.set("importedKeys", as_list(done.paths));
    report.set("warnings", told_of_import(*before, *store.document()));
    if (done.backup) report.set("backupPath", done.backup->string());
  } catch (const std::exception& refused) {
    report.set("errors", JsonArray{refused.what()});
  }
  return report;
}

// What is wrong with a settings document, for the application. Who can't read a part of it doesn't
// keep the others from using theirs.
Json validate_config_value(const ConfigStore& store, const Json& document) {
  Json report = nothing_found();
  if (!document.object()) {
    add(report, "errors", "", "Configuration root must be a JSON object", "invalid_root");
    return report;
  }
  // The shape of "ai" is an error and makes the document invalid; what follows adds only warnings.
  if (const Json* const ai = document.find("ai")) {
    const Json* const models = ai->find("models");
    if (!ai->object()) {
      add(report, "errors", "ai", "'ai' section must be an object", "invalid_type");
    } else if (models && !models->array()) {
      add(report, "errors", "ai.models", "'ai.models' must be an array", "invalid_type");
    }
  }
  for (const auto& [path, value] : {std::pair<std::string_view, const Json&>(
                                        "app.logging.level", document["app"]["logging"]["level"]),
                                    {"logging.level", document["logging"]["level"]}}) {
    const auto level = value.text();
    // The first of the two places that holds text decides, and the loop ends there. So a bad
    // "logging.level" isn't mentioned when "app.logging.level" is given.
    if (!level) continue;
    if (!log_level_named(*level)) {
      add(report, "warnings", path, "Unknown logging level '" + std::string(*level) + "'",
          "unknown_log_level");
    }
    break;
  }
  // Faults the store's readers find are warnings, so the document stays valid.
  for (const std::string& fault : store.faults_in(document)) {
    add(report, "warnings", "", fault, "unreadable_part");
  }
  return report;
}

// The file as it is now, which somebody may have edited.
Json health_of(const ConfigStore& store) {
  const std::filesystem::path& path = store.path();
  const auto unhealthy = [&](std::string_view code, const std::string& message) {
    return Json{
        {"healthy", false},
        {"path", path.string()},
        {"diagnostics", JsonArray{{{"code", code}, {"severity", "error"}, {"message", message}}}}};
  };
  const auto unread = [&](std::string_view code, const std::error_code& error) {
    return unhealthy(code, "Cannot read the global configuration: " + os_error(error));
  };
  Json document;
  try {
    const auto text = read_file(path);
    // read_file gives nothing for a file that doesn't exist and no error either, so the matching
    // one is made here for the message.
    if (!text) return unread("missing_file", {ENOENT, std::generic_category()});
    document = parse_json(without_byte_order_mark(*text));
  } catch (const std::system_error& error) {
    return unread("unreadable_file", error.code());
  } catch (const JsonError& error) {
    return unhealthy("invalid_json",
                     fill_in("Invalid JSON at line {}, column {}", error.line, error.column));
  }
  // Comes before the other checks: a document of another schema can't be judged by the rules of
  // this one.
  if (const auto why = why_foreign(document)) return unhealthy("invalid_schema", *why);
  const Json report = validate_config_value(store, document);
  // Loading only says that some field is wrong. It is tried when the checks above found no error,
  // so that their more exact findings aren't lost.
  if (report["valid"] == Json(true)) {
    try {
      // Works on the document parsed here, not on the store's.
      restore_account_models(document);
      load_config(document);
    } catch (const Failure&) {
      return unhealthy("invalid_schema", "A configuration field has the wrong type or is missing");
    }
  }
  // Warnings are passed on as well, so a healthy file can have diagnostics.
  return {{"healthy", report["valid"]},
          {"path", path.string()},
          {"diagnostics", report["diagnostics"]}};
}

}  // namespace

constexpr Taking kSavesSettings = saves("settings");

void add_config_transfer_commands(Router& router, ConfigStore& store, const std::string& version,
                                  std::function<Json()> mcp_servers) {
  // `version` and `mcp_servers` are copied, since the parameters end with this call. The servers
  // are asked for at each export.
  router.add("export_config", [&store, version, mcp_servers](Call&) {
    // Nobody should keep an empty one as his backup.
    const auto fault = store.fault();
    // If the file broke after it had been read, the store still has settings, and those are
    // exported. Only with nothing in hand does the call fail.
    if (fault && store.document()->object()->empty()) throw Failure(*fault);
    return Json{{"version", "1.0.0"},
                {"exportedAt", rfc3339_now()},
                {"appVersion", version},
                {"config", whole_config(store, mcp_servers())}};
  });
  router.add("import_config", kSavesSettings,
             [&](Call& call) { return import_config(call, store); });
  router.add("validate_config", [&](Call&) {
    const auto fault = store.fault();
    if (!fault) return validate_config_value(store, *store.document());
    // With a fault in the file, the report has that one error and the document isn't looked at.
    Json report = nothing_found();
    add(report, "errors", "", *fault, "unreadable_file");
    return report;
  });
  router.add("get_global_config_health", [&](Call& call) {
    const Json health = health_of(store);
    // Unless the flag is exactly true, the answer is a bare true or false.
    return call.value("includeDiagnostics") == Json(true) ? health : health["healthy"];
  });
}

}  // namespace brask
