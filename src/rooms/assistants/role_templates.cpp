/*
 * Fills in ready-made instructions for a cloud assistant, in the language of the user. A fixed
 * table holds the roles with their titles, summaries, helpers and long texts, which come from
 * embedded Markdown. For a query, build_tavel_prompt_templates settles the names and places once,
 * then walks the table and gives back one JSON object for each role wanted. Nothing is stored, so
 * the calls don't depend on each other.
 */
#include "rooms/assistants/role_templates.h"

#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "rooms/assistants/builder.md.h"
#include "rooms/assistants/builder_en.md.h"
#include "rooms/assistants/general.md.h"
#include "rooms/assistants/general_en.md.h"
#include "rooms/assistants/reviewer.md.h"
#include "rooms/assistants/reviewer_en.md.h"
#include "rooms/protocol/mounted_agent.h"
#include "settings/config/language.h"

namespace brask {

namespace {

// One row of the table. The short texts have three wordings, but the long ones come in two
// languages, so build_tavel_prompt_templates has to pick those itself.
struct Role {
  // Has to be spelled as normalize_role_preset gives it, or a query for this role finds nothing.
  const char* preset;
  Wording title, summary;
  // A vector, since the roles differ in number: six, four and three. That is also why the table is
  // const and not constexpr.
  std::vector<Wording> helpers;
  // Views into the embedded texts, which have to outlive the table.
  std::string_view english, chinese;  // what the assistant is told
};

// The order here is the order of the answer when no single role is wanted. The titles of the
// builder say that it has six helpers, so a helper added or taken away there changes the titles as
// well.
const Role kRoles[] = {
    {.preset = "builder",
     .title = {"Builder · leads the work of six helpers, from the code to its delivery",
               "Builder · 开发总控（六子代理编排 + 工程交付闭环）",
               "Builder · 開發總控（六子代理編排 + 工程交付閉環）"},
     .summary =
         {"For a Tavel that plans, writes and tests code, and hands a Reviewer results that "
          "can be checked.",
          "适合负责拆解实现、代码编写、自测验证并向 Reviewer 交付可审计成果的主力开发 Tavel。",
          "適合負責拆解實作、程式碼撰寫、自測驗證並向 Reviewer 交付可稽核成果的主力開發 Tavel。"},
     .helpers = {{"Explorer (reads the code)", "Explorer（代码库勘探）",
                  "Explorer（程式碼庫勘探）"},
                 {"Architect (limits and design)", "Architect（边界与方案设计）",
                  "Architect（邊界與方案設計）"},
                 {"Implementer (works in a branch)", "Implementer（隔离分支实现）",
                  "Implementer（隔離分支實作）"},
                 {"Verifier (runs the tests)", "Verifier（实跑测试验证）",
                  "Verifier（實跑測試驗證）"},
                 {"Auditor (safety and compatibility)", "Auditor（安全与兼容性自审）",
                  "Auditor（安全與相容性自審）"},
                 {"Scribe (sums up)", "Scribe（结构化交卷）", "Scribe（結構化交卷）"}},
     .english = builder_en_md,
     .chinese = builder_md},
    {.preset = "reviewer",
     .title = {"Reviewer · checks claims, safety and concurrency last",
               "Reviewer · 冷眼终审（配置真实性审计 + 安全/并发门禁）",
               "Reviewer · 冷眼終審（設定真實性稽核 + 安全/並行門禁）"},
     .summary = {"For a Tavel that reviews code on its own, keeps secrets safe and doubts tests.",
                 "适合负责独立对抗性代码审查、安全隐私底线把关与测试反欺诈核验的终审 Tavel。",
                 "適合負責獨立對抗性程式碼審查、安全隱私底線把關與測試反詐欺核驗的終審 Tavel。"},
     .helpers = {{"Diff Auditor (changes as claimed?)", "Diff Auditor（改动与声明真实性核对）",
                  "Diff Auditor（改動與聲明真實性核對）"},
                 {"Security Guard (keys and access)", "Security Guard（密钥隔离与鉴权边界审计）",
                  "Security Guard（金鑰隔離與授權邊界稽核）"},
                 {"Concurrency Checker (repeats, limits and errors)",
                  "Concurrency Checker（幂等/熔断/异常路径核查）",
                  "Concurrency Checker（冪等/熔斷/例外路徑核查）"},
                 {"Test Skeptic (runs the tests again)", "Test Skeptic（独立复跑与断言有效性核验）",
                  "Test Skeptic（獨立重跑與斷言有效性核驗）"}},
     .english = reviewer_en_md,
     .chinese = reviewer_md},
    {.preset = "general",
     .title = {"General · helps with everything, as Builder or Reviewer if need be",
               "General · 通用协作助理（按需切换 Builder / Reviewer）",
               "General · 通用協作助理（按需切換 Builder / Reviewer）"},
     .summary = {"For discussions, research and documents, with a change of role at any time.",
                 "适合日常讨论、方案调研、文档协作及随时切换角色的通用 Tavel 预设。",
                 "適合日常討論、方案調研、文件協作及隨時切換角色的通用 Tavel 預設。"},
     .helpers = {{"Researcher (sources and code)", "Researcher（资料与代码调研）",
                  "Researcher（資料與程式碼調研）"},
                 {"Analyst (choices and risks)", "Analyst（方案权衡与风险梳理）",
                  "Analyst（方案權衡與風險梳理）"},
                 {"Writer (conclusions)", "Writer（结构化结论整理）", "Writer（結構化結論整理）"}},
     .english = general_en_md,
     .chinese = general_md}};

}  // namespace

// Members that are missing get a default, so even an empty query gives complete texts, with the
// name "Tavel-Assistant" and the slug "tavel1".
JsonArray build_tavel_prompt_templates(const Json& query) {
  // These stand in for a place that the query doesn't give. They send the assistant to
  // collab_read_thread, whose answer has the hints, instead of leaving a gap in the text.
  constexpr Wording
      kWorkspace = {"<the workspaceHint that collab_read_thread gives>",
                    "<按 collab_read_thread 返回的 workspaceHint 执行>",
                    "<按 collab_read_thread 回傳的 workspaceHint 執行>"},
      kBranch = {"<the branchHint that collab_read_thread gives, or the branch of a worktree>",
                 "<按 collab_read_thread 返回的 branchHint / 独立 worktree 分支执行>",
                 "<按 collab_read_thread 回傳的 branchHint / 獨立 worktree 分支執行>"};
  const std::string name = trimmed_text(query["displayName"]).value_or("Tavel-Assistant");
  const std::string slug = trimmed_text(query["endpointSlug"]).value_or("tavel1");
  const std::string workspace = trimmed_text(query["workspaceHint"]).value_or(kWorkspace.in());
  const std::string branch = trimmed_text(query["branchHint"]).value_or(kBranch.in());
  // Without the line break at the end of the file.
  const auto instructions = [&](std::string_view text) {
    // The values go in by position, so a text has to expect them in this order: name, slug,
    // workspace, branch.
    return fill_in(trim(text), name, slug, workspace, branch);
  };

  // Any language but English gets the one Chinese text, while title, summary and helpers go by
  // in().
  const bool is_english = user_language() == Language::english;
  // Without a value here no role is skipped and all three come back; with "reviewer" the answer is
  // an array of one. A preset that isn't in the table would give an empty array, not an error.
  const auto wanted =
      MountedAgentInfo::normalize_role_preset(query["rolePreset"].text().value_or(""));
  JsonArray all;
  for (const Role& role : kRoles) {
    if (wanted && role.preset != *wanted) continue;
    JsonArray helpers;
    for (const Wording& helper : role.helpers) helpers.push_back(helper.in());
    all.push_back(
        {{"rolePreset", role.preset},
         {"title", role.title.in()},
         {"summary", role.summary.in()},
         {"recommendedSubagents", std::move(helpers)},
         {"instructionsMarkdown", instructions(is_english ? role.english : role.chinese)}});
  }
  return all;
}

}  // namespace brask
