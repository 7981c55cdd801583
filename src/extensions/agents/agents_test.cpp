/*
 * Runs the agent and mode commands through a router against real files and settings, and compares
 * what they return with what then stands on disk and in the settings. The helper call gives the
 * result of a command, or the text of its failure, so both are checked with EXPECT_EQ. Several
 * tests write files or settings in older forms by hand, then check that what is shown to the user
 * agrees with what is obeyed. The last test needs no router and asks subagent_tools directly.
 */
#include <gmock/gmock.h>

#include "agent/subagents/custom_agent.h"
#include "agent/subagents/subagent_catalog.h"
#include "agent/tools/builtin_tools.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "extensions/agents/subagent_switches.h"
#include "extensions/commands.h"
#include "extensions/extensions_test.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"
#include "settings/config/global_config.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

class AgentsTest : public ExtensionsTest {
 protected:
  AgentsTest() {
    add_agent_commands(router_, settings_, places_, projects_);
    add_mode_commands(router_, settings_, places_, projects_);
  }

  // Keeps the order of the list and puts a space behind each id, so expected texts end in a space
  // and check the order too.
  std::string ids(const Json& agents) {
    std::string ids;
    for (const Json& agent : *agents.array()) ids += std::string(*agent["id"].text()) + " ";
    return ids;
  }
};

TEST_F(AgentsTest, KeepWhatTheUserSaysOfThem) {
  // Texts that would break a careless front matter: a line break followed by "review: true",
  // quotes, a backslash before an n, the "---" that ends the header, and brackets in the name of a
  // tool.
  const Json wanted = {{"kind", "SubAgent"},
                       {"id", "Scout"},
                       {"name", "a \"b\"\nreview: true"},
                       {"description", "C:\\new"},
                       {"prompt", "Look.\n---\nAround."},
                       {"model", "x\nreview: true"},
                       {"tools", JsonArray{"Read", "mcp__[x]"}}};
  EXPECT_EQ(call("create_custom_agent", wanted), Json());
  const Json agent = call("get_custom_agent_detail", {{"agentId", "scout"}});
  for (const char* name : {"name", "description", "prompt", "model", "tools"}) {
    EXPECT_EQ(agent[name], wanted[name]) << name;
  }
  // Would be true if the second line of the name or model had been read as a key.
  EXPECT_EQ(agent["review"], false);
  EXPECT_EQ(agent["readonly"], true);

  // In this family the name is the id, and it clashes with "Scout" whatever the case.
  EXPECT_EQ(call("create_subagent", {{"name", "SCOUT"}, {"description", "d"}, {"prompt", "p"}}),
            "Name 'SCOUT' conflicts with existing mode or Sub Agent");
  EXPECT_EQ(
      call(
          "create_custom_agent",
          {{"kind", "mode"}, {"id", "Plan"}, {"name", "n"}, {"description", "d"}, {"prompt", "p"}}),
      "Id 'Plan' conflicts with an existing agent");
  // What others have written into the file stays there.
  const fs::path file = user_agents(roots_.user_root) / "scout.md";
  std::string text = *read_file(file);
  // Stands inside the header, in front of a key the program writes itself. If "kind:" were not
  // found, insert would throw and the test would fail here.
  text.insert(text.find("kind:"), "web: true\nhints:\n  - a\n");
  replace_file(file, text);
  EXPECT_EQ(
      call("update_subagent", {{"subagentId", "scout"}, {"description", "new"}, {"prompt", "p"}}),
      Json());
  EXPECT_THAT(*read_file(file), HasSubstr("web: true\nhints:\n  - a\n"));
  // The tools are replaced by the same call that turns review on, so the check has to look at the
  // new list. Read may stay; only Write is named.
  EXPECT_EQ(call("update_subagent", {{"subagentId", "scout"},
                                     {"description", "new"},
                                     {"prompt", "p"},
                                     {"review", true},
                                     {"tools", JsonArray{"Read", "Write"}}}),
            "Review Sub-Agent 'scout' can only use read-only tools; remove writable tools: Write");
}

