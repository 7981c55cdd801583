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
  bool operator==(const ImageGenerationParams&) const = default;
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
  bool operator==(const ImageServiceConfig&) const = default;
};

struct MediaConfig {
  std::vector<ImageServiceConfig> image_services;
  std::optional<std::string> default_image_service;

  static void fields(auto& f, auto& it) {
    f("image_services", it.image_services);
    f("default_image_service", it.default_image_service);
  }
  bool operator==(const MediaConfig&) const = default;
};

enum class MemoryExternalContextPolicy { clear_tool_results, allow, skip_session };
constexpr auto words(MemoryExternalContextPolicy) {
  return std::array{"clear_tool_results", "allow", "skip_session"};
}

struct MemoriesConfig {
  bool generate_memories = false;
  bool generate_for_btw_sessions = false;
  bool use_memories = false;
  MemoryExternalContextPolicy external_context_policy =
      MemoryExternalContextPolicy::clear_tool_results;
  std::uint64_t max_raw_memories_for_consolidation = 64;
  std::int64_t max_unused_days = 30;
  std::int64_t max_rollout_age_days = 10;
  std::uint64_t max_rollouts_per_startup = 2;
  std::uint64_t max_rollouts_scan_limit = 2000;
  std::int64_t min_rollout_idle_hours = 6;
  std::uint64_t phase1_max_concurrency = 1;
  std::int64_t phase1_retry_backoff_minutes = 60;
  std::int64_t phase1_lease_seconds = 3600;
  std::int64_t phase2_lease_seconds = 3600;
  std::int64_t phase2_success_cooldown_seconds = 21600;
  std::int64_t phase2_retry_delay_seconds = 3600;
  std::optional<std::string> extract_model;
  std::optional<std::string> consolidation_model;

  static void fields(auto& f, auto& it) {
    f("generate_memories", it.generate_memories);
    f("generate_for_btw_sessions", it.generate_for_btw_sessions);
    f("use_memories", it.use_memories);
    f("external_context_policy", it.external_context_policy);
    f("max_raw_memories_for_consolidation", it.max_raw_memories_for_consolidation);
    f("max_unused_days", it.max_unused_days);
    f("max_rollout_age_days", it.max_rollout_age_days);
    f("max_rollouts_per_startup", it.max_rollouts_per_startup);
    f("max_rollouts_scan_limit", it.max_rollouts_scan_limit);
    f("min_rollout_idle_hours", it.min_rollout_idle_hours);
    f("phase1_max_concurrency", it.phase1_max_concurrency);
    f("phase1_retry_backoff_minutes", it.phase1_retry_backoff_minutes);
    f("phase1_lease_seconds", it.phase1_lease_seconds);
    f("phase2_lease_seconds", it.phase2_lease_seconds);
    f("phase2_success_cooldown_seconds", it.phase2_success_cooldown_seconds);
    f("phase2_retry_delay_seconds", it.phase2_retry_delay_seconds);
    f("extract_model", it.extract_model, null_when_absent);
    f("consolidation_model", it.consolidation_model, null_when_absent);
  }
  bool operator==(const MemoriesConfig&) const = default;
};

struct ProjectConfig {
  Json mcp_servers;

  static void fields(auto& f, auto& it) {
    f("mcp_servers", it.mcp_servers, omit_if(it.mcp_servers.is_null()));
  }
  bool operator==(const ProjectConfig&) const = default;
};

struct GlobalConfig {
  std::string product_id = "brask";
  AppConfig app;
  EditorConfig editor;
  TerminalConfig terminal;
  WorkspaceConfig workspace;
  AIConfig ai;
  MediaConfig media;
  ToolPermissionConfig tool_permissions;
  MemoriesConfig memories;
  ProjectConfig project;
  Json mcp_servers;
  Json acp_clients;
  std::vector<PluginDeclarationConfig> plugin;
  AppearanceConfig appearance;
  std::optional<FontPreferenceSnapshot> font;
  std::uint32_t schema_version = 1;
  std::string version = "1.2.0";
  std::int64_t last_modified = 0;  // milliseconds since 1970

  // Read from the same document, in ways of their own.
  ChosenSettings chosen;
  PermissionRules permission_rules;

  static void fields(auto& f, auto& it) {
    f("product_id", it.product_id, required);
    f("app", it.app, required);
    f("editor", it.editor, required);
    f("terminal", it.terminal, required);
    f("workspace", it.workspace, required);
    f("ai", it.ai, required);
    f("media", it.media);
    f("tool_permissions", it.tool_permissions);
    f("memories", it.memories);
    f("project", it.project, omit_if(it.project.mcp_servers.is_null()));
    f("mcp_servers", it.mcp_servers, omit_if(it.mcp_servers.is_null()), required_in_array);
    f("acp_clients", it.acp_clients, omit_if(it.acp_clients.is_null()), required_in_array);
    f("plugin", it.plugin, omit_if(it.plugin.empty()));
    f("appearance", it.appearance, required);
    f("font", it.font, required_in_array);
    f("schema_version", it.schema_version, required);
    f("version", it.version, required);
    f("last_modified", it.last_modified, required);
  }
  bool operator==(const GlobalConfig&) const = default;
};

}  // namespace brask
