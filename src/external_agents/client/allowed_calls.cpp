#include "external_agents/client/allowed_calls.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "external_agents/client/permission_rules.h"

namespace brask {

namespace {

// Agents write the name of the server before it: "mcp__brask__job_start", "brask: brask/job_start".
// A command that ends with the name of a tool is none.
bool names_tool(std::string_view name, std::string_view tool) {
  if (!name.ends_with(tool)) return false;
  std::string_view server = name.substr(0, name.size() - tool.size());
  if (server.empty()) return true;
  if (!server.ends_with("__") && !server.ends_with('/') && !server.ends_with(':')) return false;
  if (const auto colon = server.find(": "); colon != server.npos) server.remove_prefix(colon + 2);
  return std::ranges::all_of(server, [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-' || c == '/' ||
           c == ':';
  });
}

// Some put the arguments beside the names of the tool and its server. What stands beside anything
// else may be what nobody has looked at: then there are none.
const Json* arguments_in(const Json& input) {
  constexpr std::string_view kNames[] = {"ServerName", "serverName", "server_name", "server",
                                         "ToolName",   "toolName",   "tool_name",   "tool"};
  constexpr std::string_view kArguments[] = {"Arguments", "arguments", "args"};
  const JsonObject* const members = input.object();
  const Json* given = nullptr;
  for (const auto& [name, value] : members ? *members : JsonObject()) {
    if (std::ranges::find(kNames, std::string_view(name)) != std::end(kNames)) continue;
    if (given || std::ranges::find(kArguments, std::string_view(name)) == std::end(kArguments)) {
      return nullptr;
    }
    given = members->find(name);
  }
  return given;
}

// Some write the arguments as a text.
bool shows(const Json& input, const Json& arguments) {
  if (input == arguments) return true;
  const Json* const given = arguments_in(input);
  if (!given) return false;
  const auto text = given->text();
  if (!text) return *given == arguments;
  try {
    return parse_json(*text) == arguments;
  } catch (const JsonError&) {
    return false;
  }
}

}  // namespace

void AllowedCalls::note(const acp::PermissionRequest& request,
                        const acp::PermissionResponse& answer) {
  constexpr std::ptrdiff_t kMost = 32;
  constexpr auto kOnce = acp::PermissionKind::allow_once;
  const auto how = kind_of(answer, request.options);
  const bool always = how == acp::PermissionKind::allow_always;
  if (!always && how != kOnce) return;
  const Json input = request.tool_call.raw_input.value_or(Json());
  auto name = first_text(input, {"ToolName", "toolName", "tool_name", "tool"});
  // Who always allows "ls" hasn't allowed a tool that is named beside it.
  if (always && !arguments_in(input)) name.reset();
  const auto allowed = allowed_.lock();
  if (std::ranges::count(*allowed, kOnce, &Allowed::how) >= kMost) {
    allowed->erase(std::ranges::find(*allowed, kOnce, &Allowed::how));
  }
  allowed->push_back({to_lower(trim(name ? *name : request.tool_call.title.value_or(""))),
                      always ? std::nullopt : std::optional(input), *how});
}

void AllowedCalls::allow_always(std::string_view tool, const Json& arguments) {
  allowed_.lock()->push_back({std::string(tool), arguments, acp::PermissionKind::allow_always});
}

std::optional<acp::PermissionKind> AllowedCalls::take(std::string_view tool,
                                                      const Json& arguments) {
  const auto allowed = allowed_.lock();
  // What he has said last counts.
  const auto found =
      std::ranges::find_if(allowed->rbegin(), allowed->rend(), [&](const Allowed& it) {
        return names_tool(it.name, tool) && (!it.input || shows(*it.input, arguments));
      });
  if (found == allowed->rend()) return std::nullopt;
  const acp::PermissionKind how = found->how;
  if (how == acp::PermissionKind::allow_once) allowed->erase(std::prev(found.base()));
  return how;
}

}  // namespace brask
