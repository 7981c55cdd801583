#include "settings/config/load_config.h"

#include <array>

#include "settings/config/account_guard.h"
#include "settings/config/config_checks.h"
#include "settings/config/config_repair.h"

namespace brask {

namespace {

struct Retired {
  std::string_view section;
  std::vector<std::string_view> fields;
};

// Members that earlier products had in these places. Their meaning is not ours.
std::optional<std::string> retired_field(const Json& document) {
  static const std::array kRetired = {Retired{"app", {"session", "session_config"}},
                                      Retired{"font", {"flowChat"}},
                                      Retired{"ai", {"agent_models", "skip_tool_confirmation"}}};
  for (const auto& [section, fields] : kRetired) {
    for (const auto field : fields) {
      if (document[section].find(field)) return std::string(section) + "." + std::string(field);
    }
  }
  const Json& ai = document["ai"];
  if (ai["review_teams"].find("rate_limit_status")) return "ai.review_teams.rate_limit_status";
  const JsonArray* models = ai["models"].array();
  for (std::size_t at = 0; models && at < models->size(); ++at) {
    for (const char* field : {"enable_thinking_process", "reasoning_mode", "reasoning_effort",
                              "thinking_budget_tokens"}) {
      if ((*models)[at].find(field)) return "ai.models[" + std::to_string(at) + "]." + field;
    }
  }
  return std::nullopt;
}

// Adds the sections and the stamp that a document may lack: one that a user's first
// setting has made, or an installer.
Json complete(Json document) {
  static const Json usual = to_json(GlobalConfig());
  for (const auto& [name, value] : *usual.object()) {
    if (!document.find(name)) document[name] = value;
  }
  // How an installer names the look that was chosen.
  if (const auto theme = document["themes"]["current"].text()) {
    Json& appearance = document["appearance"];
    if (!appearance.find("selection") || appearance == usual["appearance"]) {
      appearance["selection"] = std::string(*theme);
    }
  }
  return document;
}

}  // namespace

std::optional<std::string> why_foreign(const Json& document) {
  const GlobalConfig usual;
  const std::string what = "Configuration file ";
  if (const Json* product = document.find("product_id");
      product && product->text() != usual.product_id) {
    return what + "product_id must be 'brask', found " +
           (product->text() ? "'" + std::string(*product->text()) + "'" : write_json(*product));
  }
  if (const Json* version = document.find("schema_version");
      version && version->natural() != usual.schema_version) {
    return what + "schema_version must be 1, found " + write_json(*version);
  }
  return std::nullopt;
}

LoadedConfig load_config(const Json& document) {
  if (const auto why = why_foreign(document)) throw Failure(*why);
  if (const auto field = retired_field(document)) {
    throw Failure("Configuration file contains retired pre-Marivex field '" + *field +
                  "'; use the explicit data migration tool instead");
  }
  Json whole = complete(document);
  LoadedConfig loaded;
  loaded.diagnostics = restore_account_models(whole);
  try {
    loaded.config = from_json<GlobalConfig>(whole);
  } catch (const JsonError& error) {
    throw Failure(std::string("Failed to deserialize config file: ") + error.what());
  }
  for (auto& repair : recover_config(loaded.config)) {
    loaded.diagnostics.push_back(std::move(repair));
  }
  if (const auto errors = errors_in(check_config(loaded.config), "Invalid configuration file")) {
    throw Failure(*errors);
  }
  return loaded;
}

}  // namespace brask
