/*
 * Checks the small text helpers, mostly by tables that pair an input with the exact result. The
 * inputs are chosen at the edges: empty texts, characters of one to four bytes, invalid or cut
 * bytes, and the greatest numbers that fit. The tests share no state, so their order doesn't
 * matter. Where a literal holds a zero byte, its length is given, as it would end there otherwise.
 */
#include <gtest/gtest.h>

#include <cstdint>

#include "base/text/address_logins.h"
#include "base/text/charset.h"
#include "base/text/composed.h"
#include "base/text/fill_in.h"
#include "base/text/first_bytes.h"
#include "base/text/in_quotes.h"
#include "base/text/lines.h"
#include "base/text/lower_case.h"
#include "base/text/made_visible.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/wildcard.h"

namespace brask {
namespace {

TEST(Utf8, KnowsControlCharacters) {
  for (const char* text : {"a\t", "\x7F", "\u0080", "é\u009F"}) {
    EXPECT_TRUE(has_control_character(text));
  }
  // U+00A0 is C2 A0 in UTF-8, the first character behind the control range. € is E2 82 AC: its 82
  // doesn't count, as no C2 stands before it.
  for (const char* text : {"", "a b", "\u00A0", "€é"}) EXPECT_FALSE(has_control_character(text));
}

TEST(Utf8, ReplacesWhatIsInvalidAndNothingElse) {
  // A byte that can't begin or continue a character gets a U+FFFD of its own, but a good beginning
  // that breaks off gets one in all. So F0 9F 98 gives one, and ED A0 80 three, since A0 may not
  // follow ED. Some literals are split because a hex escape would take a following b or e as a
  // further digit.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"", ""},
      {"plain ASCII, long enough for eight at a time",
       "plain ASCII, long enough for eight at a time"},
      {"\u00e9\u20ac\U0001F600", "\u00e9\u20ac\U0001F600"},
      {"a\xFF"
       "b",
       "a\uFFFD"
       "b"},
      {"\xC0\xAF", "\uFFFD\uFFFD"},                      // a slash in a long form
      {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // a surrogate
      {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // beyond U+10FFFF
      {"\xF0\x9F\x98", "\uFFFD"},                        // cut off
      {"\xF0\x9F\x98"
       "x\xE2\x82",
       "\uFFFD"
       "x\uFFFD"},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(to_utf8(bytes), text);
    // Only valid bytes come back unchanged, so comparing input and result tells what is_utf8 has
    // to say.
    EXPECT_EQ(is_utf8(bytes), bytes == text);
    EXPECT_TRUE(is_utf8(text));
  }
}

TEST(Utf8, CountsAndCutsWholeCharacters) {
  const std::string text = "aé€\U0001F600";
  EXPECT_EQ(count_characters(text), 4u);
  EXPECT_EQ(first_characters(text, 0), "");
  EXPECT_EQ(first_characters(text, 3), "aé€");
  EXPECT_EQ(first_characters(text, 4), text);
  EXPECT_EQ(last_characters(text, 0), "");
  EXPECT_EQ(last_characters(text, 2), "€\U0001F600");
  // 9 is more than the 4 characters but less than the 10 bytes, so the size alone doesn't settle
  // it and the walk backwards has to stop at the start.
  EXPECT_EQ(last_characters(text, 9), text);
  EXPECT_EQ(characters_of(text), U"aé€\U0001F600");
}

TEST(SplitLines, KnowsBothLineEnds) {
  using Lines = std::vector<std::string_view>;
  EXPECT_EQ(split_lines(""), Lines{});
  EXPECT_EQ(split_lines("\n"), Lines{""});
  // A line end closes a line, so no empty one follows the last. A \r belongs to the line end only
  // right before \n.
  EXPECT_EQ(split_lines("a\r\n\nb\rc\r"), (Lines{"a", "", "b\rc\r"}));
}

TEST(Trim, KnowsTheWhiteSpaceOfEveryScript) {
  EXPECT_EQ(trim(" \t\u3000a b\u00A0\r\n"), "a b");
  EXPECT_EQ(trim("\u2003"), "");
  EXPECT_EQ(trim("\u200B"), "\u200B");  // a joiner, no space
  EXPECT_EQ(one_line(" a\r\n\t b\u3000c "), "a b c");
}

TEST(InQuotes, ShowsWhatCannotBeSeen) {
  EXPECT_EQ(in_quotes("/home/é/a b"), R"("/home/é/a b")");
  EXPECT_EQ(in_quotes(std::string_view("\"\\\r\n\t\0\x1b\x7f\xff'", 10)),
            "\"\\\"\\\\\\r\\n\\t\\0\\u{1b}\\u{7f}\uFFFD'\"");
}

TEST(MadeVisible, HidesNothingFromItsReader) {
  const std::string blanks(3000, ' '), lines(5, '\n');
  // Long runs shrink to a count, so they can't push what follows out of sight, whereas a tab, two
  // line ends or eight spaces of indentation stay. Characters that reorder text or have no shape
  // appear as their code points.
  for (const auto& [text, visible] : std::vector<std::pair<std::string, std::string>>{
           {"ls" + blanks + "; rm a", "ls [3000 blanks] ; rm a"},
           {"ls" + lines + "rm a", "ls [5 blanks] rm a"},
           {"ls" + std::string(60, '\x01') + "rm a", "ls [60 blanks] rm a"},
           {"ls \u202Egnp.a\u202C\u200B\u2066\u00AD\u3164\r\x1b[8m",
            "ls \\u{202e}gnp.a\\u{202c}\\u{200b}\\u{2066}\\u{ad}\\u{3164}\\u{d}\\u{1b}[8m"},
           {"if a; then\n\n\tÄ 字 ❤️ 😀\n        fi\n",
            "if a; then\n\n\tÄ 字 ❤️ 😀\n        fi\n"}}) {
    EXPECT_EQ(made_visible(text), visible);
  }
}

TEST(Numbers, TakeTheWholeTextOrNothing) {
  EXPECT_EQ(parse_number<std::uint32_t>("+42"), 42u);
  EXPECT_EQ(parse_number<std::uint32_t>("4294967295"), 4294967295u);
  EXPECT_EQ(parse_number<int>("-7"), -7);
  // A sign needs digits behind it, -1 must not wrap around, and 4294967296 is one more than 32
  // bits hold.
  for (const char* text : {"", "+", "-", "+-1", "-1", "4294967296", " 1", "1 ", "0x1", "1.0"}) {
    EXPECT_EQ(parse_number<std::uint32_t>(text), std::nullopt) << text;
  }
}

TEST(PasswordsIn, AreThoseOfAllAddresses) {
  // The expected views point into these strings, which therefore have to outlive the table.
  const std::string token(40, 'a'), and_word = token + ":x-oauth-basic";
  const std::pair<std::string, std::vector<std::string_view>> cases[] = {
      {"see https://h/x or\nurl = \"http://me:w@r%64@[::1]:8/\",ssh://you:word@h",
       {"w@r%64", "word"}},
      {"https://" + token + "@h/x", {token}},
      {"https://" + and_word + "@h", {and_word}},
      {"https://:word@h", {"word"}},
      {"ssh://git@h/x git@h:x/y https://h:80/@scope/x https://h?to=a:b@c http://h:80 jo:x@y", {}},
      {"://:@ https://@h https://me:@h ://", {}}};
  for (const auto& [text, passwords] : cases) EXPECT_EQ(passwords_in(text), passwords) << text;
}

TEST(FillIn, PutsValuesIntoTexts) {
  const std::uint8_t small = 7;
  // The braces in the value a{} must not be filled in again, and a uint8_t has to appear as a
  // number, not as a character.
  EXPECT_EQ(fill_in("{}: {} of {}.", std::string("a{}"), small, UINT64_MAX),
            "a{}: 7 of 18446744073709551615.");
  // The width is only a minimum: ABCDE keeps its five digits though four are asked for.
  EXPECT_EQ(padded(7, 4) + padded(0xABCDE, 4, 16) + padded(0, 2), "0007abcde00");
}

TEST(Utf8, CutsBetweenCharacters) {
  // The text has 1 + 2 + 3 bytes, so with 5 the € would be split and only the first 3 bytes stay.
  for (const auto& [most, text] : std::vector<std::pair<std::size_t, std::string>>{
           {0, ""}, {1, "a"}, {2, "a"}, {3, "aé"}, {5, "aé"}, {6, "aé€"}, {9, "aé€"}}) {
    EXPECT_EQ(first_bytes("aé€", most), text) << most;
  }
}

TEST(LowerCase, KnowsAllScripts) { EXPECT_EQ(lower_case("ÄB Σ ДА 7"), "äb σ да 7"); }

TEST(Composed, MakesTextsEqualThatLookAlike) {
  for (const auto& [text, same] : std::vector<std::pair<std::string, std::string>>{
           {"plain", "plain"},
           {"Vertr\u00E4ge", "Vertra\u0308ge"},
           {"\u1EC7", "e\u0323\u0302"},                               // two marks
           {"\u1EC7", "e\u0302\u0323"},                               // in any order
           {"\uD55C\uAE00", "\u1112\u1161\u11AB\u1100\u1173\u11AF"},  // Korean
           {"\u30AC", "\u30AB\u3099"},
           {"报告 а́", "报告 а\u0301"},
           {"a\xCC", "a\xCC"},
       }) {
    EXPECT_EQ(composed(same), text);
    // Composing what is composed already changes nothing.
    EXPECT_EQ(composed(text), text);
  }
  EXPECT_EQ(folded("U\u0308BER"), "über");
}

TEST(Legible, GuessesEncodings) {
  const struct {
    std::string_view file;
    std::optional<std::string> text;
  } cases[] = {{"Größe", "Größe"},
               {"Gr\xF6\xDF"
                "e\n",
                "Größe\n"},
               {"# \xB1\xA8\xB8\xE6\n", "# 报告\n"},
               {"# \xA4\xA4\xA4\xE5\n", "# 中文\n"},
               {std::string_view("\xFF\xFE\xA5\x62\n\0", 6), "报\n"},
               {std::string_view("\x89PNG\r\n\x1A\n\0", 9), std::nullopt}};
  for (const auto& it : cases) EXPECT_EQ(legible(it.file), it.text);
}

TEST(Wildcard, FitsTheWholeText) {
  // Matching has to cover the text from end to end, as A*B against ABC shows.
  struct Case {
    std::string_view pattern, text;
    bool matches;
  };
  // In AAABAB the star must not settle for the first AB, which isn't at the end. The question mark
  // takes é as one character, though it has two bytes.
  for (const auto& [pattern, text, matches] : std::vector<Case>{
           {"*KEY*", "keyboard_layout", true},
           {"*KEY*", "KE", false},
           {"A?C", "abc", true},
           {"A?C", "AC", false},
           {"A?C", "aéc", true},
           {"*", "", true},
           {"", "A", false},
           {"*AB", "AAABAB", true},
           {"A*B*", "ACBD", true},
           {"A*B", "ABC", false},
       }) {
    EXPECT_EQ(matches_wildcard(pattern, text, true), matches) << pattern << " " << text;
  }
  // Without the third argument case matters, so -r doesn't fit -R.
  EXPECT_FALSE(matches_wildcard("rm -r *", "rm -R x"));
}

}  // namespace
}  // namespace brask
