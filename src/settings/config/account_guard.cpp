#include "settings/config/account_guard.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "base/json/elements.h"
#include "settings/config/config_code.h"

namespace brask {

namespace {

constexpr std::string_view kBinding = "marivex_subscription_account_binding";
constexpr std::string_view kPlaceholderKey = "requires-subscription-accounts-v1";
// A domain that never resolves.
constexpr std::string_view kPlaceholderUrl = "https://requires-newer-marivex.invalid";

JsonArray* models_of(Json& document) {
  Json* const ai = document.find("ai");
  return ai ? ai->array("models") : nullptr;
}

const Json* binding_of(const Json& model) { return model["metadata"].find(kBinding); }

bool is_placeholder(const Json& model) {
  return binding_of(model) && (model["api_key"].text() == kPlaceholderKey ||
                               model["base_url"].text() == kPlaceholderUrl);
}

// What a model needs of the application that reads it; 0 for an ordinary one.
int needed_version(const Json& model) {
  const Json& auth = model["auth"];
  const auto type = auth["type"].text();
  if (!model["channel_routing"].is_null()) return 3;
  if (type == "subscription_pool") return 2;
  constexpr std::array<std::string_view, 4> kBound = {"zcode", "zcode_cn", "workbuddy",
                                                      "workbuddy_ai"};
  const bool bound = !auth["account_id"].is_null() ||
                     std::ranges::count(kBound, auth["provider"].text().value_or("")) > 0;
  return type == "subscription" && bound ? 1 : 0;
}

void make_placeholder(Json& model, Json binding) {
  const std::string_view suffix = std::as_const(binding)["version"].natural() == 3
                                      ? " [requires channel-capable Marivex]"
                                      : " [requires account-capable Marivex]";
  std::string name(model["name"].text().value_or("Subscription account"));
  if (!name.ends_with(suffix)) name += suffix;
  if (!model["metadata"].object()) model.set("metadata", JsonObject());
  model.member("metadata").set(kBinding, std::move(binding));
  model.set("name", name);
  model.set("auth", {{"type", "api_key"}});
  model.set("api_key", kPlaceholderKey);
  model.set("base_url", kPlaceholderUrl);
  model.set("request_url", std::string(kPlaceholderUrl) + "/requires-newer-marivex");
  model.set("custom_headers", nullptr);
  model.set("custom_request_body", nullptr);
  model.object()->erase("channel_routing");
}

bool can_restore(const Json& placeholder, const Json& binding) {
  const Json& original = binding["model"];
  if (placeholder["id"] != original["id"] || !original.object()) return false;
  if (binding["version"].natural() != static_cast<std::uint64_t>(needed_version(original))) {
    return false;
  }
  try {
    const auto model = from_json<AIModelConfig>(original);
    return !model.channel_routing || model.channel_routing->version == 1;
  } catch (const JsonError&) {
    return false;  // written by a newer version
  }
}

std::multiset<std::string_view> ids_of(const JsonArray& models) {
  std::multiset<std::string_view> ids;
  for (const Json& model : models) {
    if (const auto id = model["id"].text()) ids.insert(*id);
  }
  return ids;
}

using Names = std::set<std::string_view>;

const Names kAuthMembers = {"type", "provider", "plan", "account_id", "accounts", "revision"};
const Names kRoutingMembers = {"version", "fallback_model_ids", "manual_channel"};

const Names& model_members() {
  static const Json usual = to_json(AIModelConfig());
  static const Names names = [] {
    Names all = {"reasoning", "channel_routing"};
    for (const auto& [name, value] : *usual.object()) all.insert(name);
    return all;
  }();
  return names;
}

// Adds to `target` the members of `source` that we know nothing about.
void keep_unknown(Json* target, const Json* source, const Names& known, bool replace = true) {
  if (!target || !source || !target->object() || !source->object()) return;
  for (const auto& [name, value] : *source->object()) {
    if (known.contains(name) || (!replace && target->find(name))) continue;
    target->object()->set(name, value);
  }
}

bool same_account(const Json& a, const Json& b) {
  const auto same = [&](std::string_view name, const Json& missing) {
    const Json& left = a[name].is_null() ? missing : a[name];
    const Json& right = b[name].is_null() ? missing : b[name];
    return left == right;
  };
  return same("type", {}) && same("provider", {}) && same("plan", {}) && same("account_id", {}) &&
         same("accounts", JsonArray()) && same("revision", 0);
}

void keep_additions(Json& binding, const Json& source) {
  const Json& current = binding;
  if (current["version"] != source["version"] ||
      !same_account(current["model"]["auth"], source["model"]["auth"])) {
    return;
  }
  keep_unknown(&binding, &source, {"version", "model"});
  Json* const model = binding.object()->find("model");
  const Json* const original = source.find("model");
  keep_unknown(model, original, model_members());
  if (!model || !model->object() || !original) return;
  keep_unknown(model->object()->find("auth"), original->find("auth"), kAuthMembers);
  keep_unknown(model->object()->find("channel_routing"), original->find("channel_routing"),
               kRoutingMembers, false);
}

}  // namespace

GuardSources account_guard_sources(const Json& document) {
  GuardSources sources;
  for (const Json& model : elements(document["ai"]["models"])) {
    const auto id = model["id"].text();
    if (const Json* binding = binding_of(model); binding && id) {
      sources.insert_or_assign(std::string(*id), *binding);
    }
  }
  return sources;
}

std::vector<ConfigDiagnostic> restore_account_models(Json& document) {
  std::vector<ConfigDiagnostic> diagnostics;
  JsonArray* const models = models_of(document);
  if (!models) return diagnostics;
  const Json before = *models;
  const auto ids = ids_of(*before.array());
  for (std::size_t at = 0; at < models->size(); ++at) {
    Json& model = (*models)[at];
    if (!is_placeholder(model)) continue;
    const Json binding = *binding_of(model);
    const bool shared = ids.count(model["id"].text().value_or("")) > 1;
    if (!shared && can_restore(model, binding)) {
      model = binding["model"];
      continue;
    }
    make_placeholder(model, binding);
    diagnostics.push_back(
        {.path = "ai.models[" + std::to_string(at) + "]",
         .message = shared ? "Multiple models share this account binding's configuration ID; their "
                             "original records were preserved and requests are blocked."
                           : "This subscription account binding is unreadable or requires a newer "
                             "Marivex; its original data was preserved and requests are blocked.",
         .code = "SUBSCRIPTION_ACCOUNT_BINDING_UNSUPPORTED"});
  }
  return diagnostics;
}

void protect_account_models(Json& document, const GuardSources& sources) {
  JsonArray* const models = models_of(document);
  if (!models) return;
  const Json before = *models;
  const auto ids = ids_of(*before.array());
  for (Json& model : *models) {
    if (!model.object()) continue;
    if (const int version = needed_version(model)) {
      Json binding = {{"version", version}, {"model", model}};
      const std::string id(model["id"].text().value_or(""));
      const auto source = sources.find(id);
      if (source != sources.end() && ids.count(id) == 1) keep_additions(binding, source->second);
      make_placeholder(model, std::move(binding));
    } else if (is_placeholder(model)) {
      make_placeholder(model, Json(*binding_of(model)));
    }
  }
}

}  // namespace brask
