/*
 * Boils a finished tool call down to a digest and a few flags, so that calls can be compared
 * without keeping their outputs. Text and structured details are first freed of run times and
 * archive paths, then hashed together with the tool, its arguments, its images and whether it
 * failed. The intents of the call, not its output, decide whether the workspace may have changed.
 */
#include "agent/turn/batch_observation.h"

#include <re2/re2.h>

#include <algorithm>

#include "agent/permission/shown_files.h"
#include "agent/tool_effects.h"
#include "agent/turn/tool_output.h"

namespace brask {

namespace {

// Without what differs each time.
std::string lasting_text(const ToolOutput& output) {
  static const RE2 kLineEndsBehind(R"([\r\n]+\z)");
  static const RE2 kLineEnd(R"(\r\n)");
  static const RE2 kExitLine(R"((?m)^\[exit (-?\d+), \d+(?:\.\d+)?s\]\z)");
  static const RE2 kElapsed(R"("elapsed_ms"\s*:\s*\d+)");
  std::string text = output.text;
  // Has to come before kExitLine is applied, which matches at the very end of the text and nowhere
  // else. So "ok\r\n[exit 0, 1.2s]\n" becomes "ok\n[exit 0]", while an exit line further up keeps
  // its time.
  RE2::Replace(&text, kLineEndsBehind, "");
  RE2::GlobalReplace(&text, kLineEnd, "\n");
  // An empty path would match between all characters.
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
    // Goes by type as well as by name: a text called "timestamp_ms" stays and counts.
    if (std::as_const(details)[name].number()) members->erase(name);
  }
  // A copy of the text would bring back the time and the path that lasting_text has taken out. An
  // "output" that differs from the text stays.
  if (std::as_const(details)["output"] == output.text) members->erase("output");
  if (output.full_output_path && std::as_const(details)["output_path"] == *output.full_output_path)
    members->erase("output_path");
  return details;
}

// Whether a job, a worker or a service is still at work. In a file such words mean nothing.
bool tells_of_work(const std::string& tool, const ToolOutput& output) {
  static const RE2 kAtWork(
      R"re((?i)"(?:status|state)"\s*:\s*"(?:running|working|waiting|starting|queued|pending|in_?progress)")re");
  return !reads_workspace(effect_of(tool)) && RE2::PartialMatch(output.text, kAtWork);
}

}  // namespace

// One such intent is enough, and without intents the answer is no. A shell command counts unless
// only_reads vouches for it.
bool may_change_workspace(const std::vector<PermissionIntent>& intents) {
  return std::ranges::any_of(intents, [](const PermissionIntent& intent) {
    if (const auto* shell = intent.as<ExecShellIntent>()) {
      return !only_reads(shell->command, shell->powershell);
    }
    // Only agents that may write are a reason to ask.
    return intent.as<WritePathIntent>() || intent.as<DeletePathIntent>() ||
           intent.as<SubagentIntent>();
  });
}

BatchObservation observe_call(const std::string& tool, Json arguments,
                              const std::vector<PermissionIntent>& intents,
                              const ToolOutput& output) {
  const auto runs_shell = [](const auto& intent) { return intent.template as<ExecShellIntent>(); };
  // Models word the description of a command anew each time.
  if (arguments.object() && std::ranges::any_of(intents, runs_shell)) {
    arguments.object()->erase("description");
  }
  const bool failed = is_failure(output);
  // As one JSON array the parts can't run into each other. The results of std::hash need to agree
  // only within one run of the program, so a digest is not for keeping in files.
  const std::string all =
      write_json(JsonArray{tool, std::move(arguments), failed, lasting_text(output),
                           lasting_details(output), output.images});
  // reached_tool keeps its default here, as nothing that is passed in tells of it.
  return {.tool = tool,
          .digest = std::hash<std::string>()(all),
          .failed = failed,
          .changed_workspace = !output.is_error && may_change_workspace(intents),
          .is_waiting = tells_of_work(tool, output)};
}

}  // namespace brask
