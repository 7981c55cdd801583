#include "external_agents/client/permission_rules.h"

#include <algorithm>
#include <array>
#include <filesystem>

#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using acp::PermissionKind;

acp::PermissionResponse select(const acp::PermissionRequest& request,
                               std::initializer_list<PermissionKind> kinds) {
  for (const PermissionKind kind : kinds) {
    const auto found = std::ranges::find(request.options, kind, &acp::PermissionOption::kind);
    if (found != request.options.end()) return {acp::PermissionSelected{found->id}};
  }
  return {acp::PermissionCancelled()};
}

std::string directory_of(const acp::ToolCallUpdate& call) {
  if (!call.raw_input) return "";
  return first_text(*call.raw_input, {"cwd", "Cwd", "workdir", "workingDirectory"}).value_or("");
}

// A command may be given as its words, which are often those of a shell that runs a line.
std::optional<std::string> line_of(const Json& command) {
  const JsonArray* words = command.array();
  if (!words || words->empty()) return trimmed_text(command);
  if (words->size() == 3 && ((*words)[1] == "-c" || (*words)[1] == "-lc")) {
    return trimmed_text((*words)[2]);
  }
  std::string line;
  for (const Json& word : *words) line += shell_quote(word.text().value_or("")) + " ";
  return line;
}

std::optional<std::string> command_of(const acp::ToolCallUpdate& call) {
  for (const char* name : {"command", "cmd", "commandLine", "CommandLine"}) {
    if (!call.raw_input) break;
    if (auto command = line_of((*call.raw_input)[name])) return command;
  }
  for (const acp::ToolContent& item : call.content.value_or(std::vector<acp::ToolContent>())) {
    const auto* block = item.as<acp::ToolText>();
    const auto* text = block ? block->content.as<acp::TextContent>() : nullptr;
    const std::string_view line = text ? trim(text->text) : "";
    if (!line.starts_with("$ ")) continue;
    if (const auto command = trim(line.substr(2)); !command.empty()) return std::string(command);
  }
  return std::nullopt;
}

// Members that name what is read or searched, also by patterns.
constexpr std::string_view kFiles[] = {"path",
                                       "Path",
                                       "paths",
                                       "file",
                                       "files",
                                       "file_path",
                                       "filePath",
                                       "FilePath",
                                       "file_paths",
                                       "absolute_path",
                                       "AbsolutePath",
                                       "filename",
                                       "target_file",
                                       "targetFile",
                                       "TargetFile",
                                       "directory",
                                       "dir",
                                       "dir_path",
                                       "DirectoryPath",
                                       "target_directory",
                                       "targetDirectory",
                                       "SearchPath",
                                       "SearchDirectory",
                                       "include",
                                       "Includes",
                                       "glob",
                                       "glob_pattern",
                                       "globPattern",
                                       "file_pattern",
                                       "filePattern"};
// Texts that only say how, or what for.
constexpr std::string_view kWords[] = {
    "pattern",        "Pattern",          "query",       "Query",      "regex",
    "search_pattern", "searchPattern",    "output_mode", "type",       "description",
    "explanation",    "prompt",           "title",       "cwd",        "Cwd",
    "workdir",        "workingDirectory", "name",        "tool",       "toolName",
    "tool_name",      "ToolName",         "ServerName",  "serverName", "sessionId",
    "jobId",          "workerId",         "itemId",      "id"};
constexpr std::string_view kSearched[] = {"pattern", "Pattern",        "query",        "Query",
                                          "regex",   "search_pattern", "searchPattern"};

}  // namespace

