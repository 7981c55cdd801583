/*
 * Puts together the general set of tools, and lists their names together with those of some that
 * extensions bring.
 */
#include "agent/subagents/general_tools.h"

#include <algorithm>
#include <iterator>

#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"

namespace brask {

std::vector<ToolCatalog::Tool> general_tools() {
  std::vector<ToolCatalog::Tool> tools = standard_tools();
  std::ranges::move(web_tools(), std::back_inserter(tools));
  tools.push_back(research_notebook_tool(true));
  tools.push_back(read_files_tool(true));
  return tools;
}

std::vector<std::string> choosable_tools() {
  std::vector<std::string> names;
  for (const auto& tool : general_tools()) names.push_back(tool->name());
  // The first four must match what the tools in subagents.cpp call themselves.
  for (const char* of_extensions :
       {"AgentList", "AgentSpawn", "AgentWait", "AgentInterrupt", "LoadSkill"}) {
    names.emplace_back(of_extensions);
  }
  return names;
}

}  // namespace brask
