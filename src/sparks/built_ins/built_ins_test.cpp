/*
 * Runs install_built_in against a store in a temporary directory and looks at what it returns and
 * what it leaves on disk. Each test begins with an empty store and its own copy of one built-in.
 * Giving that copy other html plays the part of a newer program, since the hash changes though the
 * version doesn't.
 */
#include "sparks/built_ins/built_ins.h"

#include <gmock/gmock.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "sparks/store/app_storage.h"
#include "sparks/store/customization.h"

namespace brask {
namespace {

// The order of the members matters: the store needs the temporary directory, the id needs the
// copied entry, and the path needs both the store and the id.
struct BuiltInsTest : testing::Test {
  const TemporaryDirectory files;
  const SparkStore store{files.path()};
  BuiltInSpark notes = built_in_sparks()[4];
  const std::string id{notes.id};
  const std::filesystem::path directory = store.directory(id);
};

TEST_F(BuiltInsTest, ChangeNoFileWhenTheyAreThere) {
  // Notes the time of every file and directory, so that a file written again with the same content
  // shows too.
  const auto written = [&] {
    std::map<std::string, std::filesystem::file_time_type> all;
    for (const auto& it : std::filesystem::recursive_directory_iterator(files.path())) {
      all[it.path()] = it.last_write_time();
    }
    return all;
  };
  for (const BuiltInSpark& it : built_in_sparks()) EXPECT_TRUE(install_built_in(store, it));
  EXPECT_EQ(store.installed().size(), 6u);
  const auto before = written();
  for (const BuiltInSpark& it : built_in_sparks()) EXPECT_FALSE(install_built_in(store, it));
  EXPECT_EQ(written(), before);
}

TEST_F(BuiltInsTest, AnUpdateKeepsWhatTheUserHasGivenIt) {
  install_built_in(store, notes);
  SparkRecord spark = store.load(id);
  spark.display_name = "My notes";
  // No clock would give 7 here, so finding it after the update proves that it came from the former
  // record.
  spark.created_at = 7;
  grant_reading(spark.permissions, "/home/me/Notes");
  store.save(spark, false);
  std::filesystem::create_directories(directory / "exports");
  replace_file(directory / "exports" / "mine.html", "<p>");
  notes.html = "<p>new</p>";
  EXPECT_TRUE(install_built_in(store, notes));
  spark = store.load(id);
  EXPECT_EQ(spark.display_name, "My notes");
  EXPECT_EQ(spark.created_at, 7);
  EXPECT_EQ(spark.permissions["fs"]["read"], Json(JsonArray{"/home/me/Notes"}));
  EXPECT_TRUE(std::filesystem::exists(directory / "data/exports/mine.html"));
  EXPECT_EQ(spark.source.html, notes.html);
}

TEST_F(BuiltInsTest, WhatTheUserHasChangedIsHis) {
  install_built_in(store, notes);
  SparkRecord spark = store.load(id);
  spark.source.html = "<p>mine</p>";
  store.save(spark);
  notes.html = "<p>new</p>";
  EXPECT_FALSE(install_built_in(store, notes));
  EXPECT_EQ(store.load(id).source.html, "<p>mine</p>");
  SparkCustomization state = *load_customization(directory);
  ASSERT_TRUE(state.available_builtin_update);

  const std::string hash(*(*state.available_builtin_update)["source_hash"].text());
  state.declined_builtin_updates.push_back({.source_hash = hash});
  save_customization(directory, state);
  // The refusal above has already written the marker with the new hash. Left there, it would end
  // the next call before the declined list is looked at, and the old offer would stay.
  std::filesystem::remove(directory / ".builtin-manifest.json");
  EXPECT_FALSE(install_built_in(store, notes));
  EXPECT_FALSE(load_customization(directory)->available_builtin_update);
}

// As older versions have noted it.
TEST_F(BuiltInsTest, WhatOnlyMayReadMoreIsNotTheUsersOwn) {
  // Each change comes with whether the update may still replace the Spark. A grant leaves version,
  // sources and icon alone, so it may; another icon or a further version stops it.
  const std::pair<void (*)(SparkRecord&), bool> kChanges[] = {
      {[](SparkRecord& it) { grant_reading(it.permissions, "/home/me/Notes"); }, true},
      {[](SparkRecord& it) { it.icon = "star"; }, false},
      {[](SparkRecord& it) {
         // The name alone isn't compared by is_as_installed. What gives this change away is the
         // version it begins, as the store then lists more than the present one.
         it.name = "Mine";
         begin_next_version(it, &it.source, false);
       },
       false}};
  for (const auto& [change, is_updated] : kChanges) {
    // Takes the marker and the customization along, so that no round sees what the one before it
    // left.
    std::filesystem::remove_all(directory);
    notes.html = "<p>old</p>";
    install_built_in(store, notes);
    SparkRecord spark = store.load(id);
    change(spark);
    store.save(spark);
    notes.html = "<p>new</p>";
    EXPECT_EQ(install_built_in(store, notes), is_updated);
    EXPECT_EQ(load_customization(directory)->local_override, !is_updated);
    // Holds in every round: an update carries the grant over, and a refused one doesn't touch the
    // record.
    EXPECT_EQ(store.load(id).permissions, spark.permissions);
  }
}

TEST_F(BuiltInsTest, ASparkOfTheSameNameIsNotReplaced) {
  install_built_in(store, notes);
  const SparkRecord ours = store.load(id);
  std::filesystem::remove_all(directory);
  SparkRecord imported = ours;
  imported.source.html = "<p>mine</p>";
  store.save(imported);
  EXPECT_FALSE(install_built_in(store, notes));
  EXPECT_EQ(store.load(id).source.html, "<p>mine</p>");

  // This works because the refusal returned before any marker was written. The sources now equal
  // the built-in's, so the Spark counts as half installed and is installed again.
  store.save(ours);  // and then we were killed
  EXPECT_TRUE(install_built_in(store, notes));
}

TEST_F(BuiltInsTest, ADamagedFileCostsNobodyHisSpark) {
  install_built_in(store, notes);
  // The first round spoils only spark.json, which is mended from meta.json. The second spoils both
  // and removes the marker, so that the Spark has to be installed afresh.
  for (const bool all : {false, true}) {
    replace_file(directory / "spark.json", "{ half");
    if (all) replace_file(directory / "meta.json", "");
    if (all) std::filesystem::remove(directory / ".builtin-manifest.json");
    install_built_in(store, notes);
    EXPECT_EQ(store.load(id).source.html, notes.html);
  }
  SparkRecord spark = store.load(id);
  spark.source.html = "<p>mine</p>";
  store.save(spark);
  // With the customization unreadable, the Spark is taken for the user's own: the update is
  // offered and his html stays.
  replace_file(directory / ".customization.json", "{ half");
  notes.html = "<p>new</p>";
  EXPECT_FALSE(install_built_in(store, notes));
  EXPECT_EQ(store.load(id).source.html, "<p>mine</p>");
  EXPECT_TRUE(load_customization(directory)->available_builtin_update);
}

TEST_F(BuiltInsTest, WhatTheUserHasDeletedStaysAway) {
  note_deleted_built_in(store.root(), id);
  EXPECT_FALSE(install_built_in(store, notes));
  std::filesystem::create_directories(directory);
  // The directory now exists but has neither spark.json nor meta.json, so the note of the deletion
  // still decides.
  save_app_storage(directory, "x", Json(1));  // by its page, which was still open
  EXPECT_FALSE(install_built_in(store, notes));
  EXPECT_TRUE(store.installed().empty());
}

}  // namespace
}  // namespace brask
