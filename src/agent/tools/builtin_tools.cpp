#include "agent/tools/builtin_tools.h"

namespace brask {

std::vector<std::shared_ptr<const KernelTool>> standard_tools() {
  return {
      read_tool(),       edit_tool(), write_tool(), delete_tool(),       ls_tool(),
      file_stats_tool(), glob_tool(), grep_tool(),  exec_command_tool(), ask_user_question_tool(),
      todo_write_tool()};
}

}  // namespace brask
