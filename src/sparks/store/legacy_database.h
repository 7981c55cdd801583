// "spark_db.json": the tables of Sparks as older versions kept them.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "base/sqlite/database.h"

namespace brask {

struct LegacyTable {
  static constexpr bool closed = true;
  std::vector<std::string> columns;
  std::vector<std::vector<Json>> rows;

  static void fields(auto& f, auto& it) {
    f("columns", it.columns, required);
    f("rows", it.rows, required);
  }
};

// No two have one name: neither may get lost.
struct LegacyTableMap : std::map<std::string, LegacyTable> {};

struct LegacyTables {
  static constexpr bool closed = true;
  LegacyTableMap tables;

  static void fields(auto& f, auto& it) { f("tables", it.tables, required); }
};

struct LegacyDatabase {
  std::string digest;  // of the file
  LegacyTables all;
};

// Reads and checks the file in a Spark's directory, and leaves a copy beside it, once. Nothing when
// there is none. Throws Failure.
std::optional<LegacyDatabase> load_legacy_database(const std::filesystem::path& directory);

// Copies the tables into the database, all or none, unless that has happened before.
void import_legacy_database(Database& database, const LegacyDatabase& legacy);

}  // namespace brask
