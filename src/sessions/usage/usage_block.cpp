#include "sessions/usage/usage_block.h"

#include "sessions/usage/usage_index.h"

namespace brask {

// By what tells most of them apart.
std::size_t UsageOrigins::Hash::operator()(const UsageOrigin& origin) const {
  const std::hash<std::string_view> hash;
  return hash(origin.session_id) * 31 + hash(origin.effective_model_name) * 7 +
         hash(origin.response_model.value_or("")) + hash(origin.model_config_id) * 3;
}

UsageEntry::UsageEntry(const StoredTokenUsageRecord& record, const UsageOrigin* origin)
    : UsageCounts(record),
      from(origin),
      id(UsageKeys::of_id(record.id)),
      attempt(UsageKeys::of_attempt(record.attempt_id.value_or(""))) {}

UsageBlock::UsageBlock(std::span<const StoredTokenUsageRecord> records, UsageOrigins& origins) {
  entries_.reserve(records.size());
  for (const StoredTokenUsageRecord& record : records) {
    const UsageOrigin& origin = record;
    const bool is_same = !entries_.empty() && entries_.back().origin() == origin;
    entries_.emplace_back(record, is_same ? entries_.back().from : origins.keep(origin));
  }
}

}  // namespace brask
