// The words of the Agent Client Protocol about turns: the prompt, its answer, and what the agent
// tells in between.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/acp_sessions.h"
#include "external_agents/client/acp_tools.h"

namespace brask::acp {

// "session/prompt", and "_session/steering" for a turn that runs.
struct PromptRequest {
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
constexpr auto words(StopReason) {
  return std::array{"end_turn", "max_tokens", "max_turn_requests", "refusal", "cancelled"};
}

struct Usage {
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
  std::optional<Json> meta = {};

  static void fields(auto& f, auto& it) {
    f("stopReason", it.stop_reason, required);
    f("usage", it.usage);
    f("_meta", it.meta);
  }
};

// What the agent has answered a prompt with. Its count of tokens is passed over when it can't be
// read: the turn is over all the same. Throws JsonError.
PromptResponse read_prompt_response(const Json& answer);

// The kinds of "session/update" that say anything to us.

struct UserChunk {
  static constexpr std::string_view tag = "user_message_chunk";
  ContentBlock content = TextContent();
  std::optional<std::string> message_id = {};

  static void fields(auto& f, auto& it) {
    f("content", it.content, required);
    f("messageId", it.message_id);
  }
};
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
struct Plan {
  static constexpr std::string_view tag = "plan";
  std::vector<PlanEntry> entries;

  static void fields(auto& f, auto& it) { f("entries", it.entries, required); }
};

struct CommandsUpdate {
  static constexpr std::string_view tag = "available_commands_update";
  std::vector<AvailableCommand> commands;

  static void fields(auto& f, auto& it) { f("availableCommands", it.commands, required); }
};

struct OptionsUpdate {
  static constexpr std::string_view tag = "config_option_update";
  std::vector<ConfigOption> options;

  static void fields(auto& f, auto& it) { f("configOptions", it.options, required); }
};

// For agents whose models are no option.
struct ModelUpdate {
  static constexpr std::string_view tag = "current_model_update";
  std::string model;

  static void fields(auto& f, auto& it) { f("currentModelId", it.model, required); }
};

struct UsageUpdate {
  static constexpr std::string_view tag = "usage_update";
  std::uint64_t used = 0;
  std::uint64_t size = 0;
  std::optional<Cost> cost = {};

  static void fields(auto& f, auto& it) {
    f("used", it.used, required);
    f("size", it.size, required);
    f("cost", it.cost);
  }
};

struct Update
    : Tagged<"sessionUpdate", UserChunk, MessageChunk, ThoughtChunk, ToolCall, ToolCallUpdate, Plan,
             CommandsUpdate, OptionsUpdate, ModelUpdate, UsageUpdate> {
  using Tagged::Tagged;
};

// The parameters of "session/update".
struct SessionUpdate {
  std::string session_id;
  Update update = MessageChunk();

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required);
    f("update", it.update, required);
  }
};

// The parameters of a "session/update". Nothing for a kind of update that we don't know, as newer
// agents send, nor for one that can't be read: it costs no more than what stood in it.
std::optional<SessionUpdate> read_session_update(const Json& params);

}  // namespace brask::acp
