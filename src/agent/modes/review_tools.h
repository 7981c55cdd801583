// The tools of the reviewing mode: git without a way to change anything, and verdicts that are
// saved in the workspace.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"

namespace brask {

std::shared_ptr<const KernelTool> git_inspect_tool();
std::shared_ptr<const KernelTool> save_review_verdict_tool();

// The command line for one of the git commands that only look. Throws ToolError for all others,
// and for arguments that could do more.
std::string build_readonly_git_command(std::string_view subcommand,
                                       const std::vector<std::string>& arguments);

}  // namespace brask
