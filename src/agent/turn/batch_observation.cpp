#include "agent/turn/batch_observation.h"

#include <re2/re2.h>

#include <algorithm>

#include "agent/turn/tool_output.h"
#include "agent/workspace/command_safety.h"

namespace brask {

namespace {

bool may_change_workspace(const PermissionIntent& intent) {
  if (const auto* shell = intent.as<ExecShellIntent>()) {
    return classify_command_safety(shell->command) != CommandSafety::read_only;
  }
  return intent.as<WritePathIntent>() || intent.as<DeletePathIntent>();
}

// Without what differs each time.
std::string lasting_text(const ToolOutput& output) {
  static const RE2 kLineEndsBehind(R"([\r\n]+\z)");
  static const RE2 kLineEnd(R"(\r\n)");
  static const RE2 kExitLine(R"((?m)^\[exit (-?\d+), \d+(?:\.\d+)?s\]\z)");
  static const RE2 kElapsed(R"("elapsed_ms"\s*:\s*\d+)");
  std::string text = output.text;
  RE2::Replace(&text, kLineEndsBehind, "");
  RE2::GlobalReplace(&text, kLineEnd, "\n");
  if (output.full_output_path && !output.full_output_path->empty()) {
    RE2::GlobalReplace(&text, RE2::QuoteMeta(*output.full_output_path), "<output archive>");
  }
  RE2::Replace(&text, kExitLine, R"([exit \1])");
  RE2::GlobalReplace(&text, kElapsed, R"("elapsed_ms":0)");
  return text;
}

Json lasting_details(const ToolOutput& output) {
  Json details = output.structured;
  JsonObject* members = details.object();
  if (!members) return details;
  for (const char* name :
       {"duration_s", "duration_ms", "wall_time_seconds", "elapsed_ms", "timestamp_ms"}) {
    if (std::as_const(details)[name].number()) members->erase(name);
  }
  if (std::as_const(details)["output"] == output.text) members->erase("output");
  if (output.full_output_path && std::as_const(details)["output_path"] == *output.full_output_path)
    members->erase("output_path");
  return details;
}

}  // namespace

BatchObservation observe_call(const ExtractedToolCall& call, const ToolOutput& output,
                              const ToolSet& tools, const CorvaleConfig& config) {
  Json input = call.arguments;
  std::vector<PermissionIntent> intents;
  if (!call.refusal) {
    input = parse_json(call.arguments);
    if (const KernelTool* tool = tools.find(call.name)) {
      intents = tool->permission_intents(input, config);
    }
  }
  const auto runs_shell = [](const auto& intent) { return intent.template as<ExecShellIntent>(); };
  // Models word the description of a command anew each time.
  if (std::ranges::any_of(intents, runs_shell)) input.object()->erase("description");
  const bool failed = is_failure(output);
  const std::string all =
      write_json(JsonArray{call.name, std::move(input), failed, lasting_text(output),
                           lasting_details(output), output.images});
  return {
      .tool = call.name,
      .digest = std::hash<std::string>()(all),
      .failed = failed,
      .changed_workspace = !output.is_error && std::ranges::any_of(intents, may_change_workspace)};
}

}  // namespace brask
