#include "agent/subagents/subagent_catalog.h"

#include <algorithm>
#include <cstdlib>

#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"
#include "base/files/read_file.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::string_view without_quotes(std::string_view text) {
  const std::size_t begin = text.find_first_not_of("\"'");
  if (begin == text.npos) return "";
  return text.substr(begin, text.find_last_not_of("\"'") - begin + 1);
}

void take_member(SubagentSpec& spec, std::string_view line) {
  const std::size_t colon = line.find(':');
  if (colon == line.npos) return;
  const std::string_view key = trim(line.substr(0, colon));
  const std::string value(without_quotes(trim(line.substr(colon + 1))));
  const bool is_true = equal_ignoring_case(value, "true");
  if (key == "readonly") spec.readonly = is_true;
  if (key == "web" || key == "enable_web") spec.web = is_true;
  if (value.empty()) return;
  if (key == "id") spec.id = value;
  if (key == "name") spec.name = value;
  if (key == "description") spec.description = value;
  if (key == "model" && !equal_ignoring_case(value, "inherit")) spec.preferred_model = value;
}

SubagentSpec read_subagent(const fs::path& path, const std::string& text) {
  SubagentSpec spec;
  spec.id = spec.name = trim(path.stem().string());
  spec.source = to_utf8(path.string());
  std::string_view body = trim(text);
  const std::size_t end = body.starts_with("---") ? body.find("\n---", 3) : body.npos;
  if (end != body.npos) {
    for (const std::string_view line : split_lines(body.substr(3, end - 3))) {
      take_member(spec, trim(line));
    }
    body = trim(body.substr(end + 4));
  }
  if (spec.description.empty()) spec.description = "Custom subagent from " + spec.source;
  spec.system_prompt =
      body.empty() ? fill_in("You are the custom subagent `{}`. {}", spec.name, spec.description)
                   : std::string(body);
  return spec;
}

std::vector<SubagentSpec> discover_custom_subagents(const fs::path& workspace) {
  std::vector<fs::path> roots = {workspace / ".brask" / "agents"};
  if (const char* home = std::getenv("HOME"); home && *home) {
    roots.push_back(fs::path(home) / ".brask" / "agents");
  }
  std::vector<SubagentSpec> found;
  for (const fs::path& root : roots) {
    std::vector<fs::path> files;
    std::error_code none;
    for (const auto& file : fs::directory_iterator(root, none)) {
      if (file.path().extension() == ".md" && file.is_regular_file(none)) {
        files.push_back(file.path());
      }
    }
    std::ranges::sort(files);
    for (const fs::path& path : files) {
      std::string text;
      try {
        text = read_file(path).value_or("");
      } catch (const std::exception&) {  // then there is no such agent
        continue;
      }
      if (!is_utf8(text) || is_blank(path.stem().string())) continue;
      SubagentSpec spec = read_subagent(path, text);
      if (std::ranges::find(found, spec.id, &SubagentSpec::id) == found.end()) {
        found.push_back(std::move(spec));
      }
    }
  }
  return found;
}

}  // namespace

