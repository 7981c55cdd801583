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
  std::string endpoint = "https://api.jev.example/v1";
  std::string model_name = "jev-latest";

  static void fields(auto& f, auto& it) {
    f("endpoint", it.endpoint);
    f("model_name", it.model_name);
  }
  bool operator==(const DecisionModelConfig&) const = default;
};

struct ModelRoutingConfig {
  std::optional<std::string> default_mode;
  std::optional<std::string> router_model_id;
  std::string protocol = "openai_logprobs";
  std::string tokenizer_path;
  double simple_threshold = 0.75;
  std::uint64_t timeout_ms = 10'000;
  std::string subagent_model = "primary";
  bool summary_enabled = true;

  static void fields(auto& f, auto& it) {
    f("default_mode", it.default_mode);
    f("router_model_id", it.router_model_id, null_when_absent);
    f("protocol", it.protocol);
    f("tokenizer_path", it.tokenizer_path);
    f("simple_threshold", it.simple_threshold);
    f("timeout_ms", it.timeout_ms);
    f("subagent_model", it.subagent_model);
    f("summary_enabled", it.summary_enabled);
  }
  bool operator==(const ModelRoutingConfig&) const = default;
};

struct ReviewTeamConfig {
  std::vector<std::string> extra_subagent_ids;
  std::string strategy_level = "normal";
  std::map<std::string, std::string> member_strategy_overrides;
  std::uint64_t reviewer_timeout_seconds = 3600;
  std::uint64_t judge_timeout_seconds = 2400;
  bool auto_fix_enabled = false;
  std::uint64_t reviewer_file_split_threshold = 20;
  std::uint64_t max_same_role_instances = 3;
  std::uint64_t max_retries_per_role = 1;
  std::uint64_t max_parallel_reviewers = 2;
  std::uint64_t max_queue_wait_seconds = 1200;
  bool allow_provider_capacity_queue = true;
  bool allow_bounded_auto_retry = false;
  std::uint64_t auto_retry_elapsed_guard_seconds = 180;

  static void fields(auto& f, auto& it) {
    f("extra_subagent_ids", it.extra_subagent_ids);
    f("strategy_level", it.strategy_level);
    f("member_strategy_overrides", it.member_strategy_overrides);
    f("reviewer_timeout_seconds", it.reviewer_timeout_seconds);
    f("judge_timeout_seconds", it.judge_timeout_seconds);
    f("auto_fix_enabled", it.auto_fix_enabled);
    f("reviewer_file_split_threshold", it.reviewer_file_split_threshold);
    f("max_same_role_instances", it.max_same_role_instances);
    f("max_retries_per_role", it.max_retries_per_role);
    f("max_parallel_reviewers", it.max_parallel_reviewers);
    f("max_queue_wait_seconds", it.max_queue_wait_seconds);
    f("allow_provider_capacity_queue", it.allow_provider_capacity_queue);
    f("allow_bounded_auto_retry", it.allow_bounded_auto_retry);
    f("auto_retry_elapsed_guard_seconds", it.auto_retry_elapsed_guard_seconds);
  }
  bool operator==(const ReviewTeamConfig&) const = default;
};