TEST_F(AgentsTest, GetANewFileWhenTheyComeFromAnOlderVersion) {
  const fs::path directory = project_agents(project_);
  fs::create_directories(directory);
  // The agent to be updated is in the JSON file, while old.md, the name its new file would get,
  // belongs to another one called Other.
  replace_file(directory / "old.json", R"({"name": "Old", "description": "d", "prompt": "p"})");
  const std::string other = "---\nname: Other\ndescription: d\n---\np";
  replace_file(directory / "old.md", other);
  EXPECT_EQ(call("update_custom_agent",
                 {{"agentId", "old"}, {"name", "Old"}, {"description", "d"}, {"prompt", "new"}}),
            Json());
  EXPECT_FALSE(fs::exists(directory / "old.json"));
  // Found by its id, whatever the new file is called; write_changed_file goes on to old-2.md here.
  EXPECT_EQ(call("get_subagent_detail", {{"subagentId", "old"}})["prompt"], "new");
  EXPECT_EQ(read_file(directory / "old.md"), other);
}

// The standard agent has had many names. What an old one says is shown, obeyed, and can be changed.
TEST_F(AgentsTest, KeepTheSwitchesThatTheyHadUnderAnOldName) {
  for (const char* name : {"agentic", "coding_shared", "claw", "standard", "Standard"}) {
    SCOPED_TRACE(name);
    // Overwrites the settings on each round, so nothing is carried over from the name before.
    replace_file(settings_.path(), write_json({{"ai",
                                                {{"agent_profiles",
                                                  {{name,
                                                    {{"removed_tools", JsonArray{"WebSearch"}},
                                                     {"added_tools", JsonArray{"x"}}}}}}}}}));
    // Looks at WebSearch from both sides: in the profile that is shown, and in the list of tools
    // that are really off. The two must agree whichever name is asked for.
    const auto is_on = [&](const char* id) {
      const Json profile = call("get_agent_profile_config", {{"agentId", id}});
      const bool is_shown =
          write_json(profile["enabled_tools"]).find("WebSearch") != std::string::npos;
      const auto off = switched_off_tools(settings_.config()->ai.agent_profiles)["standard"];
      EXPECT_EQ(is_shown, std::ranges::count(off, "WebSearch") == 0);
      return is_shown;
    };
    EXPECT_FALSE(is_on("Standard"));
    Json profile = call("get_agent_profile_config", {{"agentId", name}});
    // Old and new name must not show up as two profiles.
    EXPECT_EQ(call("get_agent_profile_configs").object()->size(), 1U);
    // Saved under the old name, and must be seen under the new one; the next save goes the other
    // way.
    profile.set("enabled_tools", profile["default_tools"]);
    call("set_agent_profile_config", {{"agentId", name}, {"config", profile}});
    EXPECT_TRUE(is_on("Standard"));
    profile.set("enabled_tools", JsonArray{"Read"});
    call("set_agent_profile_config", {{"agentId", "Standard"}, {"config", profile}});
    EXPECT_FALSE(is_on(name));
    // "x" was there from the start under the old name. It has to survive both saves and end up
    // under "Standard".
    EXPECT_EQ(settings_.config()->ai.agent_profiles.at("Standard").added_tools,
              std::vector<std::string>{"x"});
    // Must clear what stands under the old name as well, or WebSearch would be off again.
    call("reset_agent_profile_config", {{"agentId", "Standard"}});
    EXPECT_TRUE(is_on(name));
  }
}

