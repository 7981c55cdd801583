#include "agent/turn/model_call_usage.h"

#include "base/crypto/random.h"
#include "base/net/url.h"
#include "models/wire/wire_service.h"

namespace brask {

std::optional<ModelCallUsage> ModelCallUsage::of(const std::string& turn_id,
                                                 const CorvaleConfig& config,
                                                 const ModelReply& reply) {
  if (!reply.usage) return std::nullopt;
  const auto filled = [](std::optional<std::string> text) {
    return text && text->empty() ? std::nullopt : std::move(text);
  };
  const auto noted = [&](const char* name) { return filled(config.metadata_value(name)); };
  return ModelCallUsage{.call_id = new_uuid(),
                        .turn_id = turn_id,
                        .model = config.deployment_model(),
                        .response_model = filled(reply.model),
                        .provider = config.provider,
                        .route = config.provider_identity,
                        .endpoint = public_url(wire_service(config.provider).endpoint(config)),
                        .tokens = *reply.usage,
                        .catalog_model_id = noted("catalog_model_id"),
                        .workspace_id = noted("workspace_id"),
                        .assistant_id = noted("assistant_id"),
                        .is_subagent = config.metadata_value("is_subagent") == "true"};
}

}  // namespace brask
