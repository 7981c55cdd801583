// Database, Query and Transaction: SQLite as this program uses it.
//
//   Database notes(path);
//   notes.run("INSERT INTO notes(id, text) VALUES(?, ?)", id, text);
//   for (Query query(notes, "SELECT id, text FROM notes WHERE id > ?", last); query.next();) {
//     add(query.text(0), query.text(1));
//   }
//
// Values get in as parameters only. Everything throws SqliteError when it fails, and
// Cancelled when the task is cancelled meanwhile: also a long query ends then. One task at a
// time uses a connection; who shares one keeps it in a FairGuarded, not in a Guarded, since
// SQLite waits for other connections.
#pragma once

#include <chrono>
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

struct sqlite3;
struct sqlite3_stmt;

namespace brask {

struct SqliteError : Failure {
  SqliteError(int error, const std::string& text) : Failure(text), code(error) {}

  // The file isn't a database, or is damaged.
  bool damaged() const;

  int code;  // SQLite's own, extended
};

enum class Opening {
  create,    // reads and writes, and makes the file if need be, with mode 0600; marks damage
  existing,  // reads and writes
  read_only,
};

// What lies beside a database since somebody has come upon damage in it; see whole_database.h.
std::filesystem::path mark_of_damage(const std::filesystem::path& path);

class Database {
 public:
  // `patience` is how long a statement waits for other connections' locks.
  explicit Database(const std::filesystem::path& path, Opening opening = Opening::create,
                    std::chrono::milliseconds patience = std::chrono::seconds(5));
  // One that lives in memory only.
  Database();
  ~Database();
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  // Runs one statement and gives the number of rows that it has changed.
  std::int64_t run(std::string_view sql, const auto&... values);
  // Runs several statements, without parameters.
  void run_script(const std::string& sql);

  // For statements of somebody who isn't trusted. From now on they reach no other file and none of
  // the program's memory, and can't damage what SQLite keeps for itself. No value is larger than
  // `most_bytes`.
  void confine(int most_bytes);

  // The rows that the last statement has changed.
  std::int64_t changes() const;

  // The number in the first column of the first row, if there is a row.
  std::optional<std::int64_t> number(std::string_view sql, const auto&... values);

 private:
  friend class Query;
  sqlite3* handle_ = nullptr;
  std::chrono::milliseconds patience_;
  bool marks_damage_ = false;

  void open(const std::string& path, int flags);
  void check(int result);
};

enum class SqliteType { null, integer, real, text, bytes };

// One statement, which may be run again with other values. The rows' texts and bytes are
// copies. A column of another type than asked for is an error; NULL is for the optional_ ones.
class Query {
 public:
  Query(Database& database, std::string_view sql, const auto&... values) : Query(database, sql) {
    bind_all(values...);
  }
  Query(Database& database, std::string_view sql);
  ~Query();
  Query(const Query&) = delete;
  Query& operator=(const Query&) = delete;

  // Starts anew, with these values.
  void bind_all(const auto&... values) {
    restart();
    int place = 0;
    (bind(++place, values), ...);
  }
  // The value of one "?", counted from 1, for lists whose length is known only at run time.
  void bind(int place, std::string_view text);
  void bind(int place, std::span<const std::byte> bytes);
  void bind(int place, std::int64_t number);
  void bind(int place, double number);
  void bind(int place, std::nullptr_t);
  void bind(int place, std::integral auto number) {
    bind(place, static_cast<std::int64_t>(number));
  }
  void bind(int place, const std::convertible_to<std::string_view> auto& text) {
    bind(place, std::string_view(text));
  }
  template <class Value>
  void bind(int place, const std::optional<Value>& value) {
    if (value) {
      bind(place, *value);
    } else {
      bind(place, nullptr);
    }
  }

  // Goes to the next row, or returns false when there is none.
  bool next();

  std::string text(int column);
  std::int64_t integer(int column);
  double real(int column);  // also of a whole number
  // Valid until the next row only.
  std::span<const std::byte> bytes(int column);
  bool is_null(int column);
  std::optional<std::string> optional_text(int column);
  std::optional<std::int64_t> optional_integer(int column);
  // Of the value in this row; columns have none of their own.
  SqliteType type(int column) const;

  // What the statement is like, also before it runs. A text without a statement has no columns.
  std::vector<std::string> columns() const;
  int parameters() const;  // the highest number of a "?"
  // Whether the statement leaves the content of all files as it is. Those that begin, end or
  // attach something count as such.
  bool only_reads() const;

 private:
  friend class Database;
  Database& database_;
  sqlite3_stmt* statement_ = nullptr;

  void restart();
  void expect(int column, int type);
};

// What isn't committed is taken back.
class Transaction {
 public:
  enum class Kind {
    write,  // holds the write lock from its beginning on
    // Sees the database as it was at its beginning, whatever others write meanwhile. They can
    // commit only when it has ended, unless the database keeps a write-ahead log.
    snapshot,
  };
  explicit Transaction(Database& database, Kind kind = Kind::write);
  ~Transaction();
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  void commit();

 private:
  void roll_back();

  Database* database_ = nullptr;
};

std::int64_t Database::run(std::string_view sql, const auto&... values) {
  Query query(*this, sql, values...);
  while (query.next()) {
  }
  return changes();
}

std::optional<std::int64_t> Database::number(std::string_view sql, const auto&... values) {
  Query query(*this, sql, values...);
  if (!query.next()) return std::nullopt;
  return query.optional_integer(0);
}

}  // namespace brask
