/*
 * Checks the record types of Sparks as values: their names and paths, permissions, old JSON,
 * version stamps and surfaces. Texts in JSON go through the same parsing as stored ones, and the
 * results are compared with whole values or exact messages. The permission tests build on each
 * other: first the kinds, then the comparison of two declarations, then that comparison with a
 * record of what was withdrawn. Tables of cases stream the entry into the message, so that a
 * failure names it.
 */
#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "sparks/records/names.h"
#include "sparks/records/spark.h"
#include "sparks/records/surfaces.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

TEST(SparkNames, TellIdsAndPaths) {
  for (const auto id : {"a", "My-App_2.beta"}) EXPECT_TRUE(is_valid_spark_id(id)) << id;
  // Ids are narrower than paths: an accented letter is refused here, but passes in a path below.
  for (const auto id : {"", ".a", "a.", "a..b", "a/b", "a b", "caf\u00e9"}) {
    EXPECT_FALSE(is_valid_spark_id(id)) << id;
  }
  for (const auto path : {"index.html", "assets/img/logo.png", "donn\u00e9es/\u00e9.txt"}) {
    EXPECT_TRUE(is_safe_spark_relative_path(path)) << path;
  }
  // Some of these are harmless on one system only: Windows drops dots and spaces at the end of a
  // name, reads "c:x" as a drive, and takes "Con.txt" for a device.
  for (const auto path : {"", "/etc/x", "~/x", "dir/", "a//b", "./a", "a/../b", "a\\b", "c:x",
                          "a/b.", "a /b", "a/b?", "a/Con.txt"}) {
    EXPECT_FALSE(is_safe_spark_relative_path(path)) << path;
  }
  // Case doesn't matter, but for some names the place does: "Data/notes.txt" counts and
  // "src/data/x.json" doesn't, while ".git" counts below "src" too.
  for (const auto path :
       {"Data/notes.txt", "src/.git/HEAD", "web/NODE_MODULES/x.js", "spark.db-journal",
        "config/.env.production", "keys/server.PEM", "notes/secret.md", "a/b/storage.json"}) {
    EXPECT_TRUE(is_user_data_path(path)) << path;
  }
  for (const auto path : {"src/data/x.json", "my-secrets.json", "docs/keys.txt", ""}) {
    EXPECT_FALSE(is_user_data_path(path)) << path;
  }
}

TEST(SparkNames, MakeIdsOfNames) {
  // The end is random-looking, so only its form of eight hexadecimal digits is checked. Signs
  // between words shrink to one hyphen, and a name without any usable character becomes "spark".
  EXPECT_THAT(new_spark_id("  My App 2! "), MatchesRegex("my-app-2-[0-9a-f]{8}"));
  EXPECT_THAT(new_spark_id("a - b"), MatchesRegex("a-b-[0-9a-f]{8}"));
  EXPECT_THAT(new_spark_id("?!"), MatchesRegex("spark-[0-9a-f]{8}"));
}

TEST(SparkPermissions, ComeToKinds) {
  using enum SparkPermission;
  const auto kinds = [](std::string_view text) { return permission_kinds(parse_json(text)); };
  // In a list, the old word "storage" falls together with "fs", an object counts by its key even
  // when the value is null, and the kinds keep the order of the list.
  EXPECT_THAT(kinds(R"(["fs", "fs", "storage", {"net": null}, "shell"])"),
              ElementsAre(fs, net, shell));
  // In a declaration the order of the text is lost: "schedule" comes first there and last here.
  // The string "true" is not the boolean, and an empty "allow" lets nothing run, so neither gives
  // a kind.
  EXPECT_THAT(kinds(R"({"schedule": true, "fs": {"write": ["x"]}, "brask_workspace": true,
                        "db": "true", "shell": {"allow": []}})"),
              ElementsAre(fs, brask_workspace, schedule));
  EXPECT_THAT(kinds("\"fs\""), IsEmpty());
}

TEST(SparkPermissions, DontComeBackWithAFormerVersion) {
  // `returns` tells which declaration comes out whole, as the two are never mixed. Reading "b"
  // instead of "a" is merely different, so the former one returns; "/me" holds more than
  // "/me/notes", so the present one stays. An absent "node" is wider than a disabled one, because
  // its `enabled` is true by default.
  const struct {
    std::string now, former;
    bool returns;
  } cases[] = {
      {R"({"fs":{"read":["a"]}})", R"({"fs":{"read":["b"]}})", true},
      {R"({"fs":{"read":["a"]}})", "{}", true},
      {R"({"fs":{"read":["a"]}})", R"({"fs":{"read":["a"]},"shell":{"allow":["sh"]}})", false},
      {R"({"fs":{"read":["a"]}})", R"({"fs":{"read":["a"],"write":["a"]}})", false},
      {R"({"fs":{"read":["/me/notes"]}})", R"({"fs":{"read":["/me"]}})", false},
      {R"({"fs":{"read":["/me/notes/b"]}})", R"({"fs":{"read":["/me/notes/"]}})", false},
      {R"({"fs":{"write":["{appdata}"]}})", R"({"fs":{"write":["{home}"]}})", false},
      {R"({"fs":{"write":["/me/notes"]}})", R"({"fs":{"write":["{workspace}"]}})", false},
      {R"({"net":{"allow":["api.a.com"]}})", R"({"net":{"allow":["a.com"]}})", false},
      {R"({"net":{"allow":["api.a.com"]}})", R"({"net":{"allow":["*.a.com"]}})", false},
      {R"({"net":{"allow":["a.com"]}})", R"({"net":{"allow":["*"]}})", false},
      {R"({"net":{"allow":["a.com","c.com"]}})", R"({"net":{"allow":["a.com","b.com"]}})", true},
      {R"({"ai":{"enabled":false}})", R"({"ai":{"enabled":true}})", false},
      {R"({"node":{"enabled":false}})", "{}", false},
      {R"({"ai":{"enabled":true,"max_tokens_per_request":9}})", R"({"ai":{"enabled":true}})",
       false},
      {R"({"ai":{"enabled":true,"allowed_models":["a"]}})", R"({"ai":{"enabled":true}})", false},
      {"{}", R"({"host":{"clipboard_read":true}})", false}};
  for (const auto& it : cases) {
    const Json now = parse_json(it.now), former = parse_json(it.former);
    EXPECT_EQ(permissions_after_return(now, {}, former), it.returns ? former : now) << it.former;
  }
}

