// Results of tools in the forms that the application's cards know.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "external_agents/client/acp_tools.h"

namespace brask {

// The result of a call that has ended well; null when there is nothing to show.
Json tool_result(const std::string& tool_name, const std::optional<Json>& raw_output,
                 const std::vector<acp::ToolContent>& content,
                 const std::vector<acp::ToolLocation>& locations);
// Why a call has failed.
std::string tool_failure(const std::optional<Json>& raw_output,
                         const std::vector<acp::ToolContent>& content);

// Some agents put a slash before the drive of a path.
std::string shown_path(std::string_view path);

}  // namespace brask
