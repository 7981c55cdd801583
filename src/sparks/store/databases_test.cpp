/*
 * Runs SQL against the database of a Spark in a temporary directory, and checks the filter for
 * statements by itself at the end. The fixture opens the database anew for each statement and
 * turns the outcome into text: a count, the rows as JSON, or the message of the failure. So a test
 * can close the database, or replace files under it, between two statements and see what the next
 * one finds.
 */
#include <gmock/gmock.h>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/text/fill_in.h"
#include "sparks/store/spark_databases.h"
#include "sparks/store/sql_filter.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class SparkSql : public testing::Test {
 protected:
  // Gives the number of changed rows as text, or the message when it failed, so that one
  // comparison covers both.
  std::string execute(const std::string& sql, const JsonArray& values = {}) {
    std::int64_t count = 0;
    const std::string fault =
        failure_of([&] { count = databases.open(directory.path())->execute(sql, values); });
    return fault.empty() ? std::to_string(count) : fault;
  }
  std::string query(const std::string& sql, const JsonArray& values = {}) {
    Json rows;
    const std::string fault =
        failure_of([&] { rows = databases.open(directory.path())->query(sql, values); });
    return fault.empty() ? write_json(rows["rows"]) : fault;
  }
  static Json value(const char* type, Json content) {
    return {{"type", type}, {"value", std::move(content)}};
  }

  const TemporaryDirectory directory;
  SparkDatabases databases;
};

TEST_F(SparkSql, KeepsWhatASparkStores) {
  EXPECT_EQ(execute("CREATE TABLE t (a, b)"), "0");
  EXPECT_EQ(execute("INSERT INTO t VALUES (?, ?), (2, NULL)",
                    {value("text", "x"), value("blob", "00FF")}),
            "2");
  EXPECT_EQ(execute("CREATE TABLE u (a)"), "0") << "nobody asked for the rows before";
  // The next query has to open the file again, so the rows come from the disk.
  databases.close(directory.path());
  EXPECT_EQ(query("SELECT * FROM t"),
            R"([[{"type":"text","value":"x"},{"type":"blob","value":"00ff"}],)"
            R"([{"type":"integer","value":2},{"type":"null"}]])");
}

TEST_F(SparkSql, WritesIntoNoFileThatAnotherDaemonHasDeleted) {
  execute("CREATE TABLE t (a)");
  // Deletes the database with its companion files while this fixture still has it open.
  for (const auto end : {"", "-wal", "-shm"}) {
    std::filesystem::remove(directory / (std::string("spark.db") + end));
  }
  // Stands for the other daemon, which makes a new file of the same name. Table u exists in that
  // file alone, so the insert below succeeds only if the fixture has left the deleted file for the
  // new one.
  SparkDatabases others;
  others.open(directory.path())->execute("CREATE TABLE u (a)", {});
  EXPECT_EQ(execute("INSERT INTO u VALUES (1)"), "1");
  EXPECT_EQ(others.open(directory.path())->query("SELECT a FROM u", {})["rows"].array()->size(), 1);
}

TEST_F(SparkSql, EndsWithItsSpark) {
  // This query counts without end, so it can finish only by being interrupted.
  auto slow = spawn([&] {
    return query(
        "WITH RECURSIVE c(x) AS (SELECT 1 UNION ALL SELECT x+1 FROM c) SELECT count(*) "
        "FROM c");
  });
  // A single close() could come before the query has started and miss it, so it is repeated until
  // the task is done.
  for (; !slow.finished(); sleep_for(std::chrono::milliseconds(20))) {
    databases.close(directory.path());
  }
  EXPECT_EQ(slow.join(), "spark sqlite failed: the Spark was deleted");
  // Closing doesn't bar the directory: the next query opens a database there again.
  EXPECT_EQ(query("SELECT 1"), R"([[{"type":"integer","value":1}]])")
      << "another may have its name";
}

TEST_F(SparkSql, RefusesBeforeAnythingHappens) {
  execute("CREATE TABLE t (a)");
  EXPECT_THAT(execute("INSERT INTO t VALUES (1) RETURNING a"), HasSubstr("returned results"));
  EXPECT_THAT(query("INSERT INTO t VALUES (1)"), HasSubstr("must be read-only"));
  EXPECT_THAT(query("SELECT a FROM t WHERE a = ?"), HasSubstr("Got 0, needed 1"));
  // The table is still empty, so neither INSERT above has left its row behind.
  EXPECT_EQ(query("SELECT a FROM t"), "[]");
}

TEST_F(SparkSql, LeadsNowhereElse) {
  execute("CREATE TABLE t (a)");
  EXPECT_EQ(execute("VACUUM"), "0");
  const std::string copy = directory / "copy";
  // The path is bound as a value because the filter refuses literals. The refusal expected here is
  // that of the authorization, not the "VACUUM INTO" of the filter.
  EXPECT_THAT(execute("VACUUM main INTO ?", {value("text", copy)}),
              HasSubstr("authorization denied"));
  EXPECT_FALSE(std::filesystem::exists(copy));
  const Json name = value("text", "simple");
  EXPECT_THAT(query("SELECT fts3_tokenizer(?)", {name}), HasSubstr("not authorized"))
      << "it tells where code lies, and takes any address for it";
  // The quoted name with two arguments must be refused just like the plain one.
  EXPECT_THAT(query("SELECT \"fts3_tokenizer\"(?, ?)", {name, value("blob", "4141414141414141")}),
              HasSubstr("not authorized"));
  EXPECT_EQ(execute("CREATE VIRTUAL TABLE words USING fts5(text)"), "0");
  // SQLite keeps the index of the virtual table in words_data; writing there directly would damage
  // it.
  EXPECT_THAT(execute("UPDATE words_data SET block = NULL"), HasSubstr("may not be modified"));
  EXPECT_THAT(query("SELECT length(zeroblob(900000000))"), HasSubstr("too big"));
}

