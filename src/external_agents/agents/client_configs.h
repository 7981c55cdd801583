// Which agents of other programs the user has, and how each is started: those he has written down
// in the settings, and some that everybody knows.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "external_agents/client/permission_rules.h"
#include "settings/config/config_store.h"

namespace brask {

// Whether other agents may hand work to this one, and what for.
struct AcpClientSubagentConfig {
  bool enabled = true;
  std::optional<std::string> description = {};
  std::optional<std::string> best_for = {};

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("description", it.description);
    f("bestFor", it.best_for);
  }
  bool operator==(const AcpClientSubagentConfig&) const = default;
};

struct AcpClientConfig {
  std::optional<std::string> name = {};
  std::string command;
  std::vector<std::string> args = {};
  std::map<std::string, std::string> env = {};
  std::optional<std::string> gemini_dir = {};
  std::optional<std::string> default_model = {};
  bool enabled = true;
  bool readonly = false;
  AcpClientSubagentConfig subagent = {};
  AcpClientPermissionMode permission_mode = AcpClientPermissionMode::ask;

  static void fields(auto& f, auto& it) {
    f("name", it.name, null_when_absent);
    f("command", it.command, required);
    f("args", it.args);
    f("env", it.env);
    f("geminiDir", it.gemini_dir, alias("gemini_dir"));
    f("defaultModel", it.default_model, alias("default_model"));
    f("enabled", it.enabled);
    f("readonly", it.readonly);
    f("subagent", it.subagent);
    f("permissionMode", it.permission_mode);
  }
  bool operator==(const AcpClientConfig&) const = default;
};
using AcpClientConfigs = std::map<std::string, AcpClientConfig>;  // by id

// An agent that needs no settings.
struct KnownAgent {
  std::string id;
  std::string name;  // for people; empty when the id will do
  std::string command;
  std::vector<std::string> args;
  std::string tool;               // the program that has to be there
  std::string package = {};       // of npm, which has that program
  std::string adapter = {};       // a package of npm that speaks for it
  std::string adapter_tool = {};  // the adapter's program
  std::string profile = {};       // of its own, which we bring along

  AcpClientConfig config() const;
};
const std::vector<KnownAgent>& known_agents();
const KnownAgent* find_known_agent(std::string_view id);

// The "acp_clients" of the settings, or of files beside them when these name none. For any thread;
// what they throw is an AgentFailure.
class AgentClients {
 public:
  // Has to outlive it.
  explicit AgentClients(ConfigStore& settings) : settings_(settings) {}

  // The agents in the settings.
  AcpClientConfigs configured() const;
  // The same, and the known ones that aren't there.
  AcpClientConfigs all() const;
  std::optional<AcpClientConfig> find(const std::string& id) const;

  // The settings as a text that people edit.
  std::string text() const;
  void save(std::string_view text);
  void set_subagent(const std::string& id, AcpClientSubagentConfig subagent);

 private:
  ConfigStore& settings_;
};

}  // namespace brask
