/*
 * Keeps the tools of several families in one list and their tools/list answer ready as text.
 * call() takes a request through fixed stages: it finds the tool, refuses a changing one to a
 * caller that only reads, completes the arguments, checks them against the schema, asks the
 * caller's allows function if there is one, and runs the tool. Later stages rely on the earlier
 * ones: the intents and the tool itself get arguments that are completed and checked.
 */
#include "orchestration/tool_host.h"

#include <algorithm>
#include <iterator>

#include "agent/tool_effects.h"
#include "base/json/first_member.h"
#include "base/json/schema_check.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"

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

// The fault is searched for a part of its text, and the first hint that fits wins. Without one the
// result is empty, so the message ends with the fault itself.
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

std::vector<PermissionIntent> usual_intents(const std::string& tool, const Json& arguments) {
  constexpr std::size_t kLongest = 120;
  if (changes_no_files(effect_of(tool))) return {};
  const Json& about = first_member(
      arguments, {"title", "prompt", "tool", "jobId", "missionId", "workerId", "profileId"});
  // Cut to 120 characters; a member that is no text shows as empty.
  const std::string shown(first_characters(about.text().value_or(""), kLongest));
  std::vector<PermissionIntent> intents{CustomIntent{tool, shown}};
  // Another agent may be free to do what it's told: so the user sees all of that, and who has
  // allowed one task hasn't allowed the next of the same title.
  std::vector<std::string> told;
  for (const char* name : {"prompt", "content", "summary", "doneMeans", "handoff"}) {
    const auto text = arguments[name].text();
    if (text && !text->empty()) told.emplace_back(*text);
  }
  // A lone prompt "Fix it" is already shown whole, so one intent is enough. With the title
  // "Tests", or with a prompt of 200 characters that was cut to 120, the full text follows as a
  // second intent.
  if (const std::string all = joined(told, "\n\n"); !all.empty() && all != shown) {
    intents.push_back(CustomIntent{"tell_agent", all});
  }
  return intents;
}

ToolHost::ToolHost(std::vector<ToolFamily> families) {
  JsonArray listed;
  for (ToolFamily& family : families) {
    for (ServerTool& tool : family) {
      listed.push_back({{"name", tool.name},
                        {"description", tool.description},
                        {"inputSchema", tool.input_schema}});
      // Moved only after the listing has copied its members from the tool.
      tools_.push_back(std::move(tool));
    }
  }
  listing_ = write_json({{"tools", std::move(listed)}});
}

// Of two tools with the same name the one added first is found. The pointer stays good because
// tools_ doesn't change after the constructor.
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
  // The question carries the arguments as the agent gave them, while its intents come from the
  // completed ones.
  const Json said = arguments;
  // Has to come before the schema check, so that a member that is renamed or filled in counts as
  // given.
  if (tool->complete) tool->complete(caller, arguments);
  if (const auto fault = schema_fault(arguments, tool->input_schema)) {
    throw JsonRpcError(
        JsonRpcError::kInvalidParams,
        fill_in("Invalid arguments for {}: {}{}", name, *fault, hint_for(name, *fault)),
        Json{{"tool", name}});
  }
  // Reports to the Chief and notes in the project's lists are free for all.
  const auto is_own_work = [&] {
    // The last test is the tool's own: worker_stop, for instance, accepts a worker that was
    // started from the caller's root.
    return effect_of(name) == ToolEffect::notes ||
           reads_from_outside(name, OutsideCaller::other_agent) ||
           (tool->is_own_work && tool->is_own_work(caller, arguments));
  };
  ToolCaller allowed = caller;
  if (caller.allows && !changes_no_files(effect_of(name))) {
    const auto decision =
        caller.allows({tool->name, said, tool->intents_for(caller, arguments), is_own_work()});
    if (!decision.approved()) {
      throw JsonRpcError(ToolCode::kForbidden, fill_in("The user hasn't allowed {}", name));
    }
    allowed.unasked = decision.unasked;
  }
  try {
    return tool->run(allowed, arguments);
  } catch (const JsonRpcError&) {
    // Stands before the handler for Failure, so that a tool's own error code reaches the agent and
    // isn't replaced by kInternal.
    throw;
  } catch (const Failure& failure) {
    throw JsonRpcError(JsonRpcError::kInternal, failure.what());
  }
}

}  // namespace brask
