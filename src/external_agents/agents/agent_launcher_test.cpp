#include "external_agents/agents/agent_launcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <sstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "external_agents/agents/agent_requirements.h"
#include "external_agents/agents/harness_profile.h"
#include "external_agents/client/agent_failure.h"
#include "ssh/test_machine.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;

void write_program(const std::filesystem::path& file, const std::string& script) {
  std::filesystem::create_directories(file.parent_path());
  std::ofstream(file) << "#!/bin/sh\n" << script << "\n";
  std::filesystem::permissions(file, std::filesystem::perms::owner_all);
}

// In the arguments of a program, which all users of a machine may read.
bool is_in_arguments(const std::string& text) {
  for (const auto& process : std::filesystem::directory_iterator("/proc")) {
    std::ifstream arguments(process.path() / "cmdline");
    std::ostringstream all;
    all << arguments.rdbuf();  // which may end at any time
    if (all.str().find(text) != std::string::npos) return true;
  }
  return false;
}

struct AgentLauncherTest : testing::Test {
  const TemporaryDirectory files;
  const TestMachine machine;
  ConfigStore settings{files / "app.json"};
  AgentClients clients{settings};
  PublicCatalogService known{files / "catalog.json"};
  DaemonModelCatalog models{settings, known};
  const StoredRules rules{StorageRoots::from_user_root(files.path()), settings};
  MemoryEngine memory{StorageRoots::from_user_root(files.path())};
  const CorvaleHost corvale{models, settings, rules.all, memory, files / "corvale"};
  SshConnections ssh{StorageRoots::from_user_root(files.path())};
  AgentLauncher launcher{clients, corvale, ssh};

  void configure(const std::string& id, AcpClientConfig config) {
    JsonArray arguments(config.args.begin(), config.args.end());
    Json environment = JsonObject();
    for (const auto& [name, value] : config.env) environment.set(name, value);
    clients.save(write_json({{id,
                              {{"command", config.command},
                               {"args", arguments},
                               {"env", environment},
                               {"enabled", config.enabled}}}}));
  }
  std::string fault_of(const AgentLaunch& launch) const {
    try {
      launcher.start(launch);
      return "";
    } catch (const AgentFailure& failure) {
      return failure.what();
    }
  }
};

TEST_F(AgentLauncherTest, StartsAgentsHereAndThere) {
  machine.connect(ssh);
  std::filesystem::create_directory(files / "a place");
  // It tells where it is and what it has, and doesn't care that nobody reads any more. Others on
  // this machine may run the same test.
  const std::string mark = std::to_string(::getpid());
  AcpClientConfig teller{
      .args = {"-c", "echo \"$PWD $WORD\"; read line; echo \"$line\"; sleep 600." + mark + "; :"},
      .env = {{"WORD", "it's mine " + mark}}};
  // A project could have "npx" fetch another agent, if that began there.
  const std::string agy = files / "agy";
  std::filesystem::create_symlink("/bin/sh", agy);
  const struct {
    const char* client;
    const char* connection;
    std::string command, start;
  } cases[] = {{"mine", "", "sh", "/"},
               {"mine", "c1", "sh", "/"},
               {"antigravity", "", "sh", "/"},
               {"antigravity", "", agy, files / "a place"},
               {"antigravity", "c1", agy, files / "a place"}};
  for (const auto& [client, connection, command, start] : cases) {
    teller.command = command;
    configure(client, teller);
    const WorkingDirectory root((files / "a place").string(), *connection != '\0');
    AgentTransport agent = launcher.start({client, "s", {root, connection}, {}});
    write_all(agent.output.get(), "hello\n");
    std::string said;
    std::array<char, 256> bytes;
    while (std::ranges::count(said, '\n') < 2) {
      said.append(bytes.data(), read_some(agent.input.get(), bytes));
    }
    EXPECT_EQ(said, start + " it's mine " + mark + "\nhello\n");
    EXPECT_FALSE(is_in_arguments("mine " + mark));
    if (!*connection) continue;
    // Nothing of it stays there when we are gone.
    agent.output.close();
    agent.program->wait();
    const Output left = ssh.target("c1").run("pgrep -f 'sleep 60[0]." + mark + "'");
    EXPECT_EQ(left.text, "");
  }
  EXPECT_EQ(fault_of({"nobody", "s", {}, {}}), "Not found: ACP client not found: nobody");
  configure("mine", {.command = "sh", .enabled = false});
  EXPECT_EQ(fault_of({"mine", "s", {}, {}}), "Configuration error: ACP client is disabled: mine");
  configure("mine", {.command = "no-such-agent"});
  EXPECT_THAT(fault_of({"mine", "s", {files.path().string(), {}}, {}}),
              HasSubstr("Failed to spawn ACP client 'mine'"));
}

