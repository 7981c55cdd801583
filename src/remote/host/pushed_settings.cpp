#include "remote/host/pushed_settings.h"

#include <algorithm>
#include <string_view>

#include "base/text/trim.h"

namespace brask {

namespace {

// A device may be lost or lie, and a relay speak in its name. So nothing belongs here that starts a
// program, names a server or an address, holds a key or loosens a permission.
constexpr std::string_view kShared[] = {"ai.batch_read_files",
                                        "ai.compaction",
                                        "ai.default_models",
                                        "ai.max_rounds",
                                        "ai.max_turn_tokens",
                                        "ai.progress_updates",
                                        "ai.stream_idle_timeout_secs",
                                        "ai.stream_ttft_timeout_secs",
                                        "ai.subagent_max_concurrency",
                                        "app.ai_experience.assistant_character_pack",
                                        "app.ai_experience.enable_desktop_cards",
                                        "app.ai_experience.enable_git_commit_coauthor",
                                        "app.ai_experience.enable_prompt_suggestion",
                                        "app.ai_experience.enable_session_title_generation",
                                        "app.ai_experience.subagent_character_pack",
                                        "app.close_button_behavior",
                                        "app.confirm_on_exit",
                                        "app.flow_chat.auto_show_selection_toolbar",
                                        "app.flow_chat.send_during_turn",
                                        "app.language",
                                        "app.notifications",
                                        "app.prevent_sleep",
                                        "app.restore_windows",
                                        "app.right_panel",
                                        "app.sidebar",
                                        "app.startup_behavior",
                                        "app.zoom_level",
                                        "appearance",
                                        "editor",
                                        "font",
                                        "terminal.cursor_blink",
                                        "terminal.cursor_style",
                                        "terminal.font_family",
                                        "terminal.font_size",
                                        "terminal.scrollback",
                                        "terminal.terminal_panel_position",
                                        "workspace"};

bool is_within(std::string_view path, std::string_view section) {
  return path.starts_with(section) &&
         (path.size() == section.size() || path[section.size()] == '.');
}

void judge(const std::string& path, const Json& value, PushedSettings& to) {
  const std::string_view name = trim(path);
  if (std::ranges::any_of(kShared, [&](auto shared) { return is_within(name, shared); })) {
    to.accepted.emplace_back(path, value);
  } else if (value.object() &&
             std::ranges::any_of(kShared, [&](auto shared) { return is_within(shared, name); })) {
    for (const auto& [member, inner] : *value.object()) {
      judge(std::string(name) + "." + std::string(std::string_view(member)), inner, to);
    }
  } else {
    to.refused.push_back(path);
  }
}

}  // namespace

PushedSettings judge_pushed_settings(const JsonObject& settings) {
  PushedSettings judged;
  for (const auto& [path, value] : settings) {
    if (!is_blank(std::string_view(path)))
      judge(std::string(std::string_view(path)), value, judged);
  }
  return judged;
}

}  // namespace brask
