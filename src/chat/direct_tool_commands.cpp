/*
 * Handles two router commands, one that checks the input of a built-in tool and one that runs the
 * tool at once. Both go through tool_request(), which matches the tool name, picks out the input
 * and resolves the workspace to a real directory on this machine. A parameter may come under
 * either of two names as long as they agree. A wrong name or workspace ends the command with a
 * Failure, while a Failure of the running tool becomes part of the answer.
 */
#include <algorithm>
#include <filesystem>

#include "agent/modes/tool_list.h"
#include "agent/tools/direct_tools.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "chat/commands.h"
#include "sessions/place/work_place.h"
#include "sessions/store/session_scope.h"
#include "settings/activity.h"
#include "workspaces/catalog/project.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A parameter with two names, which may not contradict each other. Null when neither is there.
const Json& either(const Json& request, const char* name, const char* other) {
  const Json& first = request[name];
  const Json& second = request[other];
  // Both names may be sent if their values are equal. A null counts as absent, so {"toolName":
  // null, "tool_name": "X"} gives "X".
  if (!first.is_null() && !second.is_null() && !(first == second)) {
    throw Failure(fill_in("Conflicting aliases for {}", name));
  }
  return first.is_null() ? second : first;
}

// Gives nullopt when the parameter is absent. A value that is no string reads as "" here and is
// refused like a blank one. The text comes back untrimmed, so callers trim it where that matters.
std::optional<std::string> either_text(const Json& request, const char* name, const char* other) {
  const Json& value = either(request, name, other);
  if (value.is_null()) return std::nullopt;
  if (is_blank(value.text().value_or(""))) throw Failure("Expected a nonempty string");
  return std::string(*value.text());
}

fs::path local_directory(const std::string& written) {
  const fs::path path = written;
  if (!path.is_absolute()) throw Failure("Workspace root must be an absolute directory");
  // canonical() follows links and "..", and needs the path to exist. With the error code it
  // reports a missing path without throwing, so the caller gets the Failure below.
  std::error_code error;
  fs::path real = fs::canonical(path, error);
  if (error || !fs::is_directory(real, error)) {
    throw Failure("Workspace must resolve to an existing directory");
  }
  return real;
}

// What belongs to another machine never runs here.
fs::path workspace_of(const Call& call, const WorkspaceStore& workspaces) {
  const Json& request = call.params();
  const Failure remote("Remote workspaces cannot be used for local execution");
  // Another machine shows in three places: the scope of the call, the kind named in the request
  // and, further down, the registered workspace.
  if (SessionScope::of(call).is_remote()) refuse_remote();
  if (const auto kind = either_text(request, "workspaceKind", "workspace_kind")) {
    const std::string word = to_lower(trim(*kind));
    if (word == "remote") throw remote;
    // The kind is a filter and has no say in which directory is chosen. " Local " passes, as it is
    // trimmed and lowered first.
    if (word != "normal" && word != "assistant" && word != "local") {
      throw Failure("Unsupported workspace kind for local tools");
    }
  }
  const auto id = either_text(request, "workspaceId", "workspace_id");
  const auto path = either_text(request, "workspacePath", "workspace_path");
  // An id goes before a path in the lookup. An unknown id is an error, but an unknown path leaves
  // this empty and may still be used below.
  const auto known = [&]() -> std::optional<WorkspaceInfoDto> {
    if (id) {
      auto found = workspaces.find_workspace_any(std::string(trim(*id)));
      if (!found) throw Failure("Unknown workspaceId");
      return found;
    }
    if (!path) return std::nullopt;
    // The path is looked up as written and then in its resolved form, so that a link leads to a
    // workspace registered under its real path.
    auto found = workspaces.find_workspace_by_path(*path);
    return found ? found
                 : workspaces.find_workspace_by_path(to_utf8(local_directory(*path).native()));
  }();
  if (known &&
      (known->has_remote_identity() || equal_ignoring_case(known->workspace_kind, "remote"))) {
    throw remote;
  }
  if (!known && !path) throw Failure("A workspacePath or registered workspaceId is required");
  // A directory need not be registered: an absolute path to an existing one is enough.
  if (!known) return local_directory(*path);
  if (!path) return local_directory(known->root_path);
  // It may be a working tree of the project.
  const fs::path root = local_directory(*path);
  // When a path is given it becomes the root, not the registered root_path, provided that it fits
  // the workspace.
  if (!fits_workspace(workspaces, *known, root)) {
    throw Failure("workspacePath does not match the registered workspace");
  }
  return root;
}

struct ToolRequest {
  std::string tool;
  Json input;
  fs::path root;
};
ToolRequest tool_request(const Call& call, const WorkspaceStore& workspaces) {
  const auto name = either_text(call.params(), "toolName", "tool_name");
  if (!name) throw Failure("Missing 'toolName' parameter");
  std::string tool(trim(*name));
  const auto tools = all_builtin_tools();
  // The match is exact, including case; only blanks around the name are forgiven.
  if (std::ranges::none_of(tools, [&](const auto& it) { return it->name() == tool; })) {
    throw Failure(fill_in("Tool '{}' not found", tool));
  }
  // Braces evaluate from left to right, so conflicting names for the input are reported before the
  // workspace is looked at.
  return {std::move(tool), either(call.params(), "input", "parameters"),
          workspace_of(call, workspaces)};
}

constexpr const char* kNoObject = "Tool input must be a JSON object";

Json validate(const Call& call, const WorkspaceStore& workspaces) {
  const auto [tool, input, root] = tool_request(call, workspaces);
  // Input that is no object is answered with valid false and code 400. The target is worked out
  // for its checks alone: what it throws ends the command instead of appearing in the answer.
  const bool valid = input.object();
  if (valid) direct_tool_target(tool, input, root);
  return {{"tool_name", tool},
          {"valid", valid},
          {"message", valid ? Json() : Json(kNoObject)},
          {"error_code", valid ? Json() : Json(400)},
          {"meta", nullptr}};
}

Json execute(const Call& call, const WorkspaceStore& workspaces, Activity& activity) {
  // The clock starts before the request is resolved, so duration_ms includes finding the
  // workspace.
  const auto start = Clock::now();
  const auto [tool, input, root] = tool_request(call, workspaces);
  JsonObject answer = {{"tool_name", tool},
                       {"success", false},
                       {"result", nullptr},
                       {"error", nullptr},
                       {"validation_error", nullptr}};
  if (!input.object()) {
    answer.set("validation_error", kNoObject);
  } else {
    // Counts attempts: a tool that fails is counted, input that is no object is not.
    ++activity.tools_executed;
    try {
      answer.set("result", run_direct_tool(tool, input, root));
      // Set after the tool has returned, so a Failure leaves success false and result null.
      // Exceptions of other types are not caught here.
      answer.set("success", true);
    } catch (const Failure& failure) {
      answer.set("error", failure.what());
    }
  }
  answer.set("duration_ms",
             std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count());
  return answer;
}

}  // namespace

void add_direct_tool_commands(Router& router, const WorkspaceStore& workspaces,
                              Activity& activity) {
  router.add("validate_tool_input", [&](Call& call) { return validate(call, workspaces); });
  router.add("execute_tool", [&](Call& call) { return execute(call, workspaces, activity); });
}

}  // namespace brask