TEST_F(AgentLauncherTest, SeesWhatAnAgentHasLeftRunningThere) {
  machine.connect(ssh);
  configure("mine",
            {.command = "sh",
             .args = {"-c", "echo begun; while read -r line; do eval \"$line\"; echo done; done"}});
  AgentTransport agent = launcher.start({"mine", "s", {{files.path().string(), true}, "c1"}, {}});
  const auto answer = [&] {
    std::string said;
    std::array<char, 256> bytes;
    while (!said.ends_with('\n')) said.append(bytes.data(), read_some(agent.input.get(), bytes));
    return said;
  };
  EXPECT_EQ(answer(), "begun\n");
  const struct {
    const char* line;
    bool is_left;
  } cases[] = {{":", false},
               {"sleep 1000 >/dev/null 2>&1 &", false},  // his own, for which he may wait
               {"sh -c 'sleep 1000 >/dev/null 2>&1 &'", true}};
  for (const auto& [line, is_left] : cases) {
    write_all(agent.output.get(), std::string(line) + "\n");
    EXPECT_EQ(answer(), "done\n");
    EXPECT_EQ(agent.has_left_running(), is_left) << line;
  }
}

TEST_F(AgentLauncherTest, FindsWhatAgentsNeed) {
  machine.connect(ssh);
  const auto programs = machine.files / ".local/bin";
  write_program(programs / "codex", "echo; echo codex-cli 0.50.0");
  write_program(programs / "agy", "[ -z \"$GEMINI_API_KEY\" ] && echo 1.5.4");
  write_program(programs / "opencode", "echo broken >&2; exit 3");
  configure("agy-mine", {.command = (programs / "agy").string(), .env = {{"GEMINI_API_KEY", "k"}}});
  const auto of = [](const std::vector<AcpClientRequirementProbe>& all, const std::string& id) {
    const auto found = std::ranges::find(all, id, &AcpClientRequirementProbe::id);
    return found == all.end() ? AcpClientRequirementProbe() : *found;
  };
  const auto there = probe_agents(clients.configured(), ssh.target("c1"));
  EXPECT_EQ(there.size(), known_agents().size() + 1);
  EXPECT_EQ(of(there, "codex").tool.version, "codex-cli 0.50.0");
  EXPECT_EQ(of(there, "codex").tool.path, (programs / "codex").string());
  EXPECT_EQ(of(there, "opencode").tool.error, "broken");
  EXPECT_TRUE(of(there, "opencode").runnable);
  EXPECT_THAT(of(there, "cursor").notes, Contains("agent is not available on remote PATH"));
  EXPECT_FALSE(of(there, "cursor").tool.error);
  EXPECT_THAT(of(there, "agy-mine").notes, Contains(HasSubstr("Antigravity 1.5.4 is too old")));

  write_program(programs / "npm", "echo \"$@\" > \"$HOME/asked\"; [ \"$3\" = @openai/codex ]");
  install_agent("codex", {}, ssh.target("c1"));
  EXPECT_EQ(read_file(machine.files / "asked"), "install -g @openai/codex\n");
  EXPECT_THROW(install_agent("opencode", {}, ssh.target("c1")), AgentFailure);
  EXPECT_THROW(install_agent("cursor", {}, ssh.target("c1")), AgentFailure);

  const std::string home = std::getenv("HOME"), path = std::getenv("PATH");
  const std::string other = files / "other";
  write_program(files / "other/codex", "echo another one");
  ::setenv("HOME", machine.files.path().c_str(), 1);
  // As direnv does, or a manager of versions; the machine has more in front for compilers.
  ::setenv("PATH", ("/usr/lib/ccache:" + other + ":" + path).c_str(), 1);
  EXPECT_EQ(of(probe_agents(clients.configured()), "codex").tool.path, other + "/codex");
  ::setenv("PATH", (path + ":" + other).c_str(), 1);
  const auto here = probe_agents(clients.configured());
  ::setenv("HOME", home.c_str(), 1);
  ::setenv("PATH", path.c_str(), 1);
  EXPECT_EQ(of(here, "codex").tool.path, (programs / "codex").string());
  EXPECT_TRUE(of(here, "corvale").runnable);
  EXPECT_EQ(of(here, "agy-mine").tool.version, "1.5.4");
  EXPECT_THAT(of(here, "cursor").notes, Contains("agent is not available on PATH"));
}

