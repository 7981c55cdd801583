// AcpSessionOptions: what the agent of a session offers there, as the application shows it and as
// it is stored with the session: models, options, commands and how full the context is.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "external_agents/client/acp_sessions.h"

namespace brask {

struct AcpSessionModelOption {
  std::string id;
  std::string name;
  std::optional<std::string> provider_name = {};
  std::optional<std::string> description = {};
  std::optional<std::vector<std::string>> supported_reasoning_efforts = {};
  std::optional<std::uint64_t> context_window = {};

  bool operator==(const AcpSessionModelOption&) const = default;
  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("providerName", it.provider_name);
    f("description", it.description, null_when_absent);
    f("supportedReasoningEfforts", it.supported_reasoning_efforts);
    f("contextWindow", it.context_window);
  }
};

struct AcpSessionConfigSelectOption {
  std::string value;
  std::string name;
  std::optional<std::string> description = {};

  bool operator==(const AcpSessionConfigSelectOption&) const = default;
  static void fields(auto& f, auto& it) {
    f("value", it.value, required);
    f("name", it.name, required);
    f("description", it.description, null_when_absent);
  }
};

struct AcpSessionConfigOption {
  std::string id;
  std::string name;
  std::optional<std::string> description = {};
  std::optional<std::string> category = {};
  acp::ConfigKind kind = acp::ConfigKind::select;
  Json current = {};  // a text or, for a boolean, true or false
  std::vector<AcpSessionConfigSelectOption> options = {};

  bool operator==(const AcpSessionConfigOption&) const = default;
  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("description", it.description, null_when_absent);
    f("category", it.category);
    f("type", it.kind, required);
    f("currentValue", it.current, required);
    f("options", it.options, omit_if(it.kind == acp::ConfigKind::boolean));
  }

  bool offers(std::string_view value) const;
};

struct AcpSessionContextUsage {
  std::uint64_t used = 0;  // in tokens, like the size
  std::uint64_t size = 0;
  std::optional<acp::Cost> cost = {};

  bool operator==(const AcpSessionContextUsage&) const = default;
  static void fields(auto& f, auto& it) {
    f("used", it.used, required);
    f("size", it.size, required);
    f("cost", it.cost, null_when_absent);
  }
};

struct AcpSessionOptions {
  bool agent_disconnected = false;
  bool selection_unconfirmed = false;  // something was chosen that the agent hasn't confirmed
  bool needs_initial_options = false;  // nothing is known before the session is opened once
  std::optional<Json> available_commands = {};  // as available_commands() gives them
  std::optional<std::string> current_model_id = {};
  std::vector<AcpSessionModelOption> available_models = {};
  std::optional<std::string> model_config_id =
      {};  // the option that chooses the model, if one does
  std::vector<AcpSessionConfigOption> config_options = {};
  std::optional<AcpSessionContextUsage> context_usage = {};
  JsonObject others = {};  // what sessions of some agents have besides

  bool operator==(const AcpSessionOptions&) const = default;
  static void fields(auto& f, auto& it) {
    f("agentDisconnected", it.agent_disconnected, omit_if(!it.agent_disconnected));
    f("selectionUnconfirmed", it.selection_unconfirmed, omit_if(!it.selection_unconfirmed));
    f("needsInitialOptions", it.needs_initial_options, omit_if(!it.needs_initial_options));
    f("availableCommands", it.available_commands);
    f("currentModelId", it.current_model_id, null_when_absent);
    f("availableModels", it.available_models);
    f("modelConfigId", it.model_config_id, null_when_absent);
    f("configOptions", it.config_options);
    f("contextUsage", it.context_usage, null_when_absent);
    f.others(it.others);
  }
};

// What the agent has told, in that form. Models come from its options where it lists none itself,
// or where these count more (`prefer_options`).
AcpSessionOptions session_options(const std::optional<acp::ModelState>& models,
                                  const std::vector<acp::ConfigOption>& options,
                                  bool prefer_options = false);
// The other way round, for an agent that loads a session without a word of what it offers there.
// Nobody knows then which model it works with, and how hard that thinks: both are blank.
struct ToldOptions {
  std::optional<acp::ModelState> models;
  std::vector<acp::ConfigOption> options;
};
ToldOptions told_before(const AcpSessionOptions& known);

// As the application shows them.
JsonArray available_commands(const std::vector<acp::AvailableCommand>& commands);

// Whether the option says how hard the model thinks.
bool is_thought_control(const AcpSessionConfigOption& option);
// Whether the option says how the agent works, such as whether it asks before it writes.
bool is_mode_control(const AcpSessionConfigOption& option);
std::map<std::string, Json> modes_in(const AcpSessionOptions& options);
// The level that the agent works with; nothing when it has no such option.
std::optional<std::string> confirmed_thought(const AcpSessionOptions& options);

// The model that the agent offers now for one that was chosen once: the same, or one of its
// variants for levels of thinking. The wish itself when there is none.
std::string compatible_model(const std::vector<AcpSessionModelOption>& offered,
                             std::string_view wanted, const std::optional<std::string>& thought);

// The option that lets the agent answer faster, and its value for that.
struct ConfigChoice {
  std::string id;
  Json value;
};
std::optional<ConfigChoice> fast_mode_choice(const std::vector<acp::ConfigOption>& options,
                                             bool fast);

// Takes out of the options of "omp" what is no choice, and puts its levels of thinking in order.
void tidy_omp_options(std::vector<AcpSessionConfigOption>& options);

}  // namespace brask
