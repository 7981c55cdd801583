#include "settings/config/installer_handoff.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "settings/config/key_path.h"
#include "settings/config/model_config.h"

namespace brask {

namespace {

constexpr std::string_view kInstalledModel = "installer:default";

struct InstallerModelHandoff {
  AIModelConfig model;

  static void fields(auto& f, auto& it) {
    auto& model = it.model;
    f("name", model.name, required);
    f("provider", model.provider, required);
    f("model_name", model.model_name, required);
    f("base_url", model.base_url, required);
    f("request_url", model.request_url, required);
    f("api_key", model.api_key, required);
    f("custom_headers", model.custom_headers);
    f("custom_headers_mode", model.custom_headers_mode);
    f("skip_ssl_verify", model.skip_ssl_verify);
    f("custom_request_body", model.custom_request_body);
  }
};

struct InstallerConfigHandoff {
  std::optional<std::string> language;
  std::optional<std::string> appearance_selection;
  std::optional<InstallerModelHandoff> model;

  static void fields(auto& f, auto& it) {
    f("language", it.language);
    f("appearance_selection", it.appearance_selection);
    f("model", it.model);
  }
};

void install_model(AIModelConfig model, Json& document) {
  model.id = kInstalledModel;
  model.context_window = 300'000;
  model.enabled = true;
  model.inline_think_in_text = false;
  model.category = ModelCategory::general_chat;
  model.capabilities = {ModelCapability::text_chat, ModelCapability::function_calling};

  const JsonArray* known = std::as_const(document)["ai"]["models"].array();
  JsonArray models = known ? *known : JsonArray();
  const auto before = std::ranges::find_if(
      models, [](const Json& it) { return it["id"].text() == kInstalledModel; });
  if (before == models.end()) {
    models.push_back(to_json(model));
  } else {
    *before = to_json(model);
  }
  set_at_path(document, "ai.models", std::move(models));
  set_at_path(document, "ai.default_models.primary", kInstalledModel);
  set_at_path(document, "ai.default_models.fast", kInstalledModel);
}

void apply(const InstallerConfigHandoff& handoff, Json& document) {
  if (handoff.language) set_at_path(document, "app.language", *handoff.language);
  if (handoff.appearance_selection) {
    set_at_path(document, "appearance.selection", *handoff.appearance_selection);
  }
  if (handoff.model) install_model(handoff.model->model, document);
}

}  // namespace

void take_installer_handoff(const std::filesystem::path& directory, ConfigStore& store) {
  const auto path = directory / "installer-config-handoff.json";
  std::error_code error;
  if (!std::filesystem::exists(path, error)) return;
  attempt<Failure>("config", "Could not apply installer configuration handoff", [&] {
    const FileLock lock = lock_json_file(path);
    const auto handoff = read_json_file<InstallerConfigHandoff>(path);
    if (!handoff) return;
    store.edit([&](Json& document) { apply(*handoff, document); });
    std::filesystem::remove(path, error);
    if (error) {
      log_warning("config",
                  "Applied installer configuration but could not remove handoff file: path=" +
                      path.string() + ", error=" + error.message());
    }
  });
}

}  // namespace brask
