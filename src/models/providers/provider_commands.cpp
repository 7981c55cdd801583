/*
 * Puts the commands about models and providers on the router and builds their answers. The
 * handlers read the settings document anew on each call, so a change counts from the next call on.
 * Listing and connection tests first go through access_in, which turns the parameters into a
 * ProviderAccess; the reasoning and image probes get the parameters and the document as they are.
 * The catalogue commands join configured models with what the public catalogue knows of them.
 */
#include <filesystem>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "models/catalog/model_catalog.h"
#include "models/commands.h"
#include "models/providers/gateway_probe.h"
#include "models/providers/image_probe.h"
#include "models/providers/model_listing.h"
#include "models/providers/probe_proxy.h"
#include "models/providers/reasoning_probe.h"
#include "models/providers/try_connection.h"
#include "models/public_catalog/catalog_service.h"
#include "settings/activity.h"
#include "settings/config/config_store.h"

namespace brask {

namespace {

// A model as the application shows it, with all that can be said to it about thinking. Null for
// an entry without an id.
Json shown_model(const Json& entry, const ConfiguredModels& configured,
                 const PublicCatalog& catalog) {
  const auto id = trimmed_text(entry["id"]);
  // model_catalog leaves out what is null.
  if (!id) return nullptr;
  const std::string model_name =
      first_text(entry, {"model_name", "modelName", "model"}).value_or(*id);
  const std::string provider = trimmed_text(entry["provider"]).value_or("openai");
  const std::string base_url(deciding_text(entry, {"base_url", "baseUrl"}).value_or(""));
  const auto route = configured.route(entry);
  // Described by the kind and address that requests really take, if there is a route. The answer
  // below still shows the provider and address of the entry itself.
  const AIModelConfig described = described_model(entry, route ? to_word(route->kind) : provider,
                                                  model_name, route ? route->base_url : base_url);

  JsonArray capabilities;
  for (const Json& capability : elements(entry["capabilities"])) {
    if (capability.text()) capabilities.push_back(capability);
  }
  // Also when there were capabilities but none of them was text.
  if (capabilities.empty()) capabilities = {"text_chat"};
  // Put together member by member, so an entry's api_key doesn't get into the answer.
  JsonObject shown = {{"id", *id},
                      {"name", trimmed_text(entry["name"]).value_or(model_name)},
                      {"provider", provider},
                      {"base_url", base_url},
                      {"model_name", model_name},
                      {"enabled", entry["enabled"].boolean().value_or(true)},
                      {"capabilities", std::move(capabilities)},
                      {"reasoning", to_json(project_reasoning(described, catalog))}};
  // Left out when unknown, rather than shown as null or zero; the same goes for the two members
  // below.
  if (const auto window = first_natural(entry, {"context_window", "contextWindow"})) {
    shown.set("context_window", *window);
  }
  if (const auto& efforts = described.supported_reasoning_efforts) {
    shown.set("supported_reasoning_efforts", JsonArray(efforts->begin(), efforts->end()));
  }
  if (described.reasoning_off_strategy) {
    shown.set("reasoning_off_strategy", *described.reasoning_off_strategy);
  }
  return shown;
}

Json model_catalog(const ConfigStore& settings, const PublicCatalogService& known) {
  // Kept in a variable because ai refers into it until the answer is complete.
  const auto document = settings.document();
  const Json& ai = (*document)["ai"];
  const ConfiguredModels configured(ai);
  const auto catalog = known.current().catalog;
  JsonArray models;
  for (const Json& entry : elements(ai["models"])) {
    if (Json shown = shown_model(entry, configured, *catalog); !shown.is_null()) {
      models.push_back(std::move(shown));
    }
  }
  JsonObject defaults;
  for (const char* slot : {"primary", "fast", "search", "image_understanding", "image_generation",
                           "speech_recognition"}) {
    // Each slot gets a member, also when the settings have nothing for it.
    defaults.set(slot, ai["default_models"][slot]);
  }
  JsonObject answer = {{"version", 1}, {"models", std::move(models)}};
  // Trimmed, unlike the slot itself: " gpt-5 " gives the session model "gpt-5", while
  // default_models keeps the text as written.
  if (const auto primary = trimmed_text(ai["default_models"]["primary"])) {
    answer.set("session_model_id", *primary);
  }
  answer.set("default_models", std::move(defaults));
  return answer;
}

Json public_catalogs(Call& call, PublicCatalogService& known) {
  // Taken once, so that both parts of the answer tell of the same catalogue with the same revision
  // and source, whatever the refresh brings.
  const auto now = known.current();
  known.refresh_soon(call.events());
  return {
      {"provider_catalog", provider_catalog(*now.catalog, now.revision, now.source)},
      {"models_dev_reasoning_catalog", reasoning_catalog(*now.catalog, now.revision, now.source)}};
}

// Of any model, whether it is configured or not.
Json reasoning_of(Call& call, const PublicCatalogService& known) {
  const Json& request = call.params();
  // Goes by the request alone: unlike shown_model it looks up no route in the settings.
  const AIModelConfig described = described_model(
      request, deciding_text(request, {"provider"}).value_or("openai"),
      deciding_text(request, {"modelName", "model_name", "modelId", "model_id"}).value_or(""),
      deciding_text(request, {"baseUrl", "base_url"}).value_or(""));
  return to_json(project_reasoning(described, *known.current().catalog));
}

// Nothing chooses a model by itself in this version.
Json routing_status() {
  return {{"apiVersion", 1},
          {"available", false},
          {"mode", "manual"},
          {"defaultMode", "manual"},
          {"ready", false},
          {"issue", "Smart mode is unavailable in this release"},
          {"connected", nullptr},
          {"summaryEnabled", false},
          {"estimatedTokenBudgetSupported", true},
          {"routerProtocols", JsonArray{"openai_logprobs", "openai_router_extension"}}};
}

ProviderAccess access_in(const Call& call, const ConfigStore& settings,
                         const DaemonModelCatalog& models) {
  // Callers send the model's settings either under "config" or as the parameters themselves.
  const Json& config = call.params()["config"];
  // This and the configured models are held until provider_access has returned, since it works on
  // references into them. What it returns holds its own values.
  const auto document = settings.document();
  const auto configured = models.configured();
  return provider_access(config.object() ? config : call.params(), (*document)["ai"]["models"],
                         configured->proxy, configured->providers);
}

}  // namespace

void add_provider_commands(Router& router, const ConfigStore& settings,
                           const DaemonModelCatalog& models, PublicCatalogService& known,
                           Activity& activity) {
  router.add("get_model_configs", [&](Call&) {
    const auto document = settings.document();
    const Json& entries = (*document)["ai"]["models"];
    // Anything but a list, also a missing member, is answered as an empty list.
    return entries.array() ? entries : Json(JsonArray());
  });
  router.add("get_ai_model_catalog", [&](Call&) { return model_catalog(settings, known); });
  router.add("get_model_routing_status", [](Call&) { return routing_status(); });
  // Both are for callers that keep models open. We always go by the settings of the moment.
  router.add("initialize_ai", [&](Call&) {
    activity.models_in_use = true;
    return Json();
  });
  router.add("refresh_model_client", [&](Call& call) -> Json {
    // Apart from this count nothing changes. The model's id is wanted for the sentence in the
    // answer, and an unknown id is no error.
    ++activity.client_refreshes;
    auto model = call.optional_deciding_text("modelId", "model_id");
    if (!model) model = first_text(call.raw_params(), {"modelId", "model_id"});
    return "Model '" + model.value_or("default") + "' has been refreshed";
  });

  router.add("get_local_models_dev_catalogs",
             [&](Call& call) { return public_catalogs(call, known); });
  router.add("get_models_dev_catalog_status", [&](Call&) { return known.status(); });
  router.add("refresh_models_dev_catalog_now",
             [&](Call& call) { return known.refresh(call.events()); });
  // Creates the directory, if need be, and answers null; it doesn't open anything by itself.
  router.add("reveal_models_dev_cache_directory", [&](Call&) {
    const Json status = known.status();
    // Relies on status() giving "cache_path" as text, since the result is used unchecked.
    const auto directory = std::filesystem::path(*status["cache_path"].text()).parent_path();
    // A bare file name has no parent path, and there would be nothing to create.
    if (directory.empty()) throw Failure("Missing cache directory");
    std::error_code error;
    // With an error code a failure comes back as a value and can be thrown as a Failure like the
    // others. A directory that is already there is no error.
    std::filesystem::create_directories(directory, error);
    if (error) throw Failure(error.message());
    return Json();
  });
  router.add("project_ai_model_reasoning_catalog",
             [&](Call& call) { return reasoning_of(call, known); });

  router.add("list_ai_models_by_config", [&](Call& call) {
    return to_json(list_models(access_in(call, settings, models), known));
  });
  // One handler under two names. It captures by reference and runs long after this loop, so it
  // mustn't use name.
  for (const char* name : {"test_ai_connection", "test_ai_config_connection"}) {
    router.add(name, [&](Call& call) {
      return try_connection(access_in(call, settings, models), known, models.counter());
    });
  }
  // The document lives until the whole expression is done, so the probe may use it by reference
  // while it runs.
  router.add("probe_model_reasoning_capabilities", [&](Call& call) {
    return to_json(probe_reasoning(call.params(), *settings.document(), known));
  });
  router.add("test_image_generation_service",
             [&](Call& call) { return test_image_service(call.params(), *settings.document()); });
  router.add("probe_vizize_gateway", [&](Call& call) {
    const Json& request = call.params();
    // The proxy is read before probe_gateway is called. Unreadable proxy settings therefore fail
    // the command, even without an address, and don't turn up as a status of the gateway.
    return to_json(
        probe_gateway(deciding_text(request, {"base_url", "baseUrl"}).value_or(""),
                      deciding_text(request, {"api_key", "apiKey"}).value_or(""),
                      probe_proxy(*settings.document(), "Invalid AI proxy configuration")));
  });
}

}  // namespace brask
