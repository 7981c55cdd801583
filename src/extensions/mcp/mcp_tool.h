// The tools of MCP servers, as agents have them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "agent/turn/kernel_extension.h"
#include "extensions/mcp/records.h"

namespace brask {

class McpHub;

// The names under which agents know the tools of a server: "mcp__my_server__read_file". A name
// means the same tool for as long as the servers stand in the document as they do, whichever run.
std::vector<std::string> mcp_tool_names(const Json& document, const std::string& server_id,
                                        const std::vector<McpToolInfo>& tools);

// Each call goes to whatever connection its server has then.
class McpTool final : public KernelTool {
 public:
  // The hub has to outlive it.
  McpTool(const McpHub& hub, std::string server_id, std::string server_name,
          const McpToolInfo& tool, std::string name);

  const std::string& server_name() const { return server_name_; }
  // As far as its server says so.
  bool only_reads() const { return only_reads_; }
  // For lists that people see.
  Json chat_entry() const;

  std::string name() const override { return name_; }
  std::string description() const override;
  Json input_schema() const override { return input_schema_; }
  bool is_deferred() const override { return true; }
  Intents permission_intents(const Json&, const EngineSettings&) const override;
  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override;

 private:
  void ask_for_kept_files(const Json& arguments, const ToolCtx& context) const;

  const McpHub& hub_;
  const std::string server_id_;
  const std::string server_name_;
  const std::string tool_;
  const std::string name_;
  const std::string description_;
  Json input_schema_;
  const bool only_reads_;
};

// What a model reads of the result of a "tools/call".
ToolOutput mcp_tool_output(const Json& result);

// Gives a session the tools of all servers that are connected when a turn begins.
std::shared_ptr<KernelExtension> mcp_tools(const McpHub& hub);

}  // namespace brask
