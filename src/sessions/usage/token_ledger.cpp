/*
 * Keeps the usage files, the owners of sessions and a snapshot of the records together under one
 * lock, so that recording, resetting and reading work on the same state. Each of those calls takes
 * the lock and refreshes from disk before it looks at the records; the two that write also take
 * the writers' lock before the refresh. The snapshot is built when someone asks for it and dropped
 * on a change, while readers go on using the one they hold.
 */
#include "sessions/usage/token_ledger.h"

#include <algorithm>
#include <set>

#include "base/crypto/random.h"

namespace brask {

UsageRecords::UsageRecords(std::shared_ptr<UsageOrigins> origins, const IndexedRecords& index,
                           const UsageOwners& owners)
    : origins_(std::move(origins)), blocks_(index.blocks()), records_(index.records()) {
  // The keys are addresses, which works because the shared origins are never moved or removed. An
  // origin gets a copy here if completing it changes something; the rest are read from the
  // collection.
  origins_->for_each([&](const UsageOrigin& origin) {
    if (origin.workspace_id && origin.assistant_id) return;
    UsageOrigin completed = origin;
    owners.complete(completed);
    if (completed != origin) completed_.emplace(&origin, std::move(completed));
  });
}

const UsageOrigin& UsageRecords::origin_of(const UsageEntry& entry) const {
  const auto found = completed_.find(&entry.origin());
  return found == completed_.end() ? entry.origin() : found->second;
}

void TokenLedger::Known::refresh() {
  // Two separate steps, since joining them with || would leave the owners stale whenever the files
  // had changed.
  if (files.refresh()) records.reset();
  if (owners.refresh()) records.reset();
}

void TokenLedger::Known::find_owners() {
  std::set<std::string> unknown;
  files.origins()->for_each([&](const UsageOrigin& origin) {
    const std::string& session = origin.session_id;
    if (!origin.workspace_id && !session.empty() && !owners.is_known(session)) {
      unknown.insert(session);
    }
  });
  owners.find_sessions(unknown);
}

std::shared_ptr<const UsageRecords> TokenLedger::records() {
  const auto known = known_.lock();
  known->refresh();
  known->files.check();
  if (!known->records) {
    known->find_owners();
    known->records = std::make_shared<const UsageRecords>(known->files.origins(),
                                                          known->files.index(), known->owners);
  }
  return known->records;
}

TokenLedger::Recorded TokenLedger::record(StoredTokenUsageRecord record) {
  const auto known = known_.lock();
  auto& [files, owners, records] = *known;
  // Taken before the refresh: otherwise another daemon could append the same request after it, and
  // `find` would miss it.
  const FileLock writing = files.lock_writers();
  known->refresh();
  record.clear_if_unknown();
  const UsageEntry entry(record, files.origins()->keep(record));
  if (const auto place = files.index().find(entry)) {
    const UsageEntry& known_entry = *files.index().records()[*place];
    StoredTokenUsageRecord stored = files.stored(known_entry).value_or(record);
    owners.complete(stored);
    return {std::move(stored), false};
  }
  if (files.is_reset(entry)) return {std::move(record), false};

  // Zero counts as not given: 10 in and 5 out become 15, while a record whose counts were cleared
  // stays at 0.
  if (record.total_tokens == 0) {
    record.total_tokens = saturating_sum(record.input_tokens, record.output_tokens);
  }
  if (!record.workspace_id && !record.session_id.empty() && !owners.is_known(record.session_id)) {
    owners.find_sessions({record.session_id});
  }
  owners.complete(record);
  if (record.id.empty()) record.id = "usage-" + new_hex_id();
  files.append(record);
  records.reset();
  return {std::move(record), true};
}

TokenLedger::ResetCounts TokenLedger::reset(const std::optional<std::string>& session_id) {
  const auto known = known_.lock();
  UsageFiles& files = known->files;
  const FileLock writing = files.lock_writers();
  known->refresh();
  files.check();
  const auto matches = [&](const UsageEntry& entry) {
    return !session_id || entry.origin().session_id == *session_id;
  };
  const auto& records = files.index().records();
  const auto removed = static_cast<std::size_t>(
      std::ranges::count_if(records, [&](const UsageEntry* entry) { return matches(*entry); }));
  // Worked out before the removal, as `records` refers to the live index.
  const ResetCounts counts{removed, records.size() - removed};
  if (removed > 0) files.reset(matches);
  return counts;
}

}  // namespace brask
