/*
 * Gives an agent the tools to list, start, await and cancel child agents, and brings them in as a
 * kernel extension. The extension and its tools share one ChildAgents, which holds the catalog,
 * the limits and the background tasks. on_mount creates it and has to run before before_turn and
 * news; before_turn then narrows the catalog in place, so the tools see what holds for the turn. A
 * background task started by AgentSpawn is later taken out by AgentWait, by AgentInterrupt or,
 * once it has ended, by news.
 */
#include "agent/subagents/subagents.h"

#include <algorithm>

#include "agent/subagents/child_agents.h"
#include "agent/tool_effects.h"
#include "agent/tools/tool_arguments.h"
#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/files/canonical_text.h"
#include "base/files/is_within.h"
#include "base/json/elements.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

using SharedChildren = std::shared_ptr<ChildAgents>;

Json schema(const char* properties, const Json& needed = JsonArray()) {
  Json schema = {
      {"type", "object"}, {"properties", parse_json(properties)}, {"additionalProperties", false}};
  // The list of required members is left out when empty. needed must be an array, as it is
  // dereferenced unchecked.
  if (!needed.array()->empty()) schema.set("required", needed);
  return schema;
}

// For tools that are about one task or several.
Json tasks_schema(const char* one, const char* several) {
  // None of the members is marked as required, since one task or several will do; wanted_tasks
  // refuses a call that names none.
  const Json ids = {{"type", "array"}, {"items", {{"type", "string"}}}};
  Json all = ids;
  all.set("description", several);
  Json other = ids;
  other.set("description", "Alias for `task_ids`.");
  return {{"type", "object"},
          {"properties",
           {{"task_id", {{"type", "string"}, {"description", one}}},
            {"task_ids", std::move(all)},
            {"bg_task_ids", std::move(other)}}},
          {"additionalProperties", false}};
}

class SubagentTool : public KernelTool {
 public:
  explicit SubagentTool(SharedChildren children) : children_(std::move(children)) {}
  bool is_deferred() const override { return true; }

 protected:
  // Only the pointer is constant: before_turn changes the catalog and limits behind it. A tool
  // that outlives the extension still keeps the object alive.
  const SharedChildren children_;
};

class AgentListTool final : public SubagentTool {
 public:
  using SubagentTool::SubagentTool;
  std::string name() const override { return "AgentList"; }
  std::string description() const override {
    return "List available built-in and custom subagents (IDs, read-only status, descriptions) and "
           "any active background tasks.";
  }
  Json input_schema() const override { return schema("{}"); }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }

  ToolOutput execute(const Json&, const ToolCtx&) const override {
    JsonArray agents;
    // Shows the catalog as before_turn has narrowed it, so an agent that may not help in this turn
    // isn't offered.
    for (const auto& [id, spec] : children_->catalog) {
      agents.push_back({{"id", id},
                        {"name", spec.name},
                        {"readonly", spec.readonly},
                        {"description", spec.description},
                        {"preferred_model", spec.preferred_model},
                        {"source", spec.source}});
    }
    const Json all{{"agents", std::move(agents)}, {"background_tasks", children_->list()}};
    return {.text = write_json_pretty(all), .structured = all};
  }
};

