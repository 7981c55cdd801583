/*
 * Builds the list of built-in tools by putting further ones at fixed places among the standard
 * tools, and describes a tool as JSON.
 */
#include "agent/modes/tool_list.h"

#include <algorithm>

#include "agent/tool_effects.h"
#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"
#include "models/engine_settings.h"

namespace brask {

std::vector<std::shared_ptr<const KernelTool>> all_builtin_tools() {
  auto tools = standard_tools();
  tools.insert(tools.begin() + 1, read_files_tool());
  // Looked up only after the insertion above, which would have made an earlier iterator invalid.
  // ExecCommand has to be in the list, since the next insertion goes right behind it.
  const auto shell = std::ranges::find(tools, "ExecCommand", &KernelTool::name);
  tools.insert(shell + 1, bash_tool("user", "shell"));
  tools.insert(tools.end(), {web_search_tool(), web_fetch_tool(), read_pdf_tool(),
                             inspect_image_tool(), research_notebook_tool()});
  return tools;
}

bool is_read_only_tool(const KernelTool& tool) { return is_shown_as_reading(tool.name()); }

// Whether a tool may run beside others can depend on its arguments; here it is asked with none and
// with fresh settings.
Json describe_tool(const KernelTool& tool) {
  return {{"name", tool.name()},
          {"description", tool.description()},
          {"input_schema", tool.input_schema()},
          {"output_schema", JsonObject()},
          {"is_readonly", is_read_only_tool(tool)},
          {"is_concurrency_safe", tool.concurrency_safe(JsonObject(), EngineSettings::fresh())}};
}

}  // namespace brask
