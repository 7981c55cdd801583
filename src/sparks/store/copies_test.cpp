/*
 * Checks snapshots and bundles of a Spark against real files in a temporary directory. The first
 * fixture saves Spark "a" in a store; its tests write files beside the record, take a snapshot,
 * change the files and restore. The second packs the same Spark into an archive, which a second
 * store inspects and then installs by the review ID from that inspection, together with the
 * permissions the user approves. Both work on one Spark folder, so whatever a test writes there
 * ends up in the next snapshot or bundle unless the code under test leaves it out.
 */
#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "sparks/store/app_storage.h"
#include "sparks/store/spark_bundles.h"
#include "sparks/store/spark_snapshots.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class Copies : public testing::Test {
 protected:
  Copies() {
    SparkRecord spark = {.id = "a", .name = "A", .version = 0};
    spark.source.html = "<p>one</p>";
    begin_next_version(spark, nullptr, false);
    spark.compiled_html = "<p>";
    store.save(spark);
  }
  // Makes the folders on the way first, so a name may have slashes, and the tests can also reach
  // into a snapshot's own files.
  void write(const std::string& name, std::string_view text) {
    fs::create_directories((spark / name).parent_path());
    replace_file(spark / name, text);
  }
  // A file that is gone reads as "(none)", so a comparison fails with a text one can read.
  std::string read(const std::string& name) { return read_file(spark / name).value_or("(none)"); }

  // The order matters: the store is made from the directory and the path from the store, and the
  // directory is destroyed last.
  const TemporaryDirectory files;
  const SparkStore store{files / "sparks"};
  const fs::path spark = store.root() / "a";
};

// Older versions left no other copy of a record.
TEST_F(Copies, StandInForARecordThatIsDamagedOrGone) {
  take_snapshot(spark, "manual");
  // With the versions and both other JSON files gone, the name "A" has to come from the snapshot.
  fs::remove_all(spark / "versions");
  for (const char* name : {"meta.json", "manifest.json"}) fs::remove(spark / name);
  // The first pass leaves a record that is cut off in the middle of a key, the second none at all.
  // Both must load the same Spark, and list it once.
  for (const bool is_gone : {false, true}) {
    write("spark.json", "{\"id\": \"a\", \"na");
    if (is_gone) fs::remove(spark / "spark.json");
    EXPECT_EQ(store.load("a").name, "A");
    ASSERT_EQ(store.installed().size(), 1U);
    EXPECT_EQ(store.installed()[0].metadata["name"], "A");
  }
}

// A restore first takes a snapshot of what it is about to replace, and gives its ID as
// "safetyVersionId". Restoring that one at the end has to bring back the later files.
TEST_F(Copies, AreUndoneByTheSafetyCopy) {
  write("assets/x", "one");
  save_app_storage(spark, "mine", Json(1));
  // The link leads out of the Spark's folder, so the snapshot has to list it among what it left
  // out.
  fs::create_symlink("/etc/passwd", spark / "link");
  // One that came as a bundle has its page where it likes.
  write("manifest.json",
        R"({"formatVersion":1,"kind":"brask-spark","id":"a","name":"A","version":"1",)"
        R"("entry":"pages/a.html","permissions":[]})");
  write("pages/a.html", "one");
  const SparkSnapshot first = take_snapshot(spark, "manual");
  EXPECT_THAT(first.omitted, Contains("link"));
  write("pages/a.html", "two");
  // A directory takes the place of the file.
  fs::remove(spark / "assets" / "x");
  // To put the file assets/x back, a restore must first clear away the directory of that name, and
  // report the file in it as removed.
  write("assets/x/y", "two");
  save_app_storage(spark, "mine", Json(2));
  write("diary/today.txt", "mine");  // by its page
  // A space at the end keeps the JSON valid but changes the bytes, so the test would notice if the
  // restore wrote the older record back.
  const std::string record = read("spark.json") + " ";
  write("spark.json", record);
  const Json back = restore_snapshot(spark, first.version_id);
  EXPECT_EQ(read("assets/x"), "one");
  EXPECT_EQ(read("pages/a.html"), "one");
  EXPECT_EQ(back["removedFiles"], JsonArray{"assets/x/y"});
  // The snapshot was taken when the value was 1; the 2 that was stored since then must survive.
  EXPECT_EQ(*load_app_storage(spark).find("mine"), Json(2)) << "that is the user's";
  EXPECT_EQ(read("diary/today.txt"), "mine");
  EXPECT_EQ(read("spark.json"), record) << "it says what the Spark may do";
  // Now the other way round: the file assets/x gives way to the directory with y in it.
  restore_snapshot(spark, std::string(*back["safetyVersionId"].text()));
  EXPECT_EQ(read("assets/x/y"), "two");
}

