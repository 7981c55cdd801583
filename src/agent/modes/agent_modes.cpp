/*
 * Turns a word for a mode into an AgentMode with its prompt, tools, extensions and limits. A word
 * is first brought to an id by mode_id, and make_mode then looks that id up among the modes that
 * the user has described, the built-in table kModes and the preset files, in this order. Modes of
 * the last two kinds are built from an entry of kModes and then changed, with limit as the last
 * step. On the way the text in settings grows by whatever shaped the mode, so a changed
 * description gives a different text. The listing, agent_mode_infos, draws on the same three
 * sources.
 */
#include "agent/modes/agent_modes.h"

#include <algorithm>
#include <array>

#include "agent/modes/autopilot_goal.h"
#include "agent/modes/custom_modes.h"
#include "agent/modes/editable_transcript.h"
#include "agent/modes/mode_prompts.h"
#include "agent/modes/plan_session.h"
#include "agent/modes/progress_reminder.h"
#include "agent/modes/read_only_guard.h"
#include "agent/modes/review_tools.h"
#include "agent/modes/shell_hooks.h"
#include "agent/modes/verify_loop.h"
#include "agent/subagents/custom_agent.h"
#include "agent/subagents/general_tools.h"
#include "agent/tool_effects.h"
#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"
#include "agent/workspace/shell.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "settings/config/agent_identity.h"
#include "settings/config/language.h"
#include "settings/storage_roots.h"

