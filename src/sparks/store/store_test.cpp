/*
 * Tests the store on real files in a temporary directory, along with the customization notes,
 * snapshots and page storage that lie beside a Spark. Most tests save a small Spark, change its
 * files behind the store's back, then check what a load or another save makes of them.
 */
#include <gmock/gmock.h>

#include "base/async/deadline.h"
#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "sparks/store/app_storage.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_snapshots.h"
#include "sparks/store/spark_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class Store : public testing::Test {
 protected:
  // Starts at version 0, which begin_next_version() raises to 1. The page is set after that to a
  // short text no compiler would make, so that tests can tell whether it was compiled again.
  SparkRecord new_spark(const std::string& id) {
    SparkRecord spark = {.id = id, .name = "A", .version = 0};
    spark.source.css = "b{}";
    begin_next_version(spark, nullptr, false);
    spark.compiled_html = "<p>";
    return spark;
  }
  // Goes past the store, as an editor or an agent would, and makes the directories that are
  // missing.
  void write(const std::string& name, std::string_view text) {
    fs::create_directories((store.root() / name).parent_path());
    replace_file(store.root() / name, text);
  }

  // Declared before the store, so that it exists when the store is made and outlives it.
  const TemporaryDirectory directory;
  const SparkStore store{directory.path()};
};

TEST_F(Store, GivesBackWhatItSaved) {
  SparkRecord spark = new_spark("a");
  spark.permissions = {{"db", true}};
  store.save(spark);
  EXPECT_EQ(to_json(store.load("a")), to_json(spark));
  EXPECT_THAT(store.granted("a"), ElementsAre(SparkPermission::db));
  begin_next_version(spark, &spark.source, false);
  store.save(spark);
  EXPECT_THAT(store.versions("a"), ElementsAre(1, 2));
  EXPECT_EQ(store.load_version("a", 1).version, 1);
  ASSERT_EQ(store.installed().size(), 1);
  // The list is made from "meta.json", which carries no sources.
  EXPECT_FALSE(store.installed()[0].metadata.find("source"));
}

TEST_F(Store, FollowsTheProjectOfASpark) {
  SparkRecord spark = new_spark("a");
  spark.workspace_dir = "/work/app";
  store.save(spark);
  store.save(new_spark("b"));
  store.follow({"/work/app", "/work/site"});
  EXPECT_EQ(store.load("a").workspace_dir, "/work/site");
  EXPECT_THAT(store.load("a").compiled_html, HasSubstr("/work/site"));
  // The page is still the one from new_spark(), so a Spark of no project was not compiled again.
  EXPECT_EQ(store.load("b").compiled_html, "<p>");
}

TEST_F(Store, TakesOverWhatAgentsOfOlderVersionsWrote) {
  store.save(new_spark("a"));
  // One more than the record has, as equal times would let the record win.
  const std::int64_t later = store.load("a").updated_at + 1;
  write("a/meta.json", R"({"id":"a","name":"New","description":"","icon":"x","category":"y",
                           "version":9,"created_at":1,"updated_at":)" +
                           std::to_string(later) + "}");
  // The old file name; the store itself writes "styles.css".
  write("a/source/style.css", "new{}");
  write("a/source/esm_dependencies.json", R"([{"name":"lit"}])");
  write("a/package.json", R"({"dependencies":{"left":"1"}})");
  const SparkRecord spark = store.load("a");
  EXPECT_EQ(spark.name, "New");
  EXPECT_EQ(spark.source.css, "new{}");
  EXPECT_EQ(spark.source.esm_dependencies.size(), 1);
  EXPECT_EQ(npm_packages(spark.source).size(), 1);
}

TEST_F(Store, LosesNoSparkWithADamagedFile) {
  store.save(new_spark("a"));
  // Empty text is no JSON object, so the list has to take the name from "spark.json".
  write("a/meta.json", "");
  ASSERT_EQ(store.installed().size(), 1);
  EXPECT_EQ(store.installed()[0].metadata["name"], Json("A"));
  // Now the load has to come from "versions/1.json", which the save above has left.
  write("a/spark.json", "{ half");
  const SparkRecord spark = store.load("a");
  EXPECT_EQ(spark.source.css, "b{}");
  store.save(spark);
  EXPECT_EQ(to_json(store.load("a")), to_json(spark));
  const auto is_kept = [](const fs::directory_entry& file) {
    return file.is_regular_file() && read_file(file.path()) == "{ half";
  };
  // The save has replaced "spark.json", so the one file that still holds the damaged text is the
  // one set aside.
  EXPECT_EQ(std::count_if(fs::directory_iterator(store.root() / "a"), {}, is_kept), 1);
}

