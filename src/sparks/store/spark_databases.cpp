/*
 * Keeps the SQLite databases of Sparks open, and runs statements on them within limits of size and
 * time. SparkDatabases::open hands out the one it knows as long as the file is the same; else it
 * ends that one, and open_anew checks or creates the file. query and execute both go through run,
 * which filters the SQL, takes the database's lock and sets a token by which end() can cancel the
 * statement. state_ has its own lock, so that end() gets at the token while a statement holds the
 * database.
 */
#include "sparks/store/spark_databases.h"

#include <sys/stat.h>

#include "base/files/rename.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sparks/store/legacy_database.h"
#include "sparks/store/spark_files.h"
#include "sparks/store/sql_filter.h"
#include "sparks/store/sql_values.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kFile = "spark.db";
constexpr std::string_view kUnfinished = "spark.db.new";
constexpr std::size_t kMostRows = 1000;
constexpr std::size_t kMostColumns = 64;
constexpr std::size_t kMostValueBytes = 256 * 1024;
constexpr std::size_t kMostResultBytes = 4 * 1024 * 1024;
constexpr int kMostStoredBytes = 64 * 1024 * 1024;  // in one value
constexpr std::int64_t kMostNames = 1000;           // of tables, views and triggers
constexpr std::string_view kGone = "spark sqlite failed: the Spark was deleted";
constexpr auto kTimeLimit = std::chrono::seconds(30);

void prepare(Database& database, const std::optional<LegacyDatabase>& legacy) {
  // SQLite keeps the first two settings per connection, so they are needed at each opening. WAL
  // mode is stored in the file.
  database.run_script(
      "PRAGMA trusted_schema=OFF; PRAGMA foreign_keys=ON; PRAGMA journal_mode=WAL;");
  if (legacy) import_legacy_database(database, *legacy);
  // With WAL this no longer syncs at each commit, so a power cut may undo the latest ones. Set
  // after the import, so that it doesn't hold for that.
  database.run_script("PRAGMA synchronous=NORMAL;");
}

// Somebody who is killed meanwhile leaves no empty file that looks like a lost database.
void create(const fs::path& directory, const std::optional<LegacyDatabase>& legacy) {
  const fs::path unfinished = directory / kUnfinished;
  // A "-wal" left by a killed attempt belongs to another database, and must not meet the new one.
  for (const auto end : {"", "-wal", "-shm"}) fs::remove(unfinished.string() + end);
  {
    Database database(unfinished);
    prepare(database, legacy);
    // Brings everything from the log into the main file, the only one that gets renamed.
    database.run_script("VACUUM; PRAGMA wal_checkpoint(TRUNCATE);");
  }
  rename_to_new(unfinished, directory / kFile);
}

ino_t file_of(const fs::path& directory) {
  // The inode number tells a file from another that took its name later; 0 means there is none.
  struct stat found;
  return ::stat((directory / kFile).c_str(), &found) == 0 ? found.st_ino : 0;
}

void check_whole(Database& database, const fs::path& path) {
  // SQLite takes an empty file for a new database and would find it in order, so this needs a test
  // of its own.
  if (fs::file_size(path) == 0) {
    throw Failure("spark database integrity check failed: empty file: " + to_utf8(path.string()));
  }
  // The check evaluates expressions of the file, and a page may have written that.
  database.run_script("PRAGMA trusted_schema=OFF;");
  Query check(database, "PRAGMA quick_check(1)");
  const std::string found = check.next() ? check.text(0) : "no answer";
  if (found != "ok") throw Failure("spark database integrity check failed: " + found);
}

void bind(Query& query, const JsonArray& values) {
  // SQLite would read a parameter without a value as NULL, and not complain.
  if (static_cast<int>(values.size()) != query.parameters()) {
    throw Failure(
        fill_in("spark sqlite failed: Wrong number of parameters passed to query. Got {}, "
                "needed {}",
                values.size(), query.parameters()));
  }
  for (std::size_t at = 0; at < values.size(); ++at) {
    bind_sql_value(query, static_cast<int>(at) + 1, values[at], kMostValueBytes);
  }
}

// SQLite goes into views of views as deep as there are any, and so to the end of the stack.
void check_names(Database& database, std::string_view sql) {
  // The last table may bring others along, such as one for searching, and must stay usable.
  constexpr std::int64_t kBroughtAlong = 16;
  const auto names =
      database.number("SELECT count(*) FROM sqlite_schema WHERE type <> 'index'").value_or(0);
  // With 999 names a CREATE still runs. If it makes a full-text table with five helpers there are
  // 1005: another CREATE is refused, other statements run until there are 1016.
  const bool adds = equal_ignoring_case(trim(sql).substr(0, 6), "create");
  if (names >= kMostNames + (adds ? 0 : kBroughtAlong)) {
    throw Failure(fill_in("spark database has more than {} tables and views", kMostNames));
  }
}

auto within_limit(auto work) {
  try {
    auto result = within(kTimeLimit, work);
    if (!result) throw Failure("spark sqlite failed: the statement took too long");
    return *std::move(result);
  } catch (const SqliteError& error) {
    throw Failure(fill_in("spark sqlite failed: {}", error.what()));
  }
}

