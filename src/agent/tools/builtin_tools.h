// The tools that agents have from the start.
#pragma once

#include <memory>
#include <vector>

#include "agent/tool.h"

namespace brask {

std::shared_ptr<const KernelTool> read_tool();
std::shared_ptr<const KernelTool> edit_tool();
std::shared_ptr<const KernelTool> write_tool();
std::shared_ptr<const KernelTool> delete_tool();
std::shared_ptr<const KernelTool> ls_tool();
std::shared_ptr<const KernelTool> file_stats_tool();
std::shared_ptr<const KernelTool> glob_tool();
std::shared_ptr<const KernelTool> grep_tool();
std::shared_ptr<const KernelTool> ask_user_question_tool();
std::shared_ptr<const KernelTool> todo_write_tool();

}  // namespace brask
