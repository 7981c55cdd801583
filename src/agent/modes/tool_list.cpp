#include "agent/modes/tool_list.h"

#include "agent/tool_effects.h"
#include "agent/tools/builtin_tools.h"
#include "agent/web/web_tools.h"
#include "models/engine_settings.h"

namespace brask {

std::vector<std::shared_ptr<const KernelTool>> all_builtin_tools() {
  return {read_tool(),
          read_files_tool(),
          edit_tool(),
          write_tool(),
          delete_tool(),
          ls_tool(),
          file_stats_tool(),
          glob_tool(),
          grep_tool(),
          exec_command_tool(),
          bash_tool("user", "shell"),
          ask_user_question_tool(),
          todo_write_tool(),
          web_search_tool(),
          web_fetch_tool(),
          read_pdf_tool(),
          inspect_image_tool(),
          research_notebook_tool()};
}

bool is_read_only_tool(const KernelTool& tool) { return is_shown_as_reading(tool.name()); }

Json describe_tool(const KernelTool& tool) {
  return {{"name", tool.name()},
          {"description", tool.description()},
          {"input_schema", tool.input_schema()},
          {"output_schema", JsonObject()},
          {"is_readonly", is_read_only_tool(tool)},
          {"is_concurrency_safe", tool.concurrency_safe(JsonObject(), EngineSettings::fresh())}};
}

}  // namespace brask
