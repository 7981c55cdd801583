#include "agent/subagents/subagents.h"

#include <algorithm>

#include "agent/subagents/subagent_catalog.h"
#include "agent/tools/tool_arguments.h"
#include "agent/turn/kernel_session.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"

namespace brask {

namespace {

constexpr std::size_t kMostUnclaimed = 64;
constexpr std::chrono::minutes kClaimable(30);

struct SubagentRunResult {
  std::string subagent;
  std::string session_id;
  std::string status;
  std::string summary;
  std::string model;
  std::uint64_t tool_calls = 0;
};

// What a child has to know of the call that starts it.
struct Job {
  SubagentSpec spec;
  std::string session_id;
  std::string prompt;
  std::string wanted_model;
  std::string parent_session;
  std::filesystem::path parent_directory;
  std::string parent_turn;
  std::uint64_t parent_turn_number;
  std::string parent_call;
  CorvaleConfig config;
};

// Nobody watches a child at work, but what it uses counts as its parent's.
class ParentsEvents final : public EventSinkPort {
 public:
  ParentsEvents(std::shared_ptr<EventSinkPort> port, std::string turn)
      : port_(std::move(port)), turn_(std::move(turn)) {}

  void emit(KernelEvent) override {}
  void record_model_usage(ModelCallUsage usage) override {
    usage.turn_id = turn_;
    if (port_) port_->record_model_usage(std::move(usage));
  }

 private:
  const std::shared_ptr<EventSinkPort> port_;
  const std::string turn_;
};

// What children change counts as their parent's doing.
class ParentsMutations final : public FileMutationPort {
 public:
  ParentsMutations(std::shared_ptr<FileMutationPort> port, TurnOfTool parent)
      : port_(std::move(port)), parent_(std::move(parent)) {}

  void record(const TurnOfTool& by, const FileMutation& mutation) override {
    TurnOfTool parent = parent_;
    parent.tool = by.tool;
    if (port_) port_->record(parent, mutation);
  }

 private:
  const std::shared_ptr<FileMutationPort> port_;  // may be missing
  const TurnOfTool parent_;
};

struct Child {
  std::string task_id;
  std::string agent;
  std::string session_id;
  Task<SubagentRunResult> task;
  std::shared_ptr<Guarded<std::optional<Deadline>>> ended;

  // The names under which callers look for them.
  Json ids() const {
    return {{"task_id", task_id},  {"bg_task_id", task_id},          {"subagent", agent},
            {"agent_type", agent}, {"child_session_id", session_id}, {"session_id", session_id}};
  }
};

// The children of one session.
class ChildAgents {
 public:
  ChildAgents(const ExtensionMountCtx& session, UseModel use_model)
      : catalog(load_subagent_catalog(session.config.workdir)),
        ports_(session.ports),
        use_model_(std::move(use_model)) {}

  const std::map<std::string, SubagentSpec> catalog;

  SubagentRunResult run(const Job& job) {
    // As many as may work at once.
    const auto place = wait_any(FairMutex::Place(places_[0]), FairMutex::Place(places_[1]),
                                FairMutex::Place(places_[2]), FairMutex::Place(places_[3]));
    CorvaleConfig config = job.config;
    config.compaction.enabled = false;
    config.metadata["is_subagent"] = "true";
    config.max_turns = std::min<std::uint64_t>(config.max_turns.value_or(24), 24);
    const auto chosen = [](std::string_view model) {
      model = trim(model);
      return equal_ignoring_case(model, "inherit") ? std::string() : std::string(model);
    };
    std::string model = chosen(job.wanted_model);
    if (model.empty() && job.spec.preferred_model) model = chosen(*job.spec.preferred_model);
    if (!model.empty() && use_model_) use_model_(model, config);

    const auto directory = job.parent_directory / "subagents" / job.session_id;
    atomic_write_json(directory / "metadata.json", {{"sessionId", job.session_id},
                                                    {"sessionKind", "subagent"},
                                                    {"relationship",
                                                     {{"kind", "subagent"},
                                                      {"parentSessionId", job.parent_session},
                                                      {"parentDialogTurnId", job.parent_turn},
                                                      {"parentToolCallId", job.parent_call},
                                                      {"subagentType", job.spec.id}}}});
    SubagentRunResult result{
        .subagent = job.spec.id, .session_id = job.session_id, .model = config.model};
    KernelSession session(
        directory, job.session_id, {job.spec.id, job.spec.system_prompt, subagent_tools(job.spec)},
        config,
        {.workspace = ports_.workspace,
         .permissions = ports_.permissions,
         .events = std::make_shared<ParentsEvents>(ports_.events, job.parent_turn),
         .mutations = std::make_shared<ParentsMutations>(
             ports_.mutations,
             TurnOfTool{job.parent_session, job.parent_turn, job.parent_turn_number, ""})});
    TurnOutcome outcome = session.run({.text = job.prompt}, session.queue()->cancel_epoch());
    result.status = to_word(outcome.status);
    result.summary = std::move(outcome.text);
    result.tool_calls = session.counters().tool_calls;
    return result;
  }

