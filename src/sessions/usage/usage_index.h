// IndexedRecords: every request to a model once, however often it was reported.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "sessions/usage/usage_block.h"

namespace brask {

// What a record is known by, as hashes: no two of a million records share one by chance.
using UsageKey = std::uint64_t;
struct UsageKeys {
  explicit UsageKeys(const UsageEntry& entry);
  // The key that a text stands for, as records write it.
  static UsageKey of(std::string_view text);

  std::array<UsageKey, 2> strong{};  // from the front; zero where there is none
  UsageKey identity = 0;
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
  std::unordered_map<UsageKey, std::uint32_t> places_;
};

}  // namespace brask