TEST_F(Copies, ThatAreDamagedCostThemselvesOnly) {
  write("assets/x", "one");
  const SparkSnapshot first = take_snapshot(spark, "manual");
  // "eno" is as long as "one", so the size can't give it away; the content has to be compared.
  write("snapshots/" + first.version_id + "/files/assets/x", "eno");
  write("assets/x", "two");
  EXPECT_EQ(failure_of([&] { restore_snapshot(spark, first.version_id); }),
            "Snapshot content mismatch for 'assets/x'");
  // The mismatch must be found before the Spark's own file is touched.
  EXPECT_EQ(read("assets/x"), "two");
  // This is no complete JSON, so the snapshot can't be listed any more. Its number stays taken all
  // the same: the next one is revision 2, though the list has just one entry.
  write("snapshots/" + first.version_id + "/meta.json", "{");
  const SparkSnapshot second = take_snapshot(spark, "manual");
  EXPECT_EQ(second.revision, 2);
  EXPECT_EQ(list_snapshots(spark).size(), 1);
}

class Bundles : public Copies {
 protected:
  // Packs once up front, so that each test starts with an archive that asks for the database
  // permission.
  Bundles() {
    write("assets/logo.svg", "<svg/>");
    write("diary/today.txt", "mine");  // by its page
    pack({SparkPermission::db});
  }
  // Gives the warnings.
  std::string pack(std::vector<SparkPermission> permissions,
                   const std::string& entry = "source/index.html") {
    // Writes over the archive of the call before. The warnings come as JSON text, so "[]" means
    // that there are none.
    return write_json(export_bundle(store,
                                    {.kind = "spark",
                                     .id = "a",
                                     .name = "A",
                                     .version = "1",
                                     .entry = entry,
                                     .permissions = std::move(permissions)},
                                    archive)["warnings"]);
  }
  // Says what is wrong with the bundle when `change` has been at it.
  std::string fault_after(const std::function<void(Json&)>& change) {
    // The change is made to a parsed copy that goes to a file of its own. The archive stays as it
    // was, and one call doesn't build on another.
    Json bundle = *read_json_file(archive);
    change(bundle);
    write_json_file(files / "changed", bundle);
    return failure_of([&] { bundles.inspect(files / "changed"); });
  }
  // Gives a reference into the bundle, so that set() changes it in place. An unknown path throws
  // outside of failure_of(), and so can't pass for a refusal by inspect().
  static Json& file(Json& bundle, std::string_view path) {
    JsonArray& files = *bundle.array("files");
    for (Json& each : files) {
      if (each["path"].text() == path) return each;
    }
    throw Failure("no such file");
  }

  // The folder doesn't exist yet; the export has to make it.
  const std::string archive = files / "new folder" / "a.spark";
  const SparkStore other{files / "others"};
  SparkBundles bundles{other};
};

