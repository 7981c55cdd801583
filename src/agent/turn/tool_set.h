// ToolSet: the tools that a session's model can call.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "agent/tool.h"

namespace brask {

class ToolSet {
 public:
  using Tool = std::shared_ptr<const KernelTool>;

  ToolSet() = default;
  // Throws Failure when two have one name.
  explicit ToolSet(std::vector<Tool> tools);

  // Null when there is none.
  const KernelTool* find(std::string_view name) const;

  // What the model is told of them: {"name", "description", "parameters"}, in their order.
  const std::vector<Json>& specs() const { return specs_; }

 private:
  std::vector<Tool> tools_;
  std::vector<Json> specs_;
};

}  // namespace brask
