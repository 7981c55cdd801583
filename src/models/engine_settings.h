// EngineSettings: everything one agent session needs to reach its model and to run its tools.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "models/provider_kind.h"
#include "models/request_hooks.h"
#include "models/shell_settings.h"
#include "models/working_directory.h"
#include "settings/config/compaction_config.h"

namespace brask {

// Whether the model gets its own reasoning back.
enum class SendReasoningMode { automatic, always, never };
constexpr auto words(SendReasoningMode) { return std::array{"auto", "always", "never"}; }
constexpr auto old_words(SendReasoningMode) {
  return std::array{
      std::pair{"on", SendReasoningMode::always}, std::pair{"true", SendReasoningMode::always},
      std::pair{"off", SendReasoningMode::never}, std::pair{"false", SendReasoningMode::never}};
}

// US dollars per token.
struct TokenRates {
  double input = 0;
  double cached_input = 0;
  std::optional<double> cache_write;  // without it the rate of `input` holds
  double output = 0;

  static void fields(auto& f, auto& it) {
    f("input", it.input, required);
    f("cached_input", it.cached_input);
    f("cache_write", it.cache_write, null_when_absent);
    f("output", it.output, required);
  }
  bool operator==(const TokenRates&) const = default;
};

struct ModelPricing {
  static constexpr bool object_only = true;

  TokenRates base;
  std::optional<TokenRates> long_rates;  // for requests with more input than `long_above`
  std::optional<std::uint64_t> long_above;

  static void fields(auto& f, auto& it) {
    TokenRates::fields(f, it.base);
    f("long", it.long_rates);
    f("long_above", it.long_above);
  }
  bool operator==(const ModelPricing&) const = default;
};

// Where the work of a session belongs.
struct SessionPlace {
  std::optional<std::string> workspace_id;
  std::optional<std::string> connection_id;  // of a directory on another machine
  std::optional<std::string> assistant_id;
  std::optional<std::string> assistant_root;  // its workspace
  bool is_with_assistant = false;             // the session works in there
  bool is_chief = false;                      // the session is told of all who work for it
};

// The web search that the user has chosen; empty when there is none.
struct SearchAccess {
  std::string provider;
  std::string api_key;
};

// What the user has set for shell commands by now.
struct ShellGuards {
  BashPermissionPolicy policy = BashPermissionPolicy::smart;
  HooksConfig hooks;
};

struct EngineSettings {
  std::string model = "gpt-6-astra";
  std::string api_base = "https://api.openai.com/v1";
  std::optional<std::string> request_url;  // instead of `api_base` and the path of the format
  ProviderKind provider = ProviderKind::openai_responses;
  std::optional<std::string> api_key_env;
  std::optional<std::string> api_key;
  std::map<std::string, std::string> custom_headers;
  bool skip_ssl_verify = false;
  std::optional<std::string> proxy_url;
  std::optional<std::string> proxy_username;
  std::optional<std::string> proxy_password;
  bool stream = true;
  bool prompt_cache_key = true;
  std::optional<std::string> reasoning_effort;
  std::optional<std::string> reasoning_summary;
  std::optional<std::string> service_tier;
  bool progress_updates = false;
  std::optional<std::uint32_t> max_output_tokens;
  bool parallel_tool_calls = true;
  bool batch_read_files = false;
  bool keep_reasoning_items = true;
  CompactionConfig compaction;
  WorkingDirectory workdir = current_directory();
  std::uint64_t bash_timeout_s = 120;
  std::uint64_t tool_output_max_chars = 40'000;
  std::uint64_t image_max_bytes = 4'000'000;
  bool status_line = true;
  std::optional<std::uint64_t> max_turns;  // of one turn: its model rounds
  std::optional<double> max_cost_usd;
  std::optional<std::uint64_t> max_turn_tokens;  // that one turn may use up
  std::optional<ModelPricing> pricing_per_token;
  std::optional<std::uint64_t> context_window;
  std::optional<ShellEnvPolicy> shell_environment_policy;
  SendReasoningMode send_reasoning = SendReasoningMode::automatic;
  std::optional<std::map<std::string, Json>> request_extra;
  std::map<std::string, std::string> accounts;  // see deployment_model()
  std::optional<double> retry_budget_s;
  std::uint32_t request_max_retries = 4;
  std::uint32_t stream_max_retries = 5;
  bool unbounded_connection_retries = true;  // until the user cancels
  std::uint64_t stream_first_byte_timeout_ms = 90'000;
  std::uint64_t stream_idle_timeout_ms = 120'000;
  std::uint64_t stream_heartbeat_ms = 25'000;
  std::uint64_t stream_tool_input_timeout_ms = 600'000;
  std::optional<std::uint64_t> stream_max_duration_ms;
  std::uint64_t max_concurrent_tools = 8;
  BashPermissionPolicy permission_policy = BashPermissionPolicy::smart;
  std::optional<std::string> shell_executable;
  HooksConfig hooks;
  std::map<std::string, std::string> metadata;  // what an agent notes beside its settings

