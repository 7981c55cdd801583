// DaemonModelCatalog: the models that the user has configured.
//
//   const auto [model, fallback_from] = catalog.resolve_model_with_fallback("fast");
//   model.apply_to(session_config, Hearers::as_chosen());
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
#include "models/engine_settings.h"
#include "models/public_catalog/catalog_service.h"
#include "models/reasoning/reasoning_projection.h"
#include "settings/config/config_store.h"
#include "settings/config/model_selection.h"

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

  // Called with what is used up by requests that belong to no session. To be set before others use
  // the catalogue.
  void count_replies(CountReply count) { count_ = std::move(count); }
  const CountReply& counter() const { return count_; }

  std::vector<ModelCatalogEntry> list_models() const;
  std::optional<std::string> default_model_id() const;
  std::optional<ResolvedModelConfig> resolve_model(std::string_view reference) const;

  struct Resolved {
    ResolvedModelConfig model;
    // What was chosen, where that can't be used and another model stands in: the reference,
    // trimmed, or what the user has made "primary", "fast" or "economy", or a pool.
    std::optional<std::string> fallback_from = {};
  };
  // Throws Failure when there is no default model either.
  Resolved resolve_model_with_fallback(std::string_view reference) const;
  // What to tell the user whose model can't be found.
  Failure unresolved(std::string_view reference) const;

  // The members of a pool that can be used, as one model with the others standing in for it. The
  // one with the id `first`, if it is among them, comes first. Nothing when there is none. Throws
  // Failure when there is no such pool.
  std::optional<ResolvedModelConfig> resolve_pool(std::string_view pool_id,
                                                  std::string_view first = {}) const;
  std::optional<ResolvedModelConfig> resolve_selection(const ModelSelection& selection) const;
  // What a chat works with that has this reference. When it is blank, "auto" or "default", that is
  // what the user has chosen for all chats; nothing without any models. Else it throws Failure
  // then.
  std::optional<Resolved> model_of_chat(std::string_view reference) const;
  // What he has chosen as "primary", "fast" or "economy", where he has: resolve_model() takes the
  // primary one for those that he hasn't.
  std::optional<ResolvedModelConfig> chosen_as(std::string_view slot) const;
  // Who may hear what is meant for the model of that reference, be it switched off.
  Hearers hearers_of(std::string_view reference) const;
  // Who may hear what is said in the chat that has this reference, when nobody has chosen them for
  // it. Where the chat's model can't be used it is taken to have been on this machine. One without
  // a reference is with the agent of another program, whose service the user has chosen for it.
  Hearers hearers_in_chat(std::optional<std::string_view> reference) const;

  // The model that the reference means, where the user has switched it off.
  std::optional<std::string> switched_off(std::string_view reference) const;
  // Whether a model that can't be used may be on this machine: of one that is gone nobody can tell
  // any more.
  bool may_be_here(std::string_view missing) const;

  // How a text is worked on beside the chats: by the model that he has chosen for it, unless that
  // is "fast"; else by the fast model, the economical one, the primary one, or `otherwise`. Nothing
  // when none of them may hear it.
  std::optional<EngineSettings> for_small_work(
      Hearers text, const std::optional<std::string>& chosen = {},
      const std::optional<ResolvedModelConfig>& otherwise = {}) const;
  // The same for what was said in the chat that has this reference: if need be the chat's own model
  // does it, and nobody while that can't be used.
  std::optional<EngineSettings> for_small_work_on_chat(
      std::optional<std::string_view> reference,
      const std::optional<std::string>& chosen = {}) const;
  // What he has chosen for questions beside a chat; nothing when they are for the chat's own model.
  std::optional<ResolvedModelConfig> side_question_model() const;
  // How commit messages are written in a project of whose texts these may hear.
  std::optional<EngineSettings> for_commits(Hearers project) const;

  // How the model can be told to think. Nothing when the reference names none.
  std::optional<ReasoningCatalogProjection> reasoning_of(std::string_view reference) const;

  // All that is configured, as one snapshot.
  std::shared_ptr<const ConfiguredModels> configured() const;

 private:
  std::optional<Resolved> usual_model() const;

  struct Parsed {
    std::shared_ptr<const Json> document;  // what the models were read from
    std::shared_ptr<const ConfiguredModels> models;
  };

  // With those that the user wants to stand in for it.
  ResolvedModelConfig whole(const ParsedModel& model, const ConfiguredModels& configured) const;
  std::vector<ResolvedModelConfig> fallbacks_of(const std::string& id,
                                                const ConfiguredModels& configured) const;
  ResolvedModelConfig resolved(const ParsedModel& model, const ParsedProxy& proxy) const;

  const ConfigStore& settings_;
  const PublicCatalogService& known_;
  CountReply count_;
  mutable Guarded<Parsed> parsed_;
};

// With the key, which may come from the environment, but nothing about thinking.
ResolvedModelConfig resolved_config(const ParsedModel& model, const ParsedProxy& proxy);

}  // namespace brask
