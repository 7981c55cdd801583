#include "external_agents/client/permission_rules.h"

#include <algorithm>
#include <array>

#include "base/json/first_member.h"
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

}  // namespace

bool asks_to_read(const acp::ToolCallUpdate& call, const ReadsOnly& reads_only) {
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
  if (const auto command = command_of(call); command && !(reads && command == "view")) {
    return reads_only(*command, directory_of(call));
  }
  if (reads || is({ToolKind::execute})) return reads;
  const std::string title = to_lower(trim(call.title.value_or("")));
  return std::ranges::find(kReading, title) != kReading.end();
}

std::optional<acp::PermissionResponse> decide_permission(AcpClientPermissionMode mode,
                                                         const acp::PermissionRequest& request,
                                                         const ReadsOnly& reads_only) {
  if (mode == AcpClientPermissionMode::ask) return std::nullopt;
  const bool allow =
      mode == AcpClientPermissionMode::allow_once ||
      (mode == AcpClientPermissionMode::read_only && asks_to_read(request.tool_call, reads_only));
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