TEST_F(Store, WritesOverNoEditOfASource) {
  SparkRecord spark = new_spark("a");
  spark.source.html = "<p>";
  store.save(spark);
  write("a/source/styles.css", "mine{}");
  write("a/source/index.html", "");  // as a power failure leaves it
  // Changes the record but no source, so the edited style sheet has to stay while the empty page
  // source is filled again.
  spark.display_name = "B";
  store.save(spark);
  EXPECT_EQ(read_file(store.root() / "a/source/styles.css"), "mine{}");
  EXPECT_EQ(read_file(store.root() / "a/source/index.html"), "<p>");
  spark.source.css = "theirs{}";
  store.save(spark);
  EXPECT_EQ(read_file(store.root() / "a/source/styles.css"), "theirs{}");
  const auto copies = list_snapshots(store.root() / "a");
  // One snapshot, from the third save. The second replaced nothing but an empty file, which is no
  // edit.
  ASSERT_EQ(copies.size(), 1);
  EXPECT_EQ(
      read_file(files_of_snapshot(store.root() / "a", copies[0].version_id) / "source/styles.css"),
      "mine{}");
}

// Older versions left none.
TEST_F(Store, MakesACopyOfWhatASaveReplaces) {
  SparkRecord spark = new_spark("a");
  spark.version = 3;
  store.save(spark);
  // Leaves the directory as older versions did: a record at version 3 without a copy.
  fs::remove_all(store.root() / "a" / "versions");
  const SparkSource before = spark.source;
  spark.source.css = "new{}";
  begin_next_version(spark, &before, false);
  store.save(spark);
  // The save of 4 has first written the copy of 3 from the record on disk.
  EXPECT_THAT(store.versions("a"), ElementsAre(3, 4));
  EXPECT_EQ(store.load_version("a", 3).source, before);
}

TEST_F(Store, FollowsNoLinksAndMixesNoSparksUp) {
  // The directory is "b" but the record says "a".
  write("b/spark.json", R"({"id":"a","name":"A","version":1,"created_at":1,"updated_at":1})");
  EXPECT_EQ(failure_of([&] { store.load("b"); }), "Spark 'b' has inconsistent record identity");
  // First a link in place of a directory, then one in place of a record within a real directory;
  // both are refused.
  fs::create_directory_symlink(store.root() / "b", store.root() / "c");
  EXPECT_THAT(failure_of([&] { store.load("c"); }), HasSubstr("path is unsafe"));
  fs::create_directory(store.root() / "d");
  fs::create_symlink(store.root() / "b" / "spark.json", store.root() / "d" / "spark.json");
  EXPECT_THAT(failure_of([&] { store.load("d"); }), HasSubstr("path is unsafe"));
  EXPECT_EQ(failure_of([&] { store.load("../b"); }), "Invalid Spark id: '../b'");
}

TEST_F(Store, KeepsTheManifestThatAReviewHasSeen) {
  SparkRecord spark = new_spark("a");
  spark.runtime_profile = "Market_Strict";
  store.save(spark);
  // The first save wrote a manifest without permissions. This one changes the record, but the
  // manifest stays and granted() goes by it.
  spark.permissions = {{"db", true}};
  store.save(spark);
  EXPECT_TRUE(store.granted("a").empty());
}

TEST_F(Store, NotesThatABuiltInSparkIsTheUsersOwnNow) {
  SparkRecord spark = new_spark("a");
  store.save(spark, false);
  write("a/.builtin-manifest.json", R"({"version":3,"hash":"x"})");
  // There is a marker now, but a save that doesn't customize must leave no note.
  store.save(spark, false);
  EXPECT_FALSE(load_customization(store.root() / "a"));
  store.save(spark);
  const auto state = load_customization(store.root() / "a");
  ASSERT_TRUE(state && state->local_override);
  // The 3 comes from the marker, since there was no note to take it from.
  EXPECT_EQ(state->origin.builtin_version, 3);
  // A damaged note is no reason to lose an edit.
  write("a/.customization.json", "{ half");
  store.save(spark);
  EXPECT_TRUE(load_customization(store.root() / "a")->local_override);
}

