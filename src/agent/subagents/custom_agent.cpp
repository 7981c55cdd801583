/*
 * Turns files in which users describe agents into CustomAgentDetail records, and renders such
 * records as Markdown again. scan_custom_agents walks the directories, read_agent picks a reader
 * by extension, and both readers hand what they found to complete(), which settles kind, rights,
 * model, policy and tools. A mode is kept by the tools its user left out, from which its tool list
 * is worked out at reading; a subagent is kept by the tools it names. The readers must fill in
 * agent.tools before they call complete(), since its conclusions rest on them.
 */
#include "agent/subagents/custom_agent.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "agent/subagents/general_tools.h"
#include "agent/tool_effects.h"
#include "base/failure.h"
#include "base/files/canonical_text.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/definition_file.h"
#include "settings/project_files.h"

namespace brask {

template struct RecordCode<CustomAgentDetail>;

namespace {

namespace fs = std::filesystem;

using Texts = std::vector<std::string>;

// Recognised, given by default and looked for under this one spelling, which is compared exactly.
constexpr const char* kInstructions = "workspace_instructions";

bool is_known_policy(const std::string& word) {
  constexpr std::array kWords = {"workspace_context", kInstructions, "project_layout"};
  return std::ranges::find(kWords, word) != kWords.end();
}

constexpr const char* kLeftOut = "left_out_tools";

// What the application shows of a mode are all tools that it has.
void show_tools(CustomAgentDetail& mode) {
  // The result is what is offered now without left_out, then the names that neither list knows.
  // With left_out {Grep} and tools {Read, Grep, x}, the loop adds x alone: the other two are
  // former tools, so just the offered list can bring them in.
  const Texts offered = default_tools_for_kind(mode.kind), former = formerly_offered_tools();
  Texts tools = tools_without(offered, mode.left_out);
  for (std::string& tool : mode.tools) {  // such as those of servers
    if (!lists_tool(offered, tool) && !lists_tool(former, tool)) tools.push_back(std::move(tool));
  }
  mode.tools = std::move(tools);
}

// Serves twice: naming one of these makes a subagent a writing one by default, and a writing
// subagent that names no tools gets all four.
constexpr std::array<const char*, 4> kWritingTools = {"Edit", "Write", "Delete", "ExecCommand"};

// What both forms of file have in common: what follows from what they say.
void complete(CustomAgentDetail& agent, const std::optional<std::string>& kind,
              std::optional<bool> review, std::optional<bool> readonly,
              const std::optional<std::string>& model, std::optional<Texts> policy,
              const Texts* left_out = nullptr) {
  // Any word but mode, in whatever case, ends up as subagent, so later code can compare the kind
  // exactly.
  agent.kind = to_lower(kind.value_or("")) == "mode" ? "mode" : "subagent";
  agent.review = !agent.is_mode() && review == true;
  // A review overrules even an explicit readonly of false. With neither given, a mode may write,
  // and a subagent may if it names a writing tool: {Read, edit} gives false, an empty list true.
  // The usual tools filled in below depend on this value, so it has to come first.
  agent.readonly =
      agent.review || readonly.value_or(!agent.is_mode() && !names_writing_tool(agent.tools));
  agent.model = model.value_or(default_model_for_kind(agent.kind));
  agent.model_is_explicit = model.has_value();
  agent.user_context_policy = policy ? known_user_context_policy(*std::move(policy))
                                     : default_user_context_policy(agent.kind);
  if (agent.is_mode()) {
    if (left_out) {
      agent.left_out = *left_out;
      // Somebody may have taken a tool out of the other list alone.
      const Texts former = formerly_offered_tools();
      // Goes through the offered tools that the tools list lacks. One that was not offered
      // formerly proves nothing, as an earlier choice couldn't include it. If left_out is
      // {WebFetch} and tools lacks an offered Grep, Grep joins it.
      for (std::string& tool : tools_without(default_tools_for_kind(agent.kind), agent.tools)) {
        const bool is_meant = !agent.tools.empty() && lists_tool(former, tool);
        if (is_meant && !lists_tool(agent.left_out, tool))
          agent.left_out.push_back(std::move(tool));
      }
    } else if (!agent.tools.empty()) {
      agent.left_out = formerly_left_out(agent.tools);
    }
    return show_tools(agent);
  }
  // A subagent's own list stands as written. With none and readonly set to false it gets the four
  // reading tools and then the four writing ones.
  if (!agent.tools.empty()) return;
  agent.tools = default_tools_for_kind(agent.kind);
  if (!agent.readonly) {
    agent.tools.insert(agent.tools.end(), kWritingTools.begin(), kWritingTools.end());
  }
}

std::optional<CustomAgentDetail> read_markdown(const std::string& text) {
  DefinitionFile file = read_definition(text);
  const auto name = file.text({"name"});
  const auto description = file.text({"description"});
  if (!name || !description) return std::nullopt;
  CustomAgentDetail agent{.agent_id = file.text({"id"}).value_or(*name),
                          .name = *name,
                          .description = *description,
                          .prompt = file.body};
  if (const auto* tools = file.list("tools")) agent.tools = *tools;
  const auto* policy = file.list("user_context_policy");
  // The last argument points into file, so complete() has to be done with it before entries are
  // erased below.
  complete(agent, file.text({"kind"}), file.flag({"review"}), file.flag({"readonly"}),
           file.text({"model"}), policy ? std::optional(*policy) : std::nullopt,
           file.list(kLeftOut));

  // Keys that became fields go from both maps, even if they had the wrong form, and the rest is
  // kept for rendering. A new field has to be listed here, or render_custom_agent_markdown could
  // write its key twice. A web entry stays among the rest, where spec_of in subagent_catalog.cpp
  // looks it up.
  for (const char* known : {"id", "name", "description", "kind", "tools", "readonly", "review",
                            "model", "user_context_policy", kLeftOut}) {
    file.scalars.erase(known);
    file.lists.erase(known);
  }
  agent.other_texts.insert(file.scalars.begin(), file.scalars.end());
  agent.other_lists.insert(file.lists.begin(), file.lists.end());
  return agent;
}

// The form of older versions.
std::optional<CustomAgentDetail> read_json(const std::string& text, const std::string& stem) {
  // Asks for less than the Markdown form: the id falls back to the file's stem, the name to the
  // id. No left_out list is passed on, so for a mode complete() derives one from the tools, if
  // there are any.
  const Json file = parse_json(text);
  if (!file.object()) return std::nullopt;
  const std::string id = trimmed_text(first_member(file, {"agentId", "id"})).value_or(stem);
  CustomAgentDetail agent{.agent_id = id,
                          .name = trimmed_text(file["name"]).value_or(id),
                          .description = trimmed_text(file["description"]).value_or(""),
                          .prompt = trimmed_text(file["prompt"]).value_or(""),
                          .tools = texts_in(file["tools"])};
  const auto kind = file["kind"].text();
  const Json& policy = first_member(file, {"userContextPolicy", "user_context_policy"});
  complete(agent, kind ? std::optional(std::string(*kind)) : std::nullopt, file["review"].boolean(),
           file["readonly"].boolean(), trimmed_text(file["model"]),
           policy.array() ? std::optional(texts_in(policy)) : std::nullopt);
  return agent;
}

// Yields nothing for another extension, an unreadable file or a Failure while parsing, so that one
// bad file doesn't end the scan.
std::optional<CustomAgentDetail> read_agent(const fs::path& path, const ProjectFiles& files) {
  const std::string extension = to_lower(path.extension().native());
  if (extension != ".md" && extension != ".json") return std::nullopt;
  const auto text = files.read(path);
  if (!text) return std::nullopt;
  try {
    return extension == ".md" ? read_markdown(*text) : read_json(*text, path.stem());
  } catch (const Failure&) {  // then it is something else
    return std::nullopt;
  }
}

void append_list(std::string& text, const std::string& name, const Texts& items) {
  if (items.empty()) return;
  text += name + ":\n";
  for (const std::string& item : items) text += "  - " + definition_value(item) + "\n";
}

}  // namespace

bool names_writing_tool(const Texts& tools) {
  return std::ranges::any_of(tools, [](const std::string& tool) {
    return std::ranges::any_of(kWritingTools,
                               [&](const char* it) { return equal_ignoring_case(tool, it); });
  });
}

fs::path user_agents(const fs::path& user_root) { return user_root / "agents"; }
fs::path project_agents(const fs::path& project) { return project / ".brask/agents"; }

std::vector<CustomAgentDetail> scan_custom_agents(const fs::path& user_root,
                                                  const std::optional<fs::path>& project) {
  // The order decides who wins: the first agent with an id keeps it, so a user's Helper hides a
  // project's helper.
  std::vector<std::pair<std::string, fs::path>> places = {{"user", user_agents(user_root)}};
  if (project) {
    places.emplace_back("project", project_agents(*project));
    places.emplace_back("project", *project / ".marivex/agents");
  }
  std::vector<CustomAgentDetail> agents;
  std::set<std::string> ids;
  const ProjectFiles files(project);
  for (const auto& [level, directory] : places) {
    for (const fs::path& path : ProjectFiles::list(directory)) {
      auto agent = read_agent(path, files);
      // Comes before the id is noted, so a project's mode, which is passed over, doesn't take the
      // id from an agent that follows.
      if (!agent || (agent->is_mode() && level == "project")) continue;
      if (!ids.insert(to_lower(agent->agent_id)).second) continue;
      // load_subagent_catalog compares this with the source of its own specs to recognise a file,
      // so both must go through canonical_text.
      agent->path = canonical_text(path);
      agent->level = level;
      agents.push_back(*std::move(agent));
    }
  }
  return agents;
}

std::string render_custom_agent_markdown(const CustomAgentDetail& agent) {
  const auto flag = [](bool value) { return value ? "true\n" : "false\n"; };
  std::string text = "---\n";
  text += "id: " + definition_value(agent.agent_id) + "\n";
  text += "name: " + quoted_definition_value(agent.name) + "\n";
  text += "description: " + quoted_definition_value(agent.description) + "\n";
  text += "kind: " + agent.kind + "\n";
  append_list(text, "tools", agent.tools);
  append_list(text, kLeftOut, agent.left_out);
  // Without this line the mode would be read back as having no such list, and complete() would
  // derive one from its tools.
  if (agent.is_mode() && agent.left_out.empty()) text += std::string(kLeftOut) + ": []\n";
  text += std::string("readonly: ") + flag(agent.readonly);
  if (!agent.is_mode()) text += std::string("review: ") + flag(agent.review);
  // A subagent's usual model isn't written, so it goes on following default_model_for_kind. A
  // mode's is, and counts as explicit once read back.
  if (agent.model_is_explicit || agent.is_mode()) {
    text += "model: " + definition_value(agent.model) + "\n";
  }
  append_list(text, "user_context_policy", agent.user_context_policy);
  if (agent.user_context_policy.empty()) text += "user_context_policy: []\n";  // else the usual one
  for (const auto& [name, value] : agent.other_texts) {
    text += name + ": " + definition_value(value) + "\n";
  }
  for (const auto& [name, items] : agent.other_lists) append_list(text, name, items);
  return text + "---\n\n" + std::string(trim(agent.prompt)) + "\n";
}

Texts default_tools_for_kind(std::string_view kind) {
  if (kind != "mode") return {"LS", "Read", "Glob", "Grep"};
  return choosable_tools();
}

Texts tools_without(Texts tools, const Texts& others) {
  std::erase_if(tools, [&](const std::string& tool) { return lists_tool(others, tool); });
  return tools;
}

void choose_tools(CustomAgentDetail& agent, Texts tools) {
  // Has to happen before tools is moved away. The list is replaced, not added to, so a tool chosen
  // again is no longer left out.
  if (agent.is_mode()) agent.left_out = tools_without(default_tools_for_kind(agent.kind), tools);
  agent.tools = std::move(tools);
}

Texts formerly_offered_tools() {
  // Not to be extended with new tools: complete() and formerly_left_out() take a name that is
  // listed here but absent from an earlier choice as left out.
  return {"Read",         "Glob",       "Grep",        "Write",      "Edit",      "Delete",
          "ExecCommand",  "WriteStdin", "ExecControl", "AgentSpawn", "AgentFork", "AgentSendInput",
          "AgentControl", "AgentList",  "AgentWait",   "ListModels", "Skill",     "WebSearch",
          "WebFetch",     "get_goal",   "create_goal", "update_goal"};
}

Texts default_user_context_policy(std::string_view kind) {
  if (kind == "mode") return {"workspace_context", kInstructions};
  return {"workspace_context"};
}

Texts formerly_left_out(const Texts& chosen) {
  // A choice of all former tools but Read gives Read, and with it read_files, ReadPdf and
  // InspectImage, unless the choice names those.
  Texts left_out = tools_without(formerly_offered_tools(), chosen);
  if (lists_tool(left_out, "Read")) {
    const Texts newer = tools_without({"read_files", "ReadPdf", "InspectImage"}, chosen);
    left_out.insert(left_out.end(), newer.begin(), newer.end());
  }
  return left_out;
}

std::string default_model_for_kind(std::string_view kind) {
  return kind == "mode" ? "primary" : "fast";
}

bool wants_instructions(const Texts& user_context_policy) {
  return std::ranges::find(user_context_policy, kInstructions) != user_context_policy.end();
}

Texts known_user_context_policy(Texts policy) {
  // A policy of unknown words alone ends up empty, which is not the same as the default.
  std::erase_if(policy, [](const std::string& word) { return !is_known_policy(word); });
  return policy;
}

}  // namespace brask
