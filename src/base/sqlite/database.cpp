/*
 * Wraps SQLite's C interface so that failures become exceptions and a cancelled task gets out of
 * waits and long statements. A Database owns the connection; Query and Transaction refer to it and
 * must not outlive it. The callbacks installed by open() can't throw: they make SQLite stop with
 * an error code, and Database::check() turns that into Cancelled, and other failures into
 * SqliteError.
 */
#include "base/sqlite/database.h"

#include <sqlite3.h>
#include <sys/stat.h>

#include "base/async/cancel.h"
#include "base/async/wait.h"
#include "base/text/os_error.h"

namespace brask {

namespace {

// Called by SQLite while another connection holds a lock. Exceptions may not pass through it.
int wait_for_others(void* patience, int calls) {
  const auto limit = *static_cast<const std::chrono::milliseconds*>(patience);
  // 1, 2, 3 ... up to 20 ms: `calls` of them have been waited before.
  constexpr int kLongest = 20;
  const int rising = std::min(calls, kLongest);
  // The sum of the naps so far, not measured time: after 25 calls it is 210 for the first 20 and 5
  // * 20 for the rest, 310 ms.
  const std::chrono::milliseconds waited(rising * (rising + 1) / 2 + (calls - rising) * kLongest);
  // 0 makes SQLite give up with SQLITE_BUSY. With a patience of 0 that happens at the first lock.
  if (waited >= limit) return 0;
  try {
    sleep_for(std::chrono::milliseconds(std::min(calls + 1, kLongest)));
    return 1;
  } catch (const Cancelled&) {
    return 0;  // check() throws it again
  }
}

int stop_when_cancelled(void*) { return CancelToken::current().cancelled(); }

// SQLite asks this while it compiles a statement, and SQLITE_DENY makes that fail. For an ATTACH
// `first` is the file's name, for a function `second` is its name.
int refuse_ways_out(void*, int action, const char* first, const char* second, const char*,
                    const char*) {
  // VACUUM attaches a file without a name. With INTO it has one.
  if (action == SQLITE_ATTACH) return first && *first == '\0' ? SQLITE_OK : SQLITE_DENY;
  if (action != SQLITE_FUNCTION) return SQLITE_OK;
  const std::string_view function = second ? second : "";
  // The first one gives and takes addresses of code.
  return function == "fts3_tokenizer" || function == "load_extension" ? SQLITE_DENY : SQLITE_OK;
}

}  // namespace

bool SqliteError::damaged() const {
  // The low byte of an extended code is the primary one: SQLITE_CORRUPT_INDEX, 779, gives 11,
  // SQLITE_CORRUPT.
  const int primary = code & 0xff;
  return primary == SQLITE_CORRUPT || primary == SQLITE_NOTADB;
}

std::filesystem::path mark_of_damage(const std::filesystem::path& path) {
  return path.string() + "-damaged";
}

Database::Database(const std::filesystem::path& path, Opening opening,
                   std::chrono::milliseconds patience)
    : patience_(patience), marks_damage_(opening == Opening::create) {
  // SQLite takes an empty file as an empty database. One that exists already keeps its content and
  // mode. The other openings make no file, so open() fails without one.
  if (opening == Opening::create) {
    // What lies in databases is nobody else's business. The files beside it get the same mode.
    // It is made without being opened: closing it would end the locks of all our connections to it.
    if (::mknod(path.c_str(), S_IFREG | 0600, 0) != 0 && errno != EEXIST) {
      throw SqliteError(SQLITE_CANTOPEN, "open " + path.string() + ": " + os_error(errno));
    }
  }
  open(path.string(), opening == Opening::read_only ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE);
}

Database::Database() : patience_(0) { open(":memory:", SQLITE_OPEN_READWRITE); }

Database::~Database() { sqlite3_close_v2(handle_); }

// Memory counting can be set only before SQLite is initialized, so the static must come before the
// first sqlite3_open_v2.
void Database::open(const std::string& path, int flags) {
  // Or all connections would wait for each other whenever one takes or frees memory.
  [[maybe_unused]] static const int counts_no_memory = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  const int result = sqlite3_open_v2(path.c_str(), &handle_,
                                     flags | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_EXRESCODE, nullptr);
  if (result != SQLITE_OK) {
    // The text belongs to the handle, so it is copied before the handle is closed. That must
    // happen here: a constructor that throws gets no destructor call.
    const SqliteError error(result, handle_ ? sqlite3_errmsg(handle_) : sqlite3_errstr(result));
    sqlite3_close_v2(handle_);
    throw error;
  }
  // SQLite keeps this address, which stays good because a Database can't be copied or moved.
  sqlite3_busy_handler(handle_, wait_for_others, &patience_);
  constexpr int kSteps = 20'000;  // of SQLite's machine: less than a millisecond
  sqlite3_progress_handler(handle_, kSteps, stop_when_cancelled, nullptr);
}

void Database::check(int result) {
  if (result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE) return;
  // Either code may come from a callback that noticed the cancelling; Cancelled goes first then.
  // Otherwise, as when the patience has run out, it is an ordinary error.
  if (const int primary = result & 0xff; primary == SQLITE_BUSY || primary == SQLITE_INTERRUPT) {
    throw_if_cancelled();
  }
  const SqliteError error(result, sqlite3_errmsg(handle_));
  if (error.damaged() && marks_damage_) {
    ::mknod(mark_of_damage(sqlite3_db_filename(handle_, "main")).c_str(), S_IFREG | 0600, 0);
  }
  throw error;
}

void Database::confine(int most_bytes) {
  check(sqlite3_db_config(handle_, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr));
  check(sqlite3_set_authorizer(handle_, refuse_ways_out, nullptr));
  sqlite3_limit(handle_, SQLITE_LIMIT_LENGTH, most_bytes);
}

// Statements other than INSERT, UPDATE and DELETE leave the count of an earlier one.
std::int64_t Database::changes() const { return sqlite3_changes64(handle_); }

void Database::run_script(const std::string& sql) {
  // Stops at the first failure; what ran before it stays done unless the script has begun a
  // transaction.
  check(sqlite3_exec(handle_, sql.c_str(), nullptr, nullptr, nullptr));
}

// Compiles only the first statement of the text. If binding fails afterwards in the other
// constructor, this one has completed, so the destructor still frees the statement.
Query::Query(Database& database, std::string_view sql) : database_(database) {
  database.check(sqlite3_prepare_v2(database.handle_, sql.data(), static_cast<int>(sql.size()),
                                    &statement_, nullptr));
}

Query::~Query() { sqlite3_finalize(statement_); }

void Query::restart() {
  // A running statement takes no new values, so it is reset first. Clearing makes a parameter that
  // gets no value NULL instead of the last run's.
  sqlite3_reset(statement_);  // its result is that of the last run, which has thrown it
  sqlite3_clear_bindings(statement_);
}

void Query::bind(int place, std::string_view text) {
  // A null pointer would be NULL, not an empty text.
  database_.check(sqlite3_bind_text64(statement_, place, text.data() ? text.data() : "",
                                      text.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

void Query::bind(int place, std::span<const std::byte> bytes) {
  // An empty span may have a null pointer, which would be bound as NULL.
  database_.check(bytes.empty() ? sqlite3_bind_zeroblob(statement_, place, 0)
                                : sqlite3_bind_blob64(statement_, place, bytes.data(), bytes.size(),
                                                      SQLITE_TRANSIENT));
}

void Query::bind(int place, std::int64_t number) {
  database_.check(sqlite3_bind_int64(statement_, place, number));
}

void Query::bind(int place, double number) {
  database_.check(sqlite3_bind_double(statement_, place, number));
}

void Query::bind(int place, std::nullptr_t) {
  database_.check(sqlite3_bind_null(statement_, place));
}

bool Query::next() {
  // After the last row another step would start the statement again.
  const int result = sqlite3_step(statement_);
  database_.check(result);
  return result == SQLITE_ROW;
}

void Query::expect(int column, int type) {
  // The type must be asked before the value is read: sqlite3_column_text and its like may convert
  // it.
  if (sqlite3_column_type(statement_, column) == type) return;
  const char* name = sqlite3_column_name(statement_, column);
  throw SqliteError(SQLITE_MISMATCH, "Invalid column type of " + std::string(name ? name : "?"));
}

std::string Query::text(int column) {
  expect(column, SQLITE_TEXT);
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
  return std::string(text, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column)));
}

std::int64_t Query::integer(int column) {
  expect(column, SQLITE_INTEGER);
  return sqlite3_column_int64(statement_, column);
}

double Query::real(int column) {
  if (sqlite3_column_type(statement_, column) != SQLITE_INTEGER) expect(column, SQLITE_FLOAT);
  return sqlite3_column_double(statement_, column);
}

std::span<const std::byte> Query::bytes(int column) {
  expect(column, SQLITE_BLOB);
  const auto* bytes = static_cast<const std::byte*>(sqlite3_column_blob(statement_, column));
  return {bytes, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

bool Query::is_null(int column) { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }

std::optional<std::string> Query::optional_text(int column) {
  if (is_null(column)) return std::nullopt;
  return text(column);
}

std::optional<std::int64_t> Query::optional_integer(int column) {
  if (is_null(column)) return std::nullopt;
  return integer(column);
}

SqliteType Query::type(int column) const {
  switch (sqlite3_column_type(statement_, column)) {
    case SQLITE_INTEGER:
      return SqliteType::integer;
    case SQLITE_FLOAT:
      return SqliteType::real;
    case SQLITE_TEXT:
      return SqliteType::text;
    case SQLITE_BLOB:
      return SqliteType::bytes;
    default:
      return SqliteType::null;
  }
}

std::vector<std::string> Query::columns() const {
  std::vector<std::string> names;
  for (int column = 0; column < sqlite3_column_count(statement_); ++column) {
    const char* const name = sqlite3_column_name(statement_, column);
    names.emplace_back(name ? name : "");
  }
  return names;
}

int Query::parameters() const { return sqlite3_bind_parameter_count(statement_); }

bool Query::only_reads() const { return sqlite3_stmt_readonly(statement_) != 0; }

Transaction::Transaction(Database& database, Kind kind) {
  // IMMEDIATE takes the write lock at once, so waiting for other writers happens here and not at a
  // later statement.
  database.run(kind == Kind::write ? "BEGIN IMMEDIATE" : "BEGIN");
  database_ = &database;
  if (kind == Kind::write) return;
  try {
    database.run("SELECT 1 FROM sqlite_schema LIMIT 1");  // the snapshot is that of the first look
  } catch (...) {
    // The destructor won't run for a constructor that throws.
    roll_back();
    throw;
  }
}

Transaction::~Transaction() { roll_back(); }

void Transaction::roll_back() {
  if (!database_) return;
  // In a cancelled task ROLLBACK could be stopped too, and Cancelled, which isn't caught below,
  // would leave the destructor and end the program.
  const CancelShield shield;
  try {
    database_->run("ROLLBACK");
  } catch (const SqliteError&) {
    // Some failures have rolled back already; nothing is left to take back then.
  }
}

void Transaction::commit() {
  // If this throws, database_ is still set and the destructor rolls back.
  database_->run("COMMIT");
  database_ = nullptr;
}

}  // namespace brask
