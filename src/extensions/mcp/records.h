// What the application is shown of MCP servers, and of what they offer.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct McpToolInfo {
  std::string name;
  std::optional<std::string> description = {};
  Json input_schema;
  std::optional<std::string> server_id = {};
  std::optional<std::string> ui_resource_uri = {};
  bool only_reads = false;  // as the server says; nobody is shown this

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("description", it.description);
    f("inputSchema", it.input_schema);
    f("serverId", it.server_id);
    f("uiResourceUri", it.ui_resource_uri);
  }
};

struct McpResourceInfo {
  std::string uri;
  std::string name;
  std::optional<std::string> title = {};
  std::optional<std::string> description = {};
  std::optional<std::string> mime_type = {};
  std::optional<std::uint64_t> size = {};
  std::optional<std::string> text = {};
  std::optional<std::string> blob = {};

  static void fields(auto& f, auto& it) {
    f("uri", it.uri, required);
    f("name", it.name, required);
    f("title", it.title);
    f("description", it.description);
    f("mimeType", it.mime_type);
    f("size", it.size);
    f("text", it.text);
    f("blob", it.blob);
  }
};

struct McpPromptInfo {
  std::string name;
  std::optional<std::string> title = {};
  std::optional<std::string> description = {};
  std::optional<std::vector<Json>> arguments = {};
  std::optional<std::string> template_text = {};

  static void fields(auto& f, auto& it) {
    f("name", it.name, required);
    f("title", it.title);
    f("description", it.description);
    f("arguments", it.arguments);
    f("template", it.template_text);
  }
};

// These read what a server lists, or what is kept of such lists in its entry. Items that can't be
// used are passed over.
std::vector<McpToolInfo> read_mcp_tools(const Json& items, const std::string& server_id);
std::vector<McpResourceInfo> read_mcp_resources(const Json& items);
std::vector<McpPromptInfo> read_mcp_prompts(const Json& items);

enum class McpStatus { uninitialized, starting, connected, failed, stopped };
constexpr auto words(McpStatus) {
  return std::array{"Uninitialized", "Starting", "Connected", "Failed", "Stopped"};
}

}  // namespace brask
