// Usage statistics: what was spent, when, on which models, for whom and through whom.
#pragma once

#include <optional>
#include <string>

#include "models/catalog/model_summaries.h"
#include "sessions/usage/token_ledger.h"

namespace brask {

// An address without logins and keys; nothing when nobody can tell them from the rest.
std::optional<std::string> public_endpoint(const std::optional<std::string>& address);

// `query` has the parameters of "get_token_usage_statistics". Throws Failure when they make no
// sense.
Json usage_statistics(const UsageRecords& records, const Json& query, const ModelSummaries& models);

}  // namespace brask