  // Returns at once. The child outlives the call that starts it.
  Json start(Job job) {
    const CancelShield shield;
    Child child{.task_id = "bg_" + new_hex_id(),
                .agent = job.spec.id,
                .session_id = job.session_id,
                .task = {},
                .ended = std::make_shared<Guarded<std::optional<Deadline>>>()};
    const Json ids = child.ids();
    child.task = spawn([this, job = std::move(job), ended = child.ended] {
      auto result = run(job);
      *ended->lock() = Clock::now();
      return result;
    });
    children_.lock()->push_back(std::move(child));
    return ids;
  }

  // Of those ids, in their order. Whoever has a child has its result, or its end, alone.
  std::vector<std::optional<Child>> take(const std::vector<std::string>& ids) {
    std::vector<std::optional<Child>> taken;
    const auto expired = prune();
    const auto children = children_.lock();
    for (const std::string& id : ids) {
      const auto found = std::ranges::find(*children, id, &Child::task_id);
      taken.emplace_back();
      if (found == children->end()) continue;
      taken.back() = std::move(*found);
      children->erase(found);
    }
    return taken;
  }

  void give_back(Child child) { children_.lock()->push_back(std::move(child)); }

  JsonArray list() {
    const auto expired = prune();
    JsonArray all;
    for (const Child& child : *children_.lock()) {
      all.push_back(child.ids());
      all.back()["finished"] = child.task.finished();
    }
    return all;
  }

  void end_all() {
    std::vector<Child> all;
    children_.lock()->swap(all);
    for (const Child& child : all) child.task.cancel();
  }

 private:
  // Takes out results that nobody wanted for too long, or that are too many.
  std::vector<Child> prune() {
    std::vector<Child> expired;
    const auto children = children_.lock();
    std::size_t unclaimed = 0;
    for (auto child = children->end(); child != children->begin();) {
      --child;
      const auto ended = *child->ended->lock();
      if (!ended || (Clock::now() < *ended + kClaimable && ++unclaimed <= kMostUnclaimed)) continue;
      expired.push_back(std::move(*child));
      child = children->erase(child);
    }
    return expired;
  }

  const KernelPorts ports_;
  const UseModel use_model_;
  std::array<FairMutex, 4> places_;
  Guarded<std::vector<Child>> children_;  // in the background, in the order they were started
};
using SharedChildren = std::shared_ptr<ChildAgents>;

Json schema(const char* properties, const Json& needed = JsonArray()) {
  Json schema = {
      {"type", "object"}, {"properties", parse_json(properties)}, {"additionalProperties", false}};
  if (!needed.array()->empty()) schema["required"] = needed;
  return schema;
}

class SubagentTool : public KernelTool {
 public:
  explicit SubagentTool(SharedChildren children) : children_(std::move(children)) {}
  bool is_deferred() const override { return true; }

 protected:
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
  bool concurrency_safe(const Json&, const CorvaleConfig&) const override { return true; }

  ToolOutput execute(const Json&, const ToolCtx&) const override {
    JsonArray agents;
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
  bool concurrency_safe(const Json& arguments, const CorvaleConfig&) const override {
    return only_reads(arguments);
  }
  std::vector<PermissionIntent> permission_intents(const Json& arguments,
                                                   const CorvaleConfig&) const override {
    if (only_reads(arguments)) return {};
    return {SubagentIntent{std::string(agent_of(arguments).value_or("unknown"))}};
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string agent(trim(agent_of(arguments).value_or("")));
    const std::string prompt(trim(arguments["prompt"].text().value_or("")));
    if (agent.empty()) refuse("AgentSpawn requires `agent`");
    if (prompt.empty()) refuse("AgentSpawn requires non-empty `prompt`");
    const auto found = children_->catalog.find(agent);
    if (found == children_->catalog.end()) {
      std::string known;
      for (const auto& [id, spec] : children_->catalog) known += (known.empty() ? "" : ", ") + id;
      return ToolOutput::error(fill_in("Unknown subagent `{}`. Available: {}", agent, known));
    }
    Job job{.spec = found->second,
            .session_id = "brask-subagent-" + new_hex_id(),
            .prompt = prompt,
            .wanted_model = std::string(arguments["model_id"].text().value_or("")),
            .parent_session = context.session_id,
            .parent_directory = context.session_directory,
            .parent_turn = context.turn_id,
            .parent_turn_number = context.turn_number,
            .parent_call = context.call_id,
            .config = context.config};
    if (arguments["background"].boolean() == true) {
      const std::string session = job.session_id;
      Json started = children_->start(std::move(job));
      const std::string task(*started["task_id"].text());
      started["status"] = "started";
      return {
          .text = fill_in("Started background subagent `{}` with task_id `{}` (session `{}`). "
                          "Call `AgentWait` to collect its result or `AgentInterrupt` to cancel "
                          "it.",
                          agent, task, session),
          .structured = std::move(started)};
    }
    const SubagentRunResult result = children_->run(job);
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
  std::vector<std::string> ids;
  const auto add = [&](const Json& value) {
    const std::string id(trim(value.text().value_or("")));
    if (!id.empty() && std::ranges::find(ids, id) == ids.end()) ids.push_back(id);
  };
  for (const char* name : {"task_id", "bg_task_id"}) add(arguments[name]);
  for (const char* name : {"task_ids", "bg_task_ids"}) {
    if (const JsonArray* several = arguments[name].array()) std::ranges::for_each(*several, add);
  }
  if (ids.empty()) refuse(fill_in("{} requires `task_id` or non-empty `task_ids`", tool));
  return ids;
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
        kClaimable.count(), kMostUnclaimed);
  }
  Json input_schema() const override {
    return schema(R"({
      "task_id": {"type": "string", "description": "Single task ID returned by `AgentSpawn`."},
      "task_ids": {"type": "array", "items": {"type": "string"},
                   "description": "Batch of task IDs returned by `AgentSpawn` to await concurrently."},
      "bg_task_ids": {"type": "array", "items": {"type": "string"},
                      "description": "Alias for `task_ids`."}
    })");
  }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    const auto ids = wanted_tasks(arguments, name());
    auto children = children_->take(ids);
    if (ids.size() == 1 && !children[0]) return ToolOutput::error(not_found(ids[0]));
    std::string text;
    JsonArray results;
    bool partial = false;
    for (std::size_t at = 0; at < ids.size(); ++at) {
      std::string section;
      results.push_back(result_of(ids[at], children[at], section));
      partial |= std::as_const(results.back())["status"] == "error";
      text += (at == 0 ? "" : "\n\n") + section;
    }
    Json structured{{"status", partial ? "partial_error" : "completed"}};
    if (ids.size() == 1 && results[0].find("summary")) structured = results[0];
    structured["results"] = std::move(results);
    return {.text = std::move(text), .structured = std::move(structured), .is_error = partial};
  }

