// ChiefStore: the database of the Chief, with all that he and his workers do. What can be done
// with it stands beside this file, by subject; each such function takes the open database, so that
// several make up one transaction:
//
//   store.change(ledger::transition_delegation, id, DelegationStatus::running, std::nullopt);
//   store.change([&](Database& database) { … });
#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

#include "base/async/fair_guarded.h"
#include "base/files/living_processes.h"
#include "base/sqlite/in_transaction.h"

namespace brask {

// For any number of tasks, and several processes. The connection is held only while a function
// works on the database: none of them may wait for anything else. Everything throws SqliteError, or
// another Failure.
class ChiefStore {
 public:
  // Touches nothing yet.
  explicit ChiefStore(const std::filesystem::path& file)
      : file_(file), processes_(file.native() + ".epochs") {}

  // Runs `work` with the database: for one statement. Here and in look(), one that would change
  // something fails.
  template <class Work, class... Values>
  auto read(const Work& work, const Values&... values) {
    const auto connection = connection_.lock();
    return work(connection->open(file_, Access::reads), values...);
  }
  // The same for several statements that have to see one state.
  template <class Work, class... Values>
  auto look(const Work& work, const Values&... values) {
    const auto connection = connection_.lock();
    Database& database = connection->open(file_, Access::reads);
    return in_transaction(database, Transaction::Kind::snapshot,
                          [&] { return work(database, values...); });
  }
  // The same for changes. When `work` throws, nothing has changed.
  template <class Work, class... Values>
  auto change(const Work& work, const Values&... values) {
    const auto connection = connection_.lock();
    Database& database = connection->open(file_, Access::changes);
    return in_transaction(database, Transaction::Kind::write,
                          [&] { return work(database, values...); });
  }

  // Names this process in all that it works on.
  const std::string& epoch() { return processes_.mine(); }
  // The names of all processes that are alive. What others were working on is nobody's any more.
  // Asked inside of change(), it has whoever could have written before.
  std::set<std::string> living_epochs() const { return processes_.all(); }

 private:
  enum class Access { reads, changes };
  struct Connection {
    std::optional<Database> database;  // opened by the first who needs it
    Access lets_through = Access::changes;

    Database& open(const std::filesystem::path& file, Access access);
  };

  const std::filesystem::path file_;
  FairGuarded<Connection> connection_;
  LivingProcesses processes_;
};

}  // namespace brask
