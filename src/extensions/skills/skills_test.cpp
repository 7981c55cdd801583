/*
 * Tests skills from three sides: the search over real folders, the commands that the application
 * calls, and the extension as a session uses it from turn to turn. The fixture writes skill
 * folders for the user, the home directory and the project, and turns what comes back into short
 * strings to compare. Names and ids are tested at the end without the fixture. Within a test the
 * steps build on what earlier ones left on disk, so their order matters.
 */
#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "extensions/commands.h"
#include "extensions/extensions_test.h"
#include "extensions/project_roots.h"
#include "extensions/skills/find_skills.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_names.h"
#include "extensions/skills/skills_extension.h"
#include "models/engine_settings.h"
#include "settings/config/config_store.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

class SkillsTest : public ExtensionsTest {
 protected:
  SkillsTest() { add_skill_commands(router_, settings_, places_, projects_); }

  // The description follows from the name, so skill "a" is listed as "- a: does a". A second call
  // for the same folder overwrites the document, and an empty name leaves the field without a
  // value.
  void put(const fs::path& folder, const std::string& name, const std::string& text = "") {
    fs::create_directories(folder);
    replace_file(folder / "SKILL.md",
                 "---\nname: " + name + "\ndescription: does " + name + "\n---\n" + text);
  }
  // "key" of all, with a "-" before those that are shadowed.
  std::vector<std::string> keys() {
    std::vector<std::string> keys;
    for (const SkillInfo& skill : find_skills(places_, project_).skills) {
      keys.push_back((skill.is_shadowed ? "-" : "") + skill.key);
    }
    return keys;
  }
  // Of a new session in the project.
  std::shared_ptr<KernelExtension> mounted() {
    const std::string id = "s";
    const fs::path directory = files_.path();
    EngineSettings config;
    config.workdir = project_;
    const KernelPorts ports;
    // The session and the locals it is made from end with this function, so the extension may keep
    // nothing that points into them.
    ExtensionMountCtx session{id, directory, config, ports};
    const auto extension = skills_extension(settings_, places_);
    extension->on_mount(session);
    return extension;
  }
  // What an agent that begins to work in the mode is told.
  std::string listing(const std::string& mode) {
    const std::string id = "s";
    const auto extension = mounted();
    BeforeTurnCtx turn{id, id, mode, id};
    extension->before_turn(turn);
    // The second call must not tell the skills again. It gives the turn a fresh tool list, so both
    // sizes are 1 if there are skills and 0 if there are none; a repeated listing would make it 2
    // against 1. As `holds` isn't set, the extension goes by what it remembers.
    extension->before_turn(turn);
    EXPECT_EQ(turn.extra_context.size(), turn.tools->size());
    return turn.extra_context.empty() ? "" : turn.extra_context.front();
  }
};

TEST_F(SkillsTest, AreFoundInTheDirectoriesOfAllTools) {
  put(project_ / ".brask/skills/x", "X");
  // Shares the folder name x with the one above, and the two give a single key although their
  // names differ.
  put(project_ / ".marivex/skills/x", "older");
  put(project_ / ".claude/skills/pdf", "PDF");
  put(home_ / ".codex/skills/.notes", "notes");
  // "PDF" and "pdf" count as the same name. The project's comes first, so this one is listed as
  // shadowed, with a "-".
  put(home_ / ".claude/skills/pdf", "pdf");
  // Must not be listed, while `.notes` above must: a leading dot alone doesn't hide a folder in
  // another tool's directory.
  put(roots_.user_root / "skills/.skill-stage-1", "unfinished");
  put(roots_.user_root / "skills/.system/own", "own");
  put(files_ / "elsewhere", "linked");
  // The same target is linked twice. The link among the user's own skills is passed over, the one
  // in the other tool's directory is followed.
  fs::create_directory_symlink(files_ / "elsewhere", roots_.user_root / "skills/linked");
  fs::create_directory_symlink(files_ / "elsewhere", home_ / ".claude/skills/linked");
  put(home_ / ".cursor/skills/broken", "");
  EXPECT_THAT(keys(), ElementsAre("project::marivex::x", "project::claude::pdf",
                                  "user::home.claude::linked", "-user::home.claude::pdf",
                                  "user::home.codex::.notes", "user::marivex-system::own"));
  // Just the skill without a name is reported. The staged folder and the ignored link are passed
  // over silently.
  const auto diagnostics = find_skills(places_, project_).diagnostics;
  ASSERT_EQ(diagnostics.size(), 1);
  EXPECT_EQ(diagnostics[0]["message"], "Missing required field 'name' in SKILL.md");
}

