// ChildAgents: the agents that work for another one, each in a session of its own.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/subagents/subagent_catalog.h"
#include "agent/subagents/subagents.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "models/engine_settings.h"

namespace brask {

struct SubagentRunResult {
  std::string subagent;
  std::string session_id;
  std::string status;
  std::string summary;
  std::string model;
  std::uint64_t tool_calls = 0;
};

// What a child has to know of the call that starts it.
struct ChildJob {
  SubagentSpec spec;
  std::string session_id;
  std::string prompt;
  std::string wanted_model;
  std::string parent_session;
  std::filesystem::path parent_directory;
  std::string parent_turn;
  std::uint64_t parent_turn_number = 0;
  std::string parent_call;
  std::string parent_agent;
  HelperLimits limits;
  std::vector<ToolSet::Tool> tools;
  EngineSettings config;
  std::optional<std::string> task_id = {};  // when it works in the background
};

struct ChildAgent {
  std::string task_id;
  std::string agent;
  std::string session_id;
  Task<SubagentRunResult> task;
  std::shared_ptr<Guarded<std::optional<Deadline>>> ended;

  // The names under which callers look for them.
  Json ids() const;
};

// The children of one session, for any task. Dropping it ends them.
class ChildAgents {
 public:
  static constexpr std::size_t kMostUnclaimed = 64;
  static constexpr std::chrono::minutes kClaimable{30};

  ChildAgents(const ExtensionMountCtx& session, SubagentHost host);

  // The agents that may help in this turn.
  std::map<std::string, SubagentSpec> catalog;
  std::optional<std::filesystem::path> project;  // where the agent works that they help
  HelperLimits limits;
  const ToolSet* helped_tools = nullptr;

  // Waits until there is a place for one more child, runs it, and waits for its end.
  SubagentRunResult run(const ChildJob& job);
  // Returns at once. The child outlives the call that starts it.
  Json start(ChildJob job);

  // The children with those ids, in their order. They are the caller's from then on: nobody else
  // gets their results, or ends them.
  std::vector<std::optional<ChildAgent>> take(const std::vector<std::string>& ids);
  void give_back(ChildAgent child) { children_.lock()->push_back(std::move(child)); }
  // Those that have ended, and whose results nobody has asked for. They count as told from then on.
  std::vector<ChildAgent> take_ended();
  bool was_told(const std::string& id) const { return told_.lock()->contains(id); }
  JsonArray list();
  void end_all();

 private:
  std::vector<ChildAgent> prune();

  const KernelPorts ports_;
  const SubagentHost host_;
  Watched<std::size_t> working_{0};
  Guarded<std::set<std::string>> told_;        // the ids of children
  Guarded<std::vector<ChildAgent>> children_;  // in the background, in the order they were started
};

}  // namespace brask
