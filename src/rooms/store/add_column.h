// add_column: brings a table of an older database up to date.
#pragma once

#include <string>
#include <string_view>

#include "base/sqlite/database.h"

namespace brask {

// Does nothing when the table has it. All three are words of ours.
inline void add_column(Database& database, std::string_view table, std::string_view name,
                       std::string_view declaration) {
  if (database.number("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", table, name)) return;
  database.run("ALTER TABLE " + std::string(table) + " ADD COLUMN " + std::string(name) + " " +
               std::string(declaration));
}

}  // namespace brask
