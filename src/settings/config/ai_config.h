// The "ai" section: models, and how agents use them.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "settings/config/compaction_config.h"
#include "settings/config/model_config.h"
#include "settings/config/model_selection.h"
#include "settings/config/permission_config.h"
#include "settings/config/skill_config.h"
#include "settings/config/web_config.h"

namespace brask {

enum class ToolPresentationMode { native, ptc, ptc_python };
constexpr auto words(ToolPresentationMode) { return std::array{"native", "ptc", "ptc_python"}; }
constexpr auto unknown_word(ToolPresentationMode) { return ToolPresentationMode::native; }

enum class SubagentBatchExecutionPolicy { safe_only, force_parallel, serial };
constexpr auto words(SubagentBatchExecutionPolicy) {
  return std::array{"safe_only", "force_parallel", "serial"};
}

struct DecisionModelConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "endpoint", "https://api.jev.example/v1");
    only_checked(f, "model_name", "jev-latest");
  }
};

struct ModelRoutingConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "default_mode", std::optional<std::string>());
    only_checked(f, "router_model_id", std::optional<std::string>(), null_when_absent);
    only_checked(f, "protocol", "openai_logprobs");
    only_checked(f, "tokenizer_path", "");
    only_checked(f, "simple_threshold", 0.75);
    only_checked(f, "timeout_ms", std::uint64_t{10'000});
    only_checked(f, "subagent_model", "primary");
    only_checked(f, "summary_enabled", true);
  }
};

struct ReviewTeamConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "extra_subagent_ids", std::vector<std::string>());
    only_checked(f, "strategy_level", "normal");
    only_checked(f, "member_strategy_overrides", std::map<std::string, std::string>());
    only_checked(f, "reviewer_timeout_seconds", std::uint64_t{3600});
    only_checked(f, "judge_timeout_seconds", std::uint64_t{2400});
    only_checked(f, "auto_fix_enabled", false);
    only_checked(f, "reviewer_file_split_threshold", std::uint64_t{20});
    only_checked(f, "max_same_role_instances", std::uint64_t{3});
    only_checked(f, "max_retries_per_role", std::uint64_t{1});
    only_checked(f, "max_parallel_reviewers", std::uint64_t{2});
    only_checked(f, "max_queue_wait_seconds", std::uint64_t{1200});
    only_checked(f, "allow_provider_capacity_queue", true);
    only_checked(f, "allow_bounded_auto_retry", false);
    only_checked(f, "auto_retry_elapsed_guard_seconds", std::uint64_t{180});
  }
};

// What it says is read by parse_proxy().
struct ProxyConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "enabled", false);
    only_checked(f, "url", "");
    only_checked(f, "username", std::optional<std::string>(), null_when_absent);
    only_checked(f, "password", std::optional<std::string>(), null_when_absent);
  }
};

enum class AgentSubagentOverrideState { enabled, disabled };
constexpr auto words(AgentSubagentOverrideState) { return std::array{"enabled", "disabled"}; }

// What the user changed about one agent.
struct AgentProfileConfig {
  static constexpr bool object_only = true;
  std::string profile_id;
  std::vector<std::string> added_tools;
  std::vector<std::string> removed_tools;
  std::vector<std::string> disabled_user_skills;
  std::vector<std::string> enabled_user_skills;
  std::map<std::string, AgentSubagentOverrideState> subagent_overrides;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("profile_id", it.profile_id);
    f("added_tools", it.added_tools, omit_if(it.added_tools.empty()));
    f("removed_tools", it.removed_tools, omit_if(it.removed_tools.empty()));
    f("disabled_user_skills", it.disabled_user_skills, omit_if(it.disabled_user_skills.empty()));
    f("enabled_user_skills", it.enabled_user_skills, omit_if(it.enabled_user_skills.empty()));
    f("subagent_overrides", it.subagent_overrides, omit_if(it.subagent_overrides.empty()));
    only_checked(f, "tool_permission_rules", std::vector<PermissionRule>(), omit_if(true));
    f.others(it.others);
  }
};

// By agent id. Profiles that were stored under former ids of one agent are merged
// when they are read.
struct AgentProfiles : std::map<std::string, AgentProfileConfig> {
  using map::map;
};

