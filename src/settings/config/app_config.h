// The "app" section: how the desktop application behaves.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "settings/config/agent_identity.h"
#include "settings/config/skill_config.h"

namespace brask {

enum class ModelExchangeTracingMode { off, full, usage_only };
constexpr auto words(ModelExchangeTracingMode) { return std::array{"off", "full", "usage_only"}; }

struct ModelExchangeTracingConfig {
  ModelExchangeTracingMode mode = ModelExchangeTracingMode::off;

  static void fields(auto& f, auto& it) { f("mode", it.mode); }
  bool operator==(const ModelExchangeTracingConfig&) const = default;
};

struct AppLoggingConfig {
  std::string level = "debug";
  bool include_sensitive_diagnostics = false;
  bool flow_chat_diagnostics = false;
  ModelExchangeTracingConfig model_exchange_tracing;

  static void fields(auto& f, auto& it) {
    f("level", it.level);
    f("include_sensitive_diagnostics", it.include_sensitive_diagnostics);
    f("flow_chat_diagnostics", it.flow_chat_diagnostics);
    f("model_exchange_tracing", it.model_exchange_tracing);
  }
  bool operator==(const AppLoggingConfig&) const = default;
};

struct SidebarConfig {
  std::uint32_t width = 300;
  bool collapsed = false;

  static void fields(auto& f, auto& it) {
    f("width", it.width);
    f("collapsed", it.collapsed);
  }
  bool operator==(const SidebarConfig&) const = default;
};

struct RightPanelConfig {
  std::uint32_t width = 400;
  bool collapsed = true;

  static void fields(auto& f, auto& it) {
    f("width", it.width);
    f("collapsed", it.collapsed);
  }
  bool operator==(const RightPanelConfig&) const = default;
};

struct NotificationConfig {
  bool enabled = true;
  std::string position = "topRight";
  std::uint32_t duration = 5000;
  bool dialog_completion_notify = true;
  bool permission_request_notify = true;
  bool enable_startup_tips = true;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("position", it.position);
    f("duration", it.duration);
    f("dialog_completion_notify", it.dialog_completion_notify);
    f("permission_request_notify", it.permission_request_notify);
    f("enable_startup_tips", it.enable_startup_tips);
  }
  bool operator==(const NotificationConfig&) const = default;
};

enum class ChatInputDefaultModeStrategy { follow_last, fixed };
constexpr auto words(ChatInputDefaultModeStrategy) { return std::array{"follow_last", "fixed"}; }

enum class ChatInputSendDuringTurn { queue, immediate };
constexpr auto words(ChatInputSendDuringTurn) { return std::array{"queue", "immediate"}; }
constexpr auto unknown_word(ChatInputSendDuringTurn) { return ChatInputSendDuringTurn::immediate; }

struct AppFlowChatConfig {
  std::optional<ChatInputDefaultModeStrategy> default_mode_strategy;
  std::optional<AgentId> default_mode_id;
  std::optional<AgentId> last_mode_id;
  bool show_permission_mode_control = true;
  bool auto_show_selection_toolbar = true;
  ChatInputSendDuringTurn send_during_turn = ChatInputSendDuringTurn::immediate;

  static void fields(auto& f, auto& it) {
    f("default_mode_strategy", it.default_mode_strategy);
    f("default_mode_id", it.default_mode_id);
    f("last_mode_id", it.last_mode_id);
    f("show_permission_mode_control", it.show_permission_mode_control,
      omit_if(it.show_permission_mode_control));
    f("auto_show_selection_toolbar", it.auto_show_selection_toolbar);
    f("send_during_turn", it.send_during_turn,
      omit_if(it.send_during_turn == ChatInputSendDuringTurn::immediate));
  }
  bool operator==(const AppFlowChatConfig&) const = default;
};

// Dictation.
struct VoiceInputConfig {
  bool enabled = true;
  std::string provider = "local";
  std::string model_id = "sensevoice-small-int8";
  std::string default_language = "auto";
  std::uint32_t max_recording_seconds = 60;
  std::string microphone_device_id;
  std::string download_source = "auto";
  std::string shortcut_code = "ControlRight";
  std::string cloud_base_url = "https://api.siliconflow.cn/v1";
  std::string cloud_api_key;
  std::string cloud_model_id = "FunAudioLLM/SenseVoiceSmall";
  bool correction_enabled = true;
  std::string correction_model_id;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("provider", it.provider);
    f("model_id", it.model_id);
    f("default_language", it.default_language);
    f("max_recording_seconds", it.max_recording_seconds);
    f("microphone_device_id", it.microphone_device_id);
    f("download_source", it.download_source);
    f("shortcut_code", it.shortcut_code);
    f("cloud_base_url", it.cloud_base_url);
    f("cloud_api_key", it.cloud_api_key);
    f("cloud_model_id", it.cloud_model_id);
    f("correction_enabled", it.correction_enabled);
    f("correction_model_id", it.correction_model_id);
  }
  bool operator==(const VoiceInputConfig&) const = default;
};

// Spoken conversation.
struct VoiceCallConfig {
  bool enabled = false;
  std::string provider = "volcengine";
  std::string api_key;
  std::string voice = "zh_female_vv_jupiter_bigtts";
  std::int32_t speed = 0;
  std::int32_t loudness = 0;
  std::string microphone_device_id;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("provider", it.provider);
    f("api_key", it.api_key);
    f("voice", it.voice);
    f("speed", it.speed);
    f("loudness", it.loudness);
    f("microphone_device_id", it.microphone_device_id);
  }
  bool operator==(const VoiceCallConfig&) const = default;
};

