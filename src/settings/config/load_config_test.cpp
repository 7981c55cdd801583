/*
 * Feeds settings documents, written as JSON text, through load_config and readable_config and
 * compares what comes out. Most checks of load_config turn the result back into JSON and look at
 * one dotted path, so that reading and writing are tested together. The strict reader is expected
 * to throw on a document it can't read, while the lenient one loses just the part that is broken
 * and throws for a foreign document. The last test follows one broken model through the entries
 * that refer to it and the diagnostics that tell of it.
 */
#include "settings/config/load_config.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "settings/config/key_path.h"

namespace brask {
namespace {

// Gives the configuration in its stored form, defaults included, and lets go of the diagnostics. A
// Failure passes through, which RefusesWhatItCantServe relies on.
Json load(const std::string& document) { return to_json(load_config(parse_json(document)).config); }

// A path that leads nowhere gives the text "absent" and not null, because null is a value that
// some settings can have.
Json at(const Json& document, const std::string& path) {
  const Json* value = find_at_path(document, path);
  return value ? *value : Json("absent");
}

TEST(LoadConfig, AFreshConfigurationHasEveryDefault) {
  const Json config = load("{}");
  // `config` is already the output of one load, so this is a full round trip: reading the written
  // form and writing it again has to change nothing.
  EXPECT_EQ(config, to_json(load_config(config).config)) << "what it writes, it reads";
  // Both counts are of members in the written form, so a setting that is newly written by default
  // changes them.
  EXPECT_EQ(config["ai"].object()->size(), 36u);
  EXPECT_EQ(config["app"].object()->size(), 22u);
  EXPECT_TRUE(load_config(config).diagnostics.empty());
}

TEST(LoadConfig, ReadsWhatIsStored) {
  struct Case {
    const char* stored;
    const char* path;
    // Compared as JSON text, which keeps 1.0 apart from 1 and null apart from "absent". Members
    // are expected in alphabetical order: the plugin stored with "spec" first comes out with
    // "options" first.
    const char* value;
  };
  // Zero and null part ways here: a stream_ttft_timeout_secs of 0 becomes 600, but a
  // stream_idle_timeout_secs of null stays null. Where both spellings of a section are stored, the
  // one with underscores wins, so aiExperience with true beside ai_experience with false gives
  // false.
  const Case cases[] = {
      // One setting of a section leaves the others alone.
      {R"({"app": {"language": "de"}})", "app.language", R"("de")"},
      {R"({"app": {"language": "de"}})", "app.zoom_level", "1.0"},
      // Absent is not null.
      {R"({"ai": {}})", "ai.stream_idle_timeout_secs", "600"},
      {R"({"ai": {"stream_idle_timeout_secs": null}})", "ai.stream_idle_timeout_secs", "null"},
      // A record that is there at all is read over fresh defaults, not over its holder's.
      {R"({"ai": {}})", "ai.web_search.providers.tavily.credentialId", R"("tavily-search-api")"},
      {R"({"ai": {"web_search": {"providers": {"tavily": {}}}}})",
       "ai.web_search.providers.tavily.credentialId", R"("")"},
      // What a newer version has added to some records stays.
      {R"({"ai": {"web_search": {"region": "eu"}}})", "ai.web_search.region", R"("eu")"},
      // Words that a lenient setting doesn't know.
      {R"({"ai": {"tool_presentation_mode": "later"}})", "ai.tool_presentation_mode",
       R"("native")"},
      // What an installer leaves behind.
      {R"({"app": {"language": "de"}, "themes": {"current": "dark"}})", "appearance.selection",
       R"("dark")"},
      {R"({"app": {"language": "de"}, "themes": "dark"})", "app.language", R"("de")"},
      // What the application writes in other places.
      {R"({"app": {"aiExperience": {"enableWorkspaceSearch": true}}})",
       "app.ai_experience.enable_workspace_search", "true"},
      {R"({"app": {"aiExperience": {"enableWorkspaceSearch": true},
                   "ai_experience": {"enable_workspace_search": false}}})",
       "app.ai_experience.enable_workspace_search", "false"},
      {R"({"app": {"skillMarket": {"provider": "x", "skillhubUrl": "u", "apiToken": "t"}}})",
       "app.skill_market.sources",
       R"([{"api_token":"t","enabled":true,"id":"legacy-market","name":"x","provider":"x","url":"u"}])"},
      // Former names of one agent are one profile.
      {R"({"ai": {"agent_profiles": {"Standard": {"added_tools": ["a"]}}}})",
       "ai.agent_profiles.Standard.profile_id", R"("Standard")"},
      // Plugins keep the form they were declared in.
      {R"({"plugin": ["a", {"spec": "b", "options": {"x": 1}}]})", "plugin",
       R"(["a",{"options":{"x":1},"spec":"b"}])"},
      // Values that were allowed once.
      {R"({"ai": {"stream_ttft_timeout_secs": 0}})", "ai.stream_ttft_timeout_secs", "600"},
      {R"({"app": {"logging": {"level": "chatty"}}})", "app.logging.level", R"("debug")"},
  };
  for (const auto& [stored, path, value] : cases) {
    EXPECT_EQ(write_json(at(load(stored), path)), value) << stored << " " << path;
  }
}

