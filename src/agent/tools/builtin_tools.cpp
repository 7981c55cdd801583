/*
 * Puts together the lists of built-in tools that agents start with.
 */
#include "agent/tools/builtin_tools.h"

namespace brask {

using Tools = std::vector<std::shared_ptr<const KernelTool>>;

Tools reading_tools() {
  return {read_tool(), ls_tool(), file_stats_tool(), glob_tool(), grep_tool()};
}

Tools standard_tools() {
  Tools tools = reading_tools();
  // Behind the first tool, so that reading and changing files stand together.
  tools.insert(tools.begin() + 1, {edit_tool(), write_tool(), delete_tool()});
  tools.insert(tools.end(), {exec_command_tool(), ask_user_question_tool(), todo_write_tool()});
  return tools;
}

}  // namespace brask
