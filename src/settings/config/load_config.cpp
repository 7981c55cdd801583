#include "settings/config/load_config.h"

#include <array>
#include <utility>

#include "base/json/first_member.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "base/text/joined.h"
#include "settings/config/account_guard.h"
#include "settings/config/config_checks.h"
#include "settings/config/config_repair.h"
#include "settings/config/key_path.h"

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

// Settings that the application also writes elsewhere. What stands in the usual place counts, if it
// is of the right kind.
void take_other_names(Json& document, const Json& usual) {
  struct Row {
    std::string from;
    const char* other;
    std::string to;
    const char* name;
  };
  static const std::array kRows = {
      Row{"app.aiExperience.", "enableWorkspaceSearch", "app.ai_experience",
          "enable_workspace_search"},
      Row{"app.", "skillMarket", "app", "skill_market"},
      Row{"app.skill_market.", "skillhubUrl", "app.skill_market", "skillhub_url"},
      Row{"app.skill_market.", "apiToken", "app.skill_market", "api_token"}};
  for (const auto& [from, other, to, name] : kRows) {
    const Json* const section = find_at_path(document, to);
    if (section && !section->object()) continue;
    const Json* const standard = find_at_path(usual, to + "." + name);
    const auto fits = [&](const Json* value) {
      return value && (!standard || value->kind() == standard->kind());
    };
    const Json* const written = find_at_path(document, from + other);
    if (!fits(written) || fits(section ? section->find(name) : nullptr)) continue;
    set_at_path(document, to + "." + name, Json(*written));
  }
  const Json* const listed = find_at_path(document, "app.skill_market.sources");
  if (!listed || !listed->array()) return;
  JsonArray sources = *listed->array();
  for (Json& source : sources) {
    const Json* const token = source.find("apiToken");
    if (token && !source.find("api_token")) source.set("api_token", Json(*token));
  }
  set_at_path(document, "app.skill_market.sources", std::move(sources));
}

// People leave out that a model is on, and how it is called.
void complete_models(Json& document) {
  const JsonArray* const listed = std::as_const(document)["ai"]["models"].array();
  if (!listed) return;
  JsonArray models = *listed;
  for (Json& model : models) {
    if (!model.object()) continue;
    if (!model.find("enabled")) model.set("enabled", true);
    const auto called = first_text(model, {"model_name", "id"});
    if (!model.find("name") && called) model.set("name", *called);
  }
  document.member("ai").set("models", std::move(models));
}

// Adds the sections and the stamp that a document may lack: one that a user's first
// setting has made, or an installer.
Json complete(Json document) {
  static const Json usual = to_json(GlobalConfig());
  for (const auto& [name, value] : *usual.object()) {
    if (!document.find(name)) document.set(name, value);
  }
  take_other_names(document, usual);
  complete_models(document);
  // How an installer names the look that was chosen.
  if (const auto theme = document["themes"]["current"].text()) {
    const Json& appearance = document["appearance"];
    const bool has_chosen = appearance.find("selection") && appearance != usual["appearance"];
    if (appearance.object() && !has_chosen) {
      document.member("appearance").set("selection", std::string(*theme));
    }
  }
  return document;
}

// Takes over a value, or what can be read of it: one bad entry must not cost its neighbours, which
// may restrict agents.
void take_over(Json& config, std::vector<std::string>& place, const Json& value) {
  Json changed = config;
  Json* there = &changed;
  for (const std::string& name : place) {
    if (!there->object()) *there = JsonObject();
    there = &there->member(name);
  }
  *there = value;
  try {
    from_json<GlobalConfig>(changed);
    config = std::move(changed);
  } catch (const Failure& failure) {
    const JsonObject* const members = value.object();
    if (!members) {
      log_warning("config",
                  joined(place, ".") + " can't be read, so its default counts: " + failure.what());
      return;
    }
    for (const auto& [name, member] : *members) {
      place.emplace_back(std::string_view(name));
      take_over(config, place, member);
      place.pop_back();
    }
  }
}

Json readable_part(const Json& document) {
  Json config = to_json(GlobalConfig());
  std::vector<std::string> place;
  take_over(config, place, document);
  return config;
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
  loaded.config =
      or_say("Failed to deserialize config file", [&] { return from_json<GlobalConfig>(whole); });
  for (auto& repair : recover_config(loaded.config)) {
    loaded.diagnostics.push_back(std::move(repair));
  }
  loaded.config.chosen = ChosenSettings(document);
  loaded.config.permission_rules = PermissionRules(document);
  if (const auto fault = unmendable_fault(loaded.config)) {
    throw Failure("Invalid configuration file: " + *fault);
  }
  return loaded;
}

GlobalConfig readable_config(const Json& document) {
  try {
    return load_config(document).config;
  } catch (const Failure& failure) {
    if (why_foreign(document)) throw;
    log_warning("config",
                std::string("Only a part of the settings can be used: ") + failure.what());
  }
  Json whole = complete(document);
  restore_account_models(whole);
  GlobalConfig config = from_json<GlobalConfig>(readable_part(whole));
  recover_config(config);
  config.chosen = ChosenSettings(document);
  config.permission_rules = PermissionRules(document);
  return config;
}

Json without_unset(Json settings) {
  if (!settings.object()) return settings;
  JsonObject set;
  for (const auto& [name, value] : *settings.object()) {
    if (!value.is_null()) set.set(name, value);
  }
  return set;
}

}  // namespace brask