TEST_F(Bundles, CarryASparkToAnotherMachine) {
  EXPECT_THAT(*read_file(archive), Not(HasSubstr("today.txt"))) << "that is the user's";
  save_app_storage(spark, "dose", Json("what he has entered"));
  EXPECT_THAT(pack({SparkPermission::db}), HasSubstr("entered in this Spark isn't in the bundle"));
  EXPECT_THAT(*read_file(archive), Not(HasSubstr("dose")));
  const Json first = bundles.inspect(archive);
  EXPECT_EQ(first["review"]["requiresPermissionApproval"], Json(true));
  EXPECT_EQ(failure_of([&] { bundles.install(std::string(*first["reviewId"].text()), {}); }),
            "Spark bundle requires unapproved permission: Db");
  const std::string review(*bundles.inspect(archive)["reviewId"].text());
  // What gets installed is what was reviewed: the archive is overwritten between the inspection
  // and the installation, which must not matter.
  replace_file(archive, "changed since");
  // Leaves a folder with stored data but no Spark under the same ID. The new Spark must not
  // inherit that data, so its storage is expected to be empty below.
  fs::create_directories(other.root() / "a");
  save_app_storage(other.root() / "a", "late", Json(1));  // by the page of one that was deleted
  // Approves more than the bundle asks for. Only db may be granted, since shell isn't in the
  // bundle.
  bundles.install(review, {SparkPermission::db, SparkPermission::shell});
  const SparkRecord spark = other.load("a");
  EXPECT_TRUE(spark.is_isolated());
  EXPECT_EQ(spark.source.html, "<p>one</p>");
  EXPECT_THAT(other.granted("a"), ElementsAre(SparkPermission::db));
  EXPECT_TRUE(load_app_storage(other.root() / "a").empty());
  EXPECT_EQ(read_file(other.root() / "a" / "assets" / "logo.svg"), "<svg/>");
  // A review is used up by the installation, so its ID can't install a second time.
  EXPECT_THAT(failure_of([&] { bundles.install(review, {}); }), HasSubstr("not found or expired"));
  // Counts the entries in the store's root: the Spark's folder is the one that may remain.
  EXPECT_EQ(std::distance(fs::directory_iterator(other.root()), {}), 1) << "nothing else is left";
}

TEST_F(Bundles, BringANewVersionOfWhatTheyBrought) {
  // Inspects and installs in one go, and gives the warnings that the user would have seen before
  // the installation.
  const auto install = [&](std::vector<SparkPermission> approved) {
    const Json review = bundles.inspect(archive);
    bundles.install(std::string(*review["reviewId"].text()), approved);
    return write_json(review["review"]["warnings"]);
  };
  install({SparkPermission::db});
  save_app_storage(other.root() / "a", "mine", Json(1));
  const SparkSnapshot first = take_snapshot(other.root() / "a", "manual");

  SparkRecord changed = store.load("a");
  changed.source.html = "<p>two</p>";
  store.save(changed);
  // The file becomes a directory of the same name, so the update has to clear away the old file to
  // place the new one.
  fs::remove(spark / "assets" / "logo.svg");
  write("assets/logo.svg/dark.svg", "<svg/>");
  EXPECT_EQ(pack({SparkPermission::net}), "[]");
  EXPECT_THAT(install({SparkPermission::net}),
              StartsWith("[\"'A' takes the place of your Spark 'A', and gets all"));
  const SparkRecord now = other.load("a");
  EXPECT_EQ(now.source.html, "<p>two</p>");
  EXPECT_EQ(now.version, 2);
  // The new approval replaces the old one: db was granted before, and is gone now.
  EXPECT_THAT(other.granted("a"), ElementsAre(SparkPermission::net));
  EXPECT_TRUE(fs::exists(other.root() / "a/assets/logo.svg/dark.svg"));
  // Unlike the leftovers of a deleted Spark, the storage of an installed one outlives its update.
  EXPECT_EQ(*load_app_storage(other.root() / "a").find("mine"), Json(1));
  // One is the snapshot taken above, the other was made by the installation.
  EXPECT_EQ(list_snapshots(other.root() / "a").size(), 2) << "what was replaced is in one";

  // The same archive, now in the store where the Spark was made. There the ID belongs to the
  // user's own Spark, so the review warns, and the installation fails even with the approval.
  SparkBundles here{store};
  const Json review = here.inspect(archive);
  EXPECT_THAT(write_json(review["review"]["warnings"]), HasSubstr("Can't be installed"));
  EXPECT_EQ(failure_of([&] {
              here.install(std::string(*review["reviewId"].text()), {SparkPermission::net});
            }),
            "Spark 'a' is already installed")
      << "the user's own";
}

// The approval is for what the review has named.
TEST_F(Bundles, ReachTheHostsThatTheUserHasApproved) {
  // Packs the Spark with these hosts, installs it, and gives the description that the review
  // showed for the permission.
  const auto hosts = [&](JsonArray allowed) {
    SparkRecord spark = store.load("a");
    spark.permissions = {{"net", {{"allow", std::move(allowed)}}}};
    store.save(spark);
    pack({SparkPermission::net});
    const Json review = bundles.inspect(archive);
    bundles.install(std::string(*review["reviewId"].text()), {SparkPermission::net});
    return std::string(*review["review"]["permissions"].array()->front()["description"].text());
  };
  // The host with a line break in it is dropped from the description and, as the next check shows,
  // from what gets installed, so both name the same hosts.
  EXPECT_EQ(hosts({"api.weather.org", "a\nb"}),
            "Make outbound network requests to api.weather.org.");
  EXPECT_EQ(other.load("a").permissions["net"]["allow"], Json(JsonArray{"api.weather.org"}));
  EXPECT_EQ(hosts({"*"}), "Make outbound network requests to any address.");
}

