#include "extensions/mcp/mcp_tool.h"

#include <re2/re2.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "agent/modes/agent_modes.h"
#include "agent/modes/read_only_guard.h"
#include "agent/permission/shown_files.h"
#include "agent/tool_effects.h"
#include "agent/working_time.h"
#include "agent/workspace/written_path.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/percent_decoded.h"
#include "base/text/sanitize_identifier.h"
#include "extensions/mcp/server_hub.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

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

void add_texts(const Json& value, std::vector<std::string>& texts) {
  if (const auto text = value.text()) texts.emplace_back(*text);
  if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) add_texts(item, texts);
  }
  if (const JsonObject* members = value.object()) {
    for (const auto& [name, member] : *members) add_texts(member, texts);
  }
}

// The file that a text may name. Empty for what is no path.
std::string file_named(std::string_view text) {
  constexpr std::size_t kLongestPath = 4096;
  if (text.empty() || text.size() > kLongestPath || has_control_character(text)) return "";
  // "file:/a", "file:///a" and "FILE://localhost/a#b" are all the same.
  std::string path;
  static const RE2 kUrl(R"((?i)file:(?://(?:localhost)?)?([^?#]*).*)");
  return RE2::FullMatch(text, kUrl, &path) ? percent_decoded(path) : std::string(text);
}

// The files that the texts of a call may name: each text as a whole; what a longer one means as a
// line for a shell, as in "cat FILE"; and the same from folders that others name.
std::set<std::string> files_named(const std::vector<std::string>& texts,
                                  const std::filesystem::path& root) {
  std::set<std::string> files, names;
  std::set<std::filesystem::path> folders = {root};
  std::error_code error;
  for (const std::string& text : texts) {
    if (std::string file = file_named(text); !file.empty()) {
      const auto folder = std::filesystem::canonical(written_path(root, file), error);
      if (!error && std::filesystem::is_directory(folder, error)) folders.insert(folder);
      names.insert(std::move(file));
    }
  }
  files = names;
  for (const std::filesystem::path& folder : folders) {
    for (const std::string& name : names) {
      const auto file = written_path(folder, name);
      if (std::filesystem::is_regular_file(file, error)) files.insert(file);
    }
    for (const std::string& text : texts) {
      const bool has_url = text.find("file:") != text.npos;
      for_each_file_meant(has_url ? percent_decoded(text) : text, folder,
                          [&](const auto& file) { files.insert(file); });
    }
  }
  return files;
}

class McpToolsExtension final : public KernelExtension {
 public:
  explicit McpToolsExtension(const McpHub& hub) : hub_(hub) {}

  std::string_view id() const override { return "brask-mcp-tools"; }

  void before_turn(BeforeTurnCtx& turn) override {
    only_reads_ = turn.only_reads;
    asks_ = only_reads_ || has_only_reading_tools(turn.mode_id);
    const auto tools = hub_.tools();
    if (tools == offered_ && turn.mode_id == mode_id_) return;
    offered_ = tools;
    mode_id_ = turn.mode_id;
    turn.tools.emplace(tools->begin(), tools->end());
    // In that mode the application's own memory is not to be mixed up with that of servers.
    if (mode_id_ != "research" && !only_reads_) return;
    std::erase_if(*turn.tools, [](const ToolSet::Tool& tool) {
      const std::string name = tool->name();
      return canonical_tool(name) != name;
    });
  }

  // What a server does is its own affair, so a mode can promise only what the server does.
  ToolCallDecision before_tool_call(std::string_view tool, std::string_view, const Json&) override {
    if (!asks_ || !offered_) return {};
    const auto found =
        std::ranges::find(*offered_, tool, [](const auto& it) { return it->name(); });
    return {.needs_user = found != offered_->end() && !(*found)->only_reads()};
  }

 private:
  const McpHub& hub_;
  McpHub::Tools offered_;
  std::string mode_id_;
  bool only_reads_ = false;
  bool asks_ = false;  // before a server does what may be more than reading
};

}  // namespace

std::vector<std::string> mcp_tool_names(const Json& document, const std::string& server_id,
                                        const std::vector<McpToolInfo>& tools) {
  const std::string server = plain_name(server_id, "-");
  // Nobody could tell where the server's part of such a name ends.
  bool is_unclear =
      loses_letters(server_id) || server.find("__") != server.npos || server.ends_with('_');
  for (const auto& [id, entry] : mcp_servers_of(document)) {
    is_unclear |= id != server_id && plain_name(id, "-") == server;
  }
  std::vector<std::string> names;
  for (const McpToolInfo& tool : tools) names.push_back(plain_name(tool.name, "-"));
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

KernelTool::Intents McpTool::permission_intents(const Json&, const EngineSettings&) const {
  return {CustomIntent{"mcp_call", server_id_ + "/" + tool_}};
}

// Asks the user before a call goes to the server that names a file which a rule keeps from agents.
// Only he knows whether the server would show what is in the file, or is merely told of its name.
void McpTool::ask_for_kept_files(const Json& arguments, const ToolCtx& context) const {
  // Servers run on this machine, or are no place for files.
  if (!context.permissions || context.workspace.is_remote()) return;
  const auto is_kept = context.permissions->kept_files("Read", ".", context.agent);
  if (!is_kept) return;
  std::vector<std::string> texts;
  add_texts(arguments, texts);
  const std::filesystem::path root = context.workspace.root().text;
  std::set<std::filesystem::path> asked;
  for (const std::string& file : files_named(texts, root)) {
    std::error_code error;
    if (!is_kept(file) ||
        !asked.insert(std::filesystem::weakly_canonical(written_path(root, file), error)).second) {
      continue;
    }
    const WaitingForUser waiting;
    const auto decision = context.permissions->authorize(
        {.call_id = context.call_id,
         .tool_name = name_,
         .description = fill_in("Have {} read {}, which is kept from agents", server_name_, file),
         .intents = {CustomIntent{"mcp_names_kept_file", file}},
         .policy = context.config.permission_policy,
         .agent = context.agent,
         .needs_user = true});
    if (!decision.approved()) {
      throw ToolError(ToolError::Kind::permission_denied, file + ": " + *decision.denied);
    }
  }
}

ToolOutput McpTool::execute(const Json& arguments, const ToolCtx& context) const {
  ask_for_kept_files(arguments, context);
  Json result;
  try {
    const Json given = arguments.is_null() ? Json(JsonObject()) : arguments;
    result =
        hub_.client(server_id_)
            ->call("tools/call", Json{{"name", tool_}, {"arguments", given}}, context.session_id);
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
