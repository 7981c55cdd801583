/*
 * Exercises connections, statements and transactions on a real database file: values, reuse after
 * a failure, rollback, snapshots, locks, cancelling and damage. Each test gets a new directory and
 * a table t. Further connections to the same path play the part of other users, in this process
 * or, for the last test, in another one.
 */
#include "base/sqlite/database.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"
#include "base/sqlite/whole_database.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

class DatabaseTest : public testing::Test {
 protected:
  void SetUp() override { database.run_script("CREATE TABLE t(a TEXT UNIQUE, b)"); }

  // The order matters: the path needs the directory, and the connection is closed before the
  // directory is destroyed.
  TemporaryDirectory directory;
  const std::filesystem::path path = directory.path() / "test.db";
  Database database{path};
};

TEST_F(DatabaseTest, ValuesComeBackAsTheyWere) {
  // 13 bytes, of which ü takes two in UTF-8; without the count the text would end at its zero
  // byte.
  const std::string awkward("it's \0 \"%\" ü", 13);
  const std::array bytes{std::byte{0}, std::byte{255}};
  database.run("INSERT INTO t VALUES(?, ?)", awkward, 1);
  database.run("INSERT INTO t VALUES(?, ?)", "", std::optional<double>(0.5));
  database.run("INSERT INTO t VALUES(?, ?)", std::optional<std::string>(), std::span(bytes));

  Query query(database, "SELECT a, b FROM t ORDER BY rowid");
  ASSERT_TRUE(query.next());
  EXPECT_EQ(query.text(0), awkward);
  EXPECT_EQ(query.integer(1), 1);
  EXPECT_THROW(query.text(1), SqliteError);
  ASSERT_TRUE(query.next());
  EXPECT_EQ(query.text(0), "");
  EXPECT_EQ(query.real(1), 0.5);
  ASSERT_TRUE(query.next());
  EXPECT_EQ(query.optional_text(0), std::nullopt);
  EXPECT_THAT(query.bytes(1), testing::ElementsAreArray(bytes));
  EXPECT_FALSE(query.next());
}

TEST_F(DatabaseTest, AStatementRunsAgainAlsoAfterAFailure) {
  Query insert(database, "INSERT INTO t(a) VALUES(?)", "one");
  insert.next();
  // Breaks UNIQUE. The next bind_all resets the failed statement, so "two" still gets in.
  insert.bind_all("one");
  EXPECT_THROW(insert.next(), SqliteError);
  insert.bind_all("two");
  insert.next();
  EXPECT_EQ(database.number("SELECT count(*) FROM t"), 2);
  EXPECT_EQ(database.run("UPDATE t SET b = 1"), 2);
}

TEST_F(DatabaseTest, WhatIsNotCommittedIsTakenBack) {
  {
    Transaction transaction(database);
    database.run("INSERT INTO t(a) VALUES('kept')");
    transaction.commit();
  }
  {
    Transaction transaction(database);
    database.run("INSERT INTO t(a) VALUES('lost')");
  }
  EXPECT_EQ(Database(path, Opening::read_only).number("SELECT count(*) FROM t"), 1);
}

TEST_F(DatabaseTest, ASnapshotStaysAsItWasAndStopsNoWriter) {
  // With a write-ahead log the writer can commit beside the snapshot. Otherwise it would wait for
  // the snapshot's end, in vain, and fail after five seconds.
  database.run_script("PRAGMA journal_mode = WAL");
  Database other(path);
  std::optional<Transaction> snapshot(std::in_place, other, Transaction::Kind::snapshot);
  database.run("INSERT INTO t(a) VALUES('later')");
  EXPECT_EQ(other.number("SELECT count(*) FROM t"), 0);
  snapshot.reset();
  EXPECT_EQ(other.number("SELECT count(*) FROM t"), 1);
}

TEST_F(DatabaseTest, StatementsTellWhatTheyAreLike) {
  database.run("INSERT INTO t VALUES('x', 0.5)");
  // With ?2 alone the highest number is still 2, and that is the place to bind.
  Query query(database, "SELECT a, b AS half, NULL, 7, x'00' FROM t WHERE a = ?2");
  EXPECT_THAT(query.columns(), testing::ElementsAre("a", "half", "NULL", "7", "x'00'"));
  EXPECT_EQ(query.parameters(), 2);
  EXPECT_TRUE(query.only_reads());
  query.bind(2, "x");
  ASSERT_TRUE(query.next());
  using enum SqliteType;
  for (const int column : {0, 1, 2, 3, 4}) {
    EXPECT_EQ(query.type(column), (std::array{text, real, null, integer, bytes}[column]));
  }
  EXPECT_FALSE(Query(database, "DELETE FROM t RETURNING a").only_reads());
  EXPECT_FALSE(
      Query(database, "WITH n AS (SELECT 1) INSERT INTO t(a) SELECT * FROM n").only_reads());
}

