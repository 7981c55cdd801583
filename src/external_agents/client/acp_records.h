// The words of the Agent Client Protocol, in both directions: we speak it as a client with the
// agents of other programs, and as an agent with whoever drives Corvale. They read loosely, as
// agents leave things out, and write what the protocol demands.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask::acp {

// Describes the protocol's messages as plain structs whose static `fields` lists the JSON members
// once. A visitor `f` gets the name on the wire, the member and marks such as `required` or
// `omit_if`, while `it` may be const or not, so one list can serve reading and writing. A
// connection begins with the initialize pair and a session with the open pair; then prompts go to
// the agent, and updates and permission requests come back. Unions derive from `Tagged` and tell
// their records apart by `tag`; enums get their wire words from overloads of `words`.
inline constexpr int kProtocolVersion = 1;

// Codes of errors beside those of JSON-RPC.
inline constexpr int kResourceNotFound = -32002;

// Content, as prompts and messages carry it.

struct TextContent {
  // The word by which `ContentBlock` knows this alternative. It isn't listed in `fields`, as it
  // belongs to the union: within a block, a text "hi" stands as {"type":"text","text":"hi"}.
  static constexpr std::string_view tag = "text";
  std::string text;

  bool operator==(const TextContent&) const = default;
  static void fields(auto& f, auto& it) { f("text", it.text, required); }
};

// The picture travels within the message. `data` stays encoded here, so whoever fills or shows it
// does the Base64 step. A `uri` may come beside the data but can't replace it, as `data` is
// required.
struct ImageContent {
  static constexpr std::string_view tag = "image";
  std::string data;  // Base64
  std::string mime_type;
  std::optional<std::string> uri = {};

  bool operator==(const ImageContent&) const = default;
  static void fields(auto& f, auto& it) {
    f("data", it.data, required);
    f("mimeType", it.mime_type, required);
    f("uri", it.uri);
  }
};

struct AudioContent {
  static constexpr std::string_view tag = "audio";
  std::string data;  // Base64
  std::string mime_type;

  bool operator==(const AudioContent&) const = default;
  static void fields(auto& f, auto& it) {
    f("data", it.data, required);
    f("mimeType", it.mime_type, required);
  }
};

// A resource that the agent may read by itself.
struct ResourceLink {
  // Has no member for the content itself, in contrast to `EmbeddedResource`. An unknown size is
  // nothing rather than 0, which would be the size of an empty resource.
  static constexpr std::string_view tag = "resource_link";
  std::string name;
  std::string uri;
  std::optional<std::string> title = {};
  std::optional<std::string> description = {};
  std::optional<std::string> mime_type = {};
  std::optional<std::int64_t> size = {};

  bool operator==(const ResourceLink&) const = default;
  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("uri", it.uri, required);
    f("title", it.title);
    f("description", it.description);
    f("mimeType", it.mime_type);
    f("size", it.size);
  }
};

// Either a text or a blob in Base64.
struct ResourceContents {
  // Has no `tag`, as it is no alternative of a union: which of `text` and `blob` is set tells the
  // kind. Neither is required, so code that uses one has to test for it first.
  std::string uri;
  std::optional<std::string> mime_type = {};
  std::optional<std::string> text = {};
  std::optional<std::string> blob = {};

  bool operator==(const ResourceContents&) const = default;
  static void fields(auto& f, auto& it) {
    f("uri", it.uri, required);
    f("mimeType", it.mime_type);
    f("text", it.text);
    f("blob", it.blob);
  }
};

// Adds a level to the JSON: the block has the `type`, and the URI and the text or blob sit in the
// inner object under "resource".
struct EmbeddedResource {
  static constexpr std::string_view tag = "resource";
  ResourceContents resource;

  bool operator==(const EmbeddedResource&) const = default;
  static void fields(auto& f, auto& it) { f("resource", it.resource, required); }
};

// The inherited constructors let a bare alternative stand for a block, as in `ContentBlock content
// = TextContent()`. A new kind of content needs a struct with a `tag` of its own and a place in
// this list.
struct ContentBlock
    : Tagged<"type", TextContent, ImageContent, AudioContent, ResourceLink, EmbeddedResource> {
  using Tagged::Tagged;
};