struct AiExperienceQuickAction {
  std::string id;
  std::string label;
  std::string prompt;
  bool enabled = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("label", it.label, required);
    f("prompt", it.prompt, required);
    f("enabled", it.enabled, required);
  }
  bool operator==(const AiExperienceQuickAction&) const = default;
};

struct AIExperienceConfig {
  bool enable_session_title_generation = true;
  bool enable_welcome_panel_ai_analysis = false;
  bool enable_workspace_search = false;
  VoiceInputConfig voice_input;
  std::vector<AiExperienceQuickAction> quick_actions = {
      {"commit", "Commit", "Commit all current code changes", true},
      {"create_pr", "Create PR", "Create a Pull Request for the current branch", true}};
  bool enable_git_commit_coauthor = true;
  bool enable_prompt_suggestion = true;
  bool enable_desktop_cards = false;
  std::string assistant_character_pack = "tufts";
  std::string subagent_character_pack = "heroes";

  static void fields(auto& f, auto& it) {
    f("enable_session_title_generation", it.enable_session_title_generation);
    f("enable_welcome_panel_ai_analysis", it.enable_welcome_panel_ai_analysis);
    f("enable_workspace_search", it.enable_workspace_search);
    f("voice_input", it.voice_input);
    f("quick_actions", it.quick_actions);
    f("enable_git_commit_coauthor", it.enable_git_commit_coauthor);
    f("enable_prompt_suggestion", it.enable_prompt_suggestion);
    f("enable_desktop_cards", it.enable_desktop_cards);
    f("assistant_character_pack", it.assistant_character_pack);
    f("subagent_character_pack", it.subagent_character_pack);
  }
  bool operator==(const AIExperienceConfig&) const = default;
};

struct AgentHooksConfig {
  bool enabled = true;
  bool project_hooks_enabled = false;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("project_hooks_enabled", it.project_hooks_enabled);
  }
  bool operator==(const AgentHooksConfig&) const = default;
};

struct WorktreeSettings {
  std::string root_path = "~/.brask/worktrees";
  std::string branch_prefix = "brask/";
  bool copy_local_changes = false;
  bool auto_delete_enabled = true;
  std::uint64_t auto_delete_limit = 15;

  static void fields(auto& f, auto& it) {
    f("rootPath", it.root_path);
    f("branchPrefix", it.branch_prefix);
    f("copyLocalChanges", it.copy_local_changes);
    f("autoDeleteEnabled", it.auto_delete_enabled);
    f("autoDeleteLimit", it.auto_delete_limit);
  }
  bool operator==(const WorktreeSettings&) const = default;
};

// What one project uses unless a session says otherwise.
struct ProjectDefaultsConfig {
  static constexpr bool object_only = true;
  std::optional<std::string> primary_model;
  std::optional<std::string> fast_model;
  std::optional<std::string> mode;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("primary_model", it.primary_model, null_when_absent);
    f("fast_model", it.fast_model, null_when_absent);
    f("mode", it.mode, null_when_absent);
    f.others(it.others);
  }
  bool operator==(const ProjectDefaultsConfig&) const = default;
};

struct AppConfig {
  std::string language = "zh-CN";
  bool auto_update = true;
  bool telemetry = false;
  std::string startup_behavior = "lastWorkspace";
  bool confirm_on_exit = true;
  bool restore_windows = true;
  bool prevent_sleep = false;
  double zoom_level = 1.0;
  AppLoggingConfig logging;
  SidebarConfig sidebar;
  RightPanelConfig right_panel;
  NotificationConfig notifications;
  AppFlowChatConfig flow_chat;
  AIExperienceConfig ai_experience;
  VoiceCallConfig voice_call;
  Json keybindings;
  std::map<std::string, std::string> assistant_default_sessions;
  std::map<std::string, ProjectDefaultsConfig> project_defaults;
  UserToolGroupsConfig user_tool_groups;
  UserSkillGroupsConfig user_skill_groups;
  SkillMarketConfig skill_market;
  std::string close_button_behavior = "minimize_to_tray";
  AgentHooksConfig hooks;
  WorktreeSettings worktrees;
  std::map<std::string, bool> external_session_discovery;

  static void fields(auto& f, auto& it) {
    f("language", it.language);
    f("auto_update", it.auto_update);
    f("telemetry", it.telemetry);
    f("startup_behavior", it.startup_behavior);
    f("confirm_on_exit", it.confirm_on_exit);
    f("restore_windows", it.restore_windows);
    f("prevent_sleep", it.prevent_sleep);
    f("zoom_level", it.zoom_level);
    f("logging", it.logging);
    f("sidebar", it.sidebar);
    f("right_panel", it.right_panel);
    f("notifications", it.notifications);
    f("flow_chat", it.flow_chat);
    f("ai_experience", it.ai_experience);
    f("voice_call", it.voice_call);
    f("keybindings", it.keybindings, omit_if(it.keybindings.is_null()));
    f("assistant_default_sessions", it.assistant_default_sessions);
    f("project_defaults", it.project_defaults);
    f("user_tool_groups", it.user_tool_groups, omit_if(it.user_tool_groups.groups.empty()));
    f("user_skill_groups", it.user_skill_groups, omit_if(it.user_skill_groups.groups.empty()));
    f("skill_market", it.skill_market);
    f("close_button_behavior", it.close_button_behavior);
    f("hooks", it.hooks);
    f("worktrees", it.worktrees);
    f("external_session_discovery", it.external_session_discovery);
  }
  bool operator==(const AppConfig&) const = default;
};

}  // namespace brask
