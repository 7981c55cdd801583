/*
 * Opens the Chief's database on first use, brings its schema and config up to date, and switches
 * the one connection between reading and changing.
 */
#include "work/chief/ledger/chief_store.h"

#include "base/sqlite/whole_database.h"
#include "work/chief/ledger/ledger_schema.h"
#include "work/chief/ledger/profile_ledger.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

void connect(std::optional<Database>& database, const fs::path& file) {
  if (file.has_parent_path()) fs::create_directories(file.parent_path());
  try {
    open_whole(file, [&] {
      database.emplace(file);
      migrate_chief_ledger(*database);
      ledger::add_missing_chief_config(*database);
    });
  } catch (const SqliteError& error) {
    // Left empty, so that the next open() connects anew instead of using a half-prepared database.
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

}  // namespace brask
