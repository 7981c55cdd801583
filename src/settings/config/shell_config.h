// Settings that the desktop application applies and we only keep: its editor,
// terminal, fonts and looks.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct AppearanceConfig {
  std::string selection = "system";

  static void fields(auto& f, auto& it) { f("selection", it.selection); }
  bool operator==(const AppearanceConfig&) const = default;
};

struct UiFontSizeSnapshot {
  std::string level;
  std::optional<std::uint32_t> custom_px;

  static void fields(auto& f, auto& it) {
    f("level", it.level, required);
    f("customPx", it.custom_px);
  }
  bool operator==(const UiFontSizeSnapshot&) const = default;
};

struct FontPreferenceSnapshot {
  UiFontSizeSnapshot ui_size;

  static void fields(auto& f, auto& it) { f("uiSize", it.ui_size, required); }
  bool operator==(const FontPreferenceSnapshot&) const = default;
};

struct MinimapConfig {
  bool enabled = true;
  std::string side = "right";
  std::string size = "proportional";

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("side", it.side);
    f("size", it.size);
  }
  bool operator==(const MinimapConfig&) const = default;
};

struct EditorConfig {
  std::uint32_t font_size = 14;
  std::string font_family;
  std::string font_weight = "normal";
  double line_height = 1.5;
  std::string cursor_style = "line";
  std::string cursor_blinking = "smooth";
  std::string render_whitespace = "selection";
  std::string render_line_highlight = "line";
  std::uint32_t tab_size = 4;
  bool insert_spaces = true;
  bool detect_indentation = true;
  std::string word_wrap = "off";
  bool scroll_beyond_last_line = false;
  bool smooth_scrolling = true;
  std::string line_numbers = "on";
  MinimapConfig minimap;
  std::string auto_save = "afterDelay";
  std::uint32_t auto_save_delay = 1000;
  bool format_on_save = true;
  bool format_on_paste = true;
  bool trim_auto_whitespace = true;
  bool semantic_highlighting = true;
  bool bracket_pair_colorization = true;

  static void fields(auto& f, auto& it) {
    f("font_size", it.font_size);
    f("font_family", it.font_family);
    f("font_weight", it.font_weight);
    f("line_height", it.line_height);
    f("cursor_style", it.cursor_style);
    f("cursor_blinking", it.cursor_blinking);
    f("render_whitespace", it.render_whitespace);
    f("render_line_highlight", it.render_line_highlight);
    f("tab_size", it.tab_size);
    f("insert_spaces", it.insert_spaces);
    f("detect_indentation", it.detect_indentation);
    f("word_wrap", it.word_wrap);
    f("scroll_beyond_last_line", it.scroll_beyond_last_line);
    f("smooth_scrolling", it.smooth_scrolling);
    f("line_numbers", it.line_numbers);
    f("minimap", it.minimap);
    f("auto_save", it.auto_save);
    f("auto_save_delay", it.auto_save_delay);
    f("format_on_save", it.format_on_save);
    f("format_on_paste", it.format_on_paste);
    f("trim_auto_whitespace", it.trim_auto_whitespace);
    f("semantic_highlighting", it.semantic_highlighting);
    f("bracket_pair_colorization", it.bracket_pair_colorization);
  }
  bool operator==(const EditorConfig&) const = default;
};

struct TerminalConfig {
  std::string default_shell;
  std::string terminal_panel_position = "right";
  std::uint32_t font_size = 14;
  std::string font_family;
  bool cursor_blink = true;
  std::string cursor_style = "block";
  std::uint32_t scrollback = 1000;

  static void fields(auto& f, auto& it) {
    f("default_shell", it.default_shell);
    f("terminal_panel_position", it.terminal_panel_position);
    f("font_size", it.font_size);
    f("font_family", it.font_family);
    f("cursor_blink", it.cursor_blink);
    f("cursor_style", it.cursor_style);
    f("scrollback", it.scrollback);
  }
  bool operator==(const TerminalConfig&) const = default;
};

struct WorkspaceConfig {
  std::vector<std::string> exclude_patterns = {"**/node_modules/**", "**/target/**", "**/.git/**",
                                               "**/dist/**", "**/build/**"};
  std::vector<std::string> include_patterns = {"**/*"};
  std::vector<std::string> watch_ignore = {"**/node_modules/**", "**/target/**", "**/.git/**"};
  std::uint64_t max_file_size = 50 * 1024 * 1024;
  std::string encoding = "utf8";
  std::string line_ending = "auto";
  bool trim_trailing_whitespace = true;
  bool insert_final_newline = true;

  static void fields(auto& f, auto& it) {
    f("exclude_patterns", it.exclude_patterns);
    f("include_patterns", it.include_patterns);
    f("watch_ignore", it.watch_ignore);
    f("max_file_size", it.max_file_size);
    f("encoding", it.encoding);
    f("line_ending", it.line_ending);
    f("trim_trailing_whitespace", it.trim_trailing_whitespace);
    f("insert_final_newline", it.insert_final_newline);
  }
  bool operator==(const WorkspaceConfig&) const = default;
};

}  // namespace brask