TEST(LoadConfig, RefusesWhatItCantServe) {
  // The messages are compared whole. For a retired field they give the full path, with the
  // position inside a list counted from 0, as in ai.models[0].
  const std::pair<const char*, const char*> cases[] = {
      {R"({"product_id": "other"})",
       "Configuration file product_id must be 'brask', found 'other'"},
      {R"({"schema_version": 2})", "Configuration file schema_version must be 1, found 2"},
      {R"({"ai": {"agent_models": {}}})",
       "Configuration file contains retired pre-Marivex field 'ai.agent_models'; use the explicit "
       "data migration tool instead"},
      {R"({"ai": {"models": [{"reasoning_mode": 1}]}})",
       "Configuration file contains retired pre-Marivex field 'ai.models[0].reasoning_mode'; use "
       "the explicit data migration tool instead"},
      {R"({"plugin": [7]})",
       "Failed to deserialize config file: data did not match any variant of untagged enum "
       "PluginDeclarationConfig"},
      {R"({"editor": {"font_size": "big"}})",
       "Failed to deserialize config file: invalid type: string \"big\", expected u32"},
  };
  for (const auto& [document, why] : cases) {
    // failure_of gives an empty text when nothing is thrown, so a document that loads after all
    // fails the comparison.
    EXPECT_EQ(failure_of([&] { load(document); }), why);
  }
}

// Whoever mends his file by hand shouldn't have to mend all of it before he can go on.
TEST(ReadableConfig, LosesOnlyWhatCantBeRead) {
  // The faults sit at different depths: single members, whole sections, an element of a list and a
  // member inside a map entry. The retired ai.agent_models is among them, which load_config would
  // refuse.
  const auto config = readable_config(parse_json(R"({
      "app": {"language": "de", "zoom_level": "big", "worktrees": {"branchPrefix": 7}},
      "editor": 7, "workspace": 7, "plugin": [7],
      "ai": {"agent_models": {}, "subagent_max_concurrency": 2, "models": [{"id": 1}],
             "agent_profiles": {"a": {"removed_tools": ["Write"], "added_tools": 7}}}})"));
  EXPECT_EQ(config.app.language, "de");
  // One level further down than zoom_level, and still just this member falls back to its default.
  EXPECT_EQ(config.app.worktrees.branch_prefix, WorktreeSettings().branch_prefix);
  // A section that isn't an object at all takes its defaults as a whole.
  EXPECT_EQ(config.workspace.max_file_size, WorkspaceConfig().max_file_size);
  EXPECT_EQ(config.ai.subagent_max_concurrency, 2u);
  // Has to stop the test when it fails, since at() below throws for a profile that isn't there.
  ASSERT_TRUE(config.ai.agent_profiles.contains("a"));
  EXPECT_EQ(config.ai.agent_profiles.at("a").removed_tools, std::vector<std::string>{"Write"});
  // Leniency ends at a schema_version we don't know: taking defaults for it would hide that the
  // file is foreign.
  EXPECT_NE(failure_of([] { readable_config({{"schema_version", 2}}); }), "");
}

