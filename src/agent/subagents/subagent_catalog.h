// The agents that another agent can hand a task to: some built-in ones, and those that users have
// described in files of their own.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/turn/tool_catalog.h"

namespace brask {

struct SubagentSpec {
  std::string id;
  std::string name;
  std::string description;
  std::optional<std::string> preferred_model;  // else that of the agent that asks
  std::string system_prompt;
  std::string source = "builtin";  // or its file
  bool readonly = false;
  bool web = false;
  std::vector<std::string> tools = {};  // the usual ones when there are none
  bool wants_instructions = false;      // of the project, which those who write get in any case
};

std::vector<SubagentSpec> builtin_subagent_specs();

// All there are, those of a workspace among them, by their ids. Users' own take the place of
// built-in ones; those of a workspace do as well, but for the ones that judge what others have
// done.
std::map<std::string, SubagentSpec> load_subagent_catalog(
    const std::optional<std::filesystem::path>& workspace);

// What such an agent works with. Its file may also name tools that the agent has whom it helps.
std::vector<std::shared_ptr<const KernelTool>> subagent_tools(
    const SubagentSpec& spec, const ToolCatalog& helped = ToolCatalog());

}  // namespace brask
