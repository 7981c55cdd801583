#include "base/sqlite/schema.h"

#include "base/sqlite/write_ahead.h"

namespace brask {

bool bring_up_to_date(Database& database, const Schema& schema) {
  const auto newest = static_cast<std::int64_t>(schema.versions.size());
  const auto version = [&] { return database.number("PRAGMA user_version").value_or(0); };
  if (version() < newest) {
    if (version() == 0) write_ahead(database, schema.name);
    Transaction change(database);
    // Somebody else may have done it meanwhile.
    while (version() < newest) {
      const std::int64_t next = version() + 1;
      database.run_script(schema.versions[static_cast<std::size_t>(next - 1)]);
      database.run_script("PRAGMA user_version = " + std::to_string(next));
    }
    change.commit();
  }
  if (version() > newest) return false;
  database.run_script(schema.indexes);  // waits for no writer when there is nothing to make
  return true;
}

void add_columns(Database& database, std::span<const LaterColumn> columns) {
  for (const LaterColumn& it : columns) {
    const auto is_there = [&] {
      return database.number("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", it.table, it.name)
          .has_value();
    };
    if (is_there()) continue;
    try {
      database.run("ALTER TABLE " + std::string(it.table) + " ADD COLUMN " + std::string(it.name) +
                   " " + std::string(it.declaration));
    } catch (const SqliteError&) {
      if (!is_there()) throw;  // else another process was quicker
    }
  }
}

}  // namespace brask