// The beginning of a connection.

struct Implementation {
  // Nothing here is marked as required, so a peer may introduce itself without a name or a
  // version. Code that shows them must be ready for empty texts.
  std::string name;
  std::string version;
  std::optional<std::string> title = {};

  static void fields(auto& f, auto& it) {
    f("name", it.name);
    f("version", it.version);
    f("title", it.title);
  }
};

// Both start as false: a client that sets nothing offers no access to files.
struct FileSystemCapabilities {
  bool read_text_file = false;
  bool write_text_file = false;

  static void fields(auto& f, auto& it) {
    f("readTextFile", it.read_text_file);
    f("writeTextFile", it.write_text_file);
  }
};

struct ClientCapabilities {
  FileSystemCapabilities fs = {};
  bool terminal = false;
  // Kept as the JSON that came, without a record for its inside. Nothing means that the client
  // doesn't claim it.
  std::optional<Json> elicitation = {};

  static void fields(auto& f, auto& it) {
    f("fs", it.fs);
    f("terminal", it.terminal);
    f("elicitation", it.elicitation);
  }
};

struct InitializeRequest {
  // A request built without arguments asks for our own version; one that was read holds the
  // version of the peer.
  int protocol_version = kProtocolVersion;
  ClientCapabilities client_capabilities = {};
  std::optional<Implementation> client_info = {};

  static void fields(auto& f, auto& it) {
    f("protocolVersion", it.protocol_version);
    f("clientCapabilities", it.client_capabilities);
    f("clientInfo", it.client_info);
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

// Tells which servers with a URL may be passed in `McpServer`: those of type "http" go with
// `http`, those of type "sse" with `sse`. Servers that are programs have no flag here.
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
  // Test these for presence and not for content: an empty object is a yes, and only a missing one
  // is a no.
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
  // The only member that is demanded. When an agent sends no name, the id is all there is to show.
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
  // What the agent answers may differ from what was asked for. The record takes any number, so
  // comparing it with `kProtocolVersion` is up to the caller.
  int protocol_version = kProtocolVersion;
  AgentCapabilities capabilities = {};
  std::optional<Implementation> agent_info = {};
  std::vector<AuthMethod> auth_methods = {};
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("protocolVersion", it.protocol_version);
    // This member and `auth_methods` are no optionals and have no state of their own for a null.
    // The mark lets a null count as the default: no capabilities, or an empty list.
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
  // The id of a model, not its name. Nothing here checks that it occurs in `available`, so a
  // lookup has to allow for no match.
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

  // It is `group` that decides the form, even if `options` is empty. A choice has a value and no
  // options, as {"value":"v","name":"V"}; a group has options and no value, as
  // {"group":"g","name":"G","options":[...]}. `group` has to be visited first: the conditions are
  // computed when their line runs, so a visitor that fills the members must have set it by then.
  static void fields(auto& f, auto& it) {
    f("group", it.group);
    f("value", it.value, omit_if(it.group.has_value()));
    f("name", it.name, required);
    f("description", it.description);
    f("options", it.options, omit_if(!it.group));
  }
};

enum class ConfigKind { select, boolean };
// The words stand in the order of the enumerators, so that position 1 is both `boolean` and
// "boolean". Change both lists together, or the words shift. The parameter has no name because its
// type alone picks the overload.
constexpr auto words(ConfigKind) { return std::array{"select", "boolean"}; }

struct ConfigOption {
  std::string id;
  std::string name;
  ConfigKind kind = ConfigKind::select;
  Json current = {};  // a text or, for a boolean, true or false
  std::vector<ConfigValue> options = {};
  std::optional<std::string> description = {};
  std::optional<std::string> category = {};  // "mode", "model", "thought_level" or another

  // `type` has to stay ahead of `options`, whose condition looks at `kind`. A select keeps its
  // list even when that is empty, while a boolean has none, its choices being true and false.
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

// A server that the agent may use in a session. One that has a `type` ("http", "sse") is reached
// by its URL, any other one is a program.
struct NamedValue {
  std::string name;
  std::string value;