class AgentSpawnTool final : public SubagentTool {
 public:
  using SubagentTool::SubagentTool;
  std::string name() const override { return "AgentSpawn"; }
  std::string description() const override {
    return "Spawn an isolated in-process subagent (e.g. `Explore`, `GeneralPurpose`, "
           "`ResearchSpecialist`, `ReviewWorker`, `Verifier`) for a focused subtask. Set "
           "`background: true` to run asynchronously and collect later with `AgentWait`.";
  }
  Json input_schema() const override {
    return schema(R"({
      "agent": {"type": "string",
                "description": "Subagent ID (e.g. `Explore`, `GeneralPurpose`, `Verifier`)."},
      "prompt": {"type": "string",
                 "description": "Clear, self-contained task brief for the subagent."},
      "model_id": {"type": "string",
                   "description": "Optional model override (`primary`, `fast`, or model ID)."},
      "background": {"type": "boolean",
                     "description": "If true, return a `task_id` immediately for later `AgentWait`."}
    })",
                  JsonArray{"agent", "prompt"});
  }
  // Calls may run side by side if the agent only reads. An unknown name counts as writing, so such
  // a call doesn't qualify.
  bool concurrency_safe(const Json& arguments, const EngineSettings&) const override {
    return only_reads(arguments);
  }
  // Of a name that the user knows a project can bring another agent.
  std::string display_description(const Json& arguments) const override {
    const auto found = children_->catalog.find(std::string(agent_of(arguments).value_or("")));
    // Tells by the file's place, not by the name, whether the agent is the project's. The specs
    // hold canonical paths, so the project's has to be made canonical as well.
    const bool is_projects = found != children_->catalog.end() && children_->project &&
                             is_within(found->second.source, canonical_text(*children_->project));
    if (!is_projects) return SubagentTool::display_description(arguments);
    return fill_in("Start the project's own agent `{}`, as {} describes it", found->first,
                   found->second.source);
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    // Starting a read-only agent asks for no permission. Any other call does, also one with an
    // unknown name, since only_reads is false for it.
    if (only_reads(arguments)) return {};
    return {SubagentIntent{std::string(agent_of(arguments).value_or("unknown"))}};
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string agent(trim(agent_of(arguments).value_or("")));
    const std::string prompt(trim(arguments["prompt"].text().value_or("")));
    if (agent.empty()) refuse("AgentSpawn requires `agent`");
    if (prompt.empty()) refuse("AgentSpawn requires non-empty `prompt`");
    const auto found = children_->catalog.find(agent);
    // Answered with the ids that are available, in the catalog's order, so that the model can try
    // again with one of them. Agents that before_turn removed end up here too.
    if (found == children_->catalog.end()) {
      std::string known;
      for (const auto& [id, spec] : children_->catalog) known += (known.empty() ? "" : ", ") + id;
      return ToolOutput::error(fill_in("Unknown subagent `{}`. Available: {}", agent, known));
    }
    ChildJob job{.spec = found->second,
                 .session_id = "brask-subagent-" + new_hex_id(),
                 .prompt = prompt,
                 .wanted_model = std::string(arguments["model_id"].text().value_or("")),
                 .parent_session = context.session_id,
                 .parent_directory = context.session_directory,
                 .parent_turn = context.turn_id,
                 .parent_turn_number = context.turn_number,
                 .parent_call = context.call_id,
                 .parent_agent = context.agent,
                 .limits = children_->limits,
                 .tools = subagent_tools(found->second, children_->helped_tools
                                                            ? children_->helped_tools->catalog()
                                                            : ToolCatalog()),
                 .config = context.config};
    // A background call returns once the task has been started; otherwise run() below holds the
    // call until the child is done.
    if (arguments["background"].boolean() == true) {
      // Kept apart because job is moved into start() on the next line, and the text below still
      // needs the id.
      const std::string session = job.session_id;
      Json started = children_->start(std::move(job));
      // Copied out before started is moved into the answer.
      const std::string task(*started["task_id"].text());
      started.set("status", "started");
      return {
          .text = fill_in("Started background subagent `{}` with task_id `{}` (session `{}`). "
                          "Call `AgentWait` to collect its result or `AgentInterrupt` to cancel "
                          "it.",
                          agent, task, session),
          .structured = std::move(started)};
    }
    const SubagentRunResult result = children_->run(job);
    // A cancel that came while the child was at work ends the call here, before its result is
    // handed over.
    throw_if_cancelled();
    return {
        .text = fill_in("[Subagent {} | status={} | model={} | tool_calls={}]\n{}", result.subagent,
                        result.status, result.model, result.tool_calls, result.summary),
        .structured = Json{{"subagent", result.subagent},
                           {"agent_type", result.subagent},
                           {"child_session_id", result.session_id},
                           {"session_id", result.session_id},
                           {"status", result.status},
                           {"model", result.model},
                           {"tool_calls", result.tool_calls},
                           {"summary", result.summary}},
        .is_error = result.status == "error"};
  }

 private:
  // The view points into arguments and holds only as long as they do. The name agent comes first,
  // agent_type second.
  static std::optional<std::string_view> agent_of(const Json& arguments) {
    return first_member(arguments, {"agent", "agent_type"}).text();
  }
  bool only_reads(const Json& arguments) const {
    const auto found = children_->catalog.find(std::string(agent_of(arguments).value_or("")));
    return found != children_->catalog.end() && found->second.readonly;
  }
};

// The tasks that a call is about, each once.
std::vector<std::string> wanted_tasks(const Json& arguments, std::string_view tool) {
  // Gathers single ids first and then the lists, passing over blanks and values that aren't text.
  // A task_id of a with task_ids of b and a gives a, b. Callers rely on one entry for each id, as
  // they match ids and children by position.
  std::vector<std::string> ids;
  const auto add = [&](const Json& value) {
    const std::string id(trim(value.text().value_or("")));
    if (!id.empty()) add_once(ids, id);
  };
  for (const char* name : {"task_id", "bg_task_id"}) add(arguments[name]);
  for (const char* name : {"task_ids", "bg_task_ids"}) {
    std::ranges::for_each(elements(arguments[name]), add);
  }
  if (ids.empty()) refuse(fill_in("{} requires `task_id` or non-empty `task_ids`", tool));
  return ids;
}

