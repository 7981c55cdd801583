#include "sessions/usage/usage_index.h"

#include <algorithm>

namespace brask {

namespace {

constexpr UsageKey kAttempt = 0x9e3779b97f4a7c15;  // sets attempts apart from ids

UsageKey hash(std::string_view text) { return std::hash<std::string_view>()(text); }

UsageKey identity(Moment timestamp, std::string_view session, std::string_view model,
                  std::uint64_t input, std::uint64_t output) {
  const std::array<std::uint64_t, 5> parts = {
      static_cast<std::uint64_t>(timestamp.time_since_epoch().count()), hash(session), hash(model),
      input, output};
  return hash({reinterpret_cast<const char*>(parts.data()), sizeof parts});
}

// Takes what `from` has and `to` lacks.
void fill(auto& to, const auto& from) {
  if constexpr (requires { to.has_value(); }) {
    if (!to) to = from;
  } else {
    if (to.empty()) to = from;
  }
}

}  // namespace

UsageKeys::UsageKeys(const UsageEntry& entry)
    : identity(brask::identity(entry.timestamp, entry.origin().session_id,
                               entry.origin().effective_model_name, entry.input_tokens,
                               entry.output_tokens)) {
  std::size_t count = 0;
  if (!entry.id().empty()) strong[count++] = hash(entry.id());
  if (!entry.attempt_id().empty()) strong[count++] = hash(entry.attempt_id()) ^ kAttempt;
}

UsageKey UsageKeys::of(std::string_view text) {
  if (text.starts_with("id:")) return hash(text.substr(3));
  if (text.starts_with("attempt:")) return hash(text.substr(8)) ^ kAttempt;
  try {
    const Json parts = parse_json(text);
    if (!parts.array() || parts.array()->size() != 5) return 0;
    const JsonArray& part = *parts.array();
    const auto timestamp = from_rfc3339(part[0].text().value_or(""));
    if (!timestamp) return 0;
    return brask::identity(*timestamp, part[1].text().value_or(""), part[2].text().value_or(""),
                           part[3].natural().value_or(0), part[4].natural().value_or(0));
  } catch (const JsonError&) {
    return 0;
  }
}

std::optional<std::size_t> IndexedRecords::find(const UsageEntry& entry) const {
  return find(entry, UsageKeys(entry));
}

std::optional<std::size_t> IndexedRecords::find(const UsageEntry& entry,
                                                const UsageKeys& keys) const {
  for (const UsageKey key : keys.strong) {
    if (key == 0) break;
    if (const auto found = places_.find(key); found != places_.end()) return found->second;
  }
  const auto found = places_.find(keys.identity);
  if (found == places_.end()) return std::nullopt;
  const UsageEntry& other = *records_[found->second];
  const bool told_apart = (!entry.id().empty() && !other.id().empty()) ||
                          (entry.has_attempt_id() && other.has_attempt_id());
  return told_apart ? std::nullopt : std::optional<std::size_t>(found->second);
}

void IndexedRecords::reserve(std::size_t records) {
  records_.reserve(records);
  places_.reserve(2 * records);
}

void IndexedRecords::insert(std::shared_ptr<const UsageBlock> block,
                            const std::unordered_set<UsageKey>& left_out) {
  const auto is_left_out = [&](const UsageKeys& keys) {
    return left_out.contains(keys.identity) || std::ranges::any_of(keys.strong, [&](UsageKey key) {
             return key != 0 && left_out.contains(key);
           });
  };
  for (const UsageEntry& entry : block->entries()) {
    const UsageKeys keys(entry);
    if (!left_out.empty() && is_left_out(keys)) continue;
    const auto found = find(entry, keys);
    const auto place = static_cast<std::uint32_t>(found.value_or(records_.size()));
    for (const UsageKey key : keys.strong) {
      if (key != 0) places_[key] = place;
    }
    places_.try_emplace(keys.identity, place);
    if (found) {
      merge(place, entry);
    } else {
      records_.push_back(&entry);
    }
  }
  blocks_.push_back(std::move(block));
}

// Others may be reading the record as it was, so the merged one is new.
void IndexedRecords::merge(std::size_t place, const UsageEntry& entry) {
  const StoredTokenUsageRecord before = records_[place]->record();
  StoredTokenUsageRecord merged = before;
  const StoredTokenUsageRecord other = entry.record();
  fill(merged.id, other.id);
  fill(merged.model_config_id, other.model_config_id);
  fill(merged.effective_model_name, other.effective_model_name);
  fill(merged.attempt_id, other.attempt_id);
  fill(merged.request_id, other.request_id);
  fill(merged.response_model, other.response_model);
  fill(merged.provider_name, other.provider_name);
  fill(merged.group, other.group);
  fill(merged.provider_instance_id, other.provider_instance_id);
  fill(merged.endpoint, other.endpoint);
  fill(merged.workspace_id, other.workspace_id);
  fill(merged.assistant_id, other.assistant_id);
  fill(merged.channel_name, other.channel_name);
  fill(merged.binding_fingerprint, other.binding_fingerprint);
  fill(merged.protocol, other.protocol);
  fill(merged.authentication, other.authentication);
  fill(merged.engine_kind, other.engine_kind);
  fill(merged.cache_reported_input_tokens, other.cache_reported_input_tokens);
  fill(merged.cache_input_semantics, other.cache_input_semantics);
  if (!merged.cached_tokens_available && other.cached_tokens_available) {
    merged.cached_tokens = other.cached_tokens;
    merged.cached_tokens_available = true;
  }
  merged.cache_write_tokens = std::max(merged.cache_write_tokens, other.cache_write_tokens);
  if (merged == before) return;
  auto block = std::make_shared<const UsageBlock>(std::span(&merged, 1), *origins_);
  records_[place] = &block->entries().front();
  blocks_.push_back(std::move(block));
}

}  // namespace brask
