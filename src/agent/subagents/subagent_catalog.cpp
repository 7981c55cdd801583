/*
 * Builds the catalog of agents that can be given a task, and picks the tools that such an agent
 * works with. load_subagent_catalog layers three sources by id, later ones replacing earlier ones:
 * the built-in table, plain Markdown files, and the files that scan_custom_agents understands.
 * subagent_tools then turns a spec into tools, first from its own groups and then from those of
 * the agent that is helped. Nothing is kept between calls, so a changed file shows at the next
 * load.
 */
#include "agent/subagents/subagent_catalog.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <set>

#include "agent/subagents/custom_agent.h"
#include "agent/tool_effects.h"
#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"
#include "base/files/canonical_text.h"
#include "base/text/ascii.h"
#include "base/text/definition_file.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/project_files.h"
#include "settings/storage_roots.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Also takes files that say hardly more than what the agent is to do.
SubagentSpec read_plain_agent(const fs::path& path, const std::string& text) {
  DefinitionFile file;
  try {
    file = read_definition(trim(text));
  } catch (const Failure&) {
    // Without a readable header the whole text is the prompt, and the name comes from the file.
    file.body = trim(text);
  }
  const std::string stem(trim(path.stem().string()));
  SubagentSpec spec{
      .id = file.text({"id"}).value_or(stem),
      .name = file.text({"name"}).value_or(stem),
      .description =
          file.text({"description"}).value_or("Custom subagent from " + to_utf8(path.string())),
      .preferred_model = file.text({"model"}),
      .system_prompt = file.body,
      .source = canonical_text(path),
      .web = file.flag({"web", "enable_web"}) == true};
  if (const auto* tools = file.list("tools")) spec.tools = *tools;
  const auto* policy = file.list("user_context_policy");
  // Without a policy there are no instructions, which agrees with the default for subagents in
  // custom_agent.cpp.
  spec.wants_instructions = policy && wants_instructions(*policy);
  // An agent that says nothing about tools or rights only reads, since an empty list names no
  // writing tool.
  spec.readonly = file.flag({"readonly"}).value_or(!names_writing_tool(spec.tools));
  // An empty file notes.md still makes a usable agent: its prompt calls it the custom subagent
  // notes and goes on with the description made up above.
  if (spec.system_prompt.empty()) {
    spec.system_prompt =
        fill_in("You are the custom subagent `{}`. {}", spec.name, spec.description);
  }
  return spec;
}

std::vector<SubagentSpec> plain_agents_in(const fs::path& directory, const ProjectFiles& files) {
  std::vector<SubagentSpec> found;
  for (const fs::path& path : ProjectFiles::list(directory)) {
    // Compared exactly, while read_agent takes the extension in any case. Unreadable files are
    // passed over below.
    if (path.extension() != ".md") continue;
    if (const auto text = files.read(path)) found.push_back(read_plain_agent(path, *text));
  }
  return found;
}

// The web flag is no field of the detail, so it is looked up among the other texts and is false if
// missing or not a true value. The model is set in any case, as complete() has filled in the usual
// one; a plain agent without a model has none here and gets that of the agent that asks.
SubagentSpec spec_of(const CustomAgentDetail& agent) {
  const auto web = agent.other_texts.find("web");
  return {.id = agent.agent_id,
          .name = agent.name,
          .description = agent.description,
          .preferred_model = agent.model,
          .system_prompt = agent.prompt,
          .source = agent.path,
          .readonly = agent.readonly,
          .web = web != agent.other_texts.end() && parse_bool_text(web->second) == true,
          .tools = agent.tools,
          .wants_instructions = wants_instructions(agent.user_context_policy)};
}

