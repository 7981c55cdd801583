#include "models/catalog/model_summaries.h"

#include <utility>

#include "base/json/elements.h"
#include "base/json/first_member.h"

namespace brask {

ModelSummaries summaries_of(const Json& entries) {
  ModelSummaries summaries;
  for (const Json& model : elements(entries)) {
    const auto text = [&](MemberNames names) { return filled_deciding_text(model, names); };
    const auto tokens = [&](MemberNames names) -> std::optional<std::uint32_t> {
      const auto count = first_natural(model, names);
      if (!count || !std::in_range<std::uint32_t>(*count)) return std::nullopt;
      return static_cast<std::uint32_t>(*count);
    };
    const auto id = text({"id"});
    if (!id) continue;
    summaries.insert_or_assign(
        *id,
        ModelConfigSummary{.name = text({"name", "model_name", "modelName"}).value_or(*id),
                           .provider = text({"provider", "providerName", "provider_name", "group"}),
                           .endpoint = text({"base_url", "baseUrl", "endpoint"}),
                           .enabled = first_boolean(model, {"enabled"}).value_or(true),
                           .context_window = tokens({"context_window", "contextWindow"}),
                           .input_limit = tokens({"input_limit", "inputLimit"})});
  }
  return summaries;
}

}  // namespace brask
