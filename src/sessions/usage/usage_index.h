// IndexedRecords: every request to a model once, however often it was reported.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_set>
#include <vector>

#include "sessions/usage/usage_block.h"

namespace brask {

// All that a record is known by.
struct UsageKeys {
  explicit UsageKeys(const UsageEntry& entry);
  // The key that a text stands for, as records write it.
  static UsageKey of(std::string_view text);
  // Zero for an empty one.
  static UsageKey of_id(std::string_view id);
  static UsageKey of_attempt(std::string_view id);

  // Whether any of them is.
  bool are_in(const std::unordered_set<UsageKey>& keys) const {
    return !keys.empty() &&
           (keys.contains(strong[0]) || keys.contains(strong[1]) || keys.contains(identity));
  }

  std::array<UsageKey, 2> strong{};  // from the front; zero where there is none
  UsageKey identity = 0;
};

// The places of records by their keys. A year of them has two million, so each takes little room.
class UsagePlaces {
 public:
  void reserve(std::size_t keys);
  std::optional<std::uint32_t> find(UsageKey key) const;
  void set(UsageKey key, std::uint32_t place);

 private:
  // Where the key stands, or is to stand.
  std::size_t slot_of(UsageKey key) const;

  std::vector<UsageKey> keys_;  // zero where a slot is free
  std::vector<std::uint32_t> places_;
  std::size_t size_ = 0;
};

// Who reports a request twice gives both records one id or one attempt id. Records of older
// versions may have neither: they are the same when the time, the session, the model and the
// tokens are.
class IndexedRecords {
 public:
  explicit IndexedRecords(UsageOrigins& origins) : origins_(&origins) {}

  // In the order in which they came.
  const std::vector<const UsageEntry*>& records() const { return records_; }
  // What the records lie in.
  const UsageBlocks& blocks() const { return blocks_; }

  // Where the record stands that this one repeats.
  std::optional<std::size_t> find(const UsageEntry& entry) const;

  void reserve(std::size_t records);

  // Adds the records of a block, except those with a key in `left_out`. One that repeats
  // another fills in what that lacks.
  void insert(std::shared_ptr<const UsageBlock> block,
              const std::unordered_set<UsageKey>& left_out);

 private:
  std::optional<std::size_t> find(const UsageEntry& entry, const UsageKeys& keys) const;
  void merge(std::size_t place, const UsageEntry& entry);

  UsageOrigins* origins_;
  UsageBlocks blocks_;
  std::vector<const UsageEntry*> records_;
  UsagePlaces places_;
};

}  // namespace brask