// An earlier version has written beside what a still earlier one had.
TEST_F(AgentsTest, KeepWhatWasSwitchedOffUnderEitherName) {
  replace_file(settings_.path(),
               R"({"ai": {"agent_profiles": {
                   "agentic": {"removed_tools": ["WebSearch"], "enabled_user_skills": ["a"],
                               "subagent_overrides": {"Explore": "disabled"},
                               "tool_permission_rules": [
                                   {"action": "Write", "resource": "*", "effect": "allow"}]},
                   "Standard": {"removed_tools": ["Grep"], "enabled_user_skills": ["b"],
                                "subagent_overrides": {"Explore": "enabled"},
                                "tool_permission_rules": [
                                    {"action": "Write", "resource": "*", "effect": "deny"}]}}}})");
  const auto profile = settings_.config()->ai.agent_profiles.at("Standard");
  // Tools switched off are joined from both profiles, the older one's first. Where only one answer
  // can hold, as for the skills and the switch of Explore, "Standard" wins.
  EXPECT_EQ(profile.removed_tools, (std::vector<std::string>{"WebSearch", "Grep"}));
  EXPECT_EQ(profile.enabled_user_skills, std::vector<std::string>{"b"});
  // Rules of both are kept, with those of "Standard" behind, so its deny comes after the older
  // allow.
  EXPECT_EQ(settings_.config()->permission_rules.of("Standard").back().effect,
            PermissionEffect::deny)
      << "the last one decides";
  EXPECT_EQ(profile.subagent_overrides.at("Explore"), AgentSubagentOverrideState::enabled);
  call("reset_agent_profile_config", {{"agentId", "Standard"}});
  // Neither of the two names may be left, or the older profile would come back into force.
  EXPECT_TRUE(settings_.config()->ai.agent_profiles.empty());
}

// Several agents of an earlier version are one by now, and each had tools of its own. The models of
// helpers stood elsewhere.
TEST_F(AgentsTest, DoAsTheyAreShownWhateverEarlierVersionsHaveWritten) {
  replace_file(settings_.path(),
               R"({"ai": {"agent_profiles": {"claw": {"enabled_tools": ["Read"]},
                                             "ultra": {"enabled_tools": ["WebFetch"]}},
                          "agent_model_defaults": {"subagents": {"builtin": {
                              "Explore": {"kind": "fixed", "model_id": "slow"}}}}}})");
  // The two old profiles disagree: one allows only Read, the other only WebFetch. The first is
  // followed, in what is shown and in what is switched off alike.
  const Json shown = call("get_agent_profile_config", {{"agentId", "Standard"}});
  EXPECT_THAT(write_json(shown["enabled_tools"]),
              AllOf(HasSubstr("\"Read\""), Not(HasSubstr("WebFetch"))));
  const auto off = [&] {
    return switched_off_tools(settings_.config()->ai.agent_profiles)["standard"];
  };
  EXPECT_THAT(off(), AllOf(Contains("WebFetch"), Not(Contains("Read"))));
  call("reset_agent_profile_config", {{"agentId", "Standard"}});
  EXPECT_TRUE(off().empty());

  const auto model = [&] {
    return ChosenSettings(*settings_.document()).subagent_models["Explore"];
  };
  EXPECT_EQ(model(), "slow");
  // Writes to the newer place, but only about modes. That must not hide the model a helper still
  // has in the older place.
  settings_.set("ai.agent_model_selections.mode", {{"kind", "model"}, {"model_ref", "m"}}, events_);
  EXPECT_EQ(model(), "slow");
  // Clearing has to outdo the older entry too, or "slow" would return.
  call("update_subagent_config", {{"subagentId", "Explore"}, {"clearModelOverride", true}});
  EXPECT_EQ(model(), "");
}

