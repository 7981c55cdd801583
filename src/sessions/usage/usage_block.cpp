/*
 * Packs records into compact entries that point to shared origins instead of holding their own
 * copies. `usage_block` fills one block in the order of the records and leaves the origins with
 * the collection, which must outlive it.
 */
#include "sessions/usage/usage_block.h"

#include "sessions/usage/usage_index.h"

namespace brask {

// By what tells most of them apart.
std::size_t UsageOrigins::Hash::operator()(const UsageOrigin& origin) const {
  // Origins that differ in other members alone get the same hash and are told apart by comparison.
  const std::hash<std::string_view> hash;
  return hash(origin.session_id) * 31 + hash(origin.effective_model_name) * 7 +
         hash(origin.response_model.value_or("")) + hash(origin.model_config_id) * 3;
}

UsageEntry::UsageEntry(const StoredTokenUsageRecord& record, const UsageOrigin* origin)
    : UsageCounts(record),
      from(origin),
      id(UsageKeys::of_id(record.id)),
      attempt(UsageKeys::of_attempt(record.attempt_id.value_or(""))) {}

std::shared_ptr<const UsageBlock> usage_block(std::span<const StoredTokenUsageRecord> records,
                                              UsageOrigins& origins) {
  auto block = std::make_shared<UsageBlock>();
  block->reserve(records.size());
  for (const StoredTokenUsageRecord& record : records) {
    const UsageOrigin& origin = record;
    // A record with the same origin as the one before reuses its pointer, which saves a copy of
    // the strings and a lookup under the lock.
    const bool is_same = !block->empty() && block->back().origin() == origin;
    block->emplace_back(record, is_same ? block->back().from : origins.keep(origin));
  }
  return block;
}

}  // namespace brask
