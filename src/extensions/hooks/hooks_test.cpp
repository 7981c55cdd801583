/*
 * Runs the hook commands and find_hooks on real files in the fixture's home and project. The tests
 * follow what a user would do: hooks are found in uneven files, written by command, then planned,
 * imported and removed. Each step builds on the files and revisions left by the one before, so the
 * order within a test matters. A failed command comes back from call as its message, which is
 * compared as text.
 */
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/text/fill_in.h"
#include "extensions/commands.h"
#include "extensions/extensions_test.h"
#include "extensions/hooks/find_hooks.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

class HooksTest : public ExtensionsTest {
 protected:
  // The directory must be there before a test writes the settings file into it.
  HooksTest() {
    fs::create_directories(home_ / ".claude");
    add_hook_commands(router_, places_, projects_);
  }

  const fs::path claude_ = home_ / ".claude/settings.json";
};

// Entries that are no objects, like 1 and 7, and the event "Other" are passed over without
// spoiling their neighbours. Blanks around values are trimmed, "HTTP" is read in lower case, and a
// handler may stand directly under its event, without a type.
TEST_F(HooksTest, AreFoundInWhateverShapeTheyAre) {
  replace_file(claude_, R"({"hooks": {
      "PreToolUse": [1, {"matcher": " Bash ", "hooks": [7, {"type": "command", "command": " ls "},
                                                        {"type": " HTTP ", "url": "u"}]}],
      "Stop": [{"command": "say", "timeout": "30", "timeoutSeconds": 30}],
      "Other": 1}})");
  // A lone brace is no JSON: the file is still listed as a source, marked degraded, and the other
  // file is read all the same.
  replace_file(user_hooks_file(places_), "{");
  const DiscoveredHookScan found = find_hooks(places_, std::nullopt);
  ASSERT_EQ(found.sources.size(), 2);
  EXPECT_EQ(found.sources[0].health, "degraded");
  const ExternalHookSourceKey key = found.sources[1].key;
  std::string entries;
  for (const Json& entry : found.entries) {
    entries +=
        fill_in("{}/{}/{}/{} ", entry["nativeEvent"].text().value(),
                entry["matcher"]["display"].text().value_or("-"),
                entry["handlerKind"].text().value(), entry["projectionStatus"].text().value());
  }
  EXPECT_EQ(entries,
            "PreToolUse/Bash/command/mapped PreToolUse/Bash/http/mapped "
            "Stop/-/command/native_only ");
  // Three entries are shown, but only the two commands can be taken over. The http one is counted
  // as skipped.
  ASSERT_EQ(found.handlers.at(key).size(), 2);
  EXPECT_EQ(found.handlers.at(key)[0]["command"], "ls");
  EXPECT_TRUE(found.handlers.at(key)[1]["timeoutSeconds"].is_null());
  EXPECT_EQ(found.skipped.at(key), 1);
}

TEST_F(HooksTest, AreThereOnceTheUserHasWrittenThem) {
  for (const char* scope : {"user", "project"}) {
    // The answer to a write is the catalogue as found afterwards, so asking for it again must give
    // the same.
    const Json written =
        call("update_external_hook_definitions",
             {{"scope", scope}, {"hooks", {{"Stop", JsonArray{{{"command", "say"}}}}}}});
    EXPECT_EQ(written, call("get_external_hook_catalog"));
  }
  // One entry from the user's file and one from the project's: neither write has replaced the
  // other.
  EXPECT_EQ(call("get_external_hook_catalog")["entries"].array()->size(), 2u);

  // All else in the file is somebody's, too.
  const fs::path file = user_hooks_file(places_);
  replace_file(file, R"({"hooks": {}, "note": "mine"})");
  call("update_external_hook_definitions", {{"hooks", JsonObject()}});
  EXPECT_EQ(parse_json(*read_file(file))["note"], "mine");
  // But a project may have a link to what holds keys.
  const fs::path in_project = project_ / ".brask/hooks.json";
  // The loop above has written a file here, and a link can't be created where something exists.
  fs::remove(in_project);
  fs::create_symlink(file, in_project);
  call("update_external_hook_definitions", {{"scope", "project"}, {"hooks", JsonObject()}});
  // Had the write replaced the file at this path, an ordinary file would stand here now.
  EXPECT_TRUE(fs::is_symlink(in_project));

  // What somebody has written by hand, with a mistake in it, is still there for him to mend.
  replace_file(file, R"({"hooks": {"Stop": [{"command": "mine"}],}})");
  // The comma after the list makes the file malformed, so it can't be merged and has to be kept
  // apart.
  call("update_external_hook_definitions", {{"hooks", JsonObject()}});
  // The test doesn't presume a name for the file set aside, and searches everything in the
  // directory.
  std::string all;
  for (const auto& entry : fs::directory_iterator(file.parent_path())) {
    all += read_file(entry.path()).value_or("");
  }
  EXPECT_NE(all.find("mine"), all.npos);
}

TEST_F(HooksTest, AreTakenOverAsTheUserHasSeenThem) {
  replace_file(claude_, R"({"hooks": {"Stop": [{"command": "one"}]}})");
  const Json source = {{"providerId", "claude_code_hooks"}, {"sourceId", "user_settings"}};
  const auto plan = [&] { return call("plan_external_hook_import_command", {{"source", source}}); };
  const auto apply = [&](const Json& seen) {
    return call("apply_external_hook_import_command",
                {{"importRequest",
                  {{"source", source}, {"planFingerprint", seen["planFingerprint"]}}}})["outcome"];
  };
  const Json first = plan();
  EXPECT_EQ(first["disposition"], "import");
  const Json applied = apply(first);
  EXPECT_EQ(applied["kind"], "applied");
  // The sequence starts at 1, and the import is the first change.
  EXPECT_EQ(applied["snapshot"]["revision"], "rev-2");
  EXPECT_EQ((*applied["snapshot"]["diagnostics"].array())[0]["code"], "not_run");
  // The same fingerprint fails the second time, because the import has turned the disposition from
  // "import" into "unchanged". A new plan matches, but leaves nothing to write, so the revision
  // stays "rev-2".
  EXPECT_EQ(apply(first)["kind"], "stale");
  EXPECT_EQ(apply(plan())["kind"], "unchanged");

  // The content version changes with the file, while the import keeps the version taken over
  // before.
  replace_file(claude_, R"({"hooks": {"Stop": [{"command": "two"}]}})");
  const Json import = call("get_external_hook_import_snapshot")["imports"].array()->at(0);
  EXPECT_EQ(import["state"], "update_available");
  const auto mutate = [&](const char* revision, const Json& action) {
    return call("mutate_external_hook_import_command",
                {{"expectedRevision", revision}, {"action", action}});
  };
  const Json removal = {{"kind", "remove"}, {"importId", import["importId"]}};
  EXPECT_EQ(mutate("rev-1", removal), "stale_revision: expected 'rev-1', current is 'rev-2'");
  EXPECT_TRUE(mutate("rev-2", removal)["imports"].array()->empty());
  // The removal has moved the revision on to "rev-3". With "rev-2" the call would fail as stale
  // before the id is looked up.
  EXPECT_EQ(mutate("rev-3", removal),
            "Hook import '" + std::string(*import["importId"].text()) + "' not found");
}

}  // namespace
}  // namespace brask
