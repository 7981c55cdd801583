/*
 * Joins the settings of a request and its reply into one usage record. Each call takes a new id,
 * so the same reply handed in twice gives two records.
 */
#include "agent/turn/model_call_usage.h"

#include "base/crypto/random.h"
#include "base/net/url.h"
#include "models/engine_settings.h"
#include "models/wire/wire_service.h"

namespace brask {

ModelCallUsage ModelCallUsage::of(const std::string& turn_id, const EngineSettings& config,
                                  const ModelReply& reply) {
  const auto filled = [](std::optional<std::string> text) {
    // An empty text counts as none, so an empty model name leaves `response_model` unset.
    return text && text->empty() ? std::nullopt : std::move(text);
  };
  // A reply without usage gets default tokens, and `is_unknown` tells them from a real count.
  return {.call_id = new_uuid(),
          .turn_id = turn_id,
          .model = config.deployment_model(),
          .response_model = filled(reply.model),
          .provider = config.provider,
          .route = config.provider_identity,
          .endpoint = public_url(wire_service(config.provider).endpoint(config)),
          .tokens = reply.usage.value_or(ReplyUsage()),
          .catalog_model_id = config.catalog_model_id,
          .workspace_id = config.place.workspace_id,
          .assistant_id = config.place.assistant_id,
          .is_subagent = config.is_subagent,
          .is_unknown = !reply.usage};
}

}  // namespace brask
