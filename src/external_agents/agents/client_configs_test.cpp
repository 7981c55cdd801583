/*
 * Tests how the agents of the settings are read, saved and changed, with real files in a temporary
 * directory. The tests write through save() and set_subagent(), or lay old files beside the
 * settings, and read the outcome back with configured() and find(). The fixture is built anew for
 * each test, so nothing that one test saves is there for the next.
 */
#include "external_agents/agents/client_configs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "external_agents/client/agent_failure.h"

namespace brask {
namespace {

using testing::HasSubstr;

// The order of the members matters: the store's file lies in the directory, and the clients keep a
// reference to the store. They are destroyed in reverse, so the directory goes last.
struct AgentClientsTest : testing::Test {
  const TemporaryDirectory files;
  ConfigStore settings{files / "config/app.json"};
  AgentClients clients{settings};
};

TEST_F(AgentClientsTest, ReadsWhatPeopleWrite) {
  const std::string gone_adapter =
      R"({"claude-code": {"command": "npx", "args": ["--yes", "@zed-industries/claude-code-acp@latest"]}})";
  const struct {
    std::string text;
    std::string fault;  // or the client that is there then, as "id command first-argument mode"
    std::string client = {};
  } cases[] = {
      {R"({"acpClients": {"a": {"command": "x", "permissionMode": "readonly"}}, "more": 1})", "",
       "a x - read_only"},
      {R"({"a": {"command": "x", "args": ["acp"], "gemini_dir": "/g"}})", "", "a x acp ask"},
      {gone_adapter, "", "claude-code npx @agentclientprotocol/claude-agent-acp@latest ask"},
      {"{}", ""},
      {"{", "Invalid ACP client JSON config: "},
      {"[]", "Configuration error: ACP client config must be an object"},
      {R"({"acpClients": {"a": {"args": []}}})", "Invalid ACP client config: "},
      {R"({"a": 1})", "Invalid ACP client config map: "},
      {R"({"a": {"command": "x", "permissionMode": "maybe"}})", "Invalid ACP client config map: "},
  };
  // The cases share one store, and what a case saves replaces what the one before it left: after
  // "{}" no client may be found, though the case above it saved one.
  for (const auto& it : cases) {
    std::string fault;
    try {
      clients.save(it.text);
    } catch (const AgentFailure& failure) {
      fault = failure.what();
    }
    EXPECT_THAT(fault, HasSubstr(it.fault)) << it.text;
    if (!it.fault.empty()) continue;
    std::string found;
    for (const auto& [id, config] : clients.configured()) {
      // The last argument is the telling one: for the replaced adapter it is the package, after
      // "--yes". The "-" stands in for an empty list, on which back() would be undefined.
      found = id + " " + config.command + " " + (config.args.empty() ? "-" : config.args.back()) +
              " " + std::string(to_word(config.permission_mode));
    }
    EXPECT_EQ(found, it.client) << it.text;
  }
}

// Earlier versions took a file when the settings named none, and much that we don't write.
TEST_F(AgentClientsTest, AreThoseOfOldFilesUntilTheUserHasSavedOthers) {
  // The other file goes before this one: "unseen" stands only here, and find() doesn't know it
  // below.
  replace_file(files / "acp.json", R"({"acpClients": {"unseen": {}}})");
  replace_file(files / "acp_config.json", R"({"acp_clients": {
      "mine": {"command": " mine ", "args": ["acp", 7], "env": {"A": "b", "C": 1},
               "permission_mode": "reject_once", "later": {}},
      "claude-code": {"enabled": false}, "odd": 7}})");
  EXPECT_EQ(clients.configured().size(), 3U);
  // The blanks around the command are gone, and so are the argument 7 and the variable C, which
  // aren't strings. The unknown "later" does no harm.
  EXPECT_EQ(*clients.find("mine"),
            (AcpClientConfig{.command = "mine",
                             .args = {"acp"},
                             .env = {{"A", "b"}},
                             .permission_mode = AcpClientPermissionMode::reject_once}));
  // An entry without a command gets that of the known agent, and keeps its own "enabled".
  EXPECT_EQ(clients.find("claude-code")->command, "npx");
  EXPECT_FALSE(clients.find("claude-code")->enabled);
  EXPECT_EQ(clients.find("odd")->command, "odd");
  EXPECT_EQ(clients.find("agy")->command, "agy");  // as it was called then
  EXPECT_FALSE(clients.find("unseen"));

  clients.set_subagent("mine", {.enabled = false});
  EXPECT_EQ(clients.configured().size(), 3U);
  EXPECT_EQ(clients.find("mine")->args, std::vector<std::string>{"acp"});
  // Even an empty map counts as the user's choice once it is saved. The old file is still there,
  // but "mine" doesn't come back from it.
  clients.save(R"({"acpClients": {}})");
  EXPECT_FALSE(clients.find("mine"));
}

TEST_F(AgentClientsTest, ChangesWhatAnAgentIsForAndNothingElse) {
  clients.save(
      R"({"a": {"command": "x", "subagent": {"bestFor": "tests"}}, "b": {"command": "y"}})");
  clients.set_subagent("a", {.enabled = false, .description = "Quick"});
  const auto now = clients.configured();
  // The subagent is replaced as a whole: "tests" is gone because the new one has no best_for.
  EXPECT_EQ(now.at("a").subagent, (AcpClientSubagentConfig{false, "Quick", {}}));
  EXPECT_EQ(now.at("b").command, "y");
  // One that nobody has written down has no entry to change.
  EXPECT_THROW(clients.set_subagent("codex", {}), Failure);
  EXPECT_EQ(clients.find("codex")->command, "npx");
  EXPECT_FALSE(clients.find("Codex"));
}

}  // namespace
}  // namespace brask