std::string not_found(const std::string& id) {
  return fill_in("No background subagent task found for task_id `{}`.", id);
}

// Waits for the end of a child. A cancel ends the child as well.
Json result_of(const std::string& id, std::optional<ChildAgent>& child, std::string& section) {
  // The fault stands if there is no child, and is replaced by the message if the task throws.
  // Either way the caller gets an entry with status error rather than an exception, so the other
  // tasks of a batch are still reported. The text for the model goes into section, the structured
  // form is returned.
  std::string fault = not_found(id);
  if (child) {
    try {
      const SubagentRunResult result = child->task.join();
      section = fill_in("[Subagent {} | task_id={} | status={} | tool_calls={}]\n{}",
                        result.subagent, id, result.status, result.tool_calls, result.summary);
      Json all = child->ids();
      all.set("status", result.status);
      all.set("model", result.model);
      all.set("tool_calls", result.tool_calls);
      all.set("summary", result.summary);
      return all;
    } catch (const std::exception& error) {
      fault = error.what();
    }
  }
  section = fill_in("[task_id={} | status=error]\n{}", id, fault);
  return {{"task_id", id}, {"bg_task_id", id}, {"status", "error"}, {"error", fault}};
}

class AgentWaitTool final : public SubagentTool {
 public:
  using SubagentTool::SubagentTool;
  std::string name() const override { return "AgentWait"; }
  std::string description() const override {
    return fill_in(
        "Claim one or more background AgentSpawn results concurrently (`task_id` or "
        "`task_ids`). Unclaimed results expire after {} minutes; only the latest {} are "
        "retained.",
        ChildAgents::kClaimable.count(), ChildAgents::kMostUnclaimed);
  }
  Json input_schema() const override {
    return tasks_schema("Single task ID returned by `AgentSpawn`.",
                        "Batch of task IDs returned by `AgentSpawn` to await concurrently.");
  }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    const auto ids = wanted_tasks(arguments, name());
    // Takes the tasks out of the shared object, so that their results are told once. The answer
    // has a place for each id in the same order, empty where no such task was held.
    auto children = children_->take(ids);
    std::string text;
    JsonArray results;
    bool partial = false;
    // Joins one after another, but the children run at the same time, so the wait lasts about as
    // long as the slowest.
    for (std::size_t at = 0; at < ids.size(); ++at) {
      std::string section;
      // A result that news() has already brought is no error, and doesn't make the answer a
      // partial one.
      if (!children[at] && children_->was_told(ids[at])) {
        section = fill_in("[task_id={}]\nYou have been told its result already.", ids[at]);
        results.push_back({{"task_id", ids[at]}, {"bg_task_id", ids[at]}, {"status", "told"}});
      } else if (!children[at] && ids.size() == 1) {
        return ToolOutput::error(not_found(ids[at]));
      } else {
        results.push_back(result_of(ids[at], children[at], section));
      }
      partial |= std::as_const(results.back())["status"] == "error";
      text += (at == 0 ? "" : "\n\n") + section;
    }
    Json structured{{"status", partial ? "partial_error" : "completed"}};
    // For a single task that gave a result, its members stand at the top level too, with the
    // child's own status in place of the overall one. The entry has to be copied before results is
    // moved below.
    if (ids.size() == 1 && results[0].find("summary")) structured = results[0];
    structured.set("results", std::move(results));
    return {.text = std::move(text), .structured = std::move(structured), .is_error = partial};
  }
};

class AgentInterruptTool final : public SubagentTool {
 public:
  using SubagentTool::SubagentTool;
  std::string name() const override { return "AgentInterrupt"; }
  std::string description() const override {
    return "Cancel one or more running background subagents (`task_id` or `task_ids`) cleanly "
           "without interrupting the parent turn.";
  }
  Json input_schema() const override {
    return tasks_schema("Running background task ID to cancel.",
                        "Batch of running background task IDs to cancel.");
  }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    const auto ids = wanted_tasks(arguments, name());
    // Taking the children keeps anybody else from claiming them while their fate is decided; those
    // that have finished are given back.
    auto children = children_->take(ids);
    std::size_t interrupted = 0;
    JsonArray results;
    for (std::size_t at = 0; at < ids.size(); ++at) {
      auto& child = children[at];
      if (!child) {
        results.push_back({{"task_id", ids[at]}, {"bg_task_id", ids[at]}, {"status", "not_found"}});
        continue;
      }
      results.push_back(child->ids());
      // Asked once, so that the status told and what is done agree even if the child ends in
      // between.
      const bool has_finished = child->task.finished();
      results.back().set("status", has_finished ? "already_finished" : "interrupted");
      if (has_finished) {
        // Keeps the result within reach of AgentWait and news(). The ids were noted above, as
        // child is moved away here.
        children_->give_back(*std::move(child));
      } else {
        // Counts only those that were still running: of one running, one finished and one unknown
        // task, the text says 1/3.
        ++interrupted;
        child->task.cancel();
      }
    }
    Json structured{{"action", "interrupt"}, {"interrupted_background_tasks", interrupted}};
    for (const char* name : {"child_session_id", "session_id"}) {
      // A lone task's session ids are repeated at the top level. An entry for a task not found has
      // none, so nothing is set.
      const Json* only = ids.size() == 1 ? std::as_const(results[0]).find(name) : nullptr;
      if (only) structured.set(name, *only);
    }
    structured.set("results", std::move(results));
    return {
        .text = fill_in("Interrupted {}/{} background subagent task(s).", interrupted, ids.size()),
        .structured = std::move(structured)};
  }
};