// Null and 0 and nothing at all mean different things to the engine.
TEST(ReadableConfig, KnowsWhatTheUserHasChosen) {
  const auto chosen = [](const char* document) {
    return readable_config(parse_json(document)).chosen;
  };
  EXPECT_EQ(chosen("{}"), ChosenSettings());
  // Words are expected trimmed and in lower case: " de " gives "de" and " Smart" gives "smart".
  const auto some = chosen(R"({"app": {"language": " de "}, "ai": {
      "max_rounds": 0, "stream_ttft_timeout_secs": 0, "stream_idle_timeout_secs": -1,
      "task_models": {"session_title": {"kind": "fixed", "model_id": "m"}},
      "compaction": {"threshold_tokens": -1}},
      "tool_permissions": {"policy": {"preset": " Smart"}, "approval": {"strategy": "MODEL"}}})");
  EXPECT_EQ(some.language, "de");
  EXPECT_EQ(some.title_model, "m");
  EXPECT_EQ(some.max_rounds, 0u);
  // The 0 survives as the user's choice here, although the written configuration shows 600 for the
  // same input.
  EXPECT_EQ(some.stream_ttft_timeout_secs, 0u);
  // A negative timeout counts as no choice, unlike the 0 above.
  EXPECT_FALSE(some.stream_idle_timeout_secs);
  EXPECT_FALSE(some.compaction.enabled);
  EXPECT_EQ(some.permission_preset, "smart");
  EXPECT_TRUE(some.questions_are_for_programs);
  EXPECT_NO_THROW(
      load_config(parse_json(R"({"tool_permissions": {"policy": {"preset": "auto"}}})")));
  // A task model given as a plain word instead of a "fixed" record names no model, so there is no
  // title model to report.
  EXPECT_FALSE(chosen(R"({"ai": {"task_models": {"session_title": "Inherit"}}})").title_model);
}

TEST(LoadConfig, ABrokenModelIsSwitchedOffAndNothingPointsAtIt) {
  // "a" is broken by its empty name; "b" differs from it in nothing else that matters and stays
  // on. "s" is sound, but its temperature doesn't apply to speech recognition.
  const auto loaded = load_config(parse_json(R"({"ai": {
      "models": [
        {"id": "a", "name": "", "provider": "p", "enabled": true},
        {"id": "b", "name": "B", "provider": "p", "enabled": true},
        {"id": "s", "name": "S", "provider": "p", "enabled": true,
         "category": "speech_recognition", "temperature": 1}],
      "default_models": {"primary": "a", "fast": "s", "speech_recognition": "s"},
      "task_models": {"session_title": {"kind": "fixed", "model_id": "a"}}}})"));
  const AIConfig& ai = loaded.config.ai;
  EXPECT_FALSE(ai.models[0].enabled);
  EXPECT_EQ(ai.default_models.primary, "b");
  EXPECT_EQ(ai.default_models.fast, "b") << "speech recognition can't chat";
  EXPECT_EQ(ai.default_models.speech_recognition, "s");
  // The task that was fixed to "a" goes back to its default, whereas the default models above move
  // on to "b".
  EXPECT_EQ(ai.task_models, TaskModelsConfig());
  EXPECT_FALSE(ai.models[2].temperature);

  std::vector<std::string> codes;
  for (const auto& diagnostic : loaded.diagnostics) codes.push_back(diagnostic.code);
  // Order and number both count: first the temperature of "s", then "a" switched off, then one
  // repair each for primary, fast and session_title. The reference to "s" for speech recognition
  // needs none.
  EXPECT_EQ(codes, (std::vector<std::string>{"MODEL_FIELD_NOT_APPLICABLE", "CONFIG_MODEL_DISABLED",
                                             "MODEL_REFERENCE_REPAIRED", "MODEL_REFERENCE_REPAIRED",
                                             "MODEL_REFERENCE_REPAIRED"}));
}

}  // namespace
}  // namespace brask
