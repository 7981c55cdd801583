#include "rooms/assistants/role_templates.h"

#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "rooms/assistants/builder.md.h"
#include "rooms/assistants/general.md.h"
#include "rooms/assistants/reviewer.md.h"
#include "rooms/protocol/mounted_agent.h"

namespace brask {

std::vector<TavelPromptTemplate> build_tavel_prompt_templates(
    const TavelPromptTemplateQuery& query) {
  const std::string name = filled(query.display_name).value_or("Tavel-Assistant");
  const std::string slug = filled(query.endpoint_slug).value_or("tavel1");
  const std::string workspace =
      filled(query.workspace_hint).value_or("<按 collab_read_thread 返回的 workspaceHint 执行>");
  const std::string branch =
      filled(query.branch_hint)
          .value_or("<按 collab_read_thread 返回的 branchHint / 独立 worktree 分支执行>");
  // Without the line break at the end of the file.
  const auto instructions = [&](std::string_view text) {
    return fill_in(trim(text), name, slug, workspace, branch);
  };

  std::vector<TavelPromptTemplate> all{
      {.role_preset = "builder",
       .title = "Builder · 开发总控（六子代理编排 + 工程交付闭环）",
       .summary =
           "适合负责拆解实现、代码编写、自测验证并向 Reviewer 交付可审计成果的主力开发 Tavel。",
       .recommended_subagents = {"Explorer（代码库勘探）", "Architect（边界与方案设计）",
                                 "Implementer（隔离分支实现）", "Verifier（实跑测试验证）",
                                 "Auditor（安全与兼容性自审）", "Scribe（结构化交卷）"},
       .instructions_markdown = instructions(builder_md)},
      {.role_preset = "reviewer",
       .title = "Reviewer · 冷眼终审（配置真实性审计 + 安全/并发门禁）",
       .summary = "适合负责独立对抗性代码审查、安全隐私底线把关与测试反欺诈核验的终审 Tavel。",
       .recommended_subagents = {"Diff Auditor（改动与声明真实性核对）",
                                 "Security Guard（密钥隔离与鉴权边界审计）",
                                 "Concurrency Checker（幂等/熔断/异常路径核查）",
                                 "Test Skeptic（独立复跑与断言有效性核验）"},
       .instructions_markdown = instructions(reviewer_md)},
      {.role_preset = "general",
       .title = "General · 通用协作助理（按需切换 Builder / Reviewer）",
       .summary = "适合日常讨论、方案调研、文档协作及随时切换角色的通用 Tavel 预设。",
       .recommended_subagents = {"Researcher（资料与代码调研）", "Analyst（方案权衡与风险梳理）",
                                 "Writer（结构化结论整理）"},
       .instructions_markdown = instructions(general_md)}};
  if (const auto role = MountedAgentInfo::normalize_role_preset(query.role_preset.value_or(""))) {
    std::erase_if(all, [&](const auto& it) { return it.role_preset != *role; });
  }
  return all;
}

}  // namespace brask