// A project may bring a link to any file of its user.
TEST_F(AgentsTest, LeaveTheFilesOfOthersAlone) {
  const fs::path directory = project_agents(project_), notes = home_ / "notes.md";
  fs::create_directories(directory);
  const std::string text = "---\nname: Notes\ndescription: d\n---\nmine";
  replace_file(notes, text);
  // The link makes the notes look like a helper of the project, so the agent is found; it's the
  // path behind the link that leads to the refusal.
  fs::create_symlink(notes, directory / "a.md");
  const std::string refusal = notes.string() + " isn't in the project, and stays as it is";
  EXPECT_EQ(
      call("update_subagent", {{"subagentId", "notes"}, {"description", "d"}, {"prompt", "new"}}),
      refusal);
  // Deleting is refused as well, since the path named here is that of the notes and not of the
  // link.
  EXPECT_EQ(call("delete_subagent", {{"subagentId", "notes"}}), refusal);
  EXPECT_EQ(read_file(notes), text);

  fs::rename(directory, home_ / "agents");
  // Now the whole directory is a link. Creating must fail before a file lands in the place it
  // leads to.
  fs::create_directory_symlink(home_ / "agents", directory);
  EXPECT_EQ(call("create_subagent",
                 {{"name", "new"}, {"level", "project"}, {"description", "d"}, {"prompt", "p"}}),
            directory.string() + " is a link to another place");
  // Removes the link alone; the directory behind it stays.
  fs::remove(directory);
  fs::create_directory(directory);

  // Neither are the user's settings for a mode those of an agent that is called so.
  replace_file(directory / "b.md", "---\nname: Standard\ndescription: d\n---\n");
  settings_.set("ai.agent_profiles.Standard.removed_tools", JsonArray{"WebFetch"}, events_);
  // Deleting the project's agent succeeds, but the profile that the built-in mode of the same name
  // uses must be left.
  EXPECT_EQ(call("delete_custom_agent", {{"agentId", "Standard"}}), Json());
  EXPECT_TRUE(settings_.config()->ai.agent_profiles.contains("Standard"));
}