TEST_F(DatabaseTest, AWriterWaitsForAnother) {
  std::optional<Transaction> first(database);
  Task<> other = spawn([&] { Database(path).run("INSERT INTO t(a) VALUES('second')"); });
  // Gives the other task time to meet the lock.
  sleep_for(50ms);
  first->commit();
  first.reset();
  other.join();
  EXPECT_EQ(database.number("SELECT count(*) FROM t"), 1);

  Transaction again(database);
  // Patience ends after six naps: 1 + 2 + ... + 6 is 21 ms, more than 20.
  Database hurried(path, Opening::existing, 20ms);
  EXPECT_THROW(hurried.run("INSERT INTO t(a) VALUES('third')"), SqliteError);
}

TEST_F(DatabaseTest, CancellingEndsWaitsAndLongQueries) {
  EXPECT_FALSE(within(50ms, [&] {
    database.number(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
        "SELECT count(*) FROM n");
  }));
  {
    Transaction held(database);
    // With an hour's patience only cancelling can end the wait so soon.
    Database other(path, Opening::existing, 1h);
    EXPECT_FALSE(within(50ms, [&] { other.run("INSERT INTO t(a) VALUES('late')"); }));
  }
  database.run("INSERT INTO t(a) VALUES('goes on')");
}

TEST_F(DatabaseTest, FilesAreTheUsersOwnAndDamageIsTold) {
  struct stat status {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600U);

  const auto rubbish = directory.path() / "rubbish.db";
  std::ofstream(rubbish) << std::string(4096, 'x');
  try {
    // Opening doesn't read the file yet, so the error comes with the first statement.
    Database(rubbish).number("SELECT count(*) FROM sqlite_schema");
    FAIL();
  } catch (const SqliteError& error) {
    EXPECT_TRUE(error.damaged()) << error.what();
  }
  EXPECT_THROW(Database(directory.path() / "none.db", Opening::existing), SqliteError);
}

TEST_F(DatabaseTest, BeginsAnewWhereOnlyRubbishIsLeft) {
  // Adds a row and gives the count: 1 tells that the file was begun anew, 2 that the old content
  // was kept. The large values spread over several pages, so that half a file lacks some.
  const auto rows = [&](const std::filesystem::path& file) {
    return open_whole(file, [&] {
      Database notes(file);
      notes.run("CREATE TABLE IF NOT EXISTS notes(text)");
      notes.run("INSERT INTO notes VALUES(zeroblob(20000))");
      return notes.number("SELECT count(*) FROM notes");
    });
  };
  const auto file = directory.path() / "state" / "notes.db";
  std::filesystem::create_directory(file.parent_path());
  rows(file);
  EXPECT_EQ(rows(file), 2);
  std::filesystem::resize_file(file, std::filesystem::file_size(file) / 2);
  EXPECT_EQ(rows(file), 1);
  std::ofstream(file) << std::string(4096, 'x');
  EXPECT_EQ(rows(file), 1);
  EXPECT_EQ(rows(file), 2);
  const auto count = [&] {
    const std::filesystem::directory_iterator kept(file.parent_path());
    return std::distance(begin(kept), end(kept));
  };
  // The live file and two more, as beginning anew has happened twice.
  EXPECT_EQ(count(), 3);

  // Where nobody looks at first, somebody has to come upon it.
  std::fstream(file, std::ios::in | std::ios::out).seekp(4096) << std::string(4096, 'x');
  // Reads the schema only, which lies on the first page, so the damage from byte 4096 on stays
  // unnoticed at first.
  const auto tables = [&] {
    return open_whole(file,
                      [&] { return Database(file).number("SELECT count(*) FROM sqlite_schema"); });
  };
  EXPECT_EQ(tables(), 1);
  // Comes upon the damage, and as this connection was opened with Opening::create, check() leaves
  // the mark. The next open_whole begins anew, so no table is left.
  EXPECT_THROW(Database(file).number("SELECT count(*) FROM notes"), SqliteError);
  EXPECT_EQ(tables(), 0);
  EXPECT_EQ(rows(file), 1);
  EXPECT_EQ(count(), 4);
}

// The system gives up all locks on a file as soon as its process closes the file once.
TEST_F(DatabaseTest, KeepsItsLocksWhileOthersAreOpened) {
  const Transaction change(database);
  { const Database another(path); }
  // POSIX locks don't stop the process that holds them, so another process has to try. It exits
  // with 3 when the write lock is taken, and timeout=0 keeps it from waiting.
  const std::string other =
      "python3 -c 'import sqlite3, sys\n"
      "try: sqlite3.connect(sys.argv[1], timeout=0).execute(\"BEGIN IMMEDIATE\")\n"
      "except sqlite3.OperationalError: sys.exit(3)' ";
  EXPECT_EQ(WEXITSTATUS(std::system((other + path.string()).c_str())), 3);
}

}  // namespace
}  // namespace brask
