/*
 * Calls the transfer commands through a router, as the application would, and compares their
 * answers with the store and with the file on disk. The fixture writes a first settings file,
 * opens a store on it and registers the commands for that store. Tests then export, import and
 * damage settings, and check what is kept, refused, backed up or told to the user. Where a damaged
 * file is needed, a second store and router stand beside those of the fixture.
 */
#include "settings/config/config_transfer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"

namespace brask {
namespace {

class ConfigTransferTest : public testing::Test {
 protected:
  // The members are ready when this body runs. The lambda asks store_ each time, so an export has
  // the servers of that moment.
  ConfigTransferTest() {
    add_config_transfer_commands(router_, store_, "1.2.0", [this] { return servers_of(store_); });
  }

  // A document without servers gives an empty list in the usual form, which an export then
  // contains.
  static Json servers_of(const ConfigStore& store) {
    const Json& servers = (*store.document())["mcp_servers"];
    return servers.is_null() ? Json{{"mcpServers", JsonObject()}} : servers;
  }

  // Returns the path it has written to, so that it can stand in the initializer of a store: the
  // file is there before the store opens it.
  static std::filesystem::path first(const std::filesystem::path& path, std::string_view text) {
    std::ofstream(path) << text;
    return path;
  }
  // A failed command answers with plain text that isn't JSON. Only what looks like an object or a
  // boolean is parsed; the rest becomes a JSON string to compare messages with.
  Json ask(const std::string& command, const Json& params = JsonObject()) {
    const std::string answer = answer_of(router_, command, write_json(params), events_);
    return answer.starts_with('{') || answer == "true" || answer == "false" ? parse_json(answer)
                                                                            : Json(answer);
  }
  Json import(const std::string& data) {
    return ask("import_config", {{"configData", parse_json(data)}});
  }

  static constexpr std::string_view kFirst =
      R"({"ai":{"models":[{"id":"m","api_key":"sk-1"}]},"app":{"language":"de-DE"},"x":{"y":1}})";