TEST_F(AgentsTest, AreSeenByThoseThatTheyAreFor) {
  const auto visible = [&](const char* parent) {
    return ids(call("list_visible_subagents", {{"parentAgentType", parent}}));
  };
  EXPECT_EQ(visible("Standard"),
            "Explore GeneralPurpose ResearchSpecialist ReviewWorker ReviewJudge SwarmPlanner "
            "Verifier ");
  // The planner sees only itself until others are switched on, whereas it can manage its worker
  // and reviewer too.
  EXPECT_EQ(visible("SwarmPlanner"), "SwarmPlanner ");
  EXPECT_EQ(ids(call("list_manageable_subagents", {{"parentAgentType", "SwarmPlanner"}})),
            "SwarmPlanner SwarmWorker SwarmReviewer ");
  // True means that the call was blocked. The switches are built anew and a turn is begun each
  // time, so changes made since the last call are seen.
  const auto spawn = [&] {
    const std::string mode = "standard";
    BeforeTurnCtx turn{mode, mode, mode, mode};
    const auto switches = subagent_switches(settings_);
    switches->before_turn(turn);
    return switches->before_tool_call("AgentSpawn", "c", {{"agent", "Explore"}}).blocked;
  };
  EXPECT_FALSE(spawn());
  fs::create_directories(project_agents(project_));
  replace_file(project_agents(project_) / "a.md", "---\nname: Reader 1.5\ndescription: d\n---\n");
  // The second id has a dot, which would split a settings path; it has to be stored as one key.
  for (const char* id : {"Explore", "Reader 1.5"}) {
    call("update_subagent_config",
         {{"subagentId", id}, {"parentAgentType", "Standard"}, {"enabled", false}});
  }
  // This one is off unless somebody switches it on, so it was missing from the first list.
  call("update_subagent_config",
       {{"subagentId", "ReviewFixer"}, {"parentAgentType", "Standard"}, {"enabled", true}});
  EXPECT_THAT(visible("Standard"), HasSubstr("ReviewJudge ReviewFixer "));
  EXPECT_THAT(visible("Standard"),
              testing::Not(testing::AnyOf(HasSubstr("Explore"), HasSubstr("Reader"))));
  EXPECT_TRUE(spawn());

  // Who saves the profile that he was shown leaves the switches as they are.
  settings_.set("ai.agent_profiles.Standard.removed_tools", JsonArray{"WebFetch"}, events_);
  Json profile = call("get_agent_profile_config", {{"agentId", "Standard"}});
  call("set_agent_profile_config", {{"agentId", "Standard"}, {"config", profile}});
  // Still blocked: saving the profile must not drop the override of Explore, which was set by
  // another command.
  EXPECT_TRUE(spawn());
  const auto off = [&] {
    return switched_off_tools(settings_.config()->ai.agent_profiles)["standard"];
  };
  EXPECT_THAT(off(), testing::Contains("WebFetch"));
  // Choosing the default tools again takes back the removal of WebFetch.
  profile.set("enabled_tools", profile["default_tools"]);
  call("set_agent_profile_config", {{"agentId", "Standard"}, {"config", profile}});
  EXPECT_THAT(off(), testing::IsEmpty());

  // Who has chosen among fewer tools has said nothing about the others.
  settings_.set("ai.agent_profiles.Standard", {{"enabled_tools", JsonArray{"Read", "Grep"}}},
                events_);
  // Write is off because the stored list leaves it out, but AskUserQuestion is not: a list written
  // straight into the settings is taken to be silent about it.
  EXPECT_THAT(off(), AllOf(Contains("Write"), Not(Contains("AskUserQuestion"))));
  // But for those that do the same.
  EXPECT_THAT(off(), Not(Contains("read_files")));
  settings_.set("ai.agent_profiles.Standard", {{"enabled_tools", JsonArray()}}, events_);
  // An empty list switches off the readers, together with read_files, which goes with Read.
  EXPECT_THAT(off(), IsSupersetOf({"Read", "read_files", "ReadPdf", "InspectImage"}));
  profile = call("get_agent_profile_config", {{"agentId", "Standard"}});
  EXPECT_THAT(write_json(profile["enabled_tools"]), HasSubstr("AskUserQuestion"));
  profile.set("enabled_tools", JsonArray{"Read", "Grep"});
  // Here AskUserQuestion was shown and then left out. A save through the command therefore does
  // say something about it, and it goes off, unlike after the same list was written by hand.
  call("set_agent_profile_config", {{"agentId", "Standard"}, {"config", profile}});
  EXPECT_THAT(off(), AllOf(Contains("Write"), Contains("AskUserQuestion")));
}

// Joins the names in the order they are given, marking tools that are deferred, so a change of
// order or of that mark fails too.
TEST(SubagentTools, AreThoseThatItsFileNames) {
  const auto names = [](const SubagentSpec& spec, const ToolCatalog& helped = ToolCatalog()) {
    std::string names;
    for (const auto& tool : subagent_tools(spec, helped)) {
      names += tool->name() + (tool->is_deferred() ? " (to look up) " : " ");
    }
    return names;
  };
  EXPECT_EQ(names({.readonly = true}), "Read Ls FileStats Glob Grep ");
  EXPECT_EQ(names({.readonly = true, .web = true}),
            "Read Ls FileStats Glob Grep WebSearch WebFetch ReadPdf InspectImage ");
  // Case doesn't matter for "LS". Write is dropped, as the helper is readonly, and WebFetch comes
  // by being named, even without web.
  EXPECT_EQ(names({.readonly = true, .tools = {"LS", "Write", "WebFetch"}}), "Ls WebFetch ");
  EXPECT_EQ(names({.readonly = false, .tools = {"Write"}}), "Write ");
  // Others come from whom it helps.
  const ToolCatalog helped({research_notebook_tool(), todo_write_tool(), write_tool()});
  // ResearchNotebook is taken from the catalog of the one it helps. The to-do tool isn't named and
  // stays out, and Write is refused although that catalog has it.
  EXPECT_EQ(names({.readonly = true, .tools = {"Read", "ResearchNotebook", "Write"}}, helped),
            "Read ResearchNotebook ");
}

}  // namespace
}  // namespace brask
