// The agents that others can hand tasks to, as the user sees them: which there are, for whom, and
// whether they are switched on there.
#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "extensions/user_places.h"

namespace brask {

// Which other agents get to see a built-in one.
struct SubagentVisibilitySummary {
  std::string exposure = "public";  // or "restricted", "hidden"
  std::vector<std::string> allowed_parent_agent_ids;
  std::vector<std::string> denied_parent_agent_ids;
  bool show_in_global_registry = true;

  static void fields(auto& f, auto& it) {
    f("exposure", it.exposure);
    f("allowedParentAgentIds", it.allowed_parent_agent_ids);
    f("deniedParentAgentIds", it.denied_parent_agent_ids);
    f("showInGlobalRegistry", it.show_in_global_registry);
  }
};

struct SubagentInfo {
  std::string key;
  std::string id;
  std::string name;
  std::string description;
  bool is_readonly = false;
  bool is_review = false;
  std::size_t tool_count = 0;
  std::vector<std::string> default_tools;
  std::string prompt_cache_scope_key;
  bool default_enabled = true;
  bool effective_enabled = true;
  std::optional<std::string> override_state;  // what the user has chosen
  std::string state_reason;
  std::string source;  // "builtin", "user" or "project"
  std::string subagent_source;
  std::optional<std::string> path;
  std::string model;
  bool model_is_explicit = false;
  SubagentVisibilitySummary visibility;
  bool supports_follow_up = true;

  static void fields(auto& f, auto& it) {
    f("key", it.key);
    f("id", it.id);
    f("name", it.name);
    f("description", it.description);
    f("isReadonly", it.is_readonly);
    f("isReview", it.is_review);
    f("toolCount", it.tool_count);
    f("defaultTools", it.default_tools);
    f("promptCacheScopeKey", it.prompt_cache_scope_key);
    f("defaultEnabled", it.default_enabled);
    f("effectiveEnabled", it.effective_enabled);
    f("overrideState", it.override_state);
    f("stateReason", it.state_reason);
    f("source", it.source);
    f("subagentSource", it.subagent_source);
    f("path", it.path);
    f("model", it.model);
    f("modelIsExplicit", it.model_is_explicit);
    f("visibility", it.visibility);
    f("supportsFollowUp", it.supports_follow_up);
  }
};

enum class SubagentListing {
  all,         // whoever they are for
  manageable,  // for a certain agent, with those that are switched off
  visible      // as that agent gets them
};

// `parent` is the agent that they would work for; it counts unless all are wanted.
std::vector<SubagentInfo> list_subagents(const Json& settings, const UserPlaces& places,
                                         const std::optional<std::filesystem::path>& project,
                                         SubagentListing listing, const std::string& parent = "");

// In small letters: what a new agent can't be called.
std::set<std::string> all_existing_agent_ids(const UserPlaces& places,
                                             const std::optional<std::filesystem::path>& project);

}  // namespace brask