 private:
  static std::string not_found(const std::string& id) {
    return fill_in("No background subagent task found for task_id `{}`.", id);
  }

  // Waits for its end. A cancel ends the child as well.
  static Json result_of(const std::string& id, std::optional<Child>& child, std::string& section) {
    std::string fault = not_found(id);
    if (child) {
      try {
        const SubagentRunResult result = child->task.join();
        section = fill_in("[Subagent {} | task_id={} | status={} | tool_calls={}]\n{}",
                          result.subagent, id, result.status, result.tool_calls, result.summary);
        Json all = child->ids();
        all["status"] = result.status;
        all["model"] = result.model;
        all["tool_calls"] = result.tool_calls;
        all["summary"] = result.summary;
        return all;
      } catch (const std::exception& error) {
        fault = error.what();
      }
    }
    section = fill_in("[task_id={} | status=error]\n{}", id, fault);
    return {{"task_id", id}, {"bg_task_id", id}, {"status", "error"}, {"error", fault}};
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
    return schema(R"({
      "task_id": {"type": "string", "description": "Running background task ID to cancel."},
      "task_ids": {"type": "array", "items": {"type": "string"},
                   "description": "Batch of running background task IDs to cancel."},
      "bg_task_ids": {"type": "array", "items": {"type": "string"},
                      "description": "Alias for `task_ids`."}
    })");
  }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    const auto ids = wanted_tasks(arguments, name());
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
      const bool has_finished = child->task.finished();
      results.back()["status"] = has_finished ? "already_finished" : "interrupted";
      if (has_finished) {
        children_->give_back(*std::move(child));
      } else {
        ++interrupted;
        child->task.cancel();
      }
    }
    Json structured{{"action", "interrupt"}, {"interrupted_background_tasks", interrupted}};
    for (const char* name : {"child_session_id", "session_id"}) {
      const Json* only = ids.size() == 1 ? std::as_const(results[0]).find(name) : nullptr;
      if (only) structured[name] = *only;
    }
    structured["results"] = std::move(results);
    return {
        .text = fill_in("Interrupted {}/{} background subagent task(s).", interrupted, ids.size()),
        .structured = std::move(structured)};
  }
};

class SubagentExtension final : public KernelExtension {
 public:
  explicit SubagentExtension(UseModel use_model) : use_model_(std::move(use_model)) {}

  std::string_view id() const override { return "brask-subagents"; }

  void on_mount(ExtensionMountCtx& session) override {
    children_ = std::make_shared<ChildAgents>(session, use_model_);
    session.tools = {std::make_shared<AgentListTool>(children_),
                     std::make_shared<AgentSpawnTool>(children_),
                     std::make_shared<AgentWaitTool>(children_),
                     std::make_shared<AgentInterruptTool>(children_)};
  }
  void on_unmount() override { children_->end_all(); }

 private:
  const UseModel use_model_;
  SharedChildren children_;
};

}  // namespace

std::shared_ptr<KernelExtension> subagents(UseModel use_model) {
  return std::make_shared<SubagentExtension>(std::move(use_model));
}

}  // namespace brask