  const TemporaryDirectory files_;
  const EventBus events_{64};
  // The order counts: the store needs the directory, and the router's commands refer to the store.
  // They are destroyed the other way round.
  ConfigStore store_{first(files_ / "app.json", kFirst)};
  Router router_;
};

TEST_F(ConfigTransferTest, WhatWasTakenOutCanBePutBackIn) {
  const Json exported = ask("export_config");
  // The expected export is the first file plus what an export names even though the user never
  // chose it.
  Json all = parse_json(kFirst);
  all.set("acp_clients", JsonObject());
  all.set("mcp_servers", {{"mcpServers", JsonObject()}});
  all.set("tool_permissions", {{"policy", {{"preset", "ask"}}}});
  EXPECT_EQ(exported["config"], all);
  EXPECT_EQ(exported["appVersion"], Json("1.2.0"));
  // The blanks around "x.y" are dropped. Keys are paths, so this one changes a single value within
  // "x", and the models, which aren't mentioned, stay.
  const Json changed = import(R"({" x.y ": 2, "app": {"language": "en-US"}})");
  EXPECT_EQ(changed["importedKeys"], Json(JsonArray{"x.y", "app"}));
  EXPECT_EQ(parse_json(*read_file(files_ / "app.json")),
            parse_json(R"({"ai":{"models":[{"id":"m","api_key":"sk-1"}]},
                           "app":{"language":"en-US"},"x":{"y":2}})"));
  // The backup has the bytes from before the import, not the settings written anew.
  EXPECT_EQ(*read_file(std::string(*changed["backupPath"].text())), kFirst);

  import(R"({"tool_permissions": {"policy": {"preset": "full_access"}},
             "acp_clients": {"codex": {"command": "theirs"}},
             "mcp_servers": {"mcpServers": {"theirs": {"command": "theirs"}}}})");
  // The whole export goes back in, this time under the other name of the parameter. Since it names
  // the preset and the clients, it also undoes what was imported from somebody else.
  const Json back = ask("import_config", {{"config_data", exported}});
  EXPECT_EQ(back["success"], Json(true));
  // Nothing is said of servers, because the export has none that would run.
  EXPECT_EQ(back["warnings"], Json(JsonArray{"What agents may do without asking has changed from "
                                             "'full_access' to 'ask'"}));
  // The export brought servers, if only an empty list, so the store notes them as imported.
  all.set("mcp_servers_saved", "imported");
  EXPECT_EQ(*store_.document(), all);
}

// What was noted of a file beside them, on whatever machine, says nothing of imported ones.
TEST_F(ConfigTransferTest, McpServersCountOnceTheyAreImported) {
  import(R"({"x": 1, "mcp_servers": {"mcpServers": {"old": {}}}})");
  // The import above has set the note to "imported". Another value makes it visible whether the
  // next ones touch it.
  store_.edit([](Json& document) { document.set("mcp_servers_saved", "here"); });
  Json exported = ask("export_config");
  EXPECT_FALSE(exported["config"].find("mcp_servers_saved"));
  import(R"({"x": 2, "mcp_servers_saved": "there"})");
  // A note within the imported data is ignored, and without servers there is no reason for a new
  // one.
  EXPECT_EQ((*store_.document())["mcp_servers_saved"], Json("here"));
  import(R"({"mcp_servers": {"mcpServers": {"new": {}}}})");
  EXPECT_EQ((*store_.document())["mcp_servers_saved"], Json("imported"));
}

TEST_F(ConfigTransferTest, TheUserIsToldWhatAgentsMayDoFromNowOn) {
  // A change that gives agents nothing new to do causes no warning.
  EXPECT_EQ(import(R"({"x": 1})")["warnings"], Json(JsonArray()));
  const Json report = import(R"({"tool_permissions": {"policy": {"preset": "full_access"}},
                                 "mcp_servers": {"mcpServers": {
                                     "a": {"command": "npx", "args": ["-y", "tickets"]},
                                     "b": {"command": "b", "enabled": false}, "c": {"url": "u"}}},
                                 "ai.shell_hooks": {"pre_bash": ["a.sh", {"command": "b.sh"}]}})");
  // First the preset, then servers, then hooks. "b" is switched off and "c" has no command, so
  // neither is told. Only the preset differs within the permissions, so the line about the rules
  // is absent.
  EXPECT_EQ(
      report["warnings"],
      Json(JsonArray{"What agents may do without asking has changed from 'ask' to 'full_access'",
                     "The MCP server 'a' runs: npx -y tickets", "A hook runs at 'pre_bash': a.sh",
                     "A hook runs at 'pre_bash': b.sh"}));
}

TEST_F(ConfigTransferTest, WhatWouldBreakSettingsIsRefused) {
  // Data and the one error it causes. Where the text is nullptr, any error will do.
  const std::pair<const char*, const char*> cases[] = {
      {"[]", "Imported configuration must be a JSON object"},
      {R"({" ": 1})", "Imported configuration contains an empty key"},
      {R"({"a..b": 1})", "Invalid config path: 'a..b'"},
      {R"({"ai.models": [{"id": "m", "api_key": "[REDACTED]"}]})",
       "Refusing to overwrite live value at 'ai.models[0].api_key' with '[REDACTED]' placeholder"},
      {R"({"ai": null})", "Invalid imported configuration: 'ai' must be an object"},
      {R"({"ai": {"models": {}}})", "Invalid imported configuration: 'ai.models' must be an array"},
      {R"({"ai.compaction": {"enabled": 7}})",
       "Invalid ai.compaction configuration: invalid type: integer `7`, expected a boolean"},
      {R"({"app.logging.level": "Loud"})",
       "Invalid imported configuration: unknown app.logging.level 'Loud'"},
      {R"({"app.language": "en-US", "product_id": "other"})", nullptr},
      {R"({"editor": 5})", nullptr}};
  // The cases share a store, which works because none of them may change anything. One has a valid
  // language next to a wrong product_id: nothing of it is applied.
  for (const auto& [data, error] : cases) {
    const Json report = import(data);
    EXPECT_EQ(report["success"], Json(false)) << data;
    EXPECT_EQ(report["errors"].array()->size(), 1u);
    if (error) EXPECT_EQ(report["errors"], Json(JsonArray{error}));
  }
  EXPECT_EQ(read_file(files_ / "app.json"), kFirst);
  // Without data there is no report; the call itself fails.
  EXPECT_EQ(ask("import_config"), Json("Missing 'configData' parameter"));
}

