#include "work/chief/ledger/chief_store.h"

#include "base/crypto/random.h"
#include "work/chief/ledger/ledger_schema.h"
#include "work/chief/ledger/profile_ledger.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

fs::path leases_of(const fs::path& file) { return file.native() + ".epochs"; }

}  // namespace

Database& ChiefStore::open(Access access) {
  if (!database_) make();
  if (access_ != access) {
    database_->run(access == Access::reads ? "PRAGMA query_only = ON" : "PRAGMA query_only = OFF");
    access_ = access;
  }
  return *database_;
}

void ChiefStore::make() {
  if (file_.has_parent_path()) fs::create_directories(file_.parent_path());
  try {
    database_.emplace(file_);
    migrate_chief_ledger(*database_);
    ledger::add_missing_chief_config(*database_);
  } catch (const SqliteError& error) {
    database_.reset();
    throw Failure("Open Brask Super-Agent database at " + file_.string() + ": " + error.what());
  } catch (...) {
    database_.reset();
    throw;
  }
}

std::string ChiefStore::epoch() {
  const auto turn = leases_.lock();
  while (!lease_) {
    const std::string epoch = new_uuid();
    const fs::path path = leases_of(file_) / epoch;
    fs::create_directories(path.parent_path());
    auto lock = FileLock::try_acquire(path);
    // Somebody who looked for dead ones may have been quicker.
    if (lock && lock->is_at(path)) lease_.emplace(Lease{epoch, *std::move(lock)});
  }
  return lease_->epoch;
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
