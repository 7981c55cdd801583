// Brings databases of older programs up to date.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/sqlite/database.h"

namespace brask {

struct Schema {
  std::string name;  // of the database, in messages
  // What made each version from the one before. They stay as they are for ever: a change of the
  // tables is one more.
  std::span<const char* const> versions;
  // Each CREATE INDEX IF NOT EXISTS. Existing files get new ones without a new version, so that
  // older programs can go on with them.
  const char* indexes = "";
};

// Makes the tables of a new file, which gets a write-ahead log, and brings those of an older one up
// to date: whole or not at all. False when a newer program has written the file, which then stays
// as it is.
bool bring_up_to_date(Database& database, const Schema& schema);

// For databases without versions: a column that their tables haven't always had. All are words of
// ours.
struct LaterColumn {
  std::string_view table, name, declaration;
};
// Adds the columns that their tables lack.
void add_columns(Database& database, std::span<const LaterColumn> columns);

}  // namespace brask
