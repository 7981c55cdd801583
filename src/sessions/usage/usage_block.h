// UsageBlock: many usage records in little memory. A year of them has half a million.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <span>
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

// What a record is known by, as hashes: no two of a million records share one by chance.
using UsageKey = std::uint64_t;

// What reports need of a record. The names of the request and of its turn stay in the file.
struct UsageEntry : UsageCounts {
  UsageEntry(const StoredTokenUsageRecord& record, const UsageOrigin* origin);

  const UsageOrigin& origin() const { return *from; }

  const UsageOrigin* from;  // belongs to the collection
  // Zero where there is none.
  UsageKey id;
  UsageKey attempt;

  bool operator==(const UsageEntry&) const = default;
};

// Never changes once it is made.
using UsageBlock = std::vector<UsageEntry>;
std::shared_ptr<const UsageBlock> usage_block(std::span<const StoredTokenUsageRecord> records,
                                              UsageOrigins& origins);
using UsageBlocks = std::vector<std::shared_ptr<const UsageBlock>>;

}  // namespace brask
