/*
 * Runs agents that work for a parent agent, each in its own kernel session, either while the
 * caller waits or in the background. run takes a place, settles settings and model, records whose
 * child it is, and drives one turn through ports that wrap the parent's. start puts run into a
 * task and keeps that in children_, from which take, take_ended, prune and end_all move children
 * out. Whoever moves a child out owns its task, so a result goes to one taker.
 */
#include "agent/subagents/child_agents.h"

#include <algorithm>

#include "agent/engine_session.h"
#include "agent/turn/kernel_session.h"
#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Whoever watches a child sees it at work, but what it uses counts as its parent's.
class ChildEvents final : public EventSinkPort {
 public:
  ChildEvents(std::shared_ptr<EventSinkPort> watched, std::shared_ptr<EventSinkPort> parents,
              std::string turn)
      : watched_(std::move(watched)), parents_(std::move(parents)), turn_(std::move(turn)) {}

  void emit(KernelEvent event) override {
    // Without a watcher the child's events are dropped, though its usage still goes to the parent.
    if (watched_) watched_->emit(std::move(event));
  }
  void record_model_usage(ModelCallUsage usage) override {
    // The child's turn means nothing to the parent's sink, so the usage is booked on the turn that
    // started the child.
    usage.turn_id = turn_;
    if (parents_) parents_->record_model_usage(std::move(usage));
  }

 private:
  const std::shared_ptr<EventSinkPort> watched_;  // may be missing, and so may the other
  const std::shared_ptr<EventSinkPort> parents_;
  const std::string turn_;
};

// What children change counts as their parent's doing.
class ParentsMutations final : public FileMutationPort {
 public:
  ParentsMutations(std::shared_ptr<FileMutationPort> port, TurnOfTool parent)
      : port_(std::move(port)), parent_(std::move(parent)) {}

  void record(const TurnOfTool& by, FileMutation mutation) override {
    if (port_) port_->record(parents(by), std::move(mutation));
  }
  Kept keep(const TurnOfTool& by, const std::string& path,
            const std::optional<std::string_view>& content,
            const std::function<std::string()>& read) override {
    return port_ ? port_->keep(parents(by), path, content, read) : nullptr;
  }
  std::unique_ptr<Watch> watch(const TurnOfTool& by) override {
    return port_ ? port_->watch(parents(by)) : nullptr;
  }
  std::unique_ptr<Watch> keep_lost_by(const TurnOfTool& by,
                                      const ExecShellIntent& command) override {
    return port_ ? port_->keep_lost_by(parents(by), command) : nullptr;
  }

 private:
  TurnOfTool parents(const TurnOfTool& by) const {
    // Session and turn are the parent's, but the tool stays the one that the child has used.
    // ports_of leaves it blank for that reason.
    TurnOfTool parent = parent_;
    parent.tool = by.tool;
    return parent;
  }

  const std::shared_ptr<FileMutationPort> port_;  // may be missing
  const TurnOfTool parent_;
};

// What is forbidden to the parent is forbidden to its children.
class ParentsPermissions final : public PermissionPort {
 public:
  ParentsPermissions(std::shared_ptr<PermissionPort> port, std::string parent)
      : port_(std::move(port)), parent_(std::move(parent)) {}

  ApprovalDecision authorize(const PermissionRequest& request) override {
    PermissionRequest of_child = request;
    // The request still comes from the child and names the parent besides, so that the port can
    // weigh the rules of both. The port must exist here, as nothing checks for null.
    of_child.helped_agent = parent_;
    return port_->authorize(of_child);
  }
  FileTest kept_files(std::string_view tool, const std::string& directory,
                      const std::string& agent) const override {
    FileTest own = port_->kept_files(tool, directory, agent);
    FileTest parents = port_->kept_files(tool, directory, parent_);
    // An empty FileTest can't be called, so the two are joined only when both exist. Otherwise the
    // one that exists is given, or an empty one if there is neither.
    if (!own || !parents) return own ? own : parents;
    return [own = std::move(own), parents = std::move(parents)](const std::filesystem::path& file) {
      // Either test is enough: a file that only the parent's test picks is picked for the child
      // too.
      return own(file) || parents(file);
    };
  }

 private:
  const std::shared_ptr<PermissionPort> port_;
  const std::string parent_;
};

// Nothing for the model that the parent has.
std::string other_model(std::string_view model) {
  model = trim(model);
  // A blank name and "inherit" in any case both give the empty text, which callers take as the
  // parent's model.
  return equal_ignoring_case(model, "inherit") ? std::string() : std::string(model);
}

// One of the places for children that are at work at once. Waits until there is one.
class Place {
 public:
  Place(Watched<std::size_t>& working, std::size_t most) : working_(working) {
    // Waiting and taking are two steps, and another child may come between them. With `most` at 2
    // and one at work, two waiters may both wake. The first makes it 2, the second finds no place
    // in its update and waits again.
    for (bool is_taken = false; !is_taken;) {
      wait_for(working_.until([=](std::size_t count) { return count < most; }));
      working_.update([&](std::size_t& count) {
        is_taken = count < most;
        count += is_taken;
      });
    }
  }
  // A copy would give the same place back twice.
  Place(const Place&) = delete;
  ~Place() {
    working_.update([](std::size_t& count) { --count; });
  }

