#include "base/sqlite/schema.h"

#include <gmock/gmock.h>

#include <array>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

class SchemaTest : public testing::Test {
 protected:
  static constexpr const char* kVersions[] = {
      "CREATE TABLE t(a); INSERT INTO t VALUES(1);",
      "ALTER TABLE t ADD COLUMN b DEFAULT 2;",
      "ALTER TABLE t ADD COLUMN c DEFAULT 3;",
  };
  static Schema first(std::size_t versions, const char* indexes = "") {
    return {"Test", std::span(kVersions).first(versions), indexes};
  }
  std::int64_t version() { return database.number("PRAGMA user_version").value(); }

  TemporaryDirectory directory;
  const std::filesystem::path path = directory / "test.db";
  Database database{path};
};

TEST_F(SchemaTest, EachVersionIsMadeOnce) {
  EXPECT_TRUE(bring_up_to_date(database, first(1)));
  EXPECT_TRUE(bring_up_to_date(database, first(3)));
  EXPECT_TRUE(bring_up_to_date(database, first(3)));
  EXPECT_EQ(version(), 3);
  EXPECT_EQ(database.number("SELECT sum(a + b + c) FROM t"), 6);
  EXPECT_FALSE(bring_up_to_date(database, first(2, "CREATE INDEX IF NOT EXISTS i ON t(a);")));
  EXPECT_EQ(version(), 3);
  EXPECT_FALSE(database.number("SELECT 1 FROM sqlite_schema WHERE name = 'i'"));
}

TEST_F(SchemaTest, AFailureLeavesTheOldVersion) {
  bring_up_to_date(database, first(1));
  database.run("ALTER TABLE t ADD COLUMN c");
  EXPECT_THROW(bring_up_to_date(database, first(3)), SqliteError);
  EXPECT_EQ(version(), 1);
  EXPECT_THROW(database.run("SELECT b FROM t"), SqliteError);
}

TEST_F(SchemaTest, ExistingFilesGetNewIndexesAndWaitForNobodyLater) {
  bring_up_to_date(database, first(3));
  const Schema indexed = first(3, "CREATE INDEX IF NOT EXISTS i ON t(a);");
  bring_up_to_date(database, indexed);
  EXPECT_TRUE(database.number("SELECT 1 FROM sqlite_schema WHERE name = 'i'"));
  Database other(path, Opening::existing, std::chrono::milliseconds(0));
  const Transaction writes(database);
  EXPECT_TRUE(bring_up_to_date(other, indexed));
}

TEST_F(SchemaTest, SeveralProcessesMayOpenANewFileAtOnce) {
  const auto open = [&] {
    Database mine(path);
    bring_up_to_date(mine, first(3, "CREATE INDEX IF NOT EXISTS i ON t(a);"));
    add_columns(mine, std::array{LaterColumn{"t", "d", "DEFAULT 4"}});
  };
  std::vector<Task<>> all;
  for (int i = 0; i < 8; ++i) all.push_back(spawn(open));
  for (Task<>& each : all) each.join();
  EXPECT_EQ(database.number("SELECT sum(a + b + c + d) FROM t"), 10);
}

}  // namespace
}  // namespace brask
