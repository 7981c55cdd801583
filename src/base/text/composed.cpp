/*
 * Brings texts into one composed form through utf8proc. A cheap check comes first and copies a
 * text straight through when its characters show that it needs no work. shown_name() and folded()
 * both go through composed(): the one makes UTF-8 of the bytes before it, the other folds the case
 * behind it.
 */
#include "base/text/composed.h"

#include <utf8proc.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "base/text/case_fold.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// Whether a text is composed at first sight, as nearly all are: to find that out in full takes
// long.
bool is_surely_composed(std::string_view text) {
  // Bytes inside a character are 0x80 to 0xBF, so only a first byte can reach 0xCC, where U+0300
  // begins; "ä" is C3 A4 and stays below.
  const auto begins_higher = [](char c) { return static_cast<unsigned char>(c) >= 0xCC; };
  if (std::ranges::none_of(text, begins_higher)) return true;  // all below U+0300
  return is_utf8(text) && std::ranges::all_of(characters_of(text), [](char32_t c) {
           return c < 0x300 || (c >= 0x3400 && c < 0xA000) || (c >= 0xAC00 && c < 0xD7A4) ||
                  (c >= 0x3001 && c < 0x3099) || (c >= 0x309B && c < 0x3100) ||
                  (c >= 0xFF00 && c < 0xFFF0) || (c >= 0x400 && c < 0x483);
         });
}

}  // namespace

std::string composed(std::string_view text) {
  if (is_surely_composed(text)) return std::string(text);
  utf8proc_uint8_t* made = nullptr;
  const utf8proc_ssize_t size =
      utf8proc_map(reinterpret_cast<const utf8proc_uint8_t*>(text.data()),
                   static_cast<utf8proc_ssize_t>(text.size()), &made,
                   static_cast<utf8proc_option_t>(UTF8PROC_STABLE | UTF8PROC_COMPOSE));
  // utf8proc allocates the result with malloc(), so it has to go back through free().
  const std::unique_ptr<utf8proc_uint8_t, decltype(&std::free)> owned(made, &std::free);
  if (size < 0) return std::string(text);
  return {reinterpret_cast<const char*>(made), static_cast<std::size_t>(size)};
}

std::string shown_name(std::string_view name) { return composed(to_utf8(name)); }

std::string folded(std::string_view text) {
  std::string folded;
  fold_case(composed(text), folded);
  return folded;
}

}  // namespace brask
