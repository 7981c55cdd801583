/*
 * Recognizes reports of the same request and keeps one record for each. Every entry gets up to two
 * strong keys, from its id and its attempt, and a weaker one from its time, session, model and
 * tokens. A hash table leads from keys to places in the list of records, where a new entry is
 * appended and a repeated one fills gaps in what came earlier, so the order of insertion matters.
 * Zero means no key throughout. The list holds plain pointers into blocks, which the index keeps
 * alive.
 */
#include "sessions/usage/usage_index.h"

#include <algorithm>

#include "base/json/json_or_null.h"

namespace brask {

namespace {

constexpr UsageKey kAttempt = 0x9e3779b97f4a7c15;  // sets attempts apart from ids

// The standard promises equal hashes only within one run of the program. The reset file holds
// texts, which UsageKeys::of() hashes anew.
UsageKey hash(std::string_view text) { return std::hash<std::string_view>()(text); }

UsageKey identity(Moment timestamp, std::string_view session, std::string_view model,
                  std::uint64_t input, std::uint64_t output) {
  // Five numbers of 64 bits leave no padding, so equal parts always give equal bytes to hash.
  const std::array<std::uint64_t, 5> parts = {
      static_cast<std::uint64_t>(timestamp.time_since_epoch().count()), hash(session), hash(model),
      input, output};
  return hash({reinterpret_cast<const char*>(parts.data()), sizeof parts});
}

// Takes what `from` has and `to` lacks.
void fill(auto& to, const auto& from) {
  // Optional values count as missing when they hold nothing, texts when they are empty.
  if constexpr (requires { to.has_value(); }) {
    if (!to) to = from;
  } else {
    if (to.empty()) to = from;
  }
}

}  // namespace

UsageKeys::UsageKeys(const UsageEntry& entry)
    : strong{entry.id, entry.attempt},
      identity(brask::identity(entry.timestamp, entry.origin().session_id,
                               entry.origin().effective_model_name, entry.input_tokens,
                               entry.output_tokens)) {
  // An entry with only an attempt turns from {0, a} into {a, 0}, so a search may stop at the first
  // zero.
  if (strong[0] == 0) std::swap(strong[0], strong[1]);
}

UsageKey UsageKeys::of_id(std::string_view id) { return id.empty() ? 0 : hash(id); }

// The same text gives different keys as an id and as an attempt, so both kinds can share one
// table.
UsageKey UsageKeys::of_attempt(std::string_view id) { return id.empty() ? 0 : hash(id) ^ kAttempt; }

UsageKey UsageKeys::of(std::string_view text) {
  if (text.starts_with("id:")) return of_id(text.substr(3));
  if (text.starts_with("attempt:")) return of_attempt(text.substr(8));
  // What is left is an identity written as an array of time, session, model, input and output.
  // Anything else gives zero, no key.
  const Json parts = json_or_null(text);
  if (!parts.array() || parts.array()->size() != 5) return 0;
  const JsonArray& part = *parts.array();
  const auto timestamp = from_rfc3339(part[0].text().value_or(""));
  if (!timestamp) return 0;
  return brask::identity(*timestamp, part[1].text().value_or(""), part[2].text().value_or(""),
                         part[3].natural().value_or(0), part[4].natural().value_or(0));
}

// For 300 keys this makes 300 + 100 + 16 = 416 slots. It must not be called for fewer keys than
// the table holds.
void UsagePlaces::reserve(std::size_t keys) {
  // A quarter of the slots stays free, so that keys are found near their own.
  std::vector<UsageKey> old_keys(keys + keys / 3 + 16);
  std::vector<std::uint32_t> old_places(old_keys.size());
  keys_.swap(old_keys);
  places_.swap(old_places);
  for (std::size_t slot = 0; slot < old_keys.size(); ++slot) {
    if (old_keys[slot] == 0) continue;
    // The slot depends on the size of the table, so each key has to find its place anew.
    const std::size_t now = slot_of(old_keys[slot]);
    keys_[now] = old_keys[slot];
    places_[now] = old_places[slot];
  }
}

std::size_t UsagePlaces::slot_of(UsageKey key) const {
  // Goes on to the next slot until it meets the key or a free one. This ends only because some
  // slots are always free, and it needs a table that isn't empty. Zero can't be a key here, as it
  // marks a free slot.
  std::size_t slot = key % keys_.size();
  while (keys_[slot] != 0 && keys_[slot] != key) slot = (slot + 1) % keys_.size();
  return slot;
}

std::optional<std::uint32_t> UsagePlaces::find(UsageKey key) const {
  if (keys_.empty()) return std::nullopt;
  const std::size_t slot = slot_of(key);
  return keys_[slot] == key ? std::optional(places_[slot]) : std::nullopt;
}

void UsagePlaces::set(UsageKey key, std::uint32_t place) {
  // Of 416 slots, 333 may be taken: 333 + 83 reaches 416, and the table grows to 681. An empty
  // table gets its first 16 slots here.
  if (size_ + size_ / 4 >= keys_.size()) reserve(size_ + size_ / 2);
  const std::size_t slot = slot_of(key);
  size_ += keys_[slot] == 0;
  keys_[slot] = key;
  places_[slot] = place;
}

std::optional<std::size_t> IndexedRecords::find(const UsageEntry& entry) const {
  return find(entry, UsageKeys(entry));
}

std::optional<std::size_t> IndexedRecords::find(const UsageEntry& entry,
                                                const UsageKeys& keys) const {
  for (const UsageKey key : keys.strong) {
    if (key == 0) break;
    if (const auto found = places_.find(key)) return found;
  }
  const auto found = places_.find(keys.identity);
  if (!found) return std::nullopt;
  const UsageEntry& other = *records_[*found];
  // Two ids that are both there would have been found above if they were equal, so these are two
  // requests that merely look alike. If one side lacks the id, they count as one.
  const bool told_apart =
      (entry.id != 0 && other.id != 0) || (entry.attempt != 0 && other.attempt != 0);
  return told_apart ? std::nullopt : std::optional<std::size_t>(found);
}

void IndexedRecords::reserve(std::size_t records) {
  records_.reserve(records);
  // Reckons with one strong key and one identity for each record; set() makes more room if there
  // are more.
  places_.reserve(2 * records);
}

void IndexedRecords::insert(std::shared_ptr<const UsageBlock> block,
                            const std::unordered_set<UsageKey>& left_out) {
  for (const UsageEntry& entry : *block) {
    const UsageKeys keys(entry);
    if (keys.are_in(left_out)) continue;
    const auto found = find(entry, keys);
    const auto place = static_cast<std::uint32_t>(found.value_or(records_.size()));
    // Keys of a repeat lead to the record found. If it adds an attempt to a known id, a later
    // report with only that attempt is recognized too.
    for (const UsageKey key : keys.strong) {
      if (key != 0) places_.set(key, place);
    }
    // The first record with an identity keeps it, even if another with a different id shares it.
    if (!places_.find(keys.identity)) places_.set(keys.identity, place);
    if (found) {
      merge(place, entry);
    } else {
      records_.push_back(&entry);
    }
  }
  // Keeps the entries alive to which the list now points.
  blocks_.push_back(std::move(block));
}

// Others may be reading the record as it was, so the merged one is new.
void IndexedRecords::merge(std::size_t place, const UsageEntry& entry) {
  UsageEntry merged = *records_[place];
  UsageOrigin origin = merged.origin();
  const UsageOrigin& other = entry.origin();
  fill(origin.model_config_id, other.model_config_id);
  fill(origin.effective_model_name, other.effective_model_name);
  fill(origin.response_model, other.response_model);
  fill(origin.provider_name, other.provider_name);
  fill(origin.group, other.group);
  fill(origin.provider_instance_id, other.provider_instance_id);
  fill(origin.endpoint, other.endpoint);
  fill(origin.workspace_id, other.workspace_id);
  fill(origin.assistant_id, other.assistant_id);
  fill(origin.channel_name, other.channel_name);
  fill(origin.binding_fingerprint, other.binding_fingerprint);
  fill(origin.protocol, other.protocol);
  fill(origin.authentication, other.authentication);
  fill(origin.engine_kind, other.engine_kind);
  merged.from = origins_->keep(std::move(origin));
  if (merged.id == 0) merged.id = entry.id;
  if (merged.attempt == 0) merged.attempt = entry.attempt;
  fill(merged.cache_reported_input_tokens, entry.cache_reported_input_tokens);
  fill(merged.cache_input_semantics, entry.cache_input_semantics);
  // Count and flag go over together, since a count without the flag says nothing: 0 without it
  // gives way to 80 with it.
  if (!merged.cached_tokens_available && entry.cached_tokens_available) {
    merged.cached_tokens = entry.cached_tokens;
    merged.cached_tokens_available = true;
  }
  // No flag tells whether this was reported, so the larger number wins.
  merged.cache_write_tokens = std::max(merged.cache_write_tokens, entry.cache_write_tokens);
  // A repeat that adds nothing costs no new block.
  if (merged == *records_[place]) return;
  auto block = std::make_shared<const UsageBlock>(1, std::move(merged));
  // The old entry stays in its own block, so pointers handed out earlier remain valid as long as
  // the blocks do.
  records_[place] = &block->front();
  blocks_.push_back(std::move(block));
}

}  // namespace brask
