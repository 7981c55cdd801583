// Settings that the desktop application applies and we only keep: its editor,
// terminal, fonts and looks.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "settings/config/only_checked.h"

namespace brask {

// Describes the settings of the desktop application so that unreadable values are refused. The
// look's `selection` and the workspace's `max_file_size` are read into members; the other values
// pass through only_checked, which hands a temporary to the field list and then lets it go. The
// default given there also fixes the type that a value must have, so changing a literal's type
// changes what is accepted.
struct AppearanceConfig {
  std::string selection = "system";

  static void fields(auto& f, auto& it) { f("selection", it.selection); }
};

// Has no members: a value read from it is checked and not kept.
struct UiFontSizeSnapshot {
  static void fields(auto& f, auto&) {
    // Required, so the empty text serves to give the type.
    only_checked(f, "level", "", required);
    // The empty optional gives the type and leaves the size unset by default.
    only_checked(f, "customPx", std::optional<std::uint32_t>());
  }
};

struct FontPreferenceSnapshot {
  // A nested record is given as a default object, so its own field list checks what lies within.
  static void fields(auto& f, auto&) { only_checked(f, "uiSize", UiFontSizeSnapshot(), required); }
};

struct MinimapConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "enabled", true);
    only_checked(f, "side", "right");
    only_checked(f, "size", "proportional");
  }
};

struct EditorConfig {
  static void fields(auto& f, auto&) {
    // The suffix makes the type unsigned; a bare 14 would make it a signed int.
    only_checked(f, "font_size", 14u);
    // Text literals take the overload that turns them into std::string, so the type isn't a
    // pointer.
    only_checked(f, "font_family", "");
    only_checked(f, "font_weight", "normal");
    // A double, unlike the sizes, which are whole numbers.
    only_checked(f, "line_height", 1.5);
    only_checked(f, "cursor_style", "line");
    only_checked(f, "cursor_blinking", "smooth");
    only_checked(f, "render_whitespace", "selection");
    only_checked(f, "render_line_highlight", "line");
    only_checked(f, "tab_size", 4u);
    only_checked(f, "insert_spaces", true);
    only_checked(f, "detect_indentation", true);
    only_checked(f, "word_wrap", "off");
    only_checked(f, "scroll_beyond_last_line", false);
    only_checked(f, "smooth_scrolling", true);
    only_checked(f, "line_numbers", "on");
    only_checked(f, "minimap", MinimapConfig());
    only_checked(f, "auto_save", "afterDelay");
    only_checked(f, "auto_save_delay", 1000u);
    only_checked(f, "format_on_save", true);
    only_checked(f, "format_on_paste", true);
    only_checked(f, "trim_auto_whitespace", true);
    only_checked(f, "semantic_highlighting", true);
    only_checked(f, "bracket_pair_colorization", true);
  }
};

struct TerminalConfig {
  static void fields(auto& f, auto&) {
    only_checked(f, "default_shell", "");
    only_checked(f, "terminal_panel_position", "right");
    only_checked(f, "font_size", 14u);
    only_checked(f, "font_family", "");
    only_checked(f, "cursor_blink", true);
    only_checked(f, "cursor_style", "block");
    only_checked(f, "scrollback", 1000u);
  }
};

struct WorkspaceConfig {
  // 52,428,800 bytes. The product is computed as int before it is widened, so a limit of 2048 *
  // 1024 * 1024 would need a wider first factor.
  std::uint64_t max_file_size = 50 * 1024 * 1024;

  static void fields(auto& f, auto& it) {
    using Patterns = std::vector<std::string>;
    // The type is spelled out because a bare braced list would give the template nothing to deduce
    // it from.
    only_checked(
        f, "exclude_patterns",
        Patterns{"**/node_modules/**", "**/target/**", "**/.git/**", "**/dist/**", "**/build/**"});
    only_checked(f, "include_patterns", Patterns{"**/*"});
    only_checked(f, "watch_ignore", Patterns{"**/node_modules/**", "**/target/**", "**/.git/**"});
    f("max_file_size", it.max_file_size);
    only_checked(f, "encoding", "utf8");
    only_checked(f, "line_ending", "auto");
    only_checked(f, "trim_trailing_whitespace", true);
    only_checked(f, "insert_final_newline", true);
  }
};

}  // namespace brask