  bool operator==(const NamedValue&) const = default;
  // As a list of pairs, and not one JSON object, these keep their order and may repeat a name, as
  // HTTP headers do.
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
  // `type` comes first because three later conditions depend on it. Without a type, "args" and
  // "env" belong to the record even if they are empty, and "headers" is left out; with "http" it
  // is the other way round. `command` and `url` have no such condition, so whoever fills the
  // record must set the one that fits the type.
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
  // Optional because one record serves three methods. It can't tell which one it is for, so the
  // caller has to set the id for "session/load" and "session/resume".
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
  // Reading doesn't insist on it, as the record doesn't know which request it answers. After
  // "session/new" the caller must check that it is there; after the other two the id is the one
  // that was sent.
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
  // After a "session/cancel" the running prompt still gets its own answer, with
  // `StopReason::cancelled`.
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
  // Has to agree with `type`: switching a boolean option on takes "type":"boolean" with
  // "value":true, whereas a choice of a select option is sent as its text.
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
  // The options as a list and not just the one that was set, in the form that `OpenResponse` has
  // too.
  std::vector<ConfigOption> config_options;

  static void fields(auto& f, auto& it) { f("configOptions", it.config_options, required); }
};

struct ListSessionsRequest {
  std::optional<std::string> cwd = {};
  // Nothing for the first page. For each further one it is the `next_cursor` of the page before,
  // handed back as it came.
  std::optional<std::string> cursor = {};

  static void fields(auto& f, auto& it) {
    f("cwd", it.cwd);
    f("cursor", it.cursor);
  }
};
struct ListedSession {
  std::string session_id;
  std::string cwd;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("cwd", it.cwd, required);
  }
};
struct ListSessionsResponse {
  std::vector<ListedSession> sessions;
  // Nothing on the last page, which ends the loop over the pages. An empty `sessions` alone
  // doesn't say that.
  std::optional<std::string> next_cursor = {};

  static void fields(auto& f, auto& it) {
    f("sessions", it.sessions, required);
    f("nextCursor", it.next_cursor);
  }
};

// Turns.

// "session/prompt", and "_session/steering" for a turn that runs.
struct PromptRequest {
  // Both methods carry the same members, so only the method name tells whether the text starts a
  // turn or joins the running one.
  std::string session_id;
  std::vector<ContentBlock> prompt;
  std::optional<std::string> message_id = {};
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("messageId", it.message_id);
    f("prompt", it.prompt, required);
    f("_meta", it.meta);
  }
};

enum class StopReason { end_turn, max_tokens, max_turn_requests, refusal, cancelled };
// There is no `unknown_word` for this enum, unlike `ToolKind` and `ToolStatus`, so it names no
// substitute for a reason outside this list.
constexpr auto words(StopReason) {
  return std::array{"end_turn", "max_tokens", "max_turn_requests", "refusal", "cancelled"};
}

struct Usage {
  // Taken as reported and not added up from the other members. The optional counts keep "not told"
  // apart from 0: a `thought` of 0 says that there were none, nothing says that the agent didn't
  // tell.
  std::uint64_t total = 0;
  std::uint64_t input = 0;
  std::uint64_t output = 0;
  std::optional<std::uint64_t> thought = {};
  std::optional<std::uint64_t> cached_read = {};
  std::optional<std::uint64_t> cached_write = {};

  bool operator==(const Usage&) const = default;
  static void fields(auto& f, auto& it) {
    f("totalTokens", it.total);
    f("inputTokens", it.input);
    f("outputTokens", it.output);
    f("thoughtTokens", it.thought);
    f("cachedReadTokens", it.cached_read);
    f("cachedWriteTokens", it.cached_write);
  }
};

// The member of a prompt's answer, in its `_meta`, that names the model which `usage` is about.
inline constexpr std::string_view kUsageModel = "brask.dev/usageModel";

struct PromptResponse {
  StopReason stop_reason = StopReason::end_turn;
  std::optional<Usage> usage = {};
  // May hold `kUsageModel`, as `Usage` itself has no member for the model that its counts belong
  // to.
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("stopReason", it.stop_reason, required);
    f("usage", it.usage);
    f("_meta", it.meta);
  }
};