TEST_F(SkillsTest, AreToldAgainWhenTheyAreOthersOrTheConversationHasLostThem) {
  put(project_ / ".claude/skills/a", "a");
  const std::string id = "s";
  const auto extension = mounted();
  std::string conversation;
  ToolSet tools;
  // Plays one turn and returns how many listings it added. What is told goes into `conversation`,
  // which `holds` searches, so the test can make the agent forget by changing that string.
  const auto told = [&] {
    BeforeTurnCtx turn{id, id, id, id};
    turn.all_tools = &tools;
    turn.holds = [&](std::string_view text) {
      return conversation.find(text) != std::string::npos;
    };
    extension->before_turn(turn);
    for (const std::string& text : turn.extra_context) conversation += text;
    return turn.extra_context.size();
  };
  EXPECT_EQ(told(), 1u);
  EXPECT_EQ(told(), 0u);
  // The listing now has another line, so the old text in the conversation no longer counts as
  // holding it.
  put(project_ / ".claude/skills/b", "b");
  EXPECT_EQ(told(), 1u);
  EXPECT_EQ(told(), 0u);
  // As after a compaction: the skills are the same, but the text is gone.
  conversation = "A summary";
  EXPECT_EQ(told(), 1u);
  conversation.clear();
  // The conversation was emptied first, so the 0 can't come from a listing that is still held.
  tools.leave_out([](std::string_view name) { return name == "LoadSkill"; });
  EXPECT_EQ(told(), 0u) << "none could be loaded";
}

