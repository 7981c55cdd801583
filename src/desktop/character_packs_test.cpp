/*
 * Imports, lists, reads and removes packs on a real disk, in a temporary directory that holds the
 * user's files as well as the application's data. Sources for imports are written beside data;
 * packs that are to be there from the start are written straight into it. What CharacterPacks
 * answers is then compared with what lies on the disk, also for links and for paths that lead
 * elsewhere.
 */
#include "desktop/character_packs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class CharacterPacksTest : public testing::Test {
 protected:
  // Paths are relative to files_. A second write to a path truncates the file, which turns the owl
  // manifest from Old to New between two imports.
  void write(const fs::path& path, const std::string& text) {
    fs::create_directories((files_ / path).parent_path());
    std::ofstream(files_ / path) << text;
  }

  const TemporaryDirectory files_;
  const CharacterPacks packs_{files_ / "data"};
};

TEST_F(CharacterPacksTest, AnImportedPackIsThereWholeOrNotAtAll) {
  write("My Pack!/textures/a.png", "png");
  write("secret", "key");
  fs::create_symlink(files_ / "secret", files_ / "My Pack!/link");
  // The slash at the end leaves fs::path::filename() empty, yet the id has to come from the
  // directory. The blank and the exclamation mark each become an underscore.
  const Json pack = packs_.import(files_ / "My Pack!/");
  EXPECT_EQ(pack["id"], Json("My_Pack_"));
  EXPECT_EQ(pack["hasTextures"], Json(true));
  const std::string path(*pack["packagePath"].text());
  EXPECT_EQ(packs_.load_asset(path, "/textures/./a.png"), "png");
  EXPECT_THAT(failure_of([&] { packs_.load_asset(path, "link"); }), HasSubstr("Failed to read"));
  // With no manifest to give an id, the second import gets a place of its own. The owl below has
  // an id and keeps a single place.
  EXPECT_EQ(fs::path(*packs_.import(files_ / "My Pack!")["packagePath"].text()).filename(),
            "My_Pack_ (1)");
  EXPECT_EQ(packs_.list().size(), 2u);

  // Improved and imported again, a pack takes the place of the old one.
  write("owl/manifest.json", R"({"id": "owl", "displayName": "Old"})");
  packs_.import(files_ / "owl");
  write("owl/manifest.json", R"({"id": "owl", "displayName": "New"})");
  packs_.import(files_ / "owl");
  ASSERT_EQ(packs_.list().size(), 3u);
  EXPECT_EQ(packs_.list()[2]["displayName"], Json("New"));
  fs::resize_file(files_ / "owl/manifest.json", 17 << 20);
  EXPECT_THAT(failure_of([&] { packs_.import(files_ / "owl"); }),
              HasSubstr("owl/manifest.json': it has 17 MB, and 16 MB are the most"));

  write("Fox.ZIP", "x");
  EXPECT_EQ(packs_.import(files_ / "Fox.ZIP")["id"], Json("Fox"));
  write("Fox.rar", "x");
  EXPECT_THAT(failure_of([&] { packs_.import(files_ / "Fox.rar"); }),
              HasSubstr("Failed to load imported character pack"));
  // It would copy itself until the disk is full.
  EXPECT_NE(failure_of([&] { packs_.import(files_.path()); }), "");
  // Counts on the disk and not through list(), so that leftovers of a failed import would change
  // the number.
  EXPECT_EQ(std::distance(fs::directory_iterator(files_ / "data/character_packs"), {}), 5);
}

TEST_F(CharacterPacksTest, ManifestsDescribeWhatIsInThem) {
  write("data/character_packs/a/manifest.json", "{");
  // The broken manifest.json gives way to this file. As 7 is no text, the id "x" is shown; as -1
  // is no count, the two characters are counted.
  write("data/character_packs/a/pack.json",
        R"({"id": "x", "displayName": 7, "name": "N", "characterCount": -1, "characters": [1, 2],
            "states": [3]})");
  write("data/character-packs/b/manifest.json", R"({"id": "x"})");
  write("data/character-packs/c.txt", "");
  write("data/character-packs/Fox/x", "");
  const JsonArray packs = packs_.list();
  ASSERT_EQ(packs.size(), 2u);
  EXPECT_EQ(packs[0]["displayName"], Json("x"));
  EXPECT_EQ(packs[0]["characterCount"], Json(2));
  EXPECT_EQ(packs[0]["states"].array()->size(), 5u);
  EXPECT_EQ(packs[1]["id"], Json("Fox"));
}

TEST_F(CharacterPacksTest, NothingElseIsReadOrRemoved) {
  write("data/character_packs/a/x", "x");
  write("mine/x", "x");
  fs::create_directory_symlink(files_ / "mine", files_ / "data/character_packs/link");
  const std::string outside =
      "Character pack path is outside the managed character_packs directory";
  // The last path climbs from a over character_packs and data to files_, and so names mine
  // although it begins inside the managed directory.
  for (const fs::path path : {"mine", "data/character_packs", "data/character_packs/link",
                              "data/character_packs/a/../../../mine"}) {
    EXPECT_EQ(failure_of([&] { packs_.remove(files_ / path); }), outside) << path;
  }
  const std::string pack = files_ / "data/character_packs/a";
  EXPECT_THAT(failure_of([&] { packs_.load_asset(pack, "../link/x"); }), HasSubstr("traversal"));
  // A part of a pack isn't the pack that has its name.
  write("data/character_packs/b/x", "x");
  write("data/character_packs/a/b.zip", "x");
  packs_.remove(pack + "/b.zip");
  packs_.remove(pack);
  EXPECT_FALSE(fs::exists(pack));
  EXPECT_TRUE(fs::exists(files_ / "data/character_packs/b/x"));
  EXPECT_TRUE(fs::exists(files_ / "mine/x"));
}

}  // namespace
}  // namespace brask
