// What the settings of a model do to every request for it: the chosen preset of thinking, and
// members that the user has added.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "models/reasoning/reasoning_projection.h"
#include "models/request_hooks.h"

namespace brask {

class CatalogRequestOptions {
 public:
  CatalogRequestOptions(const AIModelConfig& model, ReasoningCatalogProjection reasoning);

  // Brings the body into the form that is sent, with the preset of that id or the model's
  // default. Throws Failure when the model has no such preset, or can't be told.
  void apply(Json& body, std::optional<std::string_view> preset) const;

 private:
  void add_own_members(Json& body) const;
  void apply_preset(Json& body, const ReasoningPresetDescriptor& preset,
                    std::optional<std::uint32_t> output_limit) const;

  ReasoningTarget target_;
  ReasoningCatalogProjection reasoning_;
  std::optional<std::string> off_strategy_;
  Json own_members_;
  bool only_own_members_ = false;  // beside those that a request must have
};

// The same for the engine, which calls it before a request is sent.
CatalogRequestPolicy request_policy(const AIModelConfig& model, const PublicCatalog& catalog);

}  // namespace brask
