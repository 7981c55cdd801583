#include "work/chief/ledger/chief_store.h"

#include "base/crypto/random.h"
#include "base/sqlite/whole_database.h"
#include "work/chief/ledger/ledger_schema.h"
#include "work/chief/ledger/profile_ledger.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path leases_of(const fs::path& file) { return file.native() + ".epochs"; }

void connect(std::optional<Database>& database, const fs::path& file) {
  if (file.has_parent_path()) fs::create_directories(file.parent_path());
  try {
    open_whole(file, [&] {
      database.emplace(file);
      migrate_chief_ledger(*database);
      ledger::add_missing_chief_config(*database);
    });
  } catch (const SqliteError& error) {
    database.reset();
    throw Failure("Open Brask Super-Agent database at " + file.string() + ": " + error.what());
  } catch (...) {
    database.reset();
    throw;
  }
}

}  // namespace

Database& ChiefStore::Connection::open(const fs::path& file, Access access) {
  if (!database) connect(database, file);
  if (lets_through != access) {
    database->run(access == Access::reads ? "PRAGMA query_only = ON" : "PRAGMA query_only = OFF");
    lets_through = access;
  }
  return *database;
}

std::string ChiefStore::epoch() {
  const auto lease = lease_.lock();
  while (!*lease) {
    const std::string epoch = new_uuid();
    const fs::path path = leases_of(file_) / epoch;
    fs::create_directories(path.parent_path());
    auto lock = FileLock::try_acquire(path);
    // Somebody who looked for dead ones may have been quicker.
    if (lock && lock->is_at(path)) lease->emplace(Lease{epoch, *std::move(lock)});
  }
  return (*lease)->epoch;
}

std::vector<std::string> ChiefStore::living_epochs() {
  std::vector<std::string> living{epoch()};
  std::error_code error;
  for (const auto& file : fs::directory_iterator(leases_of(file_), error)) {
    const std::string epoch = file.path().filename();
    if (epoch == living[0]) continue;
    if (const auto free = FileLock::try_acquire(file.path())) {
      fs::remove(file.path(), error);
    } else {
      living.push_back(epoch);
    }
  }
  return living;
}

}  // namespace brask