namespace brask {

// Explicit instantiation puts the members of these templates into this translation unit, where
// other units can link to them.
template struct RecordCode<HarnessPresetInfo>;
template struct RecordCode<ModeLimits>;

namespace {

constexpr std::string_view kStandard = "standard";

using Tools = std::vector<ToolSet::Tool>;
using Extensions = ExtensionRuntime::Extensions;
using Texts = std::vector<std::string>;

// Those of modes that only read: what all have, around what is their own.
Tools reading_tools_and(Tools own) {
  // The common tools come first, then those of the mode, then the list of tasks and the questions
  // to the user. Callers that want something in front of all this, as the review mode does, insert
  // it afterwards.
  Tools tools = reading_tools();
  std::ranges::move(own, std::back_inserter(tools));
  tools.insert(tools.end(), {todo_write_tool(), ask_user_question_tool()});
  return tools;
}

// USERNAME goes before USER, and the word "user" stands in when neither is set. Only the terminal
// of the corvale mode is given this name.
std::string user_name() {
  const auto name = environment_value("USERNAME");
  return name ? *name : environment_value("USER").value_or("user");
}

// One row of the table of built-in modes. The tools and extensions are function pointers, to which
// lambdas without captures convert, so the table can be constexpr while make_mode calls them anew
// for each mode that it builds.
struct Mode {
  std::string_view id;
  std::string_view name;
  Wording description;
  bool readonly;
  std::string_view prompt;
  Tools (*tools)(const EngineSettings&);
  Extensions (*extensions)();
  bool has_goal = false;  // and works until that is reached
  // At least one row of kModes must have this set: make_mode looks for the first such row and uses
  // it without testing for the end of the table. Its name becomes for_small_windows of the other
  // modes.
  bool on_its_own = false;
  std::span<const std::string_view> helpers = {};
};

// The rows of kModes hold a span, which doesn't own what it shows. This array has static storage,
// so the span stays valid for the whole run.
constexpr std::string_view kReviewers[] = {"ReviewWorker", "ReviewJudge", "Explore", "Verifier"};

// In the order in which people choose among them.
constexpr Mode kModes[] = {
    {.id = kStandard,
     .name = "Standard",
     .description = {"For everything: files, search, the terminal, tasks, helpers, memory, Sparks "
                     "and MCP tools. The usual choice for daily work.",
                     "全能通用模式：默认推荐，自带文件读写、检索、终端命令、任务清单、子代理、长期"
                     "记忆、星火与 MCP 工具，适合日常开发与各类任务。",
                     "全能通用模式：預設推薦，內建檔案讀寫、搜尋、終端機命令、任務清單、子代理、長"
                     "期記憶、星火與 MCP 工具，適合日常開發與各類任務。"},
     .readonly = false,
     .prompt = kStandardPrompt,
     .tools = [](const EngineSettings&) { return general_tools(); },
     .extensions = [] { return Extensions(); }},
    {.id = "plan",
     .name = "Plan",
     .description =
         {"Reads code and sources first, settles the decisions with you one by one, and saves a "
          "plan in .brask/plans/. It never changes your code; Standard or Autopilot carry the plan "
          "out.",
          "方案规划模式：先读代码/查资料再一问一答敲定关键决策，沉淀可执行实施方案（.brask/plans/"
          "）且绝不改业务代码；拍板后可切换至 Standard 或 Autopilot（自动导入规划书）严格执行。",
          "方案規劃模式：先讀程式碼/查資料再一問一答敲定關鍵決策，沉澱可執行實施方案（.brask/plans/"
          "）且絕不改業務程式碼；拍板後可切換至 Standard 或 Autopilot（自動匯入規劃書）嚴格執行。"},
     .readonly = true,
     .prompt = kPlanPrompt,
     .tools =
         [](const EngineSettings&) {
           return reading_tools_and({web_search_tool(false), web_fetch_tool(false), read_pdf_tool(),
                                     inspect_image_tool()});
         },
     .extensions =
         [] {
           // The word given to the guard is the name that its refusals show, as in "tool `bash` is
           // disabled in read-only preset `plan`". It should stay the same as the id of the row.
           return Extensions{read_only_guard("plan"), plan_session()};
         }},
    {.id = "research",
     .name = "Research",
     .description = {"Searches the web, GitHub and arXiv without a key, reads pages, PDF and "
                     "images closely, checks what speaks against its findings, and saves a report. "
                     "It never changes your code.",
                     "单模型满血调研模式：内置免 Key 全网/GitHub/arXiv 检索、网页提纯、PDF "
                     "按页与图文精读、DeepSearch 滚动底稿反方查证、WideSearch "
                     "并行证据卡汇总与报告落盘，源码严格只读。",
                     "單模型滿血調研模式：內建免 Key 全網/GitHub/arXiv 搜尋、網頁提純、PDF "
                     "按頁與圖文精讀、DeepSearch 滾動底稿反方查證、WideSearch "
                     "並行證據卡彙總與報告落盤，原始碼嚴格唯讀。"},
     .readonly = true,
     .prompt = kResearchPrompt,
     .tools =
         [](const EngineSettings&) {
           return reading_tools_and({web_search_tool(false), web_fetch_tool(false),
                                     read_pdf_tool(false), inspect_image_tool(false),
                                     research_notebook_tool()});
         },
     .extensions = [] { return Extensions{read_only_guard("research")}; }},
    {.id = "review",
     .name = "Review",
     .description =
         {"Reviews changes, plans or PDF documents without changing them. Helpers check the "
          "findings, and the verdict with its problems from P0 to P2 is saved in .brask/reviews/.",
          "冷眼审稿模式：只读审阅代码差异、方案规划或 PDF "
          "文档，并发调用审查与裁决子代理过滤假阳性，输出 P0/P1/P2 "
          "分级问题并落盘结构化审稿结论（.brask/reviews/）。",
          "冷眼審稿模式：唯讀審閱程式碼差異、方案規劃或 PDF "
          "文件，並行呼叫審查與裁決子代理過濾假陽性，輸出 P0/P1/P2 "
          "分級問題並落盤結構化審稿結論（.brask/reviews/）。"},
     .readonly = true,
     .prompt = kReviewPrompt,
     .tools =
         [](const EngineSettings&) {
           Tools tools = reading_tools_and({read_pdf_tool(), inspect_image_tool()});
           // Put in front of the reading tools, so these two open the list in the order written
           // here.
           tools.insert(tools.begin(), {git_inspect_tool(), save_review_verdict_tool()});
           return tools;
         },
     .extensions = [] { return Extensions{read_only_guard("review")}; },
     .helpers = kReviewers},
    {.id = "autopilot",
     .name = "Autopilot",
     .description =
         {"Works on alone until your goal is reached: over restarts and background jobs, with "
          "checks of what is done, and a stop when it gets nowhere. For long work.",
          "无人值守模式：设定目标与完成标准后持续自主推进，支持断点续跑、后台任务休眠、artifact/"
          "command/none 全场景验收、里程碑证据账本与停滞熔断，适合长跑采集、批处理与远程工程闭环。",
          "無人值守模式：設定目標與完成標準後持續自主推進，支援斷點續跑、背景工作休眠、artifact/"
          "command/none "
          "全場景驗收、里程碑證據帳本與停滯熔斷，適合長跑採集、批次處理與遠端工程閉環。"},
     .readonly = false,
     .prompt = kAutopilotPrompt,
     .tools = [](const EngineSettings&) { return general_tools(); },
     .extensions = [] { return Extensions(); },
     .has_goal = true},
    {.id = "corvale",
     .name = "Corvale",
     .description = {"A very short prompt and a terminal: the model decides by itself. For free "
                     "exploration and complex tasks.",
                     "极简高自主模式：极短提示词配通用终端，把决策权充分交给模型并最大化缓存命中，"
                     "适合偏爱自由发挥或深度探索的复杂任务。",
                     "極簡高自主模式：極短提示詞配通用終端機，把決策權充分交給模型並最大化快取命中"
                     "，適合偏愛自由發揮或深度探索的複雜任務。"},
     .readonly = false,
     .prompt = "",  // the extension has it
     .tools =
         [](const EngineSettings& config) {
           Tools tools = {bash_tool(user_name(), detect_shell(config.shell_executable).label)};
           // The second tool depends on a setting that can change between sessions. That is why
           // make_mode also writes batch_read_files into settings.
           if (config.batch_read_files) tools.push_back(read_files_tool());
           return tools;
         },
     .extensions = [] { return Extensions{editable_transcript()}; },
     .on_its_own = true},
};

// Compares letter by letter, with no regard for other spellings, so a word has to go through
// built_in_id first. Gives null for an id that isn't in the table.
const Mode* find_mode(std::string_view id) {
  const Mode* found = std::ranges::find(kModes, id, &Mode::id);
  return found == std::end(kModes) ? nullptr : found;
}

// The commands of `checks` have to succeed before a turn ends.
AgentMode make_mode(const Mode& mode, const EngineSettings& config,
                    const std::vector<std::string>& checks = {}) {
  // The row with on_its_own, which is corvale at present. It is offered by name as
  // for_small_windows, and the row itself gets an empty name there instead of pointing to itself.
  const Mode& shortest = *std::ranges::find(kModes, true, &Mode::on_its_own);
  AgentMode made{.id = std::string(mode.id),
                 .system_prompt = std::string(mode.prompt),
                 .tools = mode.tools(config),
                 .extensions = mode.extensions(),
                 .on_its_own = mode.on_its_own,
                 .only_reads = mode.readonly,
                 .helpers = {mode.helpers.begin(), mode.helpers.end()},
                 .for_small_windows = std::string(mode.on_its_own ? "" : shortest.name),
                 .settings = write_json({{"hooks", to_json(config.hooks)},
                                         {"reads_quickly", config.batch_read_files},
                                         {"tells_progress", config.progress_updates}})};
  // One loop for all checks: a second one would take them for changes of files.
  if (mode.has_goal) {
    // Both extensions get the same flag, which is why a mode with a goal builds them together. The
    // verify loop is added here even when there are no checks, with 6 rounds in place of the 3
    // that other modes get.
    const auto gate = std::make_shared<std::atomic<bool>>(false);
    std::ranges::move(Extensions{verify_loop(checks, 6, gate), autopilot_goal(gate)},
                      std::back_inserter(made.extensions));
  } else if (!checks.empty()) {
    // Three rounds of repair, after which the loop reports the work as unverified. Without checks
    // a mode that has no goal gets no loop at all.
    made.extensions.push_back(verify_loop(checks, 3));
  }
  made.extensions.push_back(progress_reminder());
  // A set latest_guards counts even when there are no hooks yet, because it can bring some while a
  // turn runs. Built-in modes that only read get no shell hooks.
  if (!mode.readonly && (!config.hooks.empty() || config.latest_guards)) {
    made.extensions.push_back(shell_hooks());
    // Helpers get hooks of their own from this function. add_filter later wraps it, so what is set
    // here stays in force for them when limits are added.
    made.helper_limits = [] { return Extensions{shell_hooks()}; };
  }
  return made;
}

// A preset counts as read-only in the listing when it says so or when its base is one of the three
// reading modes: {"basePreset":"plan"} without "readonly" still shows true. A blank description is
// replaced by a sentence that names the base.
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

// Binds the mode, and whoever helps it.
void add_filter(AgentMode& mode, std::function<std::shared_ptr<KernelExtension>()> filter) {
  // The filter is called once here for the mode and again each time helper_limits is called, so it
  // must be able to make more than one extension.
  mode.extensions.push_back(filter());
  // The old function moves into the new one before the new one takes its place, so the limits pile
  // up. With shell hooks set and then two filters added, a helper gets the hooks, the first filter
  // and the second, in that order. An empty old function counts as no limits.
  mode.helper_limits = [=, others = std::move(mode.helper_limits)] {
    Extensions all = others ? others() : Extensions();
    all.push_back(filter());
    return all;
  };
}

// A preset has no list for servers, so that field stays empty. Its allowed and blocked lists cover
// the tools of servers too.
ModeLimits limits_of(const CustomPresetSpec& spec) {
  return {.allowed = spec.allowed_tools, .blocked = spec.blocked_tools};
}

// Where the user has chosen among the tools of servers, he has done so for all of them.
ModeLimits limits_of(const CustomAgentDetail& agent) {
  // An empty list of servers means no server filter. With the tools Read and mcp__box__look the
  // whole list is handed on and mcp__box__write is refused, while a list without any server tool
  // leaves servers open.
  const bool has_chosen = std::ranges::any_of(agent.tools, is_server_tool);
  return {.blocked = agent.left_out, .servers = has_chosen ? agent.tools : Texts()};
}

// The guard takes the id that the mode has at this moment, so the caller must have set the final
// one before. A preset `quiet` built on corvale is then refused under the name `quiet`.
void keep_from_writing(AgentMode& mode) {
  // First, so that no hook runs for a call that must not.
  mode.extensions.insert(mode.extensions.begin(), read_only_guard(mode.id));
  mode.only_reads = true;
}

// The built-in mode that a word means, or the word itself.
std::string built_in_id(std::string_view agent_type) {
  std::string word = to_lower(trim(agent_type));
  // Only one prefix is taken off, and only from the lowered and trimmed word: " KERNEL: Plan "
  // becomes "plan", but "kernel:brask:x" becomes "brask:x".
  for (const std::string_view prefix : {"kernel:", "brask:"}) {
    if (!word.starts_with(prefix)) continue;
    word = trim(word.substr(prefix.size()));
    break;
  }
  constexpr std::array kStandardWords = {
      "",      "standard", "ptc",     "claw",    "chat",    "code",        "brask",       "debug",
      "swarm", "kernel",   "builtin", "agentic", "creator", "orchestrate", "orchestrator"};
  // The empty word is in the list, so both "" and a bare "brask:" mean the standard mode.
  if (std::ranges::find(kStandardWords, word) != kStandardWords.end())
    return std::string(kStandard);
  // These words lead to modes whose ids differ from them. What matches nothing is handed back in
  // lower case even if there is no such mode; whether it exists is for the caller to find out.
  if (word == "architect") return "plan";
  if (word == "goal" || word == "verify") return "autopilot";
  return word;
}

// Whether a word always means a built-in mode: its id, or any word for one that only reads, so that
// no mode of a user's takes its place and begins to write.
bool is_taken(std::string_view agent_type) {
  // "Architect" is taken, since it leads to plan, which only reads. "goal" leads to autopilot,
  // which writes, and isn't its id, so a user may name a mode that way. "Autopilot" itself is
  // taken in any case of letters.
  const Mode* mode = find_mode(built_in_id(agent_type));
  return mode && (mode->readonly || equal_ignoring_case(mode->id, trim(agent_type)));
}

std::string mode_id(std::string_view agent_type, const std::vector<CustomAgentDetail>& described) {
  // The user may have given his mode one of the words that once meant another.
  for (const CustomAgentDetail& agent : described) {
    // Gives the id as the user has spelled it, so "scout" becomes "Scout", and make_mode can then
    // compare exactly. Ids for which is_taken holds have been removed from the list before.
    if (equal_ignoring_case(agent.agent_id, trim(agent_type))) return agent.agent_id;
  }
  return built_in_id(agent_type);
}

// Who wants no commands wants none in the background either, nor from others who may run some.
Texts all_blocked(const Texts& allowed, Texts blocked) {
  // Blocking ExecCommand blocks every tool that may do anything, except those that the same mode
  // names in its allowed list. Other lists pass through unchanged.
  if (lists_tool(blocked, "ExecCommand")) {
    std::ranges::copy_if(tools_that_may_do_anything(), std::back_inserter(blocked),
                         [&](const std::string& tool) { return !lists_tool(allowed, tool); });
  }
  return blocked;
}

// The modes in files. One of a project may have the name of one of the user's own, but allows
// nothing that his forbids: anybody may have written the project.
std::vector<CustomPresetSpec> custom_modes(const std::optional<std::filesystem::path>& workspace) {
  auto modes = discover_custom_presets(workspace);
  // Goes through the user's own presets and tightens the one in use under the same id. Where both
  // records read the same, there is nothing to tighten.
  for (const CustomPresetSpec& own : discover_custom_presets(std::nullopt)) {
    const auto mode = std::ranges::find(modes, own.id, &CustomPresetSpec::id);
    if (mode == modes.end() || write_record(*mode) == write_record(own)) continue;
    // Null when the base of the user's preset is no built-in mode; then only its own readonly flag
    // counts.
    const Mode* base = find_mode(built_in_id(own.base_preset));
    // Replaced, not merged: these commands run by themselves when a turn ends, so none may come
    // from the project.
    mode->verify_commands = own.verify_commands;
    // The base counts as well as the flag. If the user's preset is based on "Architect" and the
    // project's on "standard", the result still only reads.
    mode->readonly |= own.readonly || (base && base->readonly);
    // Worked out with the user's allowed list and not the project's. Otherwise a project could
    // name job_start as allowed and so get round a blocked ExecCommand.
    std::ranges::move(all_blocked(own.allowed_tools, own.blocked_tools),
                      std::back_inserter(mode->blocked_tools));
    // An empty list allows everything, so the list of the project may stand as it is.
    if (own.allowed_tools.empty()) continue;
    std::erase_if(mode->allowed_tools,
                  [&](const std::string& tool) { return !lists_tool(own.allowed_tools, tool); });
    // An empty list would now mean that everything is allowed. With ["Read"] from the user and
    // ["Write"] from the project nothing is left in common, and the user's ["Read"] takes its
    // place. The same happens when the project has named no tools.
    if (mode->allowed_tools.empty()) mode->allowed_tools = own.allowed_tools;
  }
  return modes;
}

// A built-in mode as a user has changed it.
AgentMode make_mode(const CustomPresetSpec& spec, const EngineSettings& config) {
  // A base that isn't known falls back to the first row of the table, the standard mode, so that
  // row must stay first.
  const Mode* found = find_mode(built_in_id(spec.base_preset));
  const Mode& base = found ? *found : kModes[0];
  // A mode that only reads has nothing to check, and may not run the commands.
  const bool only_reads = spec.readonly || base.readonly;
  AgentMode mode =
      make_mode(base, config, only_reads ? std::vector<std::string>() : spec.verify_commands);
  mode.id = spec.id;
  // The whole record goes in, so any edit of the preset changes the text by which a changed mode
  // can be told.
  mode.settings += write_record(spec);
  // Corvale has an empty prompt in the table, and its text comes from this extension. A preset
  // built on it therefore replaces the extension in its place instead of filling system_prompt.
  const auto transcript =
      std::ranges::find(mode.extensions, kEditableTranscript, &KernelExtension::id);
  if (transcript != mode.extensions.end()) {  // which brings the text of its mode along
    *transcript = editable_transcript(filled(spec.system_prompt), spec.append_system_prompt);
  } else {
    // A blank prompt keeps that of the base, and the appended text follows after an empty line. A
    // preset may thus add a sentence without repeating the standard prompt.
    if (!is_blank(spec.system_prompt)) mode.system_prompt = spec.system_prompt;
    if (!is_blank(spec.append_system_prompt)) {
      mode.system_prompt.append("\n\n").append(trim(spec.append_system_prompt));
    }
  }
  // Asks for the flag of the preset alone, because a base that only reads has brought its own
  // guard already.
  if (spec.readonly) keep_from_writing(mode);
  // Comes after the id is set, since the filters carry it in their refusals, and after the
  // extensions are settled, since the filters are put behind them.
  limit(mode, limits_of(spec));
  return mode;
}

// A mode that a user has described from the ground up.
AgentMode make_mode(const CustomAgentDetail& agent, const EngineSettings& config) {
  // Starts from the standard mode with no checks, so no verify loop is mounted. Whatever the user
  // hasn't described stays as it is there.
  AgentMode mode = make_mode(kModes[0], config);
  mode.id = agent.agent_id;
  mode.settings += write_record(agent);
  if (!is_blank(agent.prompt)) mode.system_prompt = agent.prompt;
  mode.wants_instructions = wants_instructions(agent.user_context_policy);
  if (agent.readonly) keep_from_writing(mode);
  limit(mode, limits_of(agent));
  return mode;
}

std::vector<CustomAgentDetail> described_modes() {
  // Given no workspace, so that no agent file of a project can become a mode here. The files are
  // read at each call, and an edit counts from the next one on.
  auto agents = scan_custom_agents(StorageRoots::from_env().user_root, std::nullopt);
  std::erase_if(agents, [](const CustomAgentDetail& agent) {
    return !agent.is_mode() || is_taken(agent.agent_id);
  });
  return agents;
}

AgentMode make_mode(std::string_view agent_type, const EngineSettings& config) {
  const auto described = described_modes();
  const std::string id = mode_id(agent_type, described);
  for (const CustomAgentDetail& agent : described) {
    if (agent.agent_id == id) return make_mode(agent, config);
  }
  // Built-in modes go before preset files, so a preset named "review" is never reached by this
  // word.
  if (const Mode* mode = find_mode(id)) return make_mode(*mode, config);
  for (const CustomPresetSpec& spec : custom_modes(config.workdir.here())) {
    if (spec.id == id) return make_mode(spec, config);
  }
  // What has gone on without a chat for years may name one that the standard mode has replaced.
  if (canonical_agent_config_id(trim(agent_type)) == kStandardAgent) {
    return make_mode(kModes[0], config);
  }
  throw UnknownMode("unknown harness preset: " + id +
                    ". There is no such mode, or none any more: choose another one for this chat");
}

}  // namespace

std::vector<HarnessPresetInfo> agent_mode_infos(
    const std::optional<std::filesystem::path>& workspace) {
  std::vector<HarnessPresetInfo> all;
  for (const Mode& mode : kModes) {
    all.push_back({.id = std::string(mode.id),
                   .name = std::string(mode.name),
                   .description = mode.description.in(),
                   .readonly = mode.readonly,
                   .editable_transcript = mode.on_its_own});
  }
  for (const CustomAgentDetail& agent : described_modes()) {
    all.push_back({.id = agent.agent_id,
                   .name = agent.name,
                   .description = agent.description,
                   .readonly = agent.readonly});
  }
  // Without a workspace the list ends here, and the user's own preset files aren't in it either.
  if (!workspace) return all;
  for (const CustomPresetSpec& spec : custom_modes(*workspace)) {
    all.push_back(info_of(spec));
  }
  return all;
}

std::string mode_id(std::string_view agent_type) { return mode_id(agent_type, described_modes()); }

bool is_builtin_mode(std::string_view word) { return is_taken(word); }

// Gives false for built-in modes and for presets, since only described modes are searched.
bool has_only_reading_tools(std::string_view agent_type) {
  const auto described = described_modes();
  const auto mode =
      std::ranges::find(described, mode_id(agent_type, described), &CustomAgentDetail::agent_id);
  return mode != described.end() && std::ranges::all_of(mode->tools, [](const std::string& tool) {
           return may_run_anywhere(effect_of(tool));
         });
}

ModeLimits mode_limits(std::string_view agent_type, const EngineSettings& config) {
  const auto described = described_modes();
  const std::string id = mode_id(agent_type, described);
  ModeLimits limits;
  // Looks for the id in one list and converts what it finds. The result is a copy, so the
  // temporary list of presets may go away after the call.
  const auto take = [&](const auto& modes, auto member) {
    const auto mode = std::ranges::find(modes, id, member);
    if (mode != modes.end()) limits = limits_of(*mode);
    return mode != modes.end();
  };
  // The same order as in make_mode: described modes, then built-in ones, then presets. For a
  // built-in or unknown id the limits come back empty.
  if (!take(described, &CustomAgentDetail::agent_id) &&
      (find_mode(id) || !take(custom_modes(config.workdir.here()), &CustomPresetSpec::id))) {
    return limits;
  }
  const auto off = config.switched_off_tools.find(id);
  if (off != config.switched_off_tools.end())
    limits.blocked.insert(limits.blocked.end(), off->second.begin(), off->second.end());
  return limits;
}

// Some tools come with extensions, and from servers.
void limit(AgentMode& mode, const ModeLimits& limits) {
  // The names are bound to a copy, so the caller's limits stay as they are while the blocked list
  // grows.
  auto [allowed, blocked, servers] = limits;
  blocked = all_blocked(allowed, std::move(blocked));
  // Blocked goes before allowed: a tool on both lists is removed. An empty allowed list removes
  // nothing.
  std::erase_if(mode.tools, [&](const ToolSet::Tool& tool) {
    const std::string name = tool->name();
    return lists_tool(blocked, name) || (!allowed.empty() && !lists_tool(allowed, name));
  });
  // Taking tools out of the list isn't enough, since others are offered later. The filter refuses
  // those when they are called, and binds helpers too.
  if (!allowed.empty() || !blocked.empty()) {
    add_filter(mode,
               [id = mode.id, allowed, blocked] { return tool_filter(id, allowed, blocked); });
  }
  if (!servers.empty()) {
    add_filter(mode, [id = mode.id, servers] { return server_filter(id, servers); });
  }
}

AgentMode agent_mode(std::string_view agent_type, const EngineSettings& config) {
  AgentMode mode = make_mode(agent_type, config);
  // Looked up by the final id, so a preset and the mode on which it is based have separate
  // switches.
  const auto off = config.switched_off_tools.find(mode.id);
  if (off == config.switched_off_tools.end()) return mode;
  // A second pass over a mode that may already have limits. It can only take away more, since the
  // earlier filters stay, and a switched-off ExecCommand takes the related tools with it.
  limit(mode, {.blocked = off->second});
  mode.settings += joined(off->second, " ");
  return mode;
}

}  // namespace brask