// Also when the user has added something at the same time.
TEST(SparkPermissions, StayWithdrawnUntilTheUserAllowsThemAgain) {
  const auto hosts = [](JsonArray all) {
    return Json{{"net", {{"allow", std::move(all)}}}, {"fs", {{"read", JsonArray{"/me"}}}}};
  };
  const Json former = hosts({"a.com", "b.com"}), now = hosts({"b.com", "c.com"});
  // Only "a.com" is withdrawn by this: "b.com" is on both sides, and "c.com" is new.
  Json withdrawn = withdrawn_after({}, former, now);
  EXPECT_EQ(permissions_after_return(now, withdrawn, former), now);
  const Json later = hosts({"d.com"});  // as an agent may have changed it
  EXPECT_EQ(permissions_after_return(later, withdrawn, hosts({"b.com"})), hosts({"b.com"}));
  // What covers or lies below a withdrawn host is held back with it: "api.a.com" belongs to
  // "a.com", and "*" includes it.
  EXPECT_EQ(permissions_after_return(later, withdrawn, hosts({"api.a.com"})), later);
  EXPECT_EQ(permissions_after_return(later, withdrawn, hosts({"*"})), later);
  // Allowing "a.com" again takes it off the withdrawn ones, so the former declaration can return
  // whole.
  withdrawn = withdrawn_after(withdrawn, now, hosts({"a.com", "b.com", "c.com"}));
  EXPECT_EQ(permissions_after_return(later, withdrawn, former), former);
}

TEST(SparkRecord, ReadsWhatOlderVersionsWrote) {
  const auto spark = parse_record<SparkRecord>(
      R"({"id":"a","name":"A","version":2,"created_at":1,"updated_at":2,"chrome":null,
          "source":{"uiJs":"go"},"runtime":{"deps_dirty":true}})");
  EXPECT_EQ(spark.icon, "sparkles");
  EXPECT_EQ(spark.source.ui_js, "go");
  EXPECT_TRUE(spark.runtime->deps_dirty);
  // A null reads as absent, and what is absent isn't written again.
  EXPECT_FALSE(to_json(spark).find("chrome"));
}

TEST(SparkRecord, InstallsPackagesOnlyWhenTheyHaveChanged) {
  SparkRecord spark;
  spark.source.npm_dependencies = {{{"name", "left"}, {"version", "1"}}};
  begin_next_version(spark, nullptr, true);
  EXPECT_TRUE(spark.runtime->deps_dirty);
  // The source is compared with itself here, so only the flag left by the first call can keep the
  // packages due.
  begin_next_version(spark, &spark.source, false);
  EXPECT_TRUE(spark.runtime->deps_dirty) << "nobody has installed them yet";
  // Stands for an installation that has finished.
  spark.runtime->deps_dirty = false;
  begin_next_version(spark, &spark.source, false);
  EXPECT_FALSE(spark.runtime->deps_dirty);
}

TEST(SparkSurfaces, AreChecked) {
  // Gives the message of the Failure, or an empty text when the manifest passes.
  const auto fault = [](std::string_view text) {
    return failure_of([&] { from_json<SparkSurfaceManifest>(parse_json(text)).validate(); });
  };
  EXPECT_EQ(fault(R"({"commands":[{"id":"a","title":"A","action":"x","surface":"pip"}],
                      "agent_tools":[{"name":"a.b:c","description":"d"}],
                      "media_domains":["*.example.com", " EXAMPLE.com:80 "]})"),
            "");
  // Ids are compared without the spaces around them, so these two are the same.
  EXPECT_EQ(fault(R"({"commands":[{"id":" open ","title":"A","action":"x"},
                                  {"id":"open","title":"A","action":"x"}]})"),
            "duplicate spark_surfaces command id: 'open'");
  EXPECT_EQ(fault(R"({"agent_tools":[{"name":"a b","description":"d"}]})"),
            "invalid spark_surfaces.agent_tools[].name: 'a b'");
  EXPECT_EQ(fault(R"({"media_domains":[" https://x.com "]})"),
            "invalid spark_surfaces.media_domains entry: ' https://x.com '");
}

}  // namespace
}  // namespace brask
