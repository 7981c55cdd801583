#include "extensions/mcp/mcp_tool.h"

#include <re2/re2.h>

#include <algorithm>
#include <map>

#include "agent/modes/read_only_guard.h"
#include "agent/tool_effects.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "extensions/mcp/server_hub.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

std::string plain_name(std::string_view text) {
  std::string plain;
  for (const char32_t c : characters_of(text)) {
    const bool is_plain =
        (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-';
    plain += is_plain ? static_cast<char>(c) : '_';
  }
  return plain;
}

// Whether plain_name() leaves nothing of letters or digits, and not only of marks.
bool loses_letters(std::string_view text) {
  std::string others(text);
  std::erase_if(others, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  return RE2::PartialMatch(others, R"([\pL\pM\pN])");
}

std::string mime_type(const Json& item, const char* usual) {
  return std::string(first_member(item, {"mimeType", "mime_type"}).text().value_or(usual));
}

// Adds what the model gets of one item of the content.
void add_item(const Json& item, ToolOutput& output, std::vector<std::string>& lines) {
  const auto type = item["type"].text();
  const auto add = [&](std::string_view text, const char* form = "{}") {
    lines.push_back(fill_in(form, text));
  };
  if (type == "text") {
    if (const auto text = item["text"].text(); text && !text->empty()) add(*text);
  } else if (type == "image") {
    const std::string mime = mime_type(item, "image/*");
    add(mime, "[Image: {}]");
    const auto data = item["data"].text();
    if (!data) return;
    output.images.push_back(
        {{"type", "input_image"}, {"image_url", fill_in("data:{};base64,{}", mime, *data)}});
  } else if (type == "audio") {
    add(mime_type(item, "audio/*"), "[Audio: {}]");
  } else if (type == "resource") {
    const Json& resource = item["resource"];
    if (const auto text = resource["text"].text()) {
      add(*text);
    } else if (const auto uri = resource["uri"].text()) {
      add(*uri, "[Resource: {}]");
    }
  } else if (type == "resource_link") {
    if (const auto uri = item["uri"].text()) add(*uri, "[Resource Link: {}]");
  } else {
    add(write_json(item));
  }
}

class McpToolsExtension final : public KernelExtension {
 public:
  explicit McpToolsExtension(const McpHub& hub) : hub_(hub) {}

  std::string_view id() const override { return "brask-mcp-tools"; }

  void before_turn(BeforeTurnCtx& turn) override {
    only_reads_ = turn.only_reads;
    const auto tools = hub_.tools();
    if (tools == offered_ && turn.mode_id == mode_id_) return;
    offered_ = tools;
    mode_id_ = turn.mode_id;
    turn.tools.emplace(tools->begin(), tools->end());
    // There the application's own memory is not to be mixed up with that of servers.
    if (mode_id_ != "research" && !only_reads_) return;
    std::erase_if(*turn.tools, [](const ToolSet::Tool& tool) {
      const std::string name = tool->name();
      return canonical_tool(name) != name;
    });
  }

  // What a server does is its own affair, so a mode can promise only what the server does.
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    if (!only_reads_ || !offered_) return {};
    const auto found =
        std::ranges::find(*offered_, tool, [](const auto& it) { return it->name(); });
    return {.needs_user = found != offered_->end() && !(*found)->only_reads()};
  }

 private:
  const McpHub& hub_;
  McpHub::Tools offered_;
  std::string mode_id_;
  bool only_reads_ = false;
};

}  // namespace

std::vector<std::string> mcp_tool_names(const Json& document, const std::string& server_id,
                                        const std::vector<McpToolInfo>& tools) {
  const std::string server = plain_name(server_id);
  // Nobody could tell where the server's part of such a name ends.
  bool is_unclear =
      loses_letters(server_id) || server.find("__") != server.npos || server.ends_with('_');
  for (const auto& [id, entry] : mcp_servers_of(document)) {
    is_unclear |= id != server_id && plain_name(id) == server;
  }
  std::vector<std::string> names;
  for (const McpToolInfo& tool : tools) names.push_back(plain_name(tool.name));
  std::map<std::string, int> alike;
  for (const std::string& name : names) ++alike[name];
  for (std::size_t at = 0; at < names.size(); ++at) {
    const std::string& tool = tools[at].name;
    const bool is_clear = !is_unclear && alike[names[at]] == 1 && !loses_letters(tool);
    names[at] = "mcp__" + server + "__" + names[at];
    if (!is_clear) names[at] = with_hash(names[at], server_id, tool);
  }
  return names;
}

McpTool::McpTool(const McpHub& hub, std::string server_id, std::string server_name,
                 const McpToolInfo& tool, std::string name)
    : hub_(hub),
      server_id_(std::move(server_id)),
      server_name_(std::move(server_name)),
      tool_(tool.name),
      name_(std::move(name)),
      description_(tool.description.value_or("")),
      input_schema_(tool.input_schema),
      only_reads_(tool.only_reads) {
  if (!input_schema_.object()) input_schema_ = {{"type", "object"}, {"properties", JsonObject()}};
}

Json McpTool::chat_entry() const {
  return {{"name", name_},
          {"serverId", server_id_},
          {"serverName", server_name_},
          {"toolName", tool_},
          {"description", description_}};
}

std::string McpTool::description() const {
  return fill_in("[MCP {}] {}", server_name_, is_blank(description_) ? tool_ : description_);
}

std::vector<PermissionIntent> McpTool::permission_intents(const Json&,
                                                          const EngineSettings&) const {
  return {CustomIntent{"mcp_call", server_id_ + "/" + tool_}};
}

ToolOutput McpTool::execute(const Json& arguments, const ToolCtx&) const {
  Json result;
  try {
    const Json given = arguments.is_null() ? Json(JsonObject()) : arguments;
    result =
        hub_.client(server_id_)->call("tools/call", Json{{"name", tool_}, {"arguments", given}});
  } catch (const Failure& failure) {
    throw ToolError(ToolError::Kind::failed, failure.what());
  }
  return mcp_tool_output(result);
}

ToolOutput mcp_tool_output(const Json& result) {
  ToolOutput output{.structured = result};
  output.is_error = first_member(result, {"isError", "is_error"}).boolean().value_or(false);
  std::vector<std::string> lines;
  for (const Json& item : elements(result["content"])) add_item(item, output, lines);
  output.text = joined(lines, "\n");
  if (lines.empty()) {
    const Json* structured = result.find("structuredContent");
    output.text = result.text() ? std::string(*result.text())
                                : write_json_pretty(structured ? *structured : result);
  }
  return output;
}

std::shared_ptr<KernelExtension> mcp_tools(const McpHub& hub) {
  return std::make_shared<McpToolsExtension>(hub);
}

}  // namespace brask
