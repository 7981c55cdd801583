// The tools that agents have from the start.
#pragma once

#include <memory>
#include <string>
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
std::shared_ptr<const KernelTool> exec_command_tool();
std::shared_ptr<const KernelTool> ask_user_question_tool();
std::shared_ptr<const KernelTool> todo_write_tool();

// Modes that live by them tell the model of these at once; for others they are deferred.
std::shared_ptr<const KernelTool> read_files_tool(bool deferred = false);
std::shared_ptr<const KernelTool> research_notebook_tool(bool deferred = false);

// They look at the files of a workspace. Every agent has them, in rooms and as a built-in helper.
std::vector<std::shared_ptr<const KernelTool>> reading_tools();

// The tools of the standard mode, in the order in which the model is told of them.
std::vector<std::shared_ptr<const KernelTool>> standard_tools();

// For modes that have hardly more than a shell. The model reads who it is there, and how
// the shell is called.
std::shared_ptr<const KernelTool> bash_tool(std::string user, std::string shell);

}  // namespace brask
