#include "agent/turn/tool_set.h"

#include <algorithm>

#include "base/text/in_quotes.h"

namespace brask {

ToolSet::ToolSet(std::vector<Tool> tools) {
  for (Tool& tool : tools) {
    const std::string name = tool->name();
    if (find(name)) throw Failure("duplicate tool name " + in_quotes(name));
    specs_.push_back({{"name", name},
                      {"description", tool->description()},
                      {"parameters", tool->input_schema()}});
    tools_.push_back(std::move(tool));
  }
}

const KernelTool* ToolSet::find(std::string_view name) const {
  const auto found =
      std::ranges::find_if(tools_, [&](const Tool& tool) { return tool->name() == name; });
  return found == tools_.end() ? nullptr : found->get();
}

}  // namespace brask
