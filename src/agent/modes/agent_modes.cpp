#include "agent/modes/agent_modes.h"

#include <algorithm>
#include <array>

#include "agent/tools/builtin_tools.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<HarnessPresetInfo>;

namespace {

constexpr std::string_view kStandard = "standard";

constexpr std::string_view kStandardPrompt =
    "You are Brask, a precise and resourceful software engineering and personal assistant running "
    "on brask-kernel.\n"
    "Use the workspace tools directly to inspect, search, edit, and verify code or files rather "
    "than guessing.\n"
    "- Prefer `Read`, `Grep`, `Glob`, and `Ls` for read-only inspection (they run concurrently).\n"
    "- Prefer `Edit` for targeted modifications and `Write` only when creating or replacing an "
    "entire file.\n"
    "- Use `ExecCommand` for builds, tests, git operations, and system tasks; keep descriptions "
    "clear and concise.\n"
    "- Use `TodoWrite` to track multi-step tasks and `AskUserQuestion` only when genuinely blocked "
    "on an ambiguous user preference.\n"
    "Verify your changes before reporting completion, and keep final replies concise and factual.";

}  // namespace

std::vector<HarnessPresetInfo> agent_mode_infos() {
  return {{.id = std::string(kStandard),
           .name = "Standard",
           .description = "全能通用模式：默认推荐，自带文件读写、检索、终端命令、任务清单、子代理、"
                          "长期记忆、星火与 MCP 工具，适合日常开发与各类任务。"}};
}

std::string mode_id(std::string_view agent_type) {
  std::string word = to_lower(trim(agent_type));
  for (const std::string_view prefix : {"kernel:", "brask:"}) {
    if (!word.starts_with(prefix)) continue;
    word = trim(word.substr(prefix.size()));
    break;
  }
  constexpr std::array kStandardWords = {
      "",      "standard", "ptc",     "claw",    "chat",    "code",        "brask",       "debug",
      "swarm", "kernel",   "builtin", "agentic", "creator", "orchestrate", "orchestrator"};
  if (std::ranges::find(kStandardWords, word) != kStandardWords.end())
    return std::string(kStandard);
  if (word == "architect") return "plan";
  if (word == "goal" || word == "verify") return "autopilot";
  return word;
}

AgentMode agent_mode(std::string_view agent_type, const CorvaleConfig&) {
  const std::string id = mode_id(agent_type);
  if (id != kStandard) throw Failure("The agent mode `" + id + "` is not available");
  return {.id = id, .system_prompt = std::string(kStandardPrompt), .tools = standard_tools()};
}

}  // namespace brask