TEST_F(AgentLauncherTest, LooksAtTheAgentThatAnswers) {
  machine.connect(ssh);
  const auto gemini = files / "a home";
  for (const char* skill :
       {"place/.gemini/skills/b c", "place/.agents/skills/a", "a home/antigravity-cli/skills/b c",
        "a home/antigravity-cli/skills/d"}) {
    std::filesystem::create_directories(files / skill);
    std::ofstream(files / skill / "SKILL.md") << "Hm";
  }
  std::filesystem::create_directories(files / "place/.agents/skills/none");
  configure("antigravity", {.command = "agy"});
  const auto greet = [&](const std::string& name, const std::string& version,
                         const char* connection = "") -> std::string {
    const AgentLaunch launch{
        "antigravity",
        "s",
        {WorkingDirectory((files / "place").string(), *connection != '\0'), connection},
        {.profile_dir = gemini.string()}};
    try {
      return write_json(Json(launcher.greet(
          launch, {.agent_info = acp::Implementation{.name = name, .version = version}})));
    } catch (const AgentFailure& failure) {
      return failure.what();
    }
  };
  const std::string name = "Antigravity ACP Server";
  for (const char* connection : {"", "c1"}) {
    EXPECT_THAT(greet(name, "agy_acp_server_1.6.0", connection),
                HasSubstr(R"("antigravitySkills":["a","b c","d"])"));
  }
  EXPECT_THAT(greet(name, "1.5.5-rc.1"), HasSubstr("Configuration error: Antigravity 1.5.5-rc.1"));
  EXPECT_THAT(greet("Another", "1.6.0"), HasSubstr("Expected Antigravity ACP Server"));
}

TEST_F(AgentLauncherTest, BringsTheProfileOfAHarness) {
  machine.connect(ssh);
  const auto write = [&](const std::filesystem::path& file, const std::string& text) {
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << text;
  };
  const auto build = files / "build";
  const auto stamp = [&](const std::string& content) {
    write(build / ".marivex-bridge.json",
          R"({"profile": "p", "minDshVersion": "1.2.0", "content": ")" + content + "\"}");
  };
  write(build / "lib/main.js", "one");
  stamp("1");
  ::setenv("MARIVEX_DSH_PROFILE_DIR", build.c_str(), 1);
  ::setenv("DSH_HOME", (files / "here").c_str(), 1);
  const AcpClientConfig dsh{.command = "dsh", .env = {{"DSH_HOME", (files / "there").string()}}};
  const auto install = [&] {
    install_harness_profile("p");
    install_harness_profile("p", ssh.target("c1"), dsh);
  };
  const auto fault = [&] {
    try {
      install();
      return std::string();
    } catch (const AgentFailure& failure) {
      return std::string(failure.what());
    }
  };
  EXPECT_THAT(fault(), HasSubstr("`dsh` is not on the login shell's PATH"));
  write_program(machine.files / ".local/bin/dsh", "echo 1.1.9");
  EXPECT_THAT(fault(), HasSubstr("The remote host runs DeepSeek Harness 1.1.9"));
  write_program(machine.files / ".local/bin/dsh", "echo v1.2.0");
  EXPECT_EQ(fault(), "");

  // A new build replaces what it brings, and leaves what the user has added.
  for (const char* place : {"here", "there"}) {
    const auto profile = files / place / "profiles/p";
    EXPECT_EQ(read_file(profile / "lib/main.js"), "one") << place;
    write(profile / "lib/old.js", "old");
    write(profile / "notes", "mine");
  }
  write(build / "lib/main.js", "two");
  EXPECT_EQ(fault(), "");
  EXPECT_EQ(read_file(files / "there/profiles/p/lib/main.js"), "one");  // the same build
  stamp("2");
  EXPECT_EQ(fault(), "");
  for (const char* place : {"here", "there"}) {
    const auto profile = files / place / "profiles/p";
    EXPECT_EQ(read_file(profile / "lib/main.js"), "two") << place;
    EXPECT_FALSE(std::filesystem::exists(profile / "lib/old.js")) << place;
    EXPECT_EQ(read_file(profile / "notes"), "mine") << place;
  }
  ::unsetenv("MARIVEX_DSH_PROFILE_DIR");
  ::unsetenv("DSH_HOME");
}

}  // namespace
}  // namespace brask