enum class SteeringOutcome { injected, prompt_required };
// The words are those of the wire and aren't derived from the enumerators: `prompt_required` is
// "promptRequired" here, though other enums use underscores.
constexpr auto words(SteeringOutcome) { return std::array{"injected", "promptRequired"}; }
struct SteeringResponse {
  // The cautious default: unless `injected` is set, the answer says that the text didn't get into
  // the turn and needs a prompt of its own.
  SteeringOutcome outcome = SteeringOutcome::prompt_required;

  static void fields(auto& f, auto& it) { f("outcome", it.outcome, required); }
};

// Tools.

enum class ToolKind { read, edit, remove, move, search, execute, think, fetch, switch_mode, other };
// `remove` stands for "delete", which is a keyword in C++ and can't be an enumerator. The two
// match by position, both being at index 2.
constexpr auto words(ToolKind) {
  return std::array{"read",    "edit",  "delete", "move",        "search",
                    "execute", "think", "fetch",  "switch_mode", "other"};
}
// Newer or unusual agents may name kinds that aren't listed. With this overload such a word has a
// value to fall back on, the same one that `ToolCall` starts with.
constexpr ToolKind unknown_word(ToolKind) { return ToolKind::other; }

enum class ToolStatus { pending, in_progress, completed, failed };
constexpr auto words(ToolStatus) {
  return std::array{"pending", "in_progress", "completed", "failed"};
}
// An end state, so that a call with a word we don't know isn't taken for one that still runs. The
// price is that an unknown word for a running call reads as failed too.
constexpr ToolStatus unknown_word(ToolStatus) { return ToolStatus::failed; }  // as "cancelled"

// Wraps a whole `ContentBlock`, so two tags are nested:
// {"type":"content","content":{"type":"text","text":"hi"}}. Despite the name it can hold an image
// or any other block.
struct ToolText {
  static constexpr std::string_view tag = "content";
  ContentBlock content = TextContent();

  static void fields(auto& f, auto& it) { f("content", it.content, required); }
};
struct ToolDiff {
  static constexpr std::string_view tag = "diff";
  std::string path;
  // An empty text isn't the same as nothing: it stands for a file that existed and was empty. Keep
  // the two apart when showing a diff.
  std::optional<std::string> old_text = {};  // nothing for a new file
  std::string new_text;

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("oldText", it.old_text);
    f("newText", it.new_text, required);
  }
};
// Refers to a terminal by its id alone; the output isn't part of the record and has to be looked
// up there.
struct ToolTerminal {
  static constexpr std::string_view tag = "terminal";
  std::string terminal_id;

  static void fields(auto& f, auto& it) { f("terminalId", it.terminal_id, required); }
};
struct ToolContent : Tagged<"type", ToolText, ToolDiff, ToolTerminal> {
  using Tagged::Tagged;
};

struct ToolLocation {
  std::string path;
  std::optional<std::uint32_t> line = {};

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("line", it.line);
  }
};

// The first report of a call, with a default for all but its id and texts. Later changes come as a
// `ToolCallUpdate` with the same id. Empty lists are left out of the JSON, and a null for them,
// for `kind` or for `status` is accepted.
struct ToolCall {
  static constexpr std::string_view tag = "tool_call";
  std::string id;
  std::string title;
  ToolKind kind = ToolKind::other;
  ToolStatus status = ToolStatus::pending;
  std::vector<ToolContent> content = {};
  std::vector<ToolLocation> locations = {};
  std::optional<Json> raw_input = {};
  std::optional<Json> raw_output = {};

  static void fields(auto& f, auto& it) {
    f("toolCallId", it.id, required);
    f("title", it.title);
    f("kind", it.kind, null_is_default);
    f("status", it.status, null_is_default);
    f("content", it.content, null_is_default, omit_if(it.content.empty()));
    f("locations", it.locations, null_is_default, omit_if(it.locations.empty()));
    f("rawInput", it.raw_input);
    f("rawOutput", it.raw_output);
  }
};

