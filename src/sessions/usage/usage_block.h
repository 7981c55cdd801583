// UsageBlock: many usage records in little memory. A year of them has half a million.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/async/guarded.h"
#include "sessions/usage/usage_record.h"

namespace brask {

// One copy of each origin. They are never changed or removed, so that whoever shares the
// collection may read them at any time. For any thread.
class UsageOrigins {
 public:
  const UsageOrigin* keep(UsageOrigin origin) {
    return &*origins_.lock()->insert(std::move(origin)).first;
  }
  void for_each(const std::function<void(const UsageOrigin&)>& visit) const {
    for (const auto now = origins_.lock(); const UsageOrigin& origin : *now) visit(origin);
  }

 private:
  struct Hash {
    std::size_t operator()(const UsageOrigin& origin) const;
  };
  Guarded<std::unordered_set<UsageOrigin, Hash>> origins_;
};

// A record in a block. Its texts belong to the block, its origin to the collection.
class UsageEntry : public UsageCounts {
 public:
  const UsageOrigin& origin() const { return *origin_; }
  std::string_view id() const { return {texts_, id_}; }
  bool has_attempt_id() const { return attempt_ != kNone; }
  std::string_view attempt_id() const { return text(id_, attempt_); }
  StoredTokenUsageRecord record() const;

  bool operator==(const UsageEntry& other) const;

 private:
  friend class UsageBlock;
  static constexpr std::uint32_t kNone = ~0u;
  static std::uint32_t length(std::uint32_t size) { return size == kNone ? 0 : size; }
  std::string_view text(std::size_t from, std::uint32_t size) const {
    return {texts_ + from, length(size)};
  }
  std::string_view all_texts() const {
    return {texts_, std::size_t(id_) + length(attempt_) + length(request_) + turn_};
  }

  const UsageOrigin* origin_ = nullptr;
  const char* texts_ = nullptr;  // the ids one after the other, with these lengths
  std::uint32_t id_ = 0;
  std::uint32_t attempt_ = kNone;
  std::uint32_t request_ = kNone;
  std::uint32_t turn_ = 0;
};

// Never changes.
class UsageBlock {
 public:
  UsageBlock(std::span<const StoredTokenUsageRecord> records, UsageOrigins& origins);
  // Copies of entries of another one.
  explicit UsageBlock(std::span<const UsageEntry> entries);
  UsageBlock(const UsageBlock&) = delete;
  UsageBlock& operator=(const UsageBlock&) = delete;

  const std::vector<UsageEntry>& entries() const { return entries_; }

 private:
  std::vector<UsageEntry> entries_;
  std::unique_ptr<char[]> texts_;
};
using UsageBlocks = std::vector<std::shared_ptr<const UsageBlock>>;

}  // namespace brask
