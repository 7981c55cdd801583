// DaemonModelCatalog: the models that the user has configured.
//
//   const auto [model, fallback_from] = catalog.resolve_model_with_fallback("fast");
//   model.apply_to(session_config);
//
// A reference is the id or name of a model, "primary", "fast" or "economy", or a
// provider and a model as in "acme/coder-2".
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/guarded.h"
#include "models/catalog/configured_models.h"
#include "models/catalog/resolved_model_config.h"
#include "models/public_catalog/catalog_service.h"
#include "models/reasoning/reasoning_projection.h"
#include "settings/config/config_store.h"

namespace brask {

struct ModelCatalogEntry {
  std::string model_id;
  std::string model_name;
  std::string provider_label;
  std::string display_name;  // "Chat Completions / coder-2"
  std::optional<std::uint64_t> context_window;
};

// Every answer is true to the settings of that moment. Any task may ask at any time.
class DaemonModelCatalog {
 public:
  // Both have to outlive it.
  DaemonModelCatalog(const ConfigStore& settings, const PublicCatalogService& known)
      : settings_(settings), known_(known) {}

  std::vector<ModelCatalogEntry> list_models() const;
  std::optional<std::string> default_model_id() const;
  std::optional<ResolvedModelConfig> resolve_model(std::string_view reference) const;

  struct Resolved {
    ResolvedModelConfig model;
    // The reference, trimmed, when it names nothing and the default model stands in.
    std::optional<std::string> fallback_from;
  };
  // Throws Failure when there is no default model either.
  Resolved resolve_model_with_fallback(std::string_view reference) const;

  // How the model can be told to think. Nothing when the reference names none.
  std::optional<ReasoningCatalogProjection> reasoning_of(std::string_view reference) const;

  // All that is configured, as one snapshot.
  std::shared_ptr<const ConfiguredModels> configured() const;

 private:
  struct Parsed {
    std::shared_ptr<const Json> document;  // what the models were read from
    std::shared_ptr<const ConfiguredModels> models;
  };

  ResolvedModelConfig resolved(const ParsedModel& model, const ParsedProxy& proxy) const;

  const ConfigStore& settings_;
  const PublicCatalogService& known_;
  mutable Guarded<Parsed> parsed_;
};

// With the key, which may come from the environment, but nothing about thinking.
ResolvedModelConfig resolved_config(const ParsedModel& model, const ParsedProxy& proxy);

}  // namespace brask