class SubagentExtension final : public KernelExtension {
 public:
  explicit SubagentExtension(SubagentHost host) : host_(std::move(host)) {}
  ~SubagentExtension() override {
    // Has to be said outright, since tools may still share the object and dropping the pointer
    // wouldn't end the children. It is null if nothing was ever mounted.
    if (children_) children_->end_all();
  }

  std::string_view id() const override { return "brask-subagents"; }

  void on_mount(ExtensionMountCtx& session) override {
    workspace_ = session.config.workdir.here();
    // A mode that has no use for them doesn't end those that are at work.
    if (!children_) children_ = std::make_shared<ChildAgents>(session, host_);
    children_->project = workspace_;
    // Has the tools work from the start; before_turn loads it anew and narrows it.
    children_->catalog = load_subagent_catalog(workspace_);
    session.tools = {std::make_shared<AgentListTool>(children_),
                     std::make_shared<AgentSpawnTool>(children_),
                     std::make_shared<AgentWaitTool>(children_),
                     std::make_shared<AgentInterruptTool>(children_)};
  }
  // What children in the background have found out, and nobody has waited for.
  std::string news() override {
    std::string all;
    for (ChildAgent& ended : children_->take_ended()) {
      // Wrapped because result_of also serves AgentWait, where a child may be missing. These have
      // ended, so joining them doesn't hold up the turn.
      std::optional<ChildAgent> child(std::move(ended));
      std::string section;
      // Only the section is of use here, so the structured form is dropped.
      result_of(child->task_id, child, section);
      all += (all.empty() ? "Subagents in the background have ended:\n" : "\n\n") + section;
    }
    return all;
  }
  void before_turn(BeforeTurnCtx& turn) override {
    children_->limits = limits_of(turn);
    children_->helped_tools = turn.all_tools;
    // A mode that names its helpers, such as one that reviews, means those that the user knows.
    children_->catalog = load_subagent_catalog(turn.helpers.empty() ? workspace_ : std::nullopt);
    // Names are compared in any case, so a helper named explore keeps Explore. Where the turn only
    // reads, agents that write go even if they are named.
    std::erase_if(children_->catalog, [&](const auto& entry) {
      const auto is_it = [&](const auto& name) { return equal_ignoring_case(name, entry.first); };
      const bool may_help = turn.helpers.empty() || std::ranges::any_of(turn.helpers, is_it);
      return !may_help || (turn.only_reads && !entry.second.readonly);
    });
  }

 private:
  // Where the mode only reads, the user is asked about the tools of servers.
  static HelperLimits limits_of(const BeforeTurnCtx& turn) {
    // A turn that may write passes its limits on unchanged.
    if (!turn.only_reads) return turn.helper_limits;
    struct AsksAboutServers final : KernelExtension {
      std::string_view id() const override { return "brask.asks_about_servers"; }
      ToolCallDecision before_tool_call(std::string_view tool, std::string_view,
                                        const Json&) override {
        // A tool that isn't built in can't be known to only read, so each call of one goes to the
        // user.
        return {.needs_user = !is_builtin_tool(tool)};
      }
    };
    // Takes its own copy of the limits, because the function is called later, when turn may be
    // gone. They can be empty; then the list starts with nothing. Each call makes a new extension
    // and puts it after those of the turn.
    return [of_turn = turn.helper_limits] {
      auto all = of_turn ? of_turn() : std::vector<std::shared_ptr<KernelExtension>>();
      all.push_back(std::make_shared<AsksAboutServers>());
      return all;
    };
  }

  const SubagentHost host_;
  std::optional<std::filesystem::path> workspace_;
  // Null until the first on_mount and kept over later ones, so background tasks survive a change
  // of mode.
  SharedChildren children_;
};

}  // namespace

std::shared_ptr<KernelExtension> subagents(SubagentHost host) {
  return std::make_shared<SubagentExtension>(std::move(host));
}

}  // namespace brask
