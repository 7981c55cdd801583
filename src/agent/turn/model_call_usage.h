// ModelCallUsage: what one request that a model has begun to answer has used up, and who made it of
// whom.
#pragma once

#include <optional>
#include <string>

#include "models/wire/model_call.h"

namespace brask {

struct ModelCallUsage {
  std::string call_id;  // new for every record
  std::string turn_id;
  std::string model;  // as it was asked for
  std::optional<std::string> response_model;
  ProviderKind provider{};
  ProviderIdentity route;
  std::optional<std::string> endpoint;  // an address without any login
  ReplyUsage tokens;
  std::optional<std::string> catalog_model_id;
  std::optional<std::string> workspace_id;
  std::optional<std::string> assistant_id;
  bool is_subagent = false;
  bool is_unknown = false;  // the service didn't say what it has counted

  static ModelCallUsage of(const std::string& turn_id, const EngineSettings& config,
                           const ModelReply& reply);
};

}  // namespace brask
