#include "base/sqlite/whole_database.h"

#include <sqlite3.h>

#include <system_error>

#include "base/files/json_file.h"

namespace brask {

namespace fs = std::filesystem;

void check_whole(const fs::path& path) {
  std::error_code ignored;
  if (!fs::exists(path, ignored)) return;
  Database database(path, Opening::existing);
  Query check(database, "PRAGMA quick_check(1)");
  const std::string found = check.next() ? check.text(0) : "no answer";
  if (found != "ok") throw SqliteError(SQLITE_CORRUPT, path.string() + " is damaged: " + found);
}

void set_aside_database(const fs::path& path, const std::string& why) {
  set_aside(path, why);
  const fs::path changes = path.string() + "-wal";
  std::error_code ignored;
  if (fs::exists(changes, ignored)) set_aside(changes, "It belongs to a damaged database");
  fs::remove(path.string() + "-shm", ignored);
}

}  // namespace brask
