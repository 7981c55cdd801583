// ToolCatalog: the tools that a model can call, and how it gets to know them. Of most it is
// told with every request; deferred ones it looks up with "GetToolSpec" when it needs them,
// and calls through "CallDeferredTool".
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"

namespace brask {

inline constexpr std::string_view kGetToolSpec = "GetToolSpec";
inline constexpr std::string_view kCallDeferredTool = "CallDeferredTool";

class ToolCatalog {
 public:
  using Tool = std::shared_ptr<const KernelTool>;

  // Each has a name of its own. "GetToolSpec" is described by the tools that it can look up, unless
  // `lookup` is another description.
  explicit ToolCatalog(const std::vector<Tool>& tools = {}, const Json& lookup = {});

  // Null when there is none. Deferred tools are found as well.
  const KernelTool* find(std::string_view name) const;
  // The same, for who needs the tool for longer.
  Tool share(std::string_view name) const;

  // What the model is told with every request, in this order: {"type", "name", "description",
  // "parameters"}.
  const std::vector<Json>& specs() const { return specs_; }

  // How the model is told of "GetToolSpec"; null when there is none.
  Json lookup() const;
  // The deferred tools, with what is said of each where there is little room.
  std::map<std::string, std::string> deferred() const;

  // Answers a call of "GetToolSpec".
  ToolOutput look_up(const Json& arguments) const;

  struct Entry {
    Tool tool;
    std::string name;
    std::string name_space;
    std::string local_name;
    std::string description;
    Json parameters;
    std::string summary;  // blank unless the tool is deferred
  };

 private:
  std::vector<Entry> entries_;
  std::vector<Json> specs_;
};

}  // namespace brask