TEST_F(ConfigTransferTest, ADamagedFileIsNoBackupAndGivesWayToOne) {
  // Taken from the fixture's intact store, to mend the damaged one with.
  const Json exported = ask("export_config");
  // The first 40 characters end within the API key, after "sk, so the JSON breaks off inside a
  // string.
  const std::string half(kFirst.substr(0, 40));
  ConfigStore damaged(first(files_ / "damaged.json", half));
  Router router;
  // The fixture's router answers for store_, so the damaged store gets its own.
  add_config_transfer_commands(router, damaged, "1.2.0", [&] { return servers_of(damaged); });
  const auto ask_it = [&](const std::string& command, const Json& params) {
    return answer_of(router, command, write_json(params), events_);
  };
  // This store has never read anything good. An export would be empty, so it is refused with the
  // reason.
  EXPECT_THAT(ask_it("export_config", JsonObject()),
              testing::StartsWith("Failed to parse config file"));
  const Json found = parse_json(ask_it("validate_config", JsonObject()));
  EXPECT_EQ(found["valid"], Json(false));
  EXPECT_EQ(found["errors"].array()->size(), 1u);

  // A part of the settings would cost the rest.
  const Json part = parse_json(ask_it("import_config", {{"configData", exported["config"]}}));
  EXPECT_EQ(part["success"], Json(false));
  EXPECT_EQ(read_file(files_ / "damaged.json"), half);
  // The same settings with the version and date around them count as whole, and may replace a file
  // that can't be read.
  const Json whole = parse_json(ask_it("import_config", {{"configData", exported}}));
  EXPECT_EQ(whole["success"], Json(true)) << write_json(whole);
  // Even the damaged text is kept as a backup, since something may still be saved from it.
  EXPECT_EQ(read_file(std::string(*whole["backupPath"].text())), half);
  Json all = exported["config"];
  all.set("mcp_servers_saved", "imported");
  EXPECT_EQ(*damaged.document(), all);
  EXPECT_EQ(parse_json(ask_it("validate_config", JsonObject()))["valid"], Json(true));
}

TEST_F(ConfigTransferTest, HealthIsThatOfTheFile) {
  // The text of the file, whether it is healthy, and the code of its only finding, if there is
  // one. The last two rows have just a warning and stay healthy.
  const std::tuple<const char*, bool, const char*> cases[] = {
      {"{}", true, nullptr},
      {"\uFEFF{}", true, nullptr},
      {"{", false, "invalid_json"},
      {R"({"schema_version": 9})", false, "invalid_schema"},
      {R"({"ai": "x"})", false, "invalid_type"},
      {R"({"editor": 5})", false, "invalid_schema"},
      {R"({"logging": {"level": "loud"}})", true, "unknown_log_level"},
      {R"({"hooks": "mine"})", true, "unreadable_part"}};
  store_.add_reader([](const Json& document) {
    // The vector's constructor takes count and value: one fault if there is a "hooks", else an
    // empty list.
    return std::vector<std::string>(document.find("hooks") ? 1 : 0, "Nobody reads hooks");
  });
  for (const auto& [text, healthy, code] : cases) {
    // Written past the store, as by hand. The answer has to come from the file and not from what
    // the store has read.
    std::ofstream(files_ / "app.json") << text;
    EXPECT_EQ(ask("get_global_config_health"), Json(healthy)) << text;
    const Json health = ask("get_global_config_health", {{"includeDiagnostics", true}});
    const JsonArray& found = *health["diagnostics"].array();
    // One finding at most: "ai" as text gives "invalid_type" alone, since loading isn't tried
    // after an error.
    ASSERT_EQ(found.size(), code ? 1u : 0u) << text;
    if (code) EXPECT_EQ(found[0]["code"], Json(code));
  }
  // The store itself can do without a file, but its health is that of the file, and there is none.
  std::filesystem::remove(files_ / "app.json");
  EXPECT_EQ(ask("get_global_config_health"), Json(false));
}

}  // namespace
}  // namespace brask