struct ProxyConfig {
  bool enabled = false;
  std::string url;
  std::optional<std::string> username;
  std::optional<std::string> password;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("url", it.url);
    f("username", it.username, null_when_absent);
    f("password", it.password, null_when_absent);
  }
  bool operator==(const ProxyConfig&) const = default;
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
  std::vector<PermissionRule> tool_permission_rules;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("profile_id", it.profile_id);
    f("added_tools", it.added_tools, omit_if(it.added_tools.empty()));
    f("removed_tools", it.removed_tools, omit_if(it.removed_tools.empty()));
    f("disabled_user_skills", it.disabled_user_skills, omit_if(it.disabled_user_skills.empty()));
    f("enabled_user_skills", it.enabled_user_skills, omit_if(it.enabled_user_skills.empty()));
    f("subagent_overrides", it.subagent_overrides, omit_if(it.subagent_overrides.empty()));
    f("tool_permission_rules", it.tool_permission_rules, omit_if(it.tool_permission_rules.empty()));
    f.others(it.others);
  }
  bool operator==(const AgentProfileConfig&) const = default;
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
  ProxyConfig proxy;
  std::optional<std::uint64_t> stream_idle_timeout_secs = 600;
  std::optional<std::uint64_t> stream_ttft_timeout_secs = 600;
  ContextCompactionSettings compaction;
  WebSearchConfig web_search;
  std::uint64_t max_rounds = 128;
  std::uint64_t max_turn_tokens = 20'000'000;
  std::optional<std::uint64_t> tool_execution_timeout_secs;

  // Here the daemon only checks what these are like. Some are read from the document itself, as in
  // `desktop/pellwick`; all others are the application's own. Whoever reads one here moves it up.
  DecisionModelConfig decision_model;
  ToolPresentationMode tool_presentation_mode = ToolPresentationMode::native;
  ModelRoutingConfig model_routing;
  SkillSettingsConfig skill_settings;
  std::map<std::string, ReviewTeamConfig> review_teams = {{"default", {}}};
  Json review_team_rate_limit_status = JsonObject();
  bool allow_subagent_model_override = true;
  std::uint64_t swarm_max_concurrency = 16;
  SubagentBatchExecutionPolicy subagent_batch_execution_policy =
      SubagentBatchExecutionPolicy::force_parallel;
  std::optional<std::uint32_t> user_question_timeout_secs = 180;
  bool enable_deferred_tool_loading = true;
  bool enable_context_compression_prefetch = true;
  bool enable_edit_constraint_guard = false;
  bool allow_tool_json_repair = true;
  std::string generative_ui_library = "openui";
  bool computer_use_enabled = true;
  std::string computer_use_engine = "native";
  std::string pellwick_default_mode = "background";
  std::string pellwick_default_browser = "clean";
  bool pellwick_share_with_acp = true;
  FingerprintBrowserConfig fingerprint_browser;
  std::string browser_control_preferred_browser;
  bool browser_control_auto_connect_on_startup = false;

  static void fields(auto& f, auto& it) {
    f("decision_model", it.decision_model);
    f("models", it.models);
    f("tool_presentation_mode", it.tool_presentation_mode);
    f("model_pools", it.model_pools);
    f("task_models", it.task_models, omit_if(it.task_models == TaskModelsConfig()));
    f("btw", it.btw);
    f("default_models", it.default_models);
    f("model_routing", it.model_routing);
    f("agent_model_defaults", it.agent_model_defaults);
    f("agent_model_selections", it.agent_model_selections, null_is_value);
    f("agent_profiles", it.agent_profiles);
    f("skill_settings", it.skill_settings);
    f("review_teams", it.review_teams);
    f("review_team_rate_limit_status", it.review_team_rate_limit_status);
    f("allow_subagent_model_override", it.allow_subagent_model_override);
    f("subagent_max_concurrency", it.subagent_max_concurrency);
    f("swarm_max_concurrency", it.swarm_max_concurrency);
    f("subagent_batch_execution_policy", it.subagent_batch_execution_policy);
    f("proxy", it.proxy);
    f("stream_idle_timeout_secs", it.stream_idle_timeout_secs, null_when_absent);
    f("stream_ttft_timeout_secs", it.stream_ttft_timeout_secs, null_when_absent);
    f("tool_execution_timeout_secs", it.tool_execution_timeout_secs, null_when_absent);
    f("user_question_timeout_secs", it.user_question_timeout_secs, null_when_absent);
    f("enable_deferred_tool_loading", it.enable_deferred_tool_loading);
    f("compaction", it.compaction, null_is_default);
    f("enable_context_compression_prefetch", it.enable_context_compression_prefetch,
      omit_if(it.enable_context_compression_prefetch));
    f("enable_edit_constraint_guard", it.enable_edit_constraint_guard,
      omit_if(!it.enable_edit_constraint_guard));
    f("allow_tool_json_repair", it.allow_tool_json_repair);
    f("generative_ui_library", it.generative_ui_library);
    f("computer_use_enabled", it.computer_use_enabled);
    f("computer_use_engine", it.computer_use_engine);
    f("pellwick_default_mode", it.pellwick_default_mode);
    f("pellwick_default_browser", it.pellwick_default_browser);
    f("pellwick_share_with_acp", it.pellwick_share_with_acp);
    f("fingerprint_browser", it.fingerprint_browser);
    f("browser_control_preferred_browser", it.browser_control_preferred_browser);
    f("web_search", it.web_search);
    f("browser_control_auto_connect_on_startup", it.browser_control_auto_connect_on_startup);
    f("max_rounds", it.max_rounds);
    f("max_turn_tokens", it.max_turn_tokens);
  }
  bool operator==(const AIConfig&) const = default;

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