TEST_F(Bundles, ThatNobodyCanUseSaySo) {
  write("assets/logo.svg~", "");
  EXPECT_EQ(pack({}), "[]") << "an editor's copy stays behind";
  write("pages/first.html", "<p>");
  EXPECT_EQ(pack({}, "pages/first.html"), "[]") << "as in a bundle that somebody else has made";
  SparkRecord spark = store.load("a");
  spark.source.esm_dependencies = {{{"name", "lit"}}};
  store.save(spark);
  EXPECT_THAT(pack({}), HasSubstr("loads no modules: lit"));
  EXPECT_THAT(write_json(bundles.inspect(archive)), HasSubstr("loads no modules: lit"));
  spark.permissions = {{"ai", {{"enabled", true}}}, {"shell", {{"allow", JsonArray{"git"}}}}};
  store.save(spark);
  // Whoever packs the bundle and whoever inspects it must get the same warnings.
  for (const std::string& warnings : {pack({}), write_json(bundles.inspect(archive))}) {
    EXPECT_THAT(warnings, HasSubstr("can't ask AI models"));
    EXPECT_THAT(warnings, HasSubstr("can't start programs: git"));
  }
  spark.source.worker_js = "exports.f = () => 1";
  store.save(spark);
  EXPECT_THAT(pack({}), testing::AllOf(HasSubstr("cannot run worker code"),
                                       HasSubstr("Give the Spark's folder instead")));
  // Packing merely warns about worker code, but the inspection refuses it.
  EXPECT_THAT(failure_of([&] { bundles.inspect(archive); }), HasSubstr("cannot run worker code"));
  // That is 3 MiB, above the limit of 2 MiB that the warning names.
  write("assets/song.mp3", std::string(3 << 20, 'x'));
  EXPECT_THAT(pack({}), HasSubstr("'assets/song.mp3' is larger than 2 MiB"));
}

TEST_F(Bundles, AreRefusedWhenAnythingIsWrong) {
  // Changes one member in the entry of one file, and gives the reason for the refusal.
  const auto with = [&](std::string_view path, std::string_view member, Json value) {
    return fault_after([&](Json& bundle) { file(bundle, path).set(member, value); });
  };
  const std::string_view page = "source/index.html";
  // Without a change the rewritten bundle passes, so the refusals below come from the changes
  // alone.
  EXPECT_EQ(fault_after([](Json&) {}), "");
  EXPECT_THAT(with("assets/logo.svg", "contentBase64", "PHN2Zy8/"), HasSubstr("checksum mismatch"));
  EXPECT_THAT(with("assets/logo.svg", "mode", 0120777), HasSubstr("file mode"));
  EXPECT_THAT(with("assets/logo.svg", "path", "../x"), HasSubstr("unsafe"));
  EXPECT_THAT(with("assets/logo.svg", "path", "assets/clock$.txt"), HasSubstr("bundle path"));
  // A bundle may not bring stored data along, or it would pass for what the user has entered.
  EXPECT_THAT(with("assets/logo.svg", "path", "storage.json"), HasSubstr("host data path"));
  EXPECT_EQ(with("assets/logo.svg", "path", "storage.json.lock"), "") << "older versions pack it";
  // Differs from the page's path in case only. Where the file system ignores case, both would be
  // the same file.
  EXPECT_THAT(with("assets/logo.svg", "path", "SOURCE/index.html"), HasSubstr("conflicting"));
  // Here the page itself is spelled otherwise than the entry "source/index.html" in the manifest.
  EXPECT_THAT(with(page, "path", "source/Index.html"), HasSubstr("Aliased"));
  EXPECT_THAT(with(page, "bytes", 3 << 20), HasSubstr("file length"));
  // An ID names a folder in the store, and ".." would lead out of it.
  EXPECT_THAT(fault_after([](Json& bundle) { bundle.member("manifest").set("id", ".."); }),
              StartsWith("Invalid spark id"));
}

}  // namespace
}  // namespace brask