TEST(Customization, RemembersWhatWasDeclined) {
  SparkCustomization state;
  state.declined_builtin_updates = {
      {.source_hash = "h", .local_app_version = 1, .local_app_updated_at = 5},
      {.source_hash = "h", .local_app_version = 2, .local_app_updated_at = 5},
      {.source_hash = "d", .last_applied_draft_id = "x"}};
  EXPECT_TRUE(state.has_declined("h", 2, 5));
  // Two entries share the hash "h". The later one names version 2, so the earlier one for version
  // 1 no longer counts.
  EXPECT_FALSE(state.has_declined("h", 1, 5)) << "the last one counts";
  EXPECT_FALSE(state.has_declined("d", 1, 1)) << "another draft was applied since";
  EXPECT_FALSE(state.has_declined("z", 2, 5));
}

TEST_F(Store, KeepsTheStorageOfASpark) {
  write("a/spark.json", "{}");
  const fs::path spark = store.root() / "a";
  save_app_storage(spark, "x", Json(1));
  // A null is a value and keeps its key, whereas nullopt in the next line removes the key.
  save_app_storage(spark, "y", Json());
  save_app_storage(spark, "x", std::nullopt);
  EXPECT_EQ(write_json(load_app_storage(spark)), R"({"y":null})");
  write("a/storage.json", "[");
  EXPECT_THAT(failure_of([&] { save_app_storage(spark, "x", Json(1)); }), HasSubstr("parse"));
  EXPECT_EQ(*read_file(spark / "storage.json"), "[") << "what can't be read stays";
}

TEST_F(Store, LimitsWhatASparkStores) {
  write("a/spark.json", "{}");
  const fs::path spark = store.root() / "a";
  // 40 MiB fits below the limit of 64 once, but not twice.
  const std::string large(40 << 20, 'x');
  save_app_storage(spark, "x", Json(large));
  EXPECT_EQ(failure_of([&] { save_app_storage(spark, "y", Json(large)); }),
            "Spark storage is full: it holds 64 MiB at most");
  EXPECT_EQ(load_app_storage(spark).size(), 1) << "what was there stays";
  // A page that may write files can do what it likes with this one.
  fs::resize_file(spark / "storage.json", 65 << 20);
  EXPECT_THAT(failure_of([&] { load_app_storage(spark); }), HasSubstr("File too large"));
}

TEST_F(Store, NeverPutsANewSparkInThePlaceOfAnother) {
  std::string id = "same", other = "same";
  Task<> second;
  {
    const auto turn = store.lock_new(id, "A");
    // Whether this starts before or after the save, it can't get the turn until the block ends,
    // and by then "same" is taken.
    second = spawn([&] { const auto turn = store.lock_new(other, "My B"); });
    store.save(new_spark(id));
  }
  // Stands outside the block: joining while the turn is held would wait for a task that waits for
  // that turn.
  second.join();
  EXPECT_EQ(id, "same");
  EXPECT_THAT(other, StartsWith("my-b-"));
  fs::create_directories(store.root() / "late");
  save_app_storage(store.root() / "late", "x", Json(1));  // by the page of one that was deleted
  std::string late = "late";
  const auto turn = store.lock_new(late, "A");
  // The directory held nothing but late storage, so it was removed and the id is free again.
  EXPECT_EQ(late, "late");
}

TEST_F(Store, KeepsOtherDaemonsOut) {
  store.save(new_spark("a"));
  // A second store has turns of its own, so the lock on the directory is what keeps the two apart,
  // as it does for two processes.
  const SparkStore other{directory.path()};
  {
    const auto turn = store.lock("a");
    EXPECT_FALSE(within(std::chrono::milliseconds(50), [&] { auto held = other.lock("a"); }));
    // Deleted while locked, so the next save makes a new directory under the same name. A lock on
    // the old one would keep nobody out of it.
    fs::remove_all(store.root() / "a");
  }
  store.save(new_spark("a"));
  const auto turn = other.lock("a");
  EXPECT_FALSE(within(std::chrono::milliseconds(50), [&] { auto held = store.lock("a"); }))
      << "the new one is locked, not what was deleted";
}

}  // namespace
}  // namespace brask