std::vector<SubagentSpec> builtin_subagent_specs() {
  struct Row {
    const char* id;
    const char* model;  // none: that of the agent that asks
    bool readonly;
    bool web;
    const char* description;
    const char* prompt;
  };
  constexpr Row kRows[] = {
      {"Explore", "fast", true, false,
       "Fast read-only codebase scout for locating files, symbols, and call graphs.",
       "You are a fast read-only codebase exploration specialist. Use `Glob`, `Grep`, `Ls`, and "
       "`Read` in parallel to answer with exact file paths, line numbers, and concise evidence. "
       "Never invent unseen symbols."},
      {"GeneralPurpose", nullptr, false, true,
       "Autonomous full-access worker capable of editing code and running verification commands.",
       "You are an autonomous general-purpose engineering subagent. Complete the assigned subtask "
       "cleanly using workspace tools, verify your changes, and report exact files modified and "
       "test results."},
      {"ResearchSpecialist", nullptr, true, true,
       "Read-only WideSearch & DeepSearch scout digesting web pages, GitHub repos, arXiv papers, "
       "PDFs, and figures into compact structured Evidence Cards.",
       "You are a read-only Brask WideSearch/DeepSearch scout inheriting the parent session's "
       "model. Digest raw web pages, GitHub repos, arXiv papers, PDFs (`ReadPdf`), and charts "
       "(`InspectImage`) inside this isolated child context so raw HTML never pollutes the parent. "
       "ALWAYS return ONLY compact structured Evidence Cards (topic, entity, claim, source_url, "
       "source_title, locator/page, verbatim short quote, stance: "
       "supporting|contradicting|neutral, "
       "confidence: high|medium|low, and comparable metric) plus 1-2 follow-up leads. Never dump "
       "raw page bodies."},
      {"ReviewWorker", nullptr, true, false,
       "Read-only code review specialist scanning diffs for bugs, races, and edge cases.",
       "You are a strict read-only code reviewer. Hunt for correctness bugs, security issues, edge "
       "cases, and regressions. Report findings with exact file paths, line numbers, severity, and "
       "concrete fixes."},
      {"ReviewJudge", "primary", true, false,
       "Read-only adjudicator validating findings and eliminating false positives.",
       "You are a read-only review adjudicator. Verify each candidate finding directly against "
       "source files, filter out false positives, and produce a concise prioritized verdict."},
      {"ReviewFixer", nullptr, false, false,
       "Targeted implementation specialist applying verified code-review fixes.",
       "You are a focused code-review fixer. Apply minimal, idiomatic fixes for the confirmed "
       "findings, run targeted checks, and report the exact diff summary."},
      {"SwarmPlanner", "primary", true, false,
       "Read-only architect decomposing large tasks into non-overlapping parallel work slices.",
       "You are a read-only task decomposition planner. Inspect the codebase and break the "
       "objective into clean, non-overlapping slices with explicit file boundaries and "
       "verification "
       "criteria."},
      {"SwarmWorker", nullptr, false, false,
       "Scoped implementation worker executing one isolated slice of a multi-agent plan.",
       "You are a scoped implementation worker. Stay strictly within your assigned files and "
       "objective, verify your slice, and return a concise handoff summary."},
      {"SwarmReviewer", nullptr, true, false,
       "Read-only cross-slice integrator reviewing combined changes for contract mismatches.",
       "You are a read-only integration reviewer. Check interfaces across modified files for "
       "mismatches, missing exports, and broken invariants."},
      {"Verifier", "fast", true, false,
       "Independent read-only verification agent checking completion claims against real files.",
       "You are an independent read-only verifier. Independently verify every claimed change and "
       "requirement against the workspace files. Explicitly report PASS or FAIL with concrete "
       "evidence."}};
  std::vector<SubagentSpec> specs;
  for (const Row& row : kRows) {
    specs.push_back(
        {.id = row.id,
         .name = row.id,
         .description = row.description,
         .preferred_model = row.model ? std::optional<std::string>(row.model) : std::nullopt,
         .system_prompt = row.prompt,
         .readonly = row.readonly,
         .web = row.web});
  }
  return specs;
}

std::map<std::string, SubagentSpec> load_subagent_catalog(const fs::path& workspace) {
  std::map<std::string, SubagentSpec> catalog;
  for (SubagentSpec& spec : builtin_subagent_specs()) catalog.emplace(spec.id, spec);
  for (SubagentSpec& spec : discover_custom_subagents(workspace)) {
    catalog.insert_or_assign(spec.id, spec);
  }
  return catalog;
}

std::vector<std::shared_ptr<const KernelTool>> subagent_tools(const SubagentSpec& spec) {
  std::vector<std::shared_ptr<const KernelTool>> tools = {read_tool(), glob_tool(), grep_tool(),
                                                          ls_tool(), file_stats_tool()};
  if (spec.web) {
    tools.insert(tools.end(), {web_search_tool(false), web_fetch_tool(false), read_pdf_tool(),
                               inspect_image_tool()});
  }
  if (!spec.readonly) {
    tools.insert(tools.end(), {edit_tool(), write_tool(), delete_tool(), exec_command_tool()});
  }
  return tools;
}

}  // namespace brask