 private:
  // The counter must outlive the place, which changes it once more at its end.
  Watched<std::size_t>& working_;
};

// Empty for the model that the parent has.
std::string model_of(const ChildJob& job, const SubagentHost& host) {
  // The job's wish comes first, then the choice made at the host, then what the agent's
  // description prefers. "inherit" in the job only passes the question on, but as the host's
  // choice it ends the search with the parent's model.
  std::string model = other_model(job.wanted_model);
  if (!model.empty()) return model;
  // Who chooses "inherit" for an agent doesn't want the one that it usually has.
  const auto chosen = host.chosen_model(job.spec.id);
  return other_model(chosen && !is_blank(*chosen) ? *chosen
                                                  : job.spec.preferred_model.value_or(""));
}

EngineSettings settings_of(const ChildJob& job) {
  EngineSettings config = job.config;
  config.compaction.enabled = false;
  config.is_subagent = true;
  // A child gets 24 turns at most: unset gives 24, 10 stays 10, and 100 becomes 24.
  config.max_turns = std::min<std::uint64_t>(config.max_turns.value_or(24), 24);
  // These are about the user's own session.
  config.hooks.on_session_start.clear();
  config.hooks.post_turn.clear();
  return config;
}

// Notes in the directory of the child whose it is, and gives that.
Json note_relationship(const ChildJob& job, const std::filesystem::path& directory) {
  Json relationship = {{"kind", "subagent"},
                       {"parentSessionId", job.parent_session},
                       {"parentDialogTurnId", job.parent_turn},
                       {"parentToolCallId", job.parent_call},
                       {"subagentType", job.spec.id}};
  // Failing here ends the run with a ToolError before there is a session, so no child works
  // without a record of its parent.
  try {
    atomic_write_json(directory / "metadata.json", {{"sessionId", job.session_id},
                                                    {"sessionKind", "subagent"},
                                                    {"relationship", relationship}});
  } catch (const std::exception& error) {
    throw ToolError(ToolError::Kind::failed,
                    std::string("Failed to record subagent identity: ") + error.what());
  }
  return relationship;
}

KernelPorts ports_of(const ChildJob& job, const KernelPorts& parents,
                     std::shared_ptr<EventSinkPort> watched) {
  // These ids are the parent's, under which the child's changes to files are recorded.
  const TurnOfTool turn{job.parent_session, job.parent_turn, job.parent_turn_number, ""};
  return {
      .workspace = parents.workspace,
      .permissions = std::make_shared<ParentsPermissions>(parents.permissions, job.parent_agent),
      .events = std::make_shared<ChildEvents>(std::move(watched), parents.events, job.parent_turn),
      .mutations = std::make_shared<ParentsMutations>(parents.mutations, turn),
      .tool_seconds = parents.tool_seconds,
      .rests = parents.rests,
      .turn_tokens = parents.turn_tokens};
}

}  // namespace

Json ChildAgent::ids() const {
  return {{"task_id", task_id},  {"bg_task_id", task_id},          {"subagent", agent},
          {"agent_type", agent}, {"child_session_id", session_id}, {"session_id", session_id}};
}

ChildAgents::ChildAgents(const ExtensionMountCtx& session, SubagentHost host)
    : ports_(session.ports), host_(std::move(host)) {}

SubagentRunResult ChildAgents::run(const ChildJob& job) {
  // Taken first and so given back last, after the session below is gone. At least one place is
  // assumed, since with zero the wait would never end.
  const Place place(working_, std::max<std::size_t>(host_.most_at_once(), 1));
  EngineSettings config = settings_of(job);
  const std::string model = model_of(job, host_);
  // Comes before the watcher and the session are made, because both get their model from config
  // afterwards.
  auto missing = model.empty() ? std::nullopt : host_.use_model(model, config);
  const auto directory = EngineSession(job.parent_directory).helper(job.session_id).directory();
  const Json relationship = note_relationship(job, directory);
  // The watcher and the session's turn get the same id, so what is watched can be matched with the
  // turn that runs.
  const std::string turn = "turn_" + new_hex_id();
  const auto watched = host_.watch({.session_id = job.session_id,
                                    .turn_id = turn,
                                    .prompt = job.prompt,
                                    .model = config.model,
                                    .missing_model = std::move(missing),
                                    .task_id = job.task_id,
                                    .relationship = relationship});
  SubagentRunResult result{
      .subagent = job.spec.id, .session_id = job.session_id, .model = config.model};
  auto extensions = job.limits ? job.limits() : ExtensionRuntime::Extensions();
  if (auto instructions = host_.instructions()) extensions.push_back(std::move(instructions));
  // Stands outside the try block, so that only a failure to build the session becomes a result
  // with an error status. What the turn itself throws goes on to the caller.
  std::optional<KernelSession> session;
  try {
    session.emplace(
        directory, job.session_id,
        AgentMode{.id = job.spec.id,
                  .system_prompt = job.spec.system_prompt,
                  .tools = job.tools,
                  .extensions = std::move(extensions),
                  .only_reads = job.spec.readonly,
                  .wants_instructions = job.spec.wants_instructions || !job.spec.readonly},
        config, ports_of(job, ports_, watched));
  } catch (const std::exception& error) {
    result.status = to_word(TerminalStatus::error);
    result.summary = std::string("failed to create subagent session: ") + error.what();
    return result;
  }
  TurnOutcome outcome =
      session->run({.text = job.prompt, .turn_id = turn}, session->queue()->cancel_epoch());
  result.status = to_word(outcome.status);
  result.summary = std::move(outcome.text);
  result.tool_calls = session->counters().tool_calls;
  return result;
}

