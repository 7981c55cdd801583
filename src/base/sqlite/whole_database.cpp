#include "base/sqlite/whole_database.h"

#include <sqlite3.h>

#include <system_error>

#include "base/files/json_file.h"

namespace brask {

namespace fs = std::filesystem;

void check_if_suspect(const fs::path& path) {
  const fs::path mark = mark_of_damage(path);
  std::error_code ignored;
  if (!fs::exists(mark, ignored)) return;
  if (fs::exists(path, ignored)) {
    Database database(path, Opening::existing);
    Query check(database, "PRAGMA quick_check(1)");
    const std::string found = check.next() ? check.text(0) : "no answer";
    if (found != "ok") throw SqliteError(SQLITE_CORRUPT, path.string() + " is damaged: " + found);
  }
  fs::remove(mark, ignored);
}

void set_aside_database(const fs::path& path, const std::string& why) {
  set_aside(path, why);
  const fs::path changes = path.string() + "-wal";
  std::error_code ignored;
  if (fs::exists(changes, ignored)) set_aside(changes, "It belongs to a damaged database");
  fs::remove(path.string() + "-shm", ignored);
  fs::remove(mark_of_damage(path), ignored);
}

}  // namespace brask
