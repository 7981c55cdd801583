/*
 * Checks that the old paths of a moved project lead to the new ones: single paths first, then
 * those in a JSON document and in a database column. Near misses stand among them and must stay as
 * they are.
 */
#include "settings/project_move.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/sqlite/database.h"

namespace brask {
namespace {

using Found = std::optional<std::string>;

TEST(ProjectMove, KnowsWhatIsInTheProject) {
  const ProjectMove away{"/w/app", "/w/site"}, inside{"/w/app", "/w/app/old"};
  EXPECT_EQ(away.follow("/w/app"), "/w/site");
  EXPECT_EQ(away.follow("/w/app/a b/c"), "/w/site/a b/c");
  // "/w/app2" and "/w/apply/x" begin with the same letters, but no slash follows; so the beginning
  // alone can't decide.
  for (const char* path : {"/w/app2", "/w/apply/x", "/w", "app", ""}) {
    EXPECT_EQ(away.follow(path), Found()) << path;
  }
  EXPECT_EQ(inside.follow("/w/app/a"), "/w/app/old/a");
  // The new path lies below the old one here. Without a look at the new one first, this would
  // become "/w/app/old/old/a".
  EXPECT_EQ(inside.follow("/w/app/old/a"), Found());  // who was killed in between does it again
}

TEST(ProjectMove, ChangesPathsAndNoWords) {
  const ProjectMove move{"/w/app", "/w/site"};
  // "text" begins with the old path too, but stays, while a key of "baselines" is a path itself.
  Json document = parse_json(R"({
    "workspacePath": "/w/app", "text": "/w/app/run.sh, please", "executionTarget": {"root_path": "/w/app/x"},
    "repositories": ["/w/app/.git", "/w/other"], "baselines": {"/w/app/a": {"file_path": "/w/app/a"}, "z": 7}})");
  EXPECT_TRUE(move.follow_in(document));
  EXPECT_EQ(document, parse_json(R"({
    "workspacePath": "/w/site", "text": "/w/app/run.sh, please", "executionTarget": {"root_path": "/w/site/x"},
    "repositories": ["/w/site/.git", "/w/other"], "baselines": {"/w/site/a": {"file_path": "/w/site/a"}, "z": 7}})"));
  EXPECT_FALSE(move.follow_in(document));

  Database database;
  database.run("CREATE TABLE items(path TEXT)");
  for (const char* path : {"/w/app", "/w/app/ü", "/w/app_", "/W/app"}) {
    database.run("INSERT INTO items VALUES(?)", path);
  }
  database.run("INSERT INTO items VALUES(NULL)");
  move.follow_in(database, "items", "path");
  // NULL is IN no list, so the two changed rows and the two kept ones make 4 of the five.
  EXPECT_EQ(database.number("SELECT count(*) FROM items WHERE path IN "
                            "('/w/site', '/w/site/ü', '/w/app_', '/W/app')"),
            4);
}

}  // namespace
}  // namespace brask
