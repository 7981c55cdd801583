// GlobalConfig: all that the user can set, as the rest of the daemon reads it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "settings/config/ai_config.h"
#include "settings/config/app_config.h"
#include "settings/config/chosen_settings.h"
#include "settings/config/permission_config.h"
#include "settings/config/shell_config.h"

namespace brask {

enum class ImageDialect { openai_images, dashscope_native, chatgpt_codex };
constexpr auto words(ImageDialect) {
  return std::array{"openai_images", "dashscope_native", "chatgpt_codex"};
}

struct ImageGenerationParams {
  std::optional<std::string> size;
  std::optional<std::uint32_t> n;
  std::optional<std::string> negative_prompt;
  std::optional<std::string> quality;
  std::optional<std::string> background;
  std::optional<std::string> output_format;
  std::optional<bool> watermark;
  std::optional<bool> prompt_extend;
  std::optional<std::int64_t> seed;

  static void fields(auto& f, auto& it) {
    f("size", it.size);
    f("n", it.n);
    f("negative_prompt", it.negative_prompt);
    f("quality", it.quality);
    f("background", it.background);
    f("output_format", it.output_format);
    f("watermark", it.watermark);
    f("prompt_extend", it.prompt_extend);
    f("seed", it.seed);
  }
};

struct ImageServiceConfig {
  std::string id;
  std::string name;
  ImageDialect dialect = ImageDialect::openai_images;
  std::string base_url;
  std::optional<std::string> request_url;
  std::string model_name;
  std::string api_key;
  AuthConfig auth;
  bool enabled = false;
  ImageGenerationParams params;
  std::optional<std::map<std::string, std::string>> custom_headers;
  std::optional<std::string> custom_headers_mode;
  bool skip_ssl_verify = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("dialect", it.dialect);
    f("base_url", it.base_url);
    f("request_url", it.request_url);
    f("model_name", it.model_name);
    f("api_key", it.api_key);
    f("auth", it.auth);
    f("enabled", it.enabled);
    f("params", it.params);
    f("custom_headers", it.custom_headers);
    f("custom_headers_mode", it.custom_headers_mode);
    f("skip_ssl_verify", it.skip_ssl_verify);
  }
};

struct MediaConfig {
  std::vector<ImageServiceConfig> image_services;

  static void fields(auto& f, auto& it) {
    f("image_services", it.image_services);
    only_checked(f, "default_image_service", std::optional<std::string>());
  }
};

enum class MemoryExternalContextPolicy { clear_tool_results, allow, skip_session };
constexpr auto words(MemoryExternalContextPolicy) {
  return std::array{"clear_tool_results", "allow", "skip_session"};
}

struct MemoriesConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "generate_memories", false);
    only_checked(f, "generate_for_btw_sessions", false);
    only_checked(f, "use_memories", false);
    only_checked(f, "external_context_policy", MemoryExternalContextPolicy::clear_tool_results);
    only_checked(f, "max_raw_memories_for_consolidation", std::uint64_t{64});
    only_checked(f, "max_unused_days", std::int64_t{30});
    only_checked(f, "max_rollout_age_days", std::int64_t{10});
    only_checked(f, "max_rollouts_per_startup", std::uint64_t{2});
    only_checked(f, "max_rollouts_scan_limit", std::uint64_t{2000});
    only_checked(f, "min_rollout_idle_hours", std::int64_t{6});
    only_checked(f, "phase1_max_concurrency", std::uint64_t{1});
    only_checked(f, "phase1_retry_backoff_minutes", std::int64_t{60});
    only_checked(f, "phase1_lease_seconds", std::int64_t{3600});
    only_checked(f, "phase2_lease_seconds", std::int64_t{3600});
    only_checked(f, "phase2_success_cooldown_seconds", std::int64_t{21600});
    only_checked(f, "phase2_retry_delay_seconds", std::int64_t{3600});
    only_checked(f, "extract_model", std::optional<std::string>(), null_when_absent);
    only_checked(f, "consolidation_model", std::optional<std::string>(), null_when_absent);
  }
};

struct ProjectConfig {
  static void fields(auto& f, auto&) { only_checked(f, "mcp_servers", Json(), omit_if(true)); }
};

struct GlobalConfig {
  std::string product_id = "brask";
  AppConfig app;
  WorkspaceConfig workspace;
  AIConfig ai;
  MediaConfig media;
  std::vector<PluginDeclarationConfig> plugin;
  AppearanceConfig appearance;
  std::uint32_t schema_version = 1;
  std::string version = "1.2.0";

  // Read from the same document, in ways of their own.
  ChosenSettings chosen;
  PermissionRules permission_rules;

  static void fields(auto& f, auto& it) {
    f("product_id", it.product_id, required);
    f("app", it.app, required);
    only_checked(f, "editor", EditorConfig(), required);
    only_checked(f, "terminal", TerminalConfig(), required);
    f("workspace", it.workspace, required);
    f("ai", it.ai, required);
    f("media", it.media);
    only_checked(f, "tool_permissions", ToolPermissionConfig());
    only_checked(f, "memories", MemoriesConfig());
    only_checked(f, "project", ProjectConfig(), omit_if(true));
    only_checked(f, "mcp_servers", Json(), omit_if(true), required_in_array);
    only_checked(f, "acp_clients", Json(), omit_if(true), required_in_array);
    f("plugin", it.plugin, omit_if(it.plugin.empty()));
    f("appearance", it.appearance, required);
    only_checked(f, "font", std::optional<FontPreferenceSnapshot>(), required_in_array);
    f("schema_version", it.schema_version, required);
    f("version", it.version, required);
    only_checked(f, "last_modified", std::int64_t{0}, required);  // milliseconds since 1970
  }
};

}  // namespace brask
