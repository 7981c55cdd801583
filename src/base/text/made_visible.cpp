/*
 * Copies visible characters and gathers blanks and hidden characters between them in a row, which
 * is held back until the next visible character or the end of the text shows how long it is.
 */
#include "base/text/made_visible.h"

#include <utf8proc.h>

#include <algorithm>

#include "base/text/fill_in.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

bool is_blank(char32_t c, utf8proc_propval_t category) {
  constexpr char32_t kBraille = 0x2800;  // without a dot
  return c == '\n' || c == '\t' || c == kBraille || category == UTF8PROC_CATEGORY_ZS;
}

}  // namespace

std::string made_visible(std::string_view text) {
  constexpr int kMostBlanks = 40, kMostLines = 4;
  constexpr char32_t kEmojiSign = 0xFE0F;  // says that the character before it is one
  std::string visible, row;                // of what can't be seen
  int blanks = 0, lines = 0;
  const auto end_row = [&] {
    // 41 blanks or 5 line feeds are enough for the note, which also replaces any escapes in the
    // row, as these count as blanks.
    const bool is_long = blanks > kMostBlanks || lines > kMostLines;
    visible += is_long ? fill_in(" [{} blanks] ", blanks) : row;
    row.clear();
    blanks = lines = 0;
  };
  for (const char32_t c : characters_of(to_utf8(text))) {
    const auto* const about = utf8proc_get_property(static_cast<utf8proc_int32_t>(c));
    const auto category = about->category;
    const bool is_hidden = (about->ignorable && c != kEmojiSign) ||
                           category == UTF8PROC_CATEGORY_CC || category == UTF8PROC_CATEGORY_ZL ||
                           category == UTF8PROC_CATEGORY_ZP;
    // Asked first, because line feeds and tabs are control characters too and would otherwise be
    // escaped.
    if (is_blank(c, category)) {
      append_utf8(row, c);
    } else if (is_hidden) {
      row += "\\u{" + padded(c, 1, 16) + "}";
    } else {
      end_row();
      append_utf8(visible, c);
      continue;
    }
    ++blanks;
    lines += c == '\n';
  }
  // A row at the end of the text has no visible character behind it that would write it out.
  end_row();
  return visible;
}

}  // namespace brask