// What has changed of a call. Requests for a permission carry one too.
struct ToolCallUpdate {
  static constexpr std::string_view tag = "tool_call_update";
  // The key to the call that this changes, and the only member that is demanded. The others are
  // optionals, so that nothing means "as before". For `content` and `locations` that differs from
  // an empty list, which says that there are none now. Merge only what is set:
  // {"toolCallId":"7","status":"completed"} must leave the title of call 7 alone.
  std::string id;
  std::optional<std::string> title = {};
  std::optional<ToolKind> kind = {};
  std::optional<ToolStatus> status = {};
  std::optional<std::vector<ToolContent>> content = {};
  std::optional<std::vector<ToolLocation>> locations = {};
  std::optional<Json> raw_input = {};
  std::optional<Json> raw_output = {};
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("toolCallId", it.id, required);
    f("title", it.title);
    f("kind", it.kind);
    f("status", it.status);
    f("content", it.content);
    f("locations", it.locations);
    f("rawInput", it.raw_input);
    f("rawOutput", it.raw_output);
    f("_meta", it.meta);
  }
};

// The kinds of "session/update".

struct UserChunk {
  static constexpr std::string_view tag = "user_message_chunk";
  ContentBlock content = TextContent();
  std::optional<std::string> message_id = {};

  static void fields(auto& f, auto& it) {
    f("content", it.content, required);
    f("messageId", it.message_id);
  }
};
// One piece of an answer, not the whole: the texts of successive chunks are to be joined. There is
// no member for a message id, in contrast to `UserChunk`.
struct MessageChunk {
  static constexpr std::string_view tag = "agent_message_chunk";
  ContentBlock content = TextContent();

  static void fields(auto& f, auto& it) { f("content", it.content, required); }
};
struct ThoughtChunk {
  static constexpr std::string_view tag = "agent_thought_chunk";
  ContentBlock content = TextContent();

  static void fields(auto& f, auto& it) { f("content", it.content, required); }
};

enum class PlanPriority { high, medium, low };
// Neither this enum nor `PlanStatus` has an `unknown_word`, and `PlanEntry` requires both, so its
// defaults serve entries that are built here.
constexpr auto words(PlanPriority) { return std::array{"high", "medium", "low"}; }
enum class PlanStatus { pending, in_progress, completed };
constexpr auto words(PlanStatus) { return std::array{"pending", "in_progress", "completed"}; }

// The application gets it in the same form.
struct PlanEntry {
  std::string content;
  PlanPriority priority = PlanPriority::medium;
  PlanStatus status = PlanStatus::pending;

  static void fields(auto& f, auto& it) {
    f("content", it.content, required);
    f("priority", it.priority, required);
    f("status", it.status, required);
  }
};
// The entries have no ids by which a single one could be changed, so a new plan takes the place of
// the one before.
struct Plan {
  static constexpr std::string_view tag = "plan";
  std::vector<PlanEntry> entries;

  static void fields(auto& f, auto& it) { f("entries", it.entries, required); }
};

struct CommandInput {
  std::string hint;

  static void fields(auto& f, auto& it) { f("hint", it.hint); }
};
struct AvailableCommand {
  std::string name;
  std::string description;
  // Nothing for a command that takes no input. When it is there, its `hint` may still be empty, as
  // it isn't required.
  std::optional<CommandInput> input = {};

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("description", it.description, null_is_default);
    f("input", it.input);
  }
};
struct CommandsUpdate {
  static constexpr std::string_view tag = "available_commands_update";
  std::vector<AvailableCommand> commands;

  static void fields(auto& f, auto& it) { f("availableCommands", it.commands, required); }
};

struct ModeUpdate {
  static constexpr std::string_view tag = "current_mode_update";
  std::string mode;

  static void fields(auto& f, auto& it) { f("currentModeId", it.mode); }
};

struct OptionsUpdate {
  static constexpr std::string_view tag = "config_option_update";
  // Whole options, as in `OpenResponse`, so they can replace what is known of a session without
  // being merged member by member.
  std::vector<ConfigOption> options;

  static void fields(auto& f, auto& it) { f("configOptions", it.options, required); }
};