Json rows_of(Query& query) {
  const std::vector<std::string> columns = query.columns();
  if (columns.size() > kMostColumns) {
    throw Failure(
        fill_in("spark query returned {} columns, limit is {}", columns.size(), kMostColumns));
  }
  JsonArray rows;
  bool is_cut = false;
  for (std::size_t total = 0; !is_cut && query.next();) {
    // Set only when there is a row after the 1000th, so a result of exactly 1000 rows isn't marked
    // as cut.
    is_cut = rows.size() == kMostRows;
    JsonArray row;
    // What is left out may be as long as it likes.
    for (std::size_t column = 0; column < columns.size() && !is_cut; ++column) {
      SqlCell cell = read_sql_value(query, static_cast<int>(column));
      if (cell.size > kMostValueBytes) {
        throw Failure(fill_in("spark sql value exceeds {} bytes", kMostValueBytes));
      }
      total += cell.size;
      // The row that crosses the limit is dropped whole, so no row is ever given in part. A single
      // value that is too long fails the query instead.
      is_cut = total > kMostResultBytes;
      row.push_back(std::move(cell.value));
    }
    if (!is_cut) rows.push_back(std::move(row));
  }
  return {{"columns", JsonArray(columns.begin(), columns.end())},
          {"rows", std::move(rows)},
          {"truncated", is_cut}};
}

// Others leave the count of the statement before.
bool changes_rows(std::string_view sql) {
  const std::string_view rest = trim(sql);
  const std::string_view word = rest.substr(0, rest.find_first_of(" \t\r\n(\""));
  for (const std::string_view known : {"insert", "update", "delete", "replace", "with"}) {
    if (equal_ignoring_case(word, known)) return true;
  }
  return false;
}

}  // namespace

auto SparkDatabase::run(const std::string& sql, auto work) {
  check_spark_sql(sql);
  const auto database = database_.lock();
  const CancelToken statement = CancelToken::current().child();
  {
    const auto state = state_.lock();
    // Asked only once the database is ours, so a statement that waited while end() ran is refused
    // too.
    if (state->has_ended) throw Failure(std::string(kGone));
    // A child of the caller's token: end() can cancel the statement without cancelling the caller.
    state->statement = statement;
  }
  try {
    const UseToken use(statement);
    return within_limit([&] { return work(*database); });
  } catch (const Cancelled&) {
    // Either the caller was cancelled, who then gets that as it is, or end() did it, and the Spark
    // is gone.
    if (CancelToken::current().cancelled()) throw;
    throw Failure(std::string(kGone));
  }
}

void SparkDatabase::end() {
  {
    // Both under one lock: a statement either sees the flag or has left its token here to be
    // cancelled. The lock is let go before the wait below, because run() takes it while holding
    // the database.
    const auto state = state_.lock();
    state->has_ended = true;
    state->statement.cancel();
  }
  const CancelShield shield;
  // Once this lock is had, no statement runs any more.
  const auto until_it_ends = database_.lock();
}

Json SparkDatabase::query(const std::string& sql, const JsonArray& values) {
  return run(sql, [&](Database& database) {
    check_names(database, sql);
    Query query(database, sql);
    if (!query.only_reads()) {
      throw Failure("spark sql policy rejected the statement: query must be read-only");
    }
    bind(query, values);
    return rows_of(query);
  });
}

std::int64_t SparkDatabase::execute(const std::string& sql, const JsonArray& values) {
  return run(sql, [&](Database& database) -> std::int64_t {
    check_names(database, sql);
    Query query(database, sql);
    bind(query, values);
    // Its changes would stay although the call fails.
    const bool is_refused = !query.columns().empty() && !query.only_reads();
    // INSERT with RETURNING has columns and writes, so it is refused before its first step. A
    // SELECT does run, and fails only if it yields a row.
    if (is_refused || query.next()) {
      throw Failure("spark sqlite failed: Execute returned results - did you mean to call query?");
    }
    // A statement that starts with WITH may only read, and then the count would be that of an
    // earlier one.
    return changes_rows(sql) && !query.only_reads() ? database.changes() : 0;
  });
}

void SparkDatabases::close(const fs::path& spark) {
  Opened closed;
  {
    const auto all = open_.lock();
    if (auto* known = all->find(spark.string())) closed = std::move(known->database);
    all->erase(spark.string());
  }
  // Outside the lock on open_, since it may wait for a statement, and other Sparks shouldn't wait
  // along.
  if (closed) closed->end();
}

SparkDatabases::Opened SparkDatabases::open(const fs::path& spark) {
  {
    const auto all = open_.lock();
    const auto* known = all->find(spark.string());
    if (known && known->file == file_of(spark)) {
      all->touch(spark.string());
      return known->database;
    }
  }
  close(spark);  // another daemon may have deleted the Spark, and somebody made it anew
  return within_limit([&] { return open_anew(spark); });
}

SparkDatabases::Opened SparkDatabases::open_anew(const fs::path& spark) {
  const SparkEntry entry = inspect_spark_entry(spark, kFile);
  if (entry == SparkEntry::directory) {
    throw Failure("spark database path is not a directory: " + to_utf8((spark / kFile).string()));
  }
  // Read before anything is created, so that a faulty file leaves no new database behind.
  const auto legacy = load_legacy_database(spark);
  if (entry == SparkEntry::missing) create(spark, legacy);
  auto opened = std::make_shared<SparkDatabase>(spark / kFile, Opening::existing);
  {
    const auto database = opened->database_.lock();
    // The state from before create() decides: only a file that was already there is checked, and
    // before prepare() changes it.
    if (entry == SparkEntry::file) check_whole(*database, spark / kFile);
    prepare(*database, legacy);
    // Follows prepare(), which thus runs without these limits.
    database->confine(kMostStoredBytes);
  }
  // Becomes known to others only after all checks have passed, along with the inode that open()
  // compares.
  open_.lock()->put(spark.string(), {opened, file_of(spark)});
  return opened;
}

}  // namespace brask