// Whether an agent of that name judges what others have done. Anybody may have written a branch,
// and would be glad of a judge of his own.
bool is_judge(const std::string& id) {
  // These have to match ids in the table below. A new built-in agent that judges must be added
  // here too, or a workspace could replace it.
  constexpr std::array kJudges = {"ReviewWorker", "ReviewJudge", "SwarmReviewer", "Verifier"};
  return std::ranges::any_of(kJudges,
                             [&](const char* judge) { return equal_ignoring_case(id, judge); });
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
    // The source stays builtin and the tools stay empty, which subagent_tools takes as the usual
    // ones. A null model becomes no preference.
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

std::map<std::string, SubagentSpec> load_subagent_catalog(
    const std::optional<fs::path>& workspace) {
  std::map<std::string, SubagentSpec> catalog;
  for (SubagentSpec& spec : builtin_subagent_specs()) catalog.emplace(spec.id, spec);
  // Read first, because the loop below uses the paths to pass over files that are already
  // understood.
  const auto described = scan_custom_agents(StorageRoots::from_env().user_root, workspace);

  std::vector<fs::path> places;
  if (workspace) places.push_back(project_agents(*workspace));
  if (const char* home = std::getenv("HOME"); home && *home) places.push_back(project_agents(home));
  // Ids taken from the plain files so far. The workspace comes before the home directory, so for
  // the same id its file wins, while either replaces a built-in agent.
  std::set<std::string> known;
  const ProjectFiles files(workspace);
  for (const fs::path& place : places) {
    for (SubagentSpec& spec : plain_agents_in(place, files)) {
      if (std::ranges::count(described, spec.source, &CustomAgentDetail::path) > 0) continue;
      // The front place is the workspace's only if there is a workspace; otherwise it is that of
      // the home directory, whose judges are accepted. Skipping before the id is noted leaves it
      // free for the home directory.
      if (workspace && &place == &places.front() && is_judge(spec.id)) continue;
      if (known.insert(spec.id).second) catalog.insert_or_assign(spec.id, std::move(spec));
    }
  }
  // Comes last, so a fully described agent replaces a plain or built-in one with exactly the same
  // id. Judges are refused here only from the project's level.
  for (const CustomAgentDetail& agent : described) {
    if (agent.is_mode() || (agent.level == "project" && is_judge(agent.agent_id))) continue;
    catalog.insert_or_assign(agent.agent_id, spec_of(agent));
  }
  return catalog;
}

std::vector<std::shared_ptr<const KernelTool>> subagent_tools(const SubagentSpec& spec,
                                                              const ToolCatalog& helped) {
  using Tools = std::vector<std::shared_ptr<const KernelTool>>;
  Tools tools;
  // Those that the agent's file names are given in any case.
  const auto add = [&](const Tools& group, bool all) {
    for (const auto& tool : group) {
      if (all || lists_tool(spec.tools, tool->name())) tools.push_back(tool);
    }
  };
  // An agent that names no tools gets the reading group, and the writing group too unless it only
  // reads. One that names some gets just those out of either group.
  const bool is_usual = spec.tools.empty();
  add(reading_tools(), is_usual);
  // Given only to an agent that names it, even where the usual tools apply.
  add({read_files_tool()}, false);
  // The web flag gives all four; without it, an agent still gets those that it names.
  add({web_search_tool(false), web_fetch_tool(false), read_pdf_tool(false),
       inspect_image_tool(false)},
      spec.web);
  // For a read-only agent a named writing tool is passed over here, and the loop below has to keep
  // it from coming in by way of the helped agent.
  if (!spec.readonly) {
    add({edit_tool(), write_tool(), delete_tool(), exec_command_tool()}, is_usual);
  }
  for (const std::string& name : spec.tools) {
    // What the groups above didn't supply is looked for among the tools of the agent that is
    // helped. A name that yields no tool there is dropped silently.
    const auto tool = helped.share(name);
    // Who helps has nobody to help him, and can't ask the user.
    const bool is_for_one =
        tool && (tool->name().starts_with("Agent") || is_same_tool(name, "AskUserQuestion"));
    // Tools can go by several names, so the same one mustn't be added twice under another.
    const bool is_known =
        std::ranges::any_of(tools, [&](const auto& it) { return is_same_tool(it->name(), name); });
    // Holds for built-in tools alone. A read-only agent can therefore still get a named tool of a
    // server, about which SubagentExtension has the user asked where the mode only reads.
    const bool may_write = is_builtin_tool(name) && !may_run_anywhere(effect_of(name));
    if (tool && !is_for_one && !is_known && !(spec.readonly && may_write)) tools.push_back(tool);
  }
  return tools;
}

}  // namespace brask