  // Known only while the program runs.
  std::optional<std::string> catalog_model_id;  // of `model`
  SessionPlace place;
  bool is_subagent = false;
  SearchAccess search;
  std::filesystem::path programs;  // a directory that its shell looks into first
  std::map<std::string, std::vector<std::string>> switched_off_tools;  // by the user, for a mode
  ProviderIdentity provider_identity;
  CatalogRequestPolicy catalog_request_policy;
  std::vector<StandInModel> stand_ins;  // for when this model can't be asked, in order
  RenewRoute renew_route;               // may be missing, like the next two
  CountReply count_reply;
  // A turn keeps the settings with which it began, but what is stricter by now counts at once.
  std::function<ShellGuards()> latest_guards;

  // Keys and the way through a proxy are read, but never written.
  static void fields(auto& f, auto& it) {
    constexpr omit_if never_written(true);
    f("model", it.model);
    f("api_base", it.api_base);
    f("request_url", it.request_url);
    f("provider", it.provider);
    f("api_key_env", it.api_key_env);
    f("api_key", it.api_key, never_written);
    f("custom_headers", it.custom_headers, omit_if(it.custom_headers.empty()));
    f("skip_ssl_verify", it.skip_ssl_verify);
    f("proxy_url", it.proxy_url, never_written);
    f("proxy_username", it.proxy_username, never_written);
    f("proxy_password", it.proxy_password, never_written);
    f("stream", it.stream);
    f("prompt_cache_key", it.prompt_cache_key);
    f("reasoning_effort", it.reasoning_effort);
    f("reasoning_summary", it.reasoning_summary);
    f("service_tier", it.service_tier);
    f("progress_updates", it.progress_updates);
    f("max_output_tokens", it.max_output_tokens);
    f("parallel_tool_calls", it.parallel_tool_calls);
    f("batch_read_files", it.batch_read_files);
    f("keep_reasoning_items", it.keep_reasoning_items);
    f("compaction", it.compaction);
    f("workdir", it.workdir.text);
    f("bash_timeout_s", it.bash_timeout_s);
    f("tool_output_max_chars", it.tool_output_max_chars);
    f("image_max_bytes", it.image_max_bytes);
    f("status_line", it.status_line);
    f("max_turns", it.max_turns);
    f("max_cost_usd", it.max_cost_usd);
    f("max_turn_tokens", it.max_turn_tokens);
    f("pricing_per_token", it.pricing_per_token);
    f("context_window", it.context_window);
    f("shell_environment_policy", it.shell_environment_policy);
    f("send_reasoning", it.send_reasoning);
    f("request_extra", it.request_extra);
    f("accounts", it.accounts, omit_if(it.accounts.empty()));
    f("retry_budget_s", it.retry_budget_s);
    f("request_max_retries", it.request_max_retries);
    f("stream_max_retries", it.stream_max_retries);
    f("unbounded_connection_retries", it.unbounded_connection_retries);
    f("stream_first_byte_timeout_ms", it.stream_first_byte_timeout_ms);
    f("stream_idle_timeout_ms", it.stream_idle_timeout_ms);
    f("stream_heartbeat_ms", it.stream_heartbeat_ms);
    f("stream_tool_input_timeout_ms", it.stream_tool_input_timeout_ms);
    f("stream_max_duration_ms", it.stream_max_duration_ms);
    f("max_concurrent_tools", it.max_concurrent_tools);
    f("permission_policy", it.permission_policy);
    f("shell_executable", it.shell_executable);
    f("hooks", it.hooks, omit_if(it.hooks.empty()));
    f("metadata", it.metadata, omit_if(it.metadata.empty()));
  }

  // What a session starts with that has no stored configuration. A stored one that
  // lacks a member has the value above instead.
  static EngineSettings fresh();

  // Takes the next model that stands in for this one. False when there is none.
  bool move_to_stand_in();

  // The address that counts, of the usual service too. Empty when there is none at all.
  std::string_view address() const;

  // The key to send, also from the environment. Nothing when there is none.
  std::optional<std::string> resolve_api_key() const;

  // The name of the model on the wire. With the account {"acme-", "team1"} the model
  // "acme-coder-2" is "acme/coder-2@team1".
  std::string deployment_model() const;

  // The value of a metadata entry; empty when there is none.
  std::string metadata_value(const std::string& key) const;

 private:
  static std::string current_directory();
};

}  // namespace brask
