// ChiefStore: the database of the Chief, with all that he and his workers do. What can be done
// with it stands beside this file, by subject; each such function takes the open database, so that
// several make up one transaction:
//
//   store.change(ledger::transition_delegation, id, DelegationStatus::running, std::nullopt);
//   store.change([&](Database& database) { … });
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/files/file_lock.h"
#include "base/sqlite/database.h"

namespace brask {

// For any number of tasks, and several processes. The connection is held only while a function
// works on the database: none of them may wait for anything else. Everything throws SqliteError, or
// another Failure.
class ChiefStore {
 public:
  // Touches nothing yet.
  explicit ChiefStore(std::filesystem::path file) : file_(std::move(file)) {}

  // Runs `work` with the database: for one statement. Here and in look(), one that would change
  // something fails.
  template <class Work, class... Values>
  auto read(const Work& work, const Values&... values) {
    const auto turn = connection_.lock();
    return work(open(Access::reads), values...);
  }
  // The same for several statements that have to see one state.
  template <class Work, class... Values>
  auto look(const Work& work, const Values&... values) {
    return in_transaction(Transaction::Kind::snapshot, work, values...);
  }
  // The same for changes. When `work` throws, nothing has changed.
  template <class Work, class... Values>
  auto change(const Work& work, const Values&... values) {
    return in_transaction(Transaction::Kind::write, work, values...);
  }

  // Names this process in all that it works on.
  std::string epoch();
  // The names of all processes that are alive. What others were working on is nobody's any more.
  // Asked inside of change(), it has whoever could have written before.
  std::vector<std::string> living_epochs();

 private:
  enum class Access { reads, changes };
  Database& open(Access access);
  void make();

  template <class Work, class... Values>
  auto in_transaction(Transaction::Kind kind, const Work& work, const Values&... values) {
    const auto turn = connection_.lock();
    Database& database = open(kind == Transaction::Kind::write ? Access::changes : Access::reads);
    Transaction transaction(database, kind);
    if constexpr (std::is_void_v<std::invoke_result_t<const Work&, Database&, const Values&...>>) {
      work(database, values...);
      transaction.commit();
    } else {
      auto result = work(database, values...);
      transaction.commit();
      return result;
    }
  }

  // Held as long as the process lives.
  struct Lease {
    std::string epoch;
    FileLock lock;
  };

  const std::filesystem::path file_;
  FairMutex connection_;
  // Both for whoever holds the mutex.
  std::optional<Database> database_;  // opened by the first
  Access access_ = Access::changes;   // what the connection lets through
  FairMutex leases_;
  std::optional<Lease> lease_;
};

}  // namespace brask
