// The words of the Agent Client Protocol about the tools that an agent uses, and its requests to
// use them.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "external_agents/client/acp_content.h"

namespace brask::acp {

enum class ToolKind { read, edit, remove, move, search, execute, think, fetch, switch_mode, other };
constexpr auto words(ToolKind) {
  return std::array{"read",    "edit",  "delete", "move",        "search",
                    "execute", "think", "fetch",  "switch_mode", "other"};
}
constexpr ToolKind unknown_word(ToolKind) { return ToolKind::other; }

enum class ToolStatus { pending, in_progress, completed, failed };
constexpr auto words(ToolStatus) {
  return std::array{"pending", "in_progress", "completed", "failed"};
}
constexpr ToolStatus unknown_word(ToolStatus) { return ToolStatus::failed; }  // as "cancelled"

struct ToolText {
  static constexpr std::string_view tag = "content";
  ContentBlock content = TextContent();

  static void fields(auto& f, auto& it) { f("content", it.content, required); }
};
struct ToolDiff {
  static constexpr std::string_view tag = "diff";
  std::string path;
  std::optional<std::string> old_text = {};  // nothing for a new file
  std::string new_text;                      // some say null for a removed one

  static void fields(auto& f, auto& it) {
    f("path", it.path, required);
    f("oldText", it.old_text);
    f("newText", it.new_text, null_is_default);
  }
};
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

// "session/request_permission"

enum class PermissionKind { allow_once, allow_always, reject_once, reject_always };
constexpr auto words(PermissionKind) {
  return std::array{"allow_once", "allow_always", "reject_once", "reject_always"};
}

struct PermissionOption {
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
  ToolCallUpdate tool_call;
  std::vector<PermissionOption> options;
  std::optional<Json> meta = {};
  // Gives what the agent has told of the call by now, besides the request; nobody else is told.
  std::function<ToolCallUpdate()> told = nullptr;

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
  static void fields(auto&, auto&) {}
};
struct PermissionOutcome : Tagged<"outcome", PermissionSelected, PermissionCancelled> {
  using Tagged::Tagged;
};
struct PermissionResponse {
  PermissionOutcome outcome = PermissionCancelled();

  static void fields(auto& f, auto& it) { f("outcome", it.outcome, required); }
};

}  // namespace brask::acp