// A project may bring any number of skills that say as much as they like.
TEST_F(SkillsTest, LeaveRoomForTheConversation) {
  // Shortening the descriptions wouldn't do by itself: 50 lines of about 1,030 bytes are over
  // 51,000. It takes the limit on the project's share to stay below 50,000.
  for (int skill = 10; skill < 60; ++skill) {
    const std::string name = "s" + std::to_string(skill);
    fs::create_directories(project_ / ".claude/skills" / name);
    replace_file(project_ / ".claude/skills" / name / "SKILL.md",
                 "---\nname: " + name + "\ndescription: " + std::string(100'000, 'd') + "\n---\n");
  }
  // Comes after the project's skills and must still be listed when their share is used up, as the
  // user's own don't count towards it.
  put(home_ / ".claude/skills/mine", "mine");
  const std::string listing = this->listing("standard");
  EXPECT_LT(listing.size(), 50'000u);
  EXPECT_THAT(listing, testing::AllOf(HasSubstr("- s10: ddd"), HasSubstr("- mine: does mine\n")));
}

TEST_F(SkillsTest, ReachAnAgentUnlessTheyAreSwitchedOff) {
  // The project's "a" and the home directory's "A" are one name, so the first hides the second.
  // The differing case shows in the listing which of them the agent got.
  put(project_ / ".claude/skills/a", "a");
  put(home_ / ".claude/skills/a", "A");
  put(home_ / ".claude/skills/b", "b");
  EXPECT_THAT(listing("standard"), HasSubstr("- a: does a\n- b: does b\n"));

  const std::string user_key = "user::home.claude::b", project_key = "project::claude::a";
  call("set_mode_skill_disabled",
       {{"modeId", "standard"}, {"skillKey", user_key}, {"disabled", true}});
  // "):" ends the heading, so this also checks that no other skill comes before "a".
  EXPECT_THAT(listing("standard"), HasSubstr("):\n- a: does a\n"));
  EXPECT_THAT(listing("plan"), HasSubstr("- b: does b\n"));
  // Then the other one of that name comes up.
  call("set_global_skill_disabled", {{"skillKey", project_key}, {"disabled", true}});
  EXPECT_THAT(listing("standard"), HasSubstr("):\n- A: does A\n"));

  const Json states = call("get_mode_skill_configs", {{"modeId", "Standard"},
                                                      {"includeDiagnostics", true},
                                                      {"summaryModeIds", JsonArray{"plan"}}});
  // The project's "a" is off everywhere. "plan" is left with A and b, while "Standard" has b
  // switched off as well and counts 1.
  EXPECT_EQ(write_json(states["enabledSkillCounts"]), R"({"Standard":1,"plan":2})");
  EXPECT_EQ(states["skills"].array()->at(0)["stateReason"], "disabled_by_project_override");

  // One unknown key refuses the whole selection, and the message names that key alone.
  EXPECT_EQ(call("replace_mode_skill_selection",
                 {{"modeId", "Standard"}, {"enabledSkillKeys", JsonArray{"other", user_key}}}),
            "Unknown skill keys for mode 'Standard': other");
  call("replace_mode_skill_selection",
       {{"modeId", "Standard"}, {"enabledSkillKeys", JsonArray{user_key}}});
  EXPECT_THAT(listing("standard"), HasSubstr("):\n- b: does b\n"));
  // Brings back what the mode had switched off, but not the project's "a": its switch isn't one of
  // the mode's.
  call("reset_mode_skill_selection", {{"modeId", "Standard"}});
  EXPECT_THAT(listing("standard"), HasSubstr("- A: does A\n- b: does b\n"));

  // "B" has the name of a listed skill in another case and must stay out; "c" is new and is added
  // at the end.
  put(home_ / ".brask/skills/b", "B");
  put(home_ / ".brask/skills/c", "c");
  EXPECT_THAT(listing("standard"), HasSubstr("- A: does A\n- b: does b\n- c: does c\n"));

  // A mode goes by either of its names, and git sees nothing but the switches.
  call("set_mode_skill_disabled",
       {{"modeId", "standard"}, {"skillKey", "user::home.claude::a"}, {"disabled", true}});
  EXPECT_THAT(listing("standard"), testing::Not(HasSubstr("- A: does A\n")));
  EXPECT_FALSE(fs::exists(project_ / ".brask/skill_policies.json.lock"));

  // A project may have a link to what holds keys.
  const auto switches = project_ / ".brask/skill_policies.json";
  EXPECT_FALSE(std::filesystem::exists(switches.native() + ".lock"));  // it would be committed
  replace_file(home_ / "keys.json", R"({"key": "secret"})");
  std::filesystem::remove(switches);
  std::filesystem::create_symlink(home_ / "keys.json", switches);
  // The command must neither replace the link nor write through it, which the next two checks
  // show.
  call("set_global_skill_disabled", {{"skillKey", project_key}, {"disabled", true}});
  EXPECT_TRUE(std::filesystem::is_symlink(switches));
  EXPECT_EQ(read_file(switches), R"({"key": "secret"})");
  // An empty selection would switch everything off. The project's part can't be saved through the
  // link, so the user's part must not be saved either, and b stays on.
  call("replace_mode_skill_selection", {{"modeId", "standard"}, {"enabledSkillKeys", JsonArray()}});
  EXPECT_THAT(listing("standard"), HasSubstr("- b: does b\n")) << "half of it would be saved";

  // Or to another project's switches.
  std::filesystem::remove(switches);
  // The switch file is removed before the move, so if it exists at the end, it was written through
  // the linked directory.
  std::filesystem::rename(project_ / ".brask", home_ / "other");
  std::filesystem::create_directory_symlink(home_ / "other", project_ / ".brask");
  call("set_global_skill_disabled", {{"skillKey", project_key}, {"disabled", true}});
  EXPECT_FALSE(std::filesystem::exists(switches));
}

TEST_F(SkillsTest, AreTakenOverAndRemovedWithoutLosingAnything) {
  put(home_ / ".claude/skills/pdf", "pdf", "first");
  fs::create_directory(home_ / ".claude/skills/pdf/.git");  // a clone
  const Json source = {{"sourcePath", (home_ / ".claude/skills/pdf").native()},
                       {"sourceKey", "user::home.claude::pdf"}};
  Json seen = call("validate_skill_path",
                   {{"path", source["sourcePath"]}, {"sourceKey", source["sourceKey"]}});
  Json wanted = source;
  // Ties the import to the source as it was when validated. The next line changes the source, so
  // the import has to be refused, leaving nothing behind.
  wanted.set("expectedSourceFingerprint", seen["importPreview"]["fingerprint"]);
  put(home_ / ".claude/skills/pdf", "pdf", "second");
  EXPECT_EQ(call("add_skill", wanted),
            "skill_import_stale: External Skill source changed; refresh before importing");
  EXPECT_TRUE(fs::is_empty(roots_.user_root / "skills"));

  // Starts over without the fingerprint, so the source is taken as it is now, with "second" in it.
  wanted = source;
  wanted.set("level", "project");
  EXPECT_EQ(call("add_skill", wanted), "External Skill imported successfully");
  EXPECT_EQ(call("add_skill", wanted), "Skill 'pdf' already exists in project level directory");
  const fs::path copy = project_ / ".brask/skills/pdf";
  EXPECT_THAT(*read_file(copy / "SKILL.md"), HasSubstr("second"));
  EXPECT_FALSE(fs::exists(copy / ".git"));

  // Who has changed the folder meanwhile keeps it.
  const SkillInfo known = find_skills(places_, project_).skills.at(0);
  ASSERT_TRUE(known.import_origin);
  EXPECT_EQ(call("delete_skill", {{"skillKey", known.key}, {"expectedImportId", "other"}}),
            "Skill import identity does not match expectedImportId");
  EXPECT_EQ(call("delete_skill", {{"skillKey", "user::home.claude::pdf"}}),
            "Only Skills with a Brask install or import record in a native skills directory can be "
            "removed");
  EXPECT_EQ(call("delete_skill",
                 {{"skillKey", known.key}, {"expectedImportId", known.import_origin->import_id}}),
            "Skill 'pdf' deleted successfully");
  EXPECT_TRUE(fs::is_empty(project_ / ".brask/skills"));
}

TEST_F(SkillsTest, AreCopiedOnlyWhenTheyAreNothingButFiles) {
  const fs::path skill = files_ / "skill";
  // Gives the refusal's message, and checks that nothing of the refused skill stays in the user's
  // directory. Each step below removes the cause of the one before, so that a single thing is
  // wrong at a time.
  const auto refusal = [&] {
    const Json answer = call("add_skill", {{"sourcePath", skill.native()}});
    EXPECT_TRUE(fs::is_empty(roots_.user_root / "skills")) << answer.text().value_or("");
    return std::string(answer.text().value_or(""));
  };
  put(skill, "s");
  fs::create_symlink("/etc/passwd", skill / "link");
  EXPECT_THAT(refusal(), HasSubstr("Unsupported link or special file in local Skill: "));
  fs::remove(skill / "link");
  replace_file(skill / ".Brask-import.json", "{}");
  EXPECT_EQ(refusal(), "Unsafe or reserved Skill filename: .Brask-import.json");
  fs::remove(skill / ".Brask-import.json");
  // The limit is 50 << 20, or 52,428,800 bytes, and this is one byte more. Resizing spares the
  // test from writing them.
  fs::resize_file(skill / "SKILL.md", (50 << 20) + 1);
  EXPECT_EQ(refusal(), "Skill exceeds the extracted size limit");
  // No such folder was made: the name is refused before its absence matters.
  EXPECT_EQ(call("add_skill", {{"sourcePath", (files_ / "c#-review").string()}}),
            "Invalid skill folder name 'c#-review'");
  // Its own directory must not become a part of it.
  put(files_.path(), "all");
  EXPECT_EQ(call("add_skill", {{"sourcePath", files_.path().native()}}),
            "Skill source overlaps installation directory");
}

TEST(SkillNames, AreTakenApartAndRefused) {
  for (const char* name : {"a b.", "con", "Com1.txt", ".tool", "a:b", "a@b", "a/b", "..", ""}) {
    // failure_of gives the message of what was thrown, so an empty one would mean that the name
    // was accepted.
    EXPECT_NE(failure_of([&] { validate_slug(name); }), "") << name;
  }
  validate_slug("team--tool");
  EXPECT_EQ(repository_coordinate("a/b@c")->repository, "a/b");
  // Each breaks the form owner/repository@skill in its own way: a part too many or too few, a
  // leading hyphen, a second @, nothing after the @, a space.
  for (const char* text : {"a/b/c@d", "a@b", "-a/b@c", "a/b@c@d", "a/b@", "a/b@c d"}) {
    EXPECT_FALSE(repository_coordinate(text)) << text;
  }
  // An id is a provider, a colon, an address, # and the item. The item may itself contain / and @.
  EXPECT_EQ(split_market_id("plumira:https://h.example/x#a/b@c")->item, "a/b@c");
  EXPECT_EQ(split_market_id("skillhub:http://h:8080#team--tool")->provider, "skillhub");
  // In turn: no item, a scheme other than http or https, a user in the address, a query, an
  // unknown provider.
  for (const char* id : {"plumira:https://h", "skillhub:ftp://h#a", "skillhub:https://u@h#a",
                         "skillhub:https://h?q#a", "other:https://h#a"}) {
    EXPECT_FALSE(split_market_id(id)) << id;
  }
}

}  // namespace
}  // namespace brask
