// The "app" section: how the desktop application behaves.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "settings/config/agent_identity.h"
#include "settings/config/skill_config.h"

namespace brask {

// The words stand in the order of the enumerators: usage_only has the value 2 and "usage_only" is
// at index 2. Whoever adds or moves an enumerator here has to do the same in words(), as nothing
// in the declaration ties the two together.
enum class ModelExchangeTracingMode { off, full, usage_only };
constexpr auto words(ModelExchangeTracingMode) { return std::array{"off", "full", "usage_only"}; }

// Holds no value at all. A section made up of only_checked lines describes names, types and
// defaults, so its fields() leaves the second parameter unnamed, and code that has such an object
// can't read a setting from it.
struct ModelExchangeTracingConfig {
  static void fields(auto& f, auto&) { only_checked(f, "mode", ModelExchangeTracingMode::off); }
};

// Of these settings only the level can be read from the object. To make use of another one, give
// it a member and turn its only_checked line into a plain f(...) line with the same name and
// default.
struct AppLoggingConfig {
  std::string level = "debug";

  static void fields(auto& f, auto& it) {
    f("level", it.level);
    only_checked(f, "include_sensitive_diagnostics", false);
    only_checked(f, "flow_chat_diagnostics", false);
    only_checked(f, "model_exchange_tracing", ModelExchangeTracingConfig());
  }
};

struct SidebarConfig {
  static void fields(auto& f, auto&) {
    // The literal fixes the type as well as the default: 300u is unsigned. Written as 300 it would
    // hand over a signed int.
    only_checked(f, "width", 300u);
    only_checked(f, "collapsed", false);
  }
};

struct RightPanelConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "width", 400u);
    only_checked(f, "collapsed", true);
  }
};

struct NotificationConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "enabled", true);
    only_checked(f, "position", "topRight");
    only_checked(f, "duration", 5000u);
    only_checked(f, "dialog_completion_notify", true);
    only_checked(f, "permission_request_notify", true);
    only_checked(f, "enable_startup_tips", true);
  }
};

enum class ChatInputDefaultModeStrategy { follow_last, fixed };
constexpr auto words(ChatInputDefaultModeStrategy) { return std::array{"follow_last", "fixed"}; }

enum class ChatInputSendDuringTurn { queue, immediate };
constexpr auto words(ChatInputSendDuringTurn) { return std::array{"queue", "immediate"}; }
// The same choice as the default of "send_during_turn" below. Change the two together if an
// unknown word is to go on meaning the same as a setting left out.
constexpr auto unknown_word(ChatInputSendDuringTurn) { return ChatInputSendDuringTurn::immediate; }

struct AppFlowChatConfig {
  static void fields(auto& f, auto&) {
    // An empty optional hands over the type without choosing a value, so "nothing chosen" stays
    // distinct from both follow_last and fixed. The two agent ids below work alike.
    only_checked(f, "default_mode_strategy", std::optional<ChatInputDefaultModeStrategy>());
    only_checked(f, "default_mode_id", std::optional<AgentId>());
    only_checked(f, "last_mode_id", std::optional<AgentId>());
    // The condition is a constant and doesn't look at the value, unlike the one for
    // "model_overrides" in CompactionConfig, which depends on whether the map is empty.
    // "send_during_turn" below has the same.
    only_checked(f, "show_permission_mode_control", true, omit_if(true));
    only_checked(f, "auto_show_selection_toolbar", true);
    only_checked(f, "send_during_turn", ChatInputSendDuringTurn::immediate, omit_if(true));
  }
};

// Dictation.
struct VoiceInputConfig {
  // Each member here has its f(...) line in fields(), under its own name. The initialisers are the
  // defaults, so they are written once, whereas a setting without a member has its default in its
  // only_checked line.
  std::string provider = "local";
  std::string model_id = "sensevoice-small-int8";
  std::string default_language = "auto";
  std::string download_source = "auto";
  // Of a service that recognises speech.
  std::string cloud_base_url = "https://api.siliconflow.cn/v1";
  std::string cloud_api_key;
  std::string cloud_model_id = "FunAudioLLM/SenseVoiceSmall";

  static void fields(auto& f, auto& it) {
    only_checked(f, "enabled", true);
    f("provider", it.provider);
    f("model_id", it.model_id);
    f("default_language", it.default_language);
    only_checked(f, "max_recording_seconds", 60u);
    only_checked(f, "microphone_device_id", "");
    f("download_source", it.download_source);
    only_checked(f, "shortcut_code", "ControlRight");
    f("cloud_base_url", it.cloud_base_url);
    f("cloud_api_key", it.cloud_api_key);
    f("cloud_model_id", it.cloud_model_id);
    only_checked(f, "correction_enabled", true);
    only_checked(f, "correction_model_id", "");
  }
};

// Spoken conversation.
struct VoiceCallConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "enabled", false);
    only_checked(f, "provider", "volcengine");
    only_checked(f, "api_key", "");
    only_checked(f, "voice", "zh_female_vv_jupiter_bigtts");
    // Spelled out as a signed type, so that the type has room for values below zero, which the
    // unsigned literals used for widths and durations would not give.
    only_checked(f, "speed", std::int32_t{0});
    only_checked(f, "loudness", std::int32_t{0});
    only_checked(f, "microphone_device_id", "");
  }
};