struct SessionInfoUpdate {
  static constexpr std::string_view tag = "session_info_update";
  std::optional<std::string> title = {};

  static void fields(auto& f, auto& it) { f("title", it.title); }
};

struct Cost {
  double amount = 0;
  std::string currency;

  // Compares the amounts exactly, as doubles: a sum of 0.1 and 0.2 isn't equal to 0.3. That suits
  // finding out whether a report has changed, not comparing computed sums.
  bool operator==(const Cost&) const = default;
  static void fields(auto& f, auto& it) {
    f("amount", it.amount, required);
    f("currency", it.currency, required);
  }
};
struct UsageUpdate {
  static constexpr std::string_view tag = "usage_update";
  std::uint64_t used = 0;
  std::uint64_t size = 0;
  // Optional, since an agent may know its tokens without knowing a price. Nothing isn't the same
  // as a cost of 0.
  std::optional<Cost> cost = {};

  static void fields(auto& f, auto& it) {
    f("used", it.used, required);
    f("size", it.size, required);
    f("cost", it.cost);
  }
};

// The tag sits among the members of the alternative, so an empty plan is
// {"sessionUpdate":"plan","entries":[]}. Tags must differ within this list, which is why the three
// kinds of chunk are separate structs although they look much alike.
struct Update
    : Tagged<"sessionUpdate", UserChunk, MessageChunk, ThoughtChunk, ToolCall, ToolCallUpdate, Plan,
             CommandsUpdate, ModeUpdate, OptionsUpdate, SessionInfoUpdate, UsageUpdate> {
  using Tagged::Tagged;
};

// The parameters of "session/update".
struct SessionUpdate {
  std::string session_id;
  // Starts as a message with an empty text, which is a valid update. Set it before sending, as the
  // record can't tell a forgotten one from that.
  Update update = MessageChunk();

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("update", it.update, required);
  }
};

// The parameters of a "session/update". Nothing for a kind of update that we don't know, as newer
// agents send, nor for one that can't be read: it costs no more than what stood in it.
std::optional<SessionUpdate> read_session_update(const Json& params);

// "session/request_permission"

enum class PermissionKind { allow_once, allow_always, reject_once, reject_always };
constexpr auto words(PermissionKind) {
  return std::array{"allow_once", "allow_always", "reject_once", "reject_always"};
}

struct PermissionOption {
  // What an answer refers to, in `PermissionSelected`. The kind isn't sent back, and several
  // options may share one, so keep the id of the option that was picked.
  std::string id;
  std::string name;
  PermissionKind kind = PermissionKind::reject_once;
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("optionId", it.id, required);
    f("name", it.name, required);
    f("kind", it.kind, required);
    f("_meta", it.meta);
  }
};

struct PermissionRequest {
  std::string session_id;
  // An update and not a `ToolCall`, so only its id is certain. A title or kind that is missing has
  // to come from what was reported of that call before.
  ToolCallUpdate tool_call;
  std::vector<PermissionOption> options;
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("toolCall", it.tool_call, required);
    f("options", it.options, required);
    f("_meta", it.meta);
  }
};

struct PermissionSelected {
  static constexpr std::string_view tag = "selected";
  std::string option_id;

  bool operator==(const PermissionSelected&) const = default;
  static void fields(auto& f, auto& it) { f("optionId", it.option_id, required); }
};
struct PermissionCancelled {
  static constexpr std::string_view tag = "cancelled";

  bool operator==(const PermissionCancelled&) const = default;
  // No members beside the tag, so the whole outcome is {"outcome":"cancelled"}.
  static void fields(auto&, auto&) {}
};
struct PermissionOutcome : Tagged<"outcome", PermissionSelected, PermissionCancelled> {
  using Tagged::Tagged;
};
struct PermissionResponse {
  // Grants nothing unless an option is selected, so an answer given early or without a choice
  // doesn't allow the call. The name occurs twice in the JSON, once for this member and once as
  // the tag: {"outcome":{"outcome":"selected","optionId":"a"}}.
  PermissionOutcome outcome = PermissionCancelled();

  static void fields(auto& f, auto& it) { f("outcome", it.outcome, required); }
};

}  // namespace brask::acp
