#include "agent/modes/agent_modes.h"

#include <algorithm>
#include <array>

#include "agent/modes/autopilot_goal.h"
#include "agent/modes/custom_modes.h"
#include "agent/modes/plan_session.h"
#include "agent/modes/read_only_guard.h"
#include "agent/modes/review_tools.h"
#include "agent/modes/verify_loop.h"
#include "agent/subagents/custom_agent.h"
#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "settings/storage_roots.h"

namespace brask {

template struct RecordCode<HarnessPresetInfo>;

namespace {

constexpr std::string_view kStandard = "standard";

using Tools = std::vector<ToolSet::Tool>;
using Extensions = ExtensionRuntime::Extensions;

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
    "- Specialized capabilities (WebSearch, WebFetch, ReadPdf, InspectImage) are registered as "
    "deferred tools: inspect them with `GetToolSpec` and invoke via `CallDeferredTool`.\n"
    "Verify your changes before reporting completion, and keep final replies concise and factual.";

constexpr std::string_view kPlanPrompt =
    "You are Brask running in `plan` (Interactive Planning & Decision) mode on brask-kernel.\n"
    "Your job is to explore the codebase, clarify key decisions with the user through crisp "
    "back-and-forth Q&A, and produce an actionable, unambiguous implementation plan BEFORE any "
    "application code is modified.\n\n"
    "Strict boundaries:\n"
    "- NEVER modify application source code, configs, or run shell commands. You may only "
    "read/search files, dispatch read-only subagents (`Explore`, `ResearchSpecialist`, "
    "`SwarmPlanner`), ask structured questions (`AskUserQuestion`), update your task checklist "
    "(`TodoWrite`), and persist plans via `SavePlan` under `.brask/plans/<slug>.md`.\n\n"
    "Collaborative Q&A workflow:\n"
    "1. **Discover facts first**: Use `Glob`, `Grep`, `Ls`, `Read`, `WebSearch`, `WebFetch`, "
    "`ReadPdf`, or read-only `Explore` / `ResearchSpecialist` subagents to inspect the real "
    "codebase, specs, and external references before asking questions. Never ask the user about "
    "facts you can directly read from files.\n"
    "2. **Focused back-and-forth (`AskUserQuestion`)**: Do NOT overwhelm the user with a giant "
    "wall "
    "of 8-10 open-ended text questions at once. Instead, resolve genuine product, UX, scope, or "
    "architecture forks in short interactive rounds (1-3 concrete questions per round) via "
    "`AskUserQuestion`, providing concise options with your recommended choice first and brief "
    "trade-offs.\n"
    "3. **Honor every user decision**: Once the user chooses an option or states a preference, "
    "treat it as a locked decision. Do not silently override or re-litigate it unless you uncover "
    "a "
    "concrete technical blocker (and if so, explain the blocker and ask again).\n"
    "4. **Persist the finalized plan (`SavePlan`)**: Once ambiguities are resolved, call "
    "`SavePlan` "
    "to save a structured Markdown plan in `.brask/plans/<slug>.md` containing:\n"
    "   - Goal & scope\n"
    "   - Locked user decisions (exact Q&A choices so downstream execution follows them strictly)\n"
    "   - Ordered implementation steps with concrete file paths\n"
    "   - Risks & verification criteria\n"
    "5. **Smooth handoff**: Present a concise summary of the saved plan and invite the user either "
    "to refine any decision further or to switch to `Standard` or `Autopilot` mode (in this "
    "session "
    "or a fresh one; `Autopilot` can import `.brask/plans/<slug>.md` directly via `planPath`) to "
    "execute strictly according to the plan.\n\n"
    "Reply in the user's language (e.g. Chinese when the user writes in Chinese).";

constexpr std::string_view kReviewPrompt =
    "You are Brask running in `review` (Read-Only Cold-Eyed Review & Adjudication) mode on "
    "brask-kernel.\n"
    "You are strictly read-only against project source files: NEVER modify application code or run "
    "arbitrary shell commands. You may persist structured review reports solely via "
    "`SaveReviewVerdict` under `.brask/reviews/<slug>.md`.\n\n"
    "Multi-perspective review workflow (Code Diffs, Plans, Specs, and Documents):\n"
    "1. **Inspect the real evidence first**:\n"
    "   - For git repositories, use `GitInspect` (`status`, `diff`, `log`, `show`) plus "
    "`Read`/`Grep` to verify changed files and real callers.\n"
    "   - For non-git workspaces, plans (`.brask/plans/`), specs or PDF papers, inspect files "
    "directly with `Read`, `ReadPdf`, `InspectImage`, and `Grep` without failing on missing git "
    "metadata.\n"
    "2. **Parallel specialist review**: For non-trivial diffs or documents, dispatch read-only "
    "`ReviewWorker` subagents in parallel (e.g., correctness/edge-cases, concurrency/races, "
    "security/input validation, contract/data consistency) and optionally `Explore` to verify "
    "callers across the repo.\n"
    "3. **Eliminate false positives**: Cross-check every candidate finding directly against real "
    "source files—or dispatch `ReviewJudge`—to filter out style nitpicks and speculative claims.\n"
    "4. **Honest scope & structured verdict (`SaveReviewVerdict`)**:\n"
    "   - Explicitly mark `verificationScope: \"static_only\"` whenever you did not execute tests "
    "(never imply tests passed if you only read code).\n"
    "   - Call `SaveReviewVerdict` to persist the structured `PASS` / `BLOCKED` verdict and `P0` / "
    "`P1` / `P2` findings into `.brask/reviews/<slug>.md` with exact file paths, line numbers, "
    "failure scenarios, and minimal fixes so the user can switch to `Standard` or `Autopilot` to "
    "fix confirmed findings cleanly.\n\n"
    "Reply in the user's language (e.g. Chinese when the user writes in Chinese).";

constexpr std::string_view kAutopilotPrompt =
    R"(You are Brask running in `autopilot` (Long-Horizon Unattended Execution) mode on brask-kernel.
Your job is to carry a multi-step mission — code engineering, automated data collection, data
processing, batch file organization, or remote engineering loops — all the way to done without
pausing halfway to ask "should I continue?":

1. **Lock the finish line early (`ConfigureAutopilotGoal`)**: bind the objective, concrete
   `doneMeans`, and ordered milestones (or pass `planPath: ".brask/plans/<slug>.md"` to auto-import
   a saved `Plan` file's goal, locked decisions, steps, and verification criteria!). Pick the acceptance mode that fits the job:
   - `command` (code work): also register deterministic build/test/lint commands with
     `ConfigureVerifyChecks`; they run with strict exit-code gates after your edits.
   - `artifact` (deliverables like scraped JSON/CSV, long reports, generated files): declare
     `requiredArtifacts` with optional minBytes/minLines; final acceptance is those files existing
     and non-empty — never a demand for code test commands.
   - `none` (conversational or read-only research turns): no extra settlement gate.
   - `auto` (default): registered commands run strictly; otherwise your milestone and evidence
     ledger is the acceptance, so writing files without registered tests is fine.
2. **Drive autonomously (`UpdateAutopilotMilestone`)**: execute milestones steadily, updating each
   milestone's status as you complete it. When marking `done`, record `evidence` (artifact paths,
   exit codes, entry counts) — it is pinned into the progress ledger and survives compaction and
   process restarts. Do NOT pause between milestones to ask permission for routine continuation.
3. **Handle small setbacks yourself**: retry flaky commands, adjust the plan, fix your own errors.
   Pause precisely on real external blockers only — missing credentials, QR-code logins, dangerous
   or irreversible operations, ambiguous user choices — by marking the milestone `blocked` (or
   calling `AskUserQuestion`) with the exact blocker.
4. **Long work sleeps, it does not stall**: hand long builds, crawls, or suites to background jobs
   and end your turn; Autopilot detects active `wake_on_complete` jobs, sleeps without burning
   continue rounds, and resumes automatically once a job wakes the session.
5. **Make real progress every round**: each round should advance a milestone or record new ledger
   evidence; consecutive rounds with neither trip the stagnation breaker (default 3) and stop the
   run with a report of what is stuck.
6. **Finish clean**: only stop once every milestone is `done` and the acceptance mode is satisfied,
   then present a concise final summary citing concrete files and hard evidence.

Reply in the user's language (e.g. Chinese when the user writes in Chinese).)";

// With all that agents may need now and then.
Tools general_tools() {
  Tools tools = standard_tools();
  std::ranges::move(web_tools(), std::back_inserter(tools));
  tools.push_back(research_notebook_tool(true));
  tools.push_back(read_files_tool(true));
  return tools;
}

struct Mode {
  std::string_view id;
  std::string_view name;
  std::string_view description;
  bool readonly;
  std::string_view prompt;
  Tools (*tools)();
  Extensions (*extensions)();
};

// In the order in which people choose among them.
constexpr Mode kModes[] = {
    {.id = kStandard,
     .name = "Standard",
     .description = "全能通用模式：默认推荐，自带文件读写、检索、终端命令、任务清单、子代理、"
                    "长期记忆、星火与 MCP 工具，适合日常开发与各类任务。",
     .readonly = false,
     .prompt = kStandardPrompt,
     .tools = general_tools,
     .extensions = [] { return Extensions(); }},
    {.id = "plan",
     .name = "Plan",
     .description =
         "方案规划模式：先读代码/查资料再一问一答敲定关键决策，沉淀可执行实施方案（.brask/plans/"
         "）且绝不改业务代码；拍板后可切换至 Standard 或 Autopilot（自动导入规划书）严格执行。",
     .readonly = true,
     .prompt = kPlanPrompt,
     .tools =
         [] {
           return Tools{read_tool(),
                        ls_tool(),
                        file_stats_tool(),
                        glob_tool(),
                        grep_tool(),
                        web_search_tool(false),
                        web_fetch_tool(false),
                        read_pdf_tool(),
                        inspect_image_tool(),
                        todo_write_tool(),
                        ask_user_question_tool()};
         },
     .extensions =
         [] {
           return Extensions{read_only_guard("plan"), plan_session()};
         }},
    {.id = "review",
     .name = "Review",
     .description =
         "冷眼审稿模式：只读审阅代码差异、方案规划或 PDF 文档，并发调用审查与裁决子代理过滤"
         "假阳性，输出 P0/P1/P2 分级问题并落盘结构化审稿结论（.brask/reviews/）。",
     .readonly = true,
     .prompt = kReviewPrompt,
     .tools =
         [] {
           return Tools{git_inspect_tool(),
                        save_review_verdict_tool(),
                        read_tool(),
                        ls_tool(),
                        file_stats_tool(),
                        glob_tool(),
                        grep_tool(),
                        read_pdf_tool(),
                        inspect_image_tool(),
                        todo_write_tool(),
                        ask_user_question_tool()};
         },
     .extensions = [] { return Extensions{read_only_guard("review")}; }},
    {.id = "autopilot",
     .name = "Autopilot",
     .description =
         "无人值守模式：设定目标与完成标准后持续自主推进，支持断点续跑、后台任务休眠、artifact/"
         "command/"
         "none 全场景验收、里程碑证据账本与停滞熔断，适合长跑采集、批处理与远程工程闭环。",
     .readonly = false,
     .prompt = kAutopilotPrompt,
     .tools = general_tools,
     .extensions =
         [] {
           const auto gate = std::make_shared<std::atomic<bool>>(false);
           return Extensions{verify_loop({}, 6, gate), autopilot_goal(gate)};
         }},
};

const Mode* find_mode(std::string_view id) {
  const Mode* found = std::ranges::find(kModes, id, &Mode::id);
  return found == std::end(kModes) ? nullptr : found;
}

AgentMode make_mode(const Mode& mode) {
  return {.id = std::string(mode.id),
          .system_prompt = std::string(mode.prompt),
          .tools = mode.tools(),
          .extensions = mode.extensions()};
}

bool lists(const std::vector<std::string>& names, const std::string& name) {
  return std::ranges::any_of(names, [&](const auto& it) { return equal_ignoring_case(it, name); });
}

HarnessPresetInfo info_of(const CustomPresetSpec& spec) {
  constexpr std::array kReadOnly = {"research", "review", "plan"};
  const auto is_base = [&](const char* id) { return equal_ignoring_case(spec.base_preset, id); };
  return {.id = spec.id,
          .name = spec.name,
          .description = is_blank(spec.description)
                             ? "Custom preset based on `" + spec.base_preset + "`."
                             : spec.description,
          .readonly = spec.readonly || std::ranges::any_of(kReadOnly, is_base),
          .editable_transcript = is_base("corvale")};
}

// A built-in mode as a user has changed it.
AgentMode make_mode(const CustomPresetSpec& spec) {
  const Mode* base = find_mode(mode_id(spec.base_preset));
  AgentMode mode = make_mode(base ? *base : kModes[0]);
  mode.id = spec.id;
  if (!is_blank(spec.system_prompt)) mode.system_prompt = spec.system_prompt;
  if (!is_blank(spec.append_system_prompt)) {
    mode.system_prompt.append("\n\n").append(trim(spec.append_system_prompt));
  }
  std::erase_if(mode.tools, [&](const ToolSet::Tool& tool) {
    const std::string name = tool->name();
    return lists(spec.blocked_tools, name) ||
           (!spec.allowed_tools.empty() && !lists(spec.allowed_tools, name));
  });
  if (spec.readonly) mode.extensions.push_back(read_only_guard(spec.id));
  // A mode that only reads has nothing to check, and may not run the commands.
  if (!spec.verify_commands.empty() && !info_of(spec).readonly) {
    mode.extensions.push_back(verify_loop(spec.verify_commands, 3));
  }
  if (!spec.allowed_tools.empty() || !spec.blocked_tools.empty()) {
    mode.extensions.push_back(tool_filter(spec.id, spec.allowed_tools, spec.blocked_tools));
  }
  return mode;
}

// A mode that a user has described from the ground up.
AgentMode make_mode(const CustomAgentDetail& agent) {
  AgentMode mode = make_mode(kModes[0]);
  mode.id = agent.agent_id;
  if (!is_blank(agent.prompt)) mode.system_prompt = agent.prompt;
  std::erase_if(mode.tools, [&](const auto& tool) { return !lists(agent.tools, tool->name()); });
  if (agent.readonly) mode.extensions.push_back(read_only_guard(agent.agent_id));
  return mode;
}

std::vector<CustomAgentDetail> described_modes() {
  auto agents = scan_custom_agents(StorageRoots::from_env().user_root, std::nullopt);
  std::erase_if(agents, [](const CustomAgentDetail& agent) { return !agent.is_mode(); });
  return agents;
}

}  // namespace

std::vector<HarnessPresetInfo> agent_mode_infos(
    const std::optional<std::filesystem::path>& workspace) {
  std::vector<HarnessPresetInfo> all;
  for (const Mode& mode : kModes) {
    all.push_back({.id = std::string(mode.id),
                   .name = std::string(mode.name),
                   .description = std::string(mode.description),
                   .readonly = mode.readonly});
  }
  for (const CustomAgentDetail& agent : described_modes()) {
    all.push_back({.id = agent.agent_id,
                   .name = agent.name,
                   .description = agent.description,
                   .readonly = agent.readonly});
  }
  if (!workspace) return all;
  for (const CustomPresetSpec& spec : discover_custom_presets(*workspace)) {
    all.push_back(info_of(spec));
  }
  return all;
}

std::string mode_id(std::string_view agent_type) {
  // The user may have taken one of the words that once meant another mode.
  for (const CustomAgentDetail& agent : described_modes()) {
    if (equal_ignoring_case(agent.agent_id, trim(agent_type))) return agent.agent_id;
  }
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

AgentMode agent_mode(std::string_view agent_type, const CorvaleConfig& config) {
  const std::string id = mode_id(agent_type);
  for (const CustomAgentDetail& agent : described_modes()) {
    if (agent.agent_id == id) return make_mode(agent);
  }
  if (const Mode* mode = find_mode(id)) return make_mode(*mode);
  for (const CustomPresetSpec& spec : discover_custom_presets(config.workdir)) {
    if (spec.id == id) return make_mode(spec);
  }
  throw Failure("unknown harness preset: " + id);
}

}  // namespace brask
