/*
 * Moves the tables of a Spark from the JSON file that held them into its SQLite database. Loading
 * parses and checks the whole file, takes its hash and makes a backup, all before the database is
 * touched. Importing then creates the tables in one transaction and notes the hash in a marker
 * table, by which later calls know that the work is done. Whatever doesn't fit throws Failure, and
 * the JSON file itself is left as it is.
 */
#include "sparks/store/legacy_database.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "sparks/store/spark_files.h"
#include "sparks/store/sql_filter.h"
#include "sparks/store/sql_values.h"

namespace brask {

// Reads the opening token itself, so that something like [] is refused by its type before any
// member is read.
template <class Record>
static Record read_legacy_object(JsonInput& in) {
  const auto found = in.next();
  if (found.kind != Json::Kind::object) fail_type(in, found, "a legacy JSON object");
  Record record;
  record::read_members(in, record);
  return record;
}

// Reads the map by hand to notice a name that comes twice: emplace() keeps the first, and reports
// the second as not inserted.
template <>
struct JsonForm<LegacyTableMap> {
  static LegacyTableMap read(JsonInput& in) {
    if (in.next().kind != Json::Kind::object)
      in.fail("expected a map of unique legacy Spark tables");
    LegacyTableMap tables;
    while (const auto name = in.next_member()) {
      const std::string key(*name);
      if (!tables.emplace(key, read_legacy_object<LegacyTable>(in)).second) {
        in.fail("duplicate legacy table name");
      }
    }
    return tables;
  }
};

namespace {

constexpr std::string_view kFile = "spark_db.json";
constexpr std::string_view kBackup = "spark.db.legacy-json.bak";
constexpr std::size_t kAnySize = SIZE_MAX;
constexpr std::size_t kMostBytes = 256 * 1024 * 1024;

[[noreturn]] void fail(const std::string& why) {
  throw Failure("legacy Spark database migration failed: " + why);
}

bool is_name(std::string_view text) { return !text.empty() && text.find('\0') == text.npos; }

// Refuses a table before anything is created from it. Each row must be as wide as the list of
// columns, so two values for one column fail here and not in the middle of an import.
void check(const std::string& name, const LegacyTable& table) {
  const bool is_valid =
      is_name(name) && !table.columns.empty() && std::ranges::all_of(table.columns, is_name) &&
      std::ranges::all_of(table.rows,
                          [&](const auto& row) { return row.size() == table.columns.size(); });
  if (!is_valid) fail("invalid legacy table " + write_json(name));
  for (const auto& row : table.rows) std::ranges::for_each(row, check_sql_value);
}

// Doubles each quote within the name: t"x becomes "t""x".
std::string quote_identifier(std::string_view name) {
  std::string quoted = "\"";
  for (const char c : name) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + '"';
}

// Whether SQLite has kept what it was given. It says "0a" for "0A", and 1.0 for a real 1.
bool is_same(const Json& stored, const Json& given) {
  const Json& one = stored["value"];
  const Json& other = given["value"];
  if (stored["type"] != given["type"]) return false;
  if (stored["type"] == "blob") return equal_ignoring_case(*one.text(), *other.text());
  // Numbers are compared by value, so 1 equals 1.0. Without the test of one.number(), two values
  // that aren't numbers would count as equal, both being empty there.
  return one == other || (one.number() && one.number() == other.number());
}

void import_table(Database& database, const std::string& name, const LegacyTable& table) {
  const std::string table_name = quote_identifier(name);
  std::vector<std::string> columns;
  for (const std::string& column : table.columns) columns.push_back(quote_identifier(column));
  // The columns get no type, so SQLite converts nothing: an integer stays an integer, and a text
  // of digits stays a text.
  database.run(fill_in("CREATE TABLE {} ({})", table_name, joined(columns, ", ")));
  const std::vector<std::string> places(columns.size(), "?");
  // RETURNING gives back each row as SQLite has stored it, to be compared with what was bound.
  const std::string insert =
      fill_in("INSERT INTO {} VALUES ({}) RETURNING *", table_name, joined(places, ", "));
  for (const auto& row : table.rows) {
    Query query(database, insert);
    for (std::size_t at = 0; at < row.size(); ++at) {
      // Parameters count from 1, but the columns read below count from 0.
      bind_sql_value(query, static_cast<int>(at) + 1, row[at], kAnySize);
    }
    query.next();
    for (std::size_t at = 0; at < row.size(); ++at) {
      const Json stored = read_sql_value(query, static_cast<int>(at)).value;
      if (!is_same(stored, row[at])) fail("value mismatch for " + table_name);
    }
    // Steps on until the statement is finished, since the row comes before its end.
    while (query.next()) {
    }
  }
}

}  // namespace

std::optional<LegacyDatabase> load_legacy_database(const std::filesystem::path& directory) {
  const auto text = read_spark_file(directory, kFile, kMostBytes);
  if (!text) return std::nullopt;
  // The hash is of the bytes as they are in the file, so even a changed space makes it another
  // database to the import.
  LegacyDatabase legacy = {.digest = to_hex(sha256(*text))};
  const std::string path = to_utf8((directory / kFile).string());
  try {
    TextInput in(*text);
    legacy.all = read_legacy_object<LegacyTables>(in);
    in.end();
    for (const auto& [name, table] : legacy.all.tables) check(name, table);
  } catch (const JsonError& error) {
    fail(path + ": " + error.what());
  }
  // A backup from an earlier start is kept, not overwritten. Reading it back therefore shows both
  // a failed copy and a JSON file that has changed since.
  create_file(directory / kBackup, *text);
  if (read_spark_file(directory, kBackup) != text) {
    fail(fill_in("{} does not match {}; neither file was replaced",
                 to_utf8((directory / kBackup).string()), kFile));
  }
  return legacy;
}

void import_legacy_database(Database& database, const LegacyDatabase& legacy) {
  // The tables and the marker are committed together, so an import that stops halfway leaves
  // neither and can start over.
  Transaction transaction(database);
  const std::string marker(kImportTable);
  database.run(
      fill_in("CREATE TABLE IF NOT EXISTS {} "
              "(id INTEGER PRIMARY KEY CHECK (id = 1), sha256 TEXT NOT NULL)",
              marker));
  {
    // The block ends this query before the tables are created.
    Query query(database, fill_in("SELECT sha256 FROM {} WHERE id = 1", marker));
    if (query.next()) {
      if (query.text(0) != legacy.digest) fail("legacy database changed after import");
      // Already imported. Leaving without a commit loses nothing, as the marker table was there
      // before.
      return;
    }
  }
  for (const auto& [name, table] : legacy.all.tables) import_table(database, name, table);
  // The id is 1 each time, and the CHECK allows no other, so there can be just one marker.
  database.run(fill_in("INSERT INTO {} VALUES (1, ?)", marker), legacy.digest);
  transaction.commit();
}

}  // namespace brask