// The order of the members matters: AIExperienceConfig builds its default actions by position, as
// id, label, prompt, enabled. The first three are all strings, so swapping two of them would still
// compile and would put a prompt where a label belongs.
struct AiExperienceQuickAction {
  std::string id;
  std::string label;
  std::string prompt;
  bool enabled = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("label", it.label, required);
    f("prompt", it.prompt, required);
    // Required like the texts, so the initialiser of the member doesn't stand in for an entry that
    // leaves it out. It only serves objects made in code.
    f("enabled", it.enabled, required);
  }
};

struct AIExperienceConfig {
  bool enable_session_title_generation = true;
  bool enable_workspace_search = false;

  static void fields(auto& f, auto& it) {
    f("enable_session_title_generation", it.enable_session_title_generation);
    only_checked(f, "enable_welcome_panel_ai_analysis", false);
    f("enable_workspace_search", it.enable_workspace_search);
    // Checked as a whole and not kept: although VoiceInputConfig has members, they can't be
    // reached through AIExperienceConfig. Code that wants them has to read that part of the
    // document as a VoiceInputConfig of its own.
    only_checked(f, "voice_input", VoiceInputConfig());
    only_checked(
        f, "quick_actions",
        std::vector<AiExperienceQuickAction>{
            {"commit", "Commit", "Commit all current code changes", true},
            {"create_pr", "Create PR", "Create a Pull Request for the current branch", true}});
    only_checked(f, "enable_git_commit_coauthor", true);
    only_checked(f, "enable_prompt_suggestion", true);
    only_checked(f, "enable_desktop_cards", false);
    only_checked(f, "assistant_character_pack", "tufts");
    only_checked(f, "subagent_character_pack", "heroes");
  }
};

struct AgentHooksConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "enabled", true);
    only_checked(f, "project_hooks_enabled", false);
  }
};

// The names in the file are in camel case here, unlike those of the sections around it, so a
// member's name can't simply be copied into fields(): root_path is "rootPath".
struct WorktreeSettings {
  // Kept as text with the tilde in it. Nothing in this struct turns it into a real directory.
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
};

// What one project uses unless a session says otherwise.
struct ProjectDefaultsConfig {
  static constexpr bool object_only = true;

  static void fields(auto& f, auto&) {
    // The three share one type and one rule, so another default of this kind needs only its name
    // in the list.
    for (const char* name : {"primary_model", "fast_model", "mode"}) {
      only_checked(f, name, std::optional<std::string>(), null_when_absent);
    }
  }
};

struct AppConfig {
  // This default hides whether the user chose a language. ChosenSettings therefore reads
  // "app.language" from the document itself, where a missing entry stays missing.
  std::string language = "zh-CN";
  AppLoggingConfig logging;
  AIExperienceConfig ai_experience;
  SkillMarketConfig skill_market;
  WorktreeSettings worktrees;

  static void fields(auto& f, auto& it) {
    f("language", it.language);
    only_checked(f, "auto_update", true);
    only_checked(f, "telemetry", false);
    only_checked(f, "startup_behavior", "lastWorkspace");
    only_checked(f, "confirm_on_exit", true);
    only_checked(f, "restore_windows", true);
    only_checked(f, "prevent_sleep", false);
    // The decimal point makes this a double. With a plain 1 the type would be int, which has no
    // room for a zoom of 1.25.
    only_checked(f, "zoom_level", 1.0);
    f("logging", it.logging);
    only_checked(f, "sidebar", SidebarConfig());
    only_checked(f, "right_panel", RightPanelConfig());
    only_checked(f, "notifications", NotificationConfig());
    only_checked(f, "flow_chat", AppFlowChatConfig());
    f("ai_experience", it.ai_experience);
    only_checked(f, "voice_call", VoiceCallConfig());
    // Given as bare Json, so no shape for key bindings is laid down here.
    only_checked(f, "keybindings", Json(), omit_if(true));
    only_checked(f, "assistant_default_sessions", std::map<std::string, std::string>());
    only_checked(f, "project_defaults", std::map<std::string, ProjectDefaultsConfig>());
    only_checked(f, "user_tool_groups", UserToolGroupsConfig(), omit_if(true));
    only_checked(f, "user_skill_groups", UserSkillGroupsConfig(), omit_if(true));
    // Not read field by field like the sections around it: SkillMarketConfig has its own JsonForm,
    // which also takes the older form with a single source.
    f("skill_market", it.skill_market);
    only_checked(f, "close_button_behavior", "minimize_to_tray");
    // Not kept here, yet it has an effect: ChosenSettings looks up "app.hooks.enabled" in the
    // document and leaves the shell hooks out when it is false.
    only_checked(f, "hooks", AgentHooksConfig());
    f("worktrees", it.worktrees);
    only_checked(f, "external_session_discovery", std::map<std::string, bool>());
  }
};

}  // namespace brask