Json ChildAgents::start(ChildJob job) {
  // Stays in place until the child is in the list, since a task that nobody holds would be lost.
  const CancelShield shield;
  ChildAgent child{.task_id = "bg_" + new_hex_id(),
                   .agent = job.spec.id,
                   .session_id = job.session_id,
                   .task = {},
                   .ended = std::make_shared<Guarded<std::optional<Deadline>>>()};
  // Has to be set before the job moves into the task, as run passes it to the watcher.
  job.task_id = child.task_id;
  // Copied now, because the child has moved into the list by the time they are returned.
  const Json ids = child.ids();
  // The task uses this object, so it mustn't outlive it. children_ is the last member and goes
  // first, while the counter and the ports still exist. `ended` is shared because the child itself
  // moves about while the task runs.
  child.task = spawn([this, job = std::move(job), ended = child.ended] {
    auto result = run(job);
    *ended->lock() = Clock::now();
    return result;
  });
  children_.lock()->push_back(std::move(child));
  return ids;
}

std::vector<std::optional<ChildAgent>> ChildAgents::take(const std::vector<std::string>& ids) {
  std::vector<std::optional<ChildAgent>> taken;
  // prune locks children_ itself, so it has to run before the lock below. What it gives is
  // declared before that lock and so is destroyed after the lock is released.
  const auto expired = prune();
  const auto children = children_.lock();
  for (const std::string& id : ids) {
    const auto found = std::ranges::find(*children, id, &ChildAgent::task_id);
    // Each id gets its slot before the search, so the answer lines up with the question. An
    // unknown id leaves the slot empty, and so does the second of two equal ids, since the first
    // has taken the child out.
    taken.emplace_back();
    if (found == children->end()) continue;
    taken.back() = std::move(*found);
    children->erase(found);
  }
  return taken;
}

std::vector<ChildAgent> ChildAgents::take_ended() {
  std::vector<ChildAgent> ended;
  std::erase_if(*children_.lock(), [&](ChildAgent& child) {
    if (!child.task.finished()) return false;
    ended.push_back(std::move(child));
    return true;
  });
  // The lock on children_ ended with the statement above, so the two locks are never held together
  // here. The ids stay in told_ after the children are gone, which lets was_told answer for them.
  const auto told = told_.lock();
  for (const ChildAgent& child : ended) told->insert(child.task_id);
  return ended;
}

JsonArray ChildAgents::list() {
  // Results that have expired are removed first, so the list doesn't offer what take would no
  // longer find.
  const auto expired = prune();
  JsonArray all;
  for (const auto now = children_.lock(); const ChildAgent& child : *now) {
    all.push_back(child.ids());
    all.back().set("finished", child.task.finished());
  }
  return all;
}

void ChildAgents::end_all() {
  std::vector<ChildAgent> all;
  // Swapping empties the list under a short lock, and cancelling happens without it. Each child is
  // told to stop before the first of them is dropped.
  children_.lock()->swap(all);
  for (const ChildAgent& child : all) child.task.cancel();
}

// Takes out results that nobody wanted for too long, or that are too many.
std::vector<ChildAgent> ChildAgents::prune() {
  // Handed to the caller instead of being destroyed here, where the lock on children_ is still
  // held.
  std::vector<ChildAgent> expired;
  const auto children = children_.lock();
  std::size_t unclaimed = 0;
  // Goes from the end, so that the children added last fill the places for unclaimed results and
  // the earliest ones have to go.
  for (auto child = children->end(); child != children->begin();) {
    --child;
    const auto ended = *child->ended->lock();
    // A child without an end time stays and isn't counted. One that ended within the last 30
    // minutes stays while the count is at most 64: of 70 such children the first six in the list
    // go. Older ones go without being counted, as the time is tested first.
    if (!ended || (Clock::now() < *ended + kClaimable && ++unclaimed <= kMostUnclaimed)) continue;
    expired.push_back(std::move(*child));
    // erase gives the place behind the removed child, and the next step back leads to the one
    // before it. Only children that were already looked at have moved.
    child = children->erase(child);
  }
  return expired;
}

}  // namespace brask
