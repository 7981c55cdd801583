// ToolHost: all tools that the daemon offers to agents, by name.
#pragma once

#include <string_view>

#include "orchestration/server_tool.h"

namespace brask {

// What the user is asked when an agent wants to use the tool.
std::string question_about(std::string_view tool);

// For any number of tasks. Nothing changes after it is made.
class ToolHost {
 public:
  explicit ToolHost(std::vector<ToolFamily> families);

  const std::vector<ServerTool>& tools() const { return tools_; }
  bool has(std::string_view name) const { return find(name); }
  // The answer to "tools/list", as a text.
  const std::string& listing() const { return listing_; }

  // Checks the arguments, and runs the tool. Throws JsonRpcError.
  Json call(const ToolCaller& caller, std::string_view name, Json arguments) const;

 private:
  const ServerTool* find(std::string_view name) const;

  std::vector<ServerTool> tools_;
  std::string listing_;
};

}  // namespace brask