struct AIConfig {
  std::vector<AIModelConfig> models;
  ModelPoolDocument model_pools;
  TaskModelsConfig task_models;
  Json btw = {{"model_selection", {{"kind", "inherit"}}}};  // side questions
  DefaultModelsConfig default_models;
  AgentModelDefaultsConfig agent_model_defaults;
  std::optional<Json>
      agent_model_selections;  // an AgentModelSelections, see effective_selections()
  AgentProfiles agent_profiles;
  std::uint64_t subagent_max_concurrency = 5;
  std::optional<std::uint64_t> stream_idle_timeout_secs = 600;
  std::optional<std::uint64_t> stream_ttft_timeout_secs = 600;
  ContextCompactionSettings compaction;
  WebSearchConfig web_search;
  std::uint64_t max_turn_tokens = 20'000'000;
  std::optional<std::uint64_t> tool_execution_timeout_secs;

  // Some of what is only checked is read from the document itself, as in `desktop/pellwick`.
  static void fields(auto& f, auto& it) {
    only_checked(f, "decision_model", DecisionModelConfig());
    f("models", it.models);
    only_checked(f, "tool_presentation_mode", ToolPresentationMode::native);
    f("model_pools", it.model_pools);
    f("task_models", it.task_models, omit_if(it.task_models == TaskModelsConfig()));
    f("btw", it.btw);
    f("default_models", it.default_models);
    only_checked(f, "model_routing", ModelRoutingConfig());
    f("agent_model_defaults", it.agent_model_defaults);
    f("agent_model_selections", it.agent_model_selections, null_is_value);
    f("agent_profiles", it.agent_profiles);
    only_checked(f, "skill_settings", SkillSettingsConfig());
    only_checked(f, "review_teams", std::map<std::string, ReviewTeamConfig>{{"default", {}}});
    only_checked(f, "review_team_rate_limit_status", Json(JsonObject()));
    only_checked(f, "allow_subagent_model_override", true);
    f("subagent_max_concurrency", it.subagent_max_concurrency);
    only_checked(f, "swarm_max_concurrency", std::uint64_t{16});
    only_checked(f, "subagent_batch_execution_policy",
                 SubagentBatchExecutionPolicy::force_parallel);
    only_checked(f, "proxy", ProxyConfig());
    f("stream_idle_timeout_secs", it.stream_idle_timeout_secs, null_when_absent);
    f("stream_ttft_timeout_secs", it.stream_ttft_timeout_secs, null_when_absent);
    f("tool_execution_timeout_secs", it.tool_execution_timeout_secs, null_when_absent);
    only_checked(f, "user_question_timeout_secs", std::optional<std::uint32_t>(180),
                 null_when_absent);
    only_checked(f, "enable_deferred_tool_loading", true);
    f("compaction", it.compaction, null_is_default);
    only_checked(f, "enable_context_compression_prefetch", true, omit_if(true));
    only_checked(f, "enable_edit_constraint_guard", false, omit_if(true));
    only_checked(f, "allow_tool_json_repair", true);
    only_checked(f, "generative_ui_library", "openui");
    only_checked(f, "computer_use_enabled", true);
    only_checked(f, "computer_use_engine", "native");
    only_checked(f, "pellwick_default_mode", "background");
    only_checked(f, "pellwick_default_browser", "clean");
    only_checked(f, "pellwick_share_with_acp", true);
    only_checked(f, "fingerprint_browser", FingerprintBrowserConfig());
    only_checked(f, "browser_control_preferred_browser", "");
    f("web_search", it.web_search);
    only_checked(f, "browser_control_auto_connect_on_startup", false);
    only_checked(f, "max_rounds", std::uint64_t{128});
    f("max_turn_tokens", it.max_turn_tokens);
  }

  // The enabled model that a reference names: an id that is there once, or also
  // "primary" and "fast". Null when there is none.
  const AIModelConfig* find_model(std::string_view id) const;
  const AIModelConfig* resolve_model(std::string_view selection) const;

  // The agents' selections, made from the older form when there are none yet.
  // Throws Failure when they are unusable.
  AgentModelSelections effective_selections() const;

  // Who answers side questions. Throws Failure when nobody can.
  AgentModelSelection side_question_selection() const;
};

}  // namespace brask
