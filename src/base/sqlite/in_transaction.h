// in_transaction: work on a database that is done whole or not at all.
#pragma once

#include <type_traits>

#include "base/sqlite/database.h"

namespace brask {

// Gives what `work()` does. When that throws, nothing has changed.
auto in_transaction(Database& database, Transaction::Kind kind, const auto& work) {
  Transaction transaction(database, kind);
  if constexpr (std::is_void_v<decltype(work())>) {
    work();
    transaction.commit();
  } else {
    auto result = work();
    transaction.commit();
    return result;
  }
}

}  // namespace brask
