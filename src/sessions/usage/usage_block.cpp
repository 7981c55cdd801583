#include "sessions/usage/usage_block.h"

#include <algorithm>

namespace brask {

namespace {

std::uint32_t size_of(const std::string& text) { return static_cast<std::uint32_t>(text.size()); }

}  // namespace

// By what tells most of them apart.
std::size_t UsageOrigins::Hash::operator()(const UsageOrigin& origin) const {
  const std::hash<std::string_view> hash;
  return hash(origin.session_id) * 31 + hash(origin.effective_model_name) * 7 +
         hash(origin.response_model.value_or("")) + hash(origin.model_config_id) * 3;
}

bool UsageEntry::operator==(const UsageEntry& other) const {
  return UsageCounts::operator==(other) && origin_ == other.origin_ && id_ == other.id_ &&
         attempt_ == other.attempt_ && request_ == other.request_ && turn_ == other.turn_ &&
         all_texts() == other.all_texts();
}

StoredTokenUsageRecord UsageEntry::record() const {
  StoredTokenUsageRecord record{*origin_, *this, std::string(id()), {}, {}, {}};
  std::size_t at = id_;
  if (attempt_ != kNone) record.attempt_id = text(at, attempt_);
  at += length(attempt_);
  if (request_ != kNone) record.request_id = text(at, request_);
  at += length(request_);
  record.turn_id = text(at, turn_);
  return record;
}

UsageBlock::UsageBlock(std::span<const StoredTokenUsageRecord> records, UsageOrigins& origins) {
  std::string texts;
  entries_.reserve(records.size());
  const StoredTokenUsageRecord* last = nullptr;
  for (const StoredTokenUsageRecord& record : records) {
    UsageEntry& entry = entries_.emplace_back();
    static_cast<UsageCounts&>(entry) = record;
    const UsageOrigin& origin = record;
    const bool same = last && static_cast<const UsageOrigin&>(*last) == origin;
    entry.origin_ = same ? entries_[entries_.size() - 2].origin_ : origins.keep(origin);
    last = &record;
    entry.id_ = size_of(record.id);
    if (record.attempt_id) entry.attempt_ = size_of(*record.attempt_id);
    if (record.request_id) entry.request_ = size_of(*record.request_id);
    entry.turn_ = size_of(record.turn_id);
    texts += record.id;
    texts += record.attempt_id.value_or("");
    texts += record.request_id.value_or("");
    texts += record.turn_id;
  }
  texts_ = std::make_unique<char[]>(texts.size());
  std::ranges::copy(texts, texts_.get());
  const char* at = texts_.get();
  for (UsageEntry& entry : entries_) {
    entry.texts_ = at;
    at += entry.all_texts().size();
  }
}

UsageBlock::UsageBlock(std::span<const UsageEntry> entries)
    : entries_(entries.begin(), entries.end()) {
  std::size_t size = 0;
  for (const UsageEntry& entry : entries_) size += entry.all_texts().size();
  texts_ = std::make_unique<char[]>(size);
  char* at = texts_.get();
  for (UsageEntry& entry : entries_) {
    const std::string_view texts = entry.all_texts();
    entry.texts_ = at;
    at = std::ranges::copy(texts, at).out;
  }
}

}  // namespace brask
