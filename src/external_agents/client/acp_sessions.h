// The words of the Agent Client Protocol about connections and sessions: what both sides can do,
// how a session is opened, and what it offers.
//
// The records of this protocol go in both directions: we speak it as a client with the agents of
// other programs, and as an agent with whoever drives Corvale. They read loosely, as agents leave
// things out, and write what the protocol demands. What we only write has none.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask::acp {

inline constexpr int kProtocolVersion = 1;

// An error beside those of JSON-RPC.
inline constexpr int kResourceNotFound = -32002;

struct Implementation {
  std::string name;
  std::string version;
  std::optional<std::string> title = {};

  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("version", it.version);
    f("title", it.title);
  }
};

struct PromptCapabilities {
  bool image = false;
  bool audio = false;
  bool embedded_context = false;

  static void fields(auto& f, auto& it) {
    f("image", it.image);
    f("audio", it.audio);
    f("embeddedContext", it.embedded_context);
  }
};

struct McpCapabilities {
  bool http = false;
  bool sse = false;

  static void fields(auto& f, auto& it) {
    f("http", it.http);
    f("sse", it.sse);
  }
};

// Each is an object, mostly an empty one, when the agent can do that.
struct SessionCapabilities {
  std::optional<Json> list = {};
  std::optional<Json> resume = {};
  std::optional<Json> close = {};

  static void fields(auto& f, auto& it) {
    f("list", it.list);
    f("resume", it.resume);
    f("close", it.close);
  }
};

struct AgentCapabilities {
  bool load_session = false;
  PromptCapabilities prompt = {};
  McpCapabilities mcp = {};
  SessionCapabilities session = {};
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("loadSession", it.load_session);
    f("promptCapabilities", it.prompt);
    f("mcpCapabilities", it.mcp);
    f("sessionCapabilities", it.session);
    f("_meta", it.meta);
  }
};

struct AuthMethod {
  std::string id;
  std::string name;
  std::optional<std::string> description = {};

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name);
    f("description", it.description);
  }
};

struct InitializeResponse {
  int protocol_version = kProtocolVersion;
  AgentCapabilities capabilities = {};
  std::optional<Implementation> agent_info = {};
  std::vector<AuthMethod> auth_methods = {};
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("protocolVersion", it.protocol_version);
    f("agentCapabilities", it.capabilities, null_is_default);
    f("agentInfo", it.agent_info);
    f("authMethods", it.auth_methods, null_is_default);
    f("_meta", it.meta);
  }
};

// What a session offers.

struct ModelInfo {
  std::string id;
  std::string name;
  std::optional<std::string> description = {};

  static void fields(auto& f, auto& it) {
    f("modelId", it.id, required);
    f("name", it.name, required);
    f("description", it.description);
  }
};

struct ModelState {
  std::string current;
  std::vector<ModelInfo> available = {};

  static void fields(auto& f, auto& it) {
    f("currentModelId", it.current, required);
    f("availableModels", it.available, required);
  }
};

// One choice of a select option or, when it has `options`, a group of them.
struct ConfigValue {
  std::string name;
  std::string value = {};
  std::optional<std::string> description = {};
  std::optional<std::string> group = {};
  std::vector<ConfigValue> options = {};

  static void fields(auto& f, auto& it) {
    f("group", it.group);
    f("value", it.value, omit_if(it.group.has_value()));
    f("name", it.name, required);
    f("description", it.description);
    f("options", it.options, omit_if(!it.group));
  }
};

enum class ConfigKind { select, boolean };
constexpr auto words(ConfigKind) { return std::array{"select", "boolean"}; }

struct ConfigOption {
  std::string id;
  std::string name;
  ConfigKind kind = ConfigKind::select;
  Json current = {};  // a text or, for a boolean, true or false
  std::vector<ConfigValue> options = {};
  std::optional<std::string> description = {};
  std::optional<std::string> category = {};  // "mode", "model", "thought_level" or another

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("description", it.description);
    f("category", it.category);
    f("type", it.kind, required);
    f("currentValue", it.current, required);
    f("options", it.options, omit_if(it.kind == ConfigKind::boolean));
  }
};

struct CommandInput {
  std::string hint;

  static void fields(auto& f, auto& it) { f("hint", it.hint); }
};
struct AvailableCommand {
  std::string name;
  std::string description;
  std::optional<CommandInput> input = {};

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("description", it.description, null_is_default);
    f("input", it.input);
  }
};

struct Cost {
  double amount = 0;
  std::string currency;

  bool operator==(const Cost&) const = default;
  static void fields(auto& f, auto& it) {
    f("amount", it.amount, required);
    f("currency", it.currency, required);
  }
};

// A server that the agent may use in a session. One that has a `type` ("http", "sse") is reached
// by its URL, any other one is a program.
struct NamedValue {
  std::string name;
  std::string value;

  bool operator==(const NamedValue&) const = default;
  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("value", it.value, required);
  }
};
struct McpServer {
  std::string name;
  std::optional<std::string> type = {};
  std::optional<std::string> command = {};
  std::vector<std::string> arguments = {};
  std::vector<NamedValue> environment = {};
  std::optional<std::string> url = {};
  std::vector<NamedValue> headers = {};

  bool operator==(const McpServer&) const = default;
  static void fields(auto& f, auto& it) {
    f("type", it.type);
    f("name", it.name, required);
    f("command", it.command);
    f("args", it.arguments, omit_if(it.type.has_value()));
    f("env", it.environment, omit_if(it.type.has_value()));
    f("url", it.url);
    f("headers", it.headers, omit_if(!it.type));
  }
};

// "session/new"; with a session id also "session/load" and "session/resume".
struct OpenRequest {
  std::optional<std::string> session_id = {};
  std::string cwd;
  std::vector<McpServer> mcp_servers = {};

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id);
    f("cwd", it.cwd, required);
    f("mcpServers", it.mcp_servers, null_is_default);
  }
};

// The answer to these three. Only "session/new" has to name the session.
struct OpenResponse {
  std::optional<std::string> session_id = {};
  std::optional<ModelState> models = {};
  std::vector<ConfigOption> config_options = {};
  std::optional<Json> modes = {};
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id);
    f("models", it.models);
    f("configOptions", it.config_options, null_is_default);
    f("modes", it.modes);
    f("_meta", it.meta);
  }
};

// "session/close", "session/cancel"
struct SessionRequest {
  std::string session_id;

  static void fields(auto& f, auto& it) { f("sessionId", it.session_id, required); }
};

struct SetModelRequest {
  std::string session_id;
  std::string model_id;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("modelId", it.model_id, required);
  }
};

struct SetConfigOptionRequest {
  std::string session_id;
  std::string config_id;
  Json value;                            // a text, or true or false
  std::optional<std::string> type = {};  // "boolean" for these

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("configId", it.config_id, required);
    f("type", it.type);
    f("value", it.value, required);
  }
};
struct SetConfigOptionResponse {
  std::vector<ConfigOption> config_options;

  static void fields(auto& f, auto& it) { f("configOptions", it.config_options, required); }
};

}  // namespace brask::acp