AskedCall asked_call(const acp::ToolCallUpdate& call) {
  AskedCall asked{.command = command_of(call), .directory = directory_of(call)};
  const auto add = [&](std::string_view file) {
    asked.is_known &= file.find("://") == file.npos;
    asked.files.push_back(std::filesystem::path(asked.directory) / file);
  };
  for (const auto& location : call.locations.value_or(std::vector<acp::ToolLocation>())) {
    add(location.path);
  }
  for (const auto& item : call.content.value_or(std::vector<acp::ToolContent>())) {
    if (const auto* diff = item.as<acp::ToolDiff>()) add(diff->path);
  }
  const Json input = call.raw_input.value_or(Json());
  const JsonObject* const members = input.object();
  asked.is_known &= members || input.is_null();
  for (const auto& [name, value] : members ? *members : JsonObject()) {
    const auto is_in = [&](const auto& names) {
      return std::ranges::find(names, std::string_view(name)) != std::end(names);
    };
    const auto text = value.text();
    if (is_in(kFiles)) {
      const auto listed = texts_in(value);
      std::ranges::for_each(listed, add);
      if (text) add(*text);
      asked.is_known &= text || (value.array() && listed.size() == value.array()->size());
    } else if (std::string_view(name) == "url") {
      asked.is_known &= text && (text->starts_with("https://") || text->starts_with("http://"));
    } else {
      asked.searches |= is_in(kSearched);
      asked.is_known &= text ? is_in(kWords) : !value.array() && !value.object();
    }
  }
  if (asked.searches && asked.files.empty()) add(".");
  return asked;
}

bool asks_to_read(const acp::ToolCallUpdate& call, const MayRead& may) {
  constexpr std::array<std::string_view, 18> kReading{"list_dir",
                                                      "job_list",
                                                      "read_file",
                                                      "view_file",
                                                      "item_list",
                                                      "item_show",
                                                      "read_files",
                                                      "job_status",
                                                      "grep_search",
                                                      "worker_list",
                                                      "worker_read",
                                                      "find_by_name",
                                                      "memory_search",
                                                      "super_agent_patrol",
                                                      "super_agent_handoff",
                                                      "super_agent_overview",
                                                      "super_agent_chief_search",
                                                      "super_agent_list_sessions"};
  using acp::ToolKind;
  const auto is = [&](std::initializer_list<ToolKind> kinds) {
    return call.kind && std::ranges::find(kinds, *call.kind) != kinds.end();
  };
  if (is({ToolKind::edit, ToolKind::remove, ToolKind::move})) return false;
  // What an agent calls a search may be any command. Editors of some have one to "view" a file.
  const bool reads = is({ToolKind::read, ToolKind::search, ToolKind::think, ToolKind::fetch});
  acp::ToolCallUpdate shown = call;
  if (reads && call.raw_input && (*call.raw_input)["command"] == "view") {
    shown.raw_input->object()->erase("command");
  }
  const AskedCall asked = asked_call(shown);
  if (asked.command) return may.run && may.run(*asked.command, asked.directory);
  const std::string title = to_lower(trim(call.title.value_or("")));
  const bool is_reading_tool =
      !is({ToolKind::execute}) && std::ranges::find(kReading, title) != kReading.end();
  return (reads || is_reading_tool) && asked.is_known &&
         std::ranges::all_of(asked.files, [&](const std::string& file) {
           return may.look_at && may.look_at(file, asked.searches);
         });
}

std::optional<acp::PermissionResponse> decide_permission(AcpClientPermissionMode mode,
                                                         const acp::PermissionRequest& request,
                                                         const MayRead& may) {
  if (mode == AcpClientPermissionMode::ask) return std::nullopt;
  const bool allow =
      mode == AcpClientPermissionMode::allow_once ||
      (mode == AcpClientPermissionMode::read_only && asks_to_read(request.tool_call, may));
  if (allow) return select(request, {PermissionKind::allow_once});
  return select(request, {PermissionKind::reject_once, PermissionKind::reject_always});
}

acp::PermissionResponse answer_of_user(const std::vector<acp::PermissionOption>& options,
                                       bool approve, const std::optional<std::string>& option_id) {
  if (option_id) return {acp::PermissionSelected{*option_id}};
  for (const acp::PermissionOption& option : options) {
    const bool allows =
        option.kind == PermissionKind::allow_once || option.kind == PermissionKind::allow_always;
    if (allows == approve) return {acp::PermissionSelected{option.id}};
  }
  return {acp::PermissionSelected{approve ? "allow_once" : "reject_once"}};
}

}  // namespace brask