TEST_F(SparkSql, KeepsViewsFromGoingTooDeep) {
  execute("CREATE TABLE v0 (a)");
  std::string fault;
  int views = 0;
  // Each view reads from the one before, until one is refused; "0" means that it was created. The
  // refused one is counted too: if v3 fails, views is 3 and the deepest view is v2, hence the
  // views - 1 below.
  while (fault.empty() || fault == "0") {
    fault = execute(fill_in("CREATE VIEW v{} AS SELECT a FROM v{}", views + 1, views));
    ++views;
  }
  EXPECT_THAT(fault, HasSubstr("more than 1000"));
  // The limit must strike when a view is created. Those that exist can still be read and dropped.
  EXPECT_EQ(query(fill_in("SELECT a FROM v{}", views - 1)), "[]");
  EXPECT_EQ(execute(fill_in("DROP VIEW v{}", views - 1)), "0");
  EXPECT_EQ(execute("CREATE VIRTUAL TABLE words USING fts5(text)"), "0");
  EXPECT_EQ(query("SELECT text FROM words"), "[]") << "the tables behind it lock nobody out";
}

TEST_F(SparkSql, CutsLongAnswers) {
  const std::string numbers = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT ";
  const auto count = [&](const char* limit) {
    const Json found =
        databases.open(directory.path())->query(numbers + limit + ") SELECT i FROM n", {});
    return std::pair(found["rows"].array()->size(), found["truncated"] == Json(true));
  };
  // Exactly 1000 rows are a whole answer; with 1001 the last is dropped and the answer marked as
  // truncated.
  EXPECT_EQ(count("1000"), std::pair(std::size_t{1000}, false));
  EXPECT_EQ(count("1001"), std::pair(std::size_t{1000}, true));
  // Row 1001 alone holds the large blob. It lies behind the cut, so its size must not make the
  // query fail.
  EXPECT_THAT(query(numbers + "1001) SELECT iif(i = 1001, zeroblob(300000), i) FROM n"),
              StartsWith("[["))
      << "nobody gets the row that is too long";
}

TEST_F(SparkSql, ImportsTheTablesOfOlderVersionsOnce) {
  const auto file = directory / "spark_db.json";
  // The name has a quote in it, which SQL writes twice. The real 1 and the integer 1 must keep
  // their types, though the numbers are equal.
  replace_file(file, R"({"tables":{"t\"x":{"columns":["a"],"rows":[[{"type":"real","value":1}],
                                                                   [{"type":"integer","value":1}]]}}})");
  const std::string both = R"([[{"type":"real","value":1.0}],[{"type":"integer","value":1}]])";
  EXPECT_EQ(query("SELECT a FROM \"t\"\"x\""), both);
  // Opens the database a second time with the JSON file still there. The rows must neither double
  // nor collide with the existing table.
  databases.close(directory.path());
  EXPECT_EQ(query("SELECT a FROM \"t\"\"x\""), both);
  databases.close(directory.path());
  // Now the JSON differs from the backup made by the first import, and nobody can say which of the
  // two is right.
  replace_file(file, R"({"tables":{}})");
  EXPECT_THAT(query("SELECT 1"), HasSubstr("neither file was replaced"));
}

TEST_F(SparkSql, LeavesADamagedDatabaseAlone) {
  const auto file = directory / "spark_db.json";
  const std::string table = R"("t":{"columns":["a"],"rows":[]})";
  // Names the same table twice. Reading it into a map without a check would silently drop one of
  // them.
  replace_file(file, R"({"tables":{)" + table + "," + table + "}}");
  EXPECT_THAT(query("SELECT 1"), HasSubstr("duplicate legacy table name"));
  replace_file(file, R"({"tables":{"t":[]}})");
  EXPECT_THAT(query("SELECT 1"), HasSubstr("expected a legacy JSON object"));
  // Without the JSON file, the empty spark.db alone is to blame.
  std::filesystem::remove(file);
  replace_file(directory / "spark.db", "");
  EXPECT_THAT(query("SELECT 1"), HasSubstr("empty file"));
}

TEST(SqlFilter, LetsOnlyPlainStatementsThrough) {
  // "release_date" merely begins with a keyword, so the filter has to compare whole words.
  for (const auto sql : {"SELECT release_date FROM t", "VACUUM", "INSERT INTO t VALUES (?)"}) {
    EXPECT_EQ(failure_of([&] { check_spark_sql(sql); }), "") << sql;
  }
  // Case, line breaks and brackets must not hide a word, and a single semicolon at the end already
  // counts as stacked.
  const std::pair<std::string_view, std::string_view> refused[] = {
      {" ", "empty statement"},
      {"SELECT 1;", "stacked"},
      {"SELECT 'x'", "literals"},
      {"SELECT 2--1", "comments"},
      {"attach database ? as x", "ATTACH"},
      {"SELECT commit, [pragma] FROM t", "PRAGMA"},
      {"SELECT * FROM __Brask_legacy_json_v1", "__BRASK_LEGACY_JSON_V1"},
      {"vacuum\n into ?", "VACUUM INTO"},
  };
  for (const auto& [sql, reason] : refused) {
    EXPECT_THAT(failure_of([&] { check_spark_sql(sql); }), HasSubstr(std::string(reason))) << sql;
  }
}

}  // namespace
}  // namespace brask
