#include "orchestration/tool_host.h"

#include <algorithm>
#include <iterator>

#include "agent/tool_effects.h"
#include "base/json/schema_check.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// What agents often get wrong.
struct Hint {
  std::string_view tool, fault, text;
};
constexpr Hint kHints[] = {
    {"memory_search", "queries", " (use singular `query` string)"},
    {"memory_search", "scopes", " (use singular `scope` string)"},
    {"job_status", "unexpected property tail", " (use `tailLines` instead of `tail`)"},
    {"job_start", "unexpected property description", " (use `title` instead of `description`)"},
    {"job_start", "missing required property sessionId", " (pass the active Brask sessionId)"},
};

std::string_view hint_for(std::string_view tool, const std::string& fault) {
  const auto found = std::ranges::find_if(kHints, [&](const Hint& hint) {
    return hint.tool == tool && fault.find(hint.fault) != fault.npos;
  });
  return found == std::end(kHints) ? "" : found->text;
}

}  // namespace

std::string question_about(std::string_view tool) {
  return std::string(tool) +
         (tool == "worker_start" ? ": the worker will run commands without asking" : "");
}

ToolHost::ToolHost(std::vector<ToolFamily> families) {
  JsonArray listed;
  for (ToolFamily& family : families) {
    for (ServerTool& tool : family) {
      listed.push_back({{"name", tool.name},
                        {"description", tool.description},
                        {"inputSchema", tool.input_schema}});
      tools_.push_back(std::move(tool));
    }
  }
  listing_ = write_json({{"tools", std::move(listed)}});
}

const ServerTool* ToolHost::find(std::string_view name) const {
  const auto found = std::ranges::find(tools_, name, &ServerTool::name);
  return found == tools_.end() ? nullptr : &*found;
}

Json ToolHost::call(const ToolCaller& caller, std::string_view name, Json arguments) const {
  const ServerTool* tool = find(name);
  if (!tool) throw JsonRpcError(ToolCode::kNotFound, "Unknown tool: " + std::string(name));
  if (caller.only_reads && !changes_no_files(effect_of(name))) {
    throw JsonRpcError(ToolCode::kForbidden,
                       fill_in("{} is not allowed in a session that only reads", name));
  }
  const Json said = arguments;
  if (tool->complete) tool->complete(caller, arguments);
  if (const auto fault = schema_fault(arguments, tool->input_schema)) {
    throw JsonRpcError(
        JsonRpcError::kInvalidParams,
        fill_in("Invalid arguments for {}: {}{}", name, *fault, hint_for(name, *fault)),
        Json{{"tool", name}});
  }
  if (caller.allows && may_do_anything(effect_of(name)) && !caller.allows(name, said)) {
    throw JsonRpcError(ToolCode::kForbidden, fill_in("The user hasn't allowed {}", name));
  }
  try {
    return tool->run(caller, arguments);
  } catch (const JsonRpcError&) {
    throw;
  } catch (const Failure& failure) {
    throw JsonRpcError(JsonRpcError::kInternal, failure.what());
  }
}

}  // namespace brask
