/*
 * Holds Matcher to what ripgrep does. One shell script runs rg for all cases of a test over the
 * same awkward text, and its output is split by case and compared with what next_line or
 * next_match finds. A pattern that is refused counts as the output "error". This needs sh and an
 * rg that the shell can find. The last two tests do without them: one checks a pattern with very
 * many states, the other the wording of errors.
 */
#include "search/text/matcher.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <sstream>

#include "base/files/temporary_directory.h"
#include "search/text/regex_parser.h"

namespace brask::search {
namespace {

using namespace std::string_literals;

// Words and cases of several scripts, bytes that are no UTF-8, line ends of other systems,
// and what a pattern might take for its own syntax. Long enough to be read at several
// places at once.
std::string awkward_text() {
  // Some literals are split because a hexadecimal escape takes in all the hexadecimal digits
  // behind it: \xff and b would become one number. The suffix s at the end keeps the text going
  // past its NUL byte.
  const std::string once =
      "foo\nfoo bar\n\nFOO\n foobar \nbar foo\nfoo_bar\nfoofoo\n\n"
      "Шерлок Холмс\nшерлок\nStraße STRASSE\nKelvin \u212a k K\nſ s S\nαβγ ΑΒΓ ς σ Σ\n"
      "日本語 テスト\né e\u0301 É\nİ i I ı\n١٢٣ 123\n\u2003x\u00a0y\n😀 a\nnaïve café\n"
      "a\xff"
      "b\n\xff\n\xc3\nfoo\xff\n\xff"
      "foo\nfoo \xe2\x82\n€\n\xed\xa0\x80\n\xc0\xaf\nab\n"
      "foo\r\nbar\r\n\r\nzero\0byte\n"
      "aaa\naaaa\naaaaaaa\nabab\nababab\nabc\nac\nabbbc\n{x}\na{2}\n[a]\n]\n-\n^\na-b\n"
      "1.5\n1x5\n\\d\n#c\nfn main() {\n"s;
  std::string text;
  // Adds 0 to 5 letters behind the copies, so that the same lines come to stand at different
  // offsets from the blocks that are read at once.
  for (int i = 0; i < 6; ++i) text += once + std::string(static_cast<std::size_t>(i), 'z') + '\n';
  return text;
}

// The options are written as for rg, which gets them as they are; options_of and the first test
// read them for Matcher.
struct Case {
  std::string pattern;
  std::string options;
};

// What ripgrep prints for each case, or "error\n".
std::vector<std::string> ripgrep(const std::string& always, const std::vector<Case>& cases,
                                 const std::string& text) {
  const TemporaryDirectory directory;
  const std::string path = directory.path() / "text";
  // The temporary stream is closed at the end of the statement, so the file is complete before rg
  // reads it.
  std::ofstream(path, std::ios::binary) << text;
  std::ofstream script(directory.path() / "script");
  for (const auto& [pattern, options] : cases) {
    std::string quoted;
    // A quote can't stand inside single quotes in the shell. So the string is closed, an escaped
    // quote added and the string opened again: a'b becomes a'\''b.
    for (const char c : pattern) quoted += c == '\'' ? "'\\''"s : std::string(1, c);
    // Settings of the user are ignored, the NUL byte doesn't make the text binary, and no line
    // numbers are printed. rg exits with 2 on an error, but with 1 if it merely finds nothing,
    // which has to remain an empty output.
    script << "rg --no-config -aN " << always << ' ' << options << " -e '" << quoted << "' " << path
           << " 2>/dev/null; [ $? != 2 ] || echo error; echo '=== next'\n";
  }
  // Writes out what is still buffered before the shell reads the script.
  script.close();
  std::FILE* const pipe = ::popen(("sh " + (directory.path() / "script").string()).c_str(), "r");
  std::string all;
  char buffer[4096];
  while (const std::size_t count = std::fread(buffer, 1, sizeof buffer, pipe)) {
    all.append(buffer, count);
  }
  ::pclose(pipe);
  std::vector<std::string> outputs;
  const std::string between = "=== next\n";
  // The separator follows each case even if nothing was printed, so output i belongs to case i. No
  // line of the awkward text looks like it.
  for (std::size_t at = 0; at < all.size();) {
    const std::size_t end = all.find(between, at);
    outputs.push_back(all.substr(at, end - at));
    at = end + between.size();
  }
  return outputs;
}

// Looks for the letters anywhere in the string, so a further pattern given with -e mustn't contain
// something like "-i".
MatchOptions options_of(const std::string& options) {
  const auto has = [&](const char* option) { return options.find(option) != options.npos; };
  return {.ignore_case = has("-i"),
          .fixed_strings = has("-F"),
          .whole_words = has("-w"),
          .whole_lines = has("-x")};
}

// The patterns include some that are refused, to check that both sides refuse the same ones. Whole
// lines are compared, byte for byte.
TEST(Matcher, FindsTheLinesThatRipgrepFinds) {
  const std::vector<std::string> patterns = {
      // words, lines and what stands between characters
      "foo",
      "^foo$",
      "^$",
      "",
      "foo|bar",
      "foobar|foo",
      R"(\bfoo\b)",
      R"(\Bfoo)",
      R"(foo\B)",
      R"(\bШерлок\b)",
      R"(\Afoo)",
      R"(foo\z)",
      "(?-m)^foo",
      "^*",
      R"(\b\b)",
      R"(\w\b\W)",
      R"(\B)",
      // classes of every script, of ASCII and of bytes
      R"(^\w+$)",
      R"(\W)",
      R"(\d{3})",
      R"((?-u)\d)",
      R"((?-u)^\w+$)",
      R"(^\s)",
      R"(\S+\s\S+)",
      R"(\p{Greek})",
      R"(\p{Lu})",
      R"(\PL)",
      R"(\pL{4})",
      R"(\p{script=Katakana})",
      R"(\p{gc=Nd})",
      R"(\p{White_Space})",
      R"(\p{Alphabetic}{5})",
      R"(\p{Emoji})",
      R"(^.$)",
      "(?s)^..$",
      "(?-u)^.$",
      R"((?-u)\xFF)",
      R"((?-u)[\x80-\xFF]b)",
      R"((?-u:\xC3))",
      R"(\bfoo(?-u:\xff))",
      R"(\w(?-u:\xFF))",
      R"(\B(?-u:\xFF)\B)",
      R"((?-u:\b)foo)",
      R"(é(?-u:.))",
      R"(\xE9|\x{20AC}|\u00ef|\U0001F600)",
      R"([\x{400}-\x{4ff}]+)",
      "[а-я]{3}",
      // brackets
      "^[^a]$",
      "[[:alpha:]]+$",
      "[[:^alpha:]]",
      "[[:punct:]]",
      "^[a-z&&[^aeiou]]",
      "[a-z--[b-y]]$",
      "^[a-c~~b-d]",
      "^[]a]",
      "^[^]a]$",
      "^[-a]",
      "^[a-]",
      R"(^[a\-c])",
      "^[--a]",
      R"([\d\s]$)",
      R"([^\w\s])",
      "[a&b]$",
      "[[:foo:]]",
      // repetitions, choices, groups and flags
      "o{2}",
      "(foo){2}",
      "a{4,}",
      "^a{3,4}$",
      "^a{ 3 , 4 }?$",
      "a{0}",
      "^(ab)*$",
      "^(ab)+$",
      "^ab?c$",
      "^ab+?c",
      "(a|ab)(c|bcd)",
      "(foo|bar)+$",
      "(a*)+b",
      "(|a)b$",
      "a||b",
      "a**",
      "a{1001}|abc",
      "(a{1000}){1000}|abc",
      "(?P<name>foo)",
      "(?x) f o [ o ] # comment",
      "(?i:f)oo",
      "f(?i)OO",
      "f(?i-i)OO",
      "(?i)шерлок",
      "(?i)strasse",
      "(?i)k",
      "(?i)s$",
      R"((?i)\u{3c3})",
      R"((?i)\p{Lu})",
      "(?i)^[^k]$",
      "(?is)FOO.",
      "(?U)^a+$",
      R"(foo$)",
      R"(foo\r)",
      R"(^\r$)",
      R"(\\d|\#|\-)",
      R"(\t|\a|\f|\v|\x7B)",
      R"(^(?:\w{2,}\s*)+$)",
      R"([\na]$)",
      // what it refuses
      "(",
      ")",
      "a)",
      "[",
      "[a",
      "[z-a]",
      "a{2",
      "a{2,1}",
      "a{,2}",
      "{",
      "*",
      "+a",
      "|*",
      "(?i)*",
      "(?=a)",
      "(?<=a)",
      R"(\1)",
      R"(\y)",
      R"(\Q)",
      "(?z)",
      "(?i",
      "(?i-)",
      "(?ii)",
      "(?)",
      "(?P<a>a)(?P<a>b)",
      "(?P<1>a)",
      R"(\p{foo})",
      R"(\p{Greek)",
      R"(\x{110000})",
      R"(\x{D800})",
      R"(\xZ1)",
      R"(\x{})",
      R"(\u12)",
      R"([\b])",
      R"([a-\d])",
      R"(\n)",
      R"(a\nb)",
      R"([\n])",
      "(?-u)é",
      R"((?-u)\pL)",
      R"([^\s\S])",
      "a{4294967296}",
      "((a{1000}){1000}){1000}",
      "a\\",
  };
  std::vector<Case> cases;
  for (const std::string& pattern : patterns) cases.push_back({pattern, ""});
  // Crosses 5 sets of options with 13 patterns, which makes 65 cases. Among them are patterns that
  // mean something else with -F, such as "a.b" and "[a]".
  for (const std::string option : {"-i", "-w", "-x", "-F", "-i -w"}) {
    for (const std::string pattern : {"foo", "FOO|bar", "Σ", "шерлок", "^", "a.b", "[a]", "x",
                                      "\\d", "(ab)+|a", "s", "", "foo bar"}) {
      cases.push_back({pattern, option});
    }
  }
  // Three patterns at once, of which a line has to match one.
  cases.push_back({"^a", "-e b$ -e Холмс"});
  // As a regular expression "[a" would be refused; with -F it is plain text.
  cases.push_back({"a.b", "-F -e [a"});

  const std::string text = awkward_text();
  const std::vector<std::string> expected = ripgrep("", cases, text);
  // Stops here if the shell failed, as the loop reads expected[i] for every case.
  ASSERT_EQ(expected.size(), cases.size());
  for (std::size_t i = 0; i < cases.size(); ++i) {
    std::vector<std::string> all = {cases[i].pattern};
    std::istringstream words(cases[i].options);
    // The word behind -e is one more pattern. Words are split at white space, so such a pattern
    // can't contain any.
    for (std::string word; words >> word;) {
      if (word == "-e" && words >> word) all.push_back(word);
    }
    std::string found;
    try {
      Matcher matcher(all, options_of(cases[i].options));
      std::size_t at = 0;
      while (const auto line = matcher.next_line(text, at)) {
        found += text.substr(line->start, line->end - line->start);
        // The end lies behind the line feed, so it is the start of a line, as next_line requires.
        at = line->end;
      }
    } catch (const BadPattern&) {
      // Replaces whatever was found by the word that the script prints when rg fails.
      found = "error\n";
    }
    EXPECT_EQ(found, expected[i]) << cases[i].options << " " << cases[i].pattern;
  }
}

// Checks where matches start and end, and so which of several possible ones is chosen: foo|foobar
// takes just foo from foobar, and foobar|foo takes it all. With -ob, rg prints each match behind
// its offset in bytes, and the loop builds the same format.
TEST(Matcher, FindsTheMatchesThatRipgrepFinds) {
  const std::vector<Case> cases = {
      {"foo|foobar", ""},
      {"foobar|foo", ""},
      {"(a|ab)(c|bcd|b)?", ""},
      {"a+", ""},
      {"a+?", ""},
      {"a{2,3}?", ""},
      {R"(\w+)", ""},
      {R"(\W+)", ""},
      {"[^a]+a", ""},
      {"a*", ""},
      {"x*|b", ""},
      {R"(\b)", ""},
      {"σ+|s", "-i"},
      {R"((?-u)[^a-z]+)", ""},
      {".*?o", ""},
      {"(ab?)*b", ""},
      {"$", ""},
  };
  const std::string text = awkward_text();
  const std::vector<std::string> expected = ripgrep("-ob", cases, text);
  ASSERT_EQ(expected.size(), cases.size());
  for (std::size_t i = 0; i < cases.size(); ++i) {
    const MatchOptions options = options_of(cases[i].options);
    Matcher matcher(cases[i].pattern, options);
    std::string found;
    // No match ends at npos, so an empty one at the very start of the text counts.
    std::size_t next = 0, last = text.npos;
    while (const auto match = matcher.next_match(text, next)) {
      // An empty match right behind another one is none.
      if (match->end > match->start || match->end != last) {
        found += std::to_string(match->start) + ':' +
                 text.substr(match->start, match->end - match->start) + '\n';
      }
      last = match->end;
      // Goes one byte on after an empty match, which would otherwise be found again without end.
      // With a* on "aab", the match from 0 to 2 is followed by an empty one at 2, which isn't
      // counted, and the search goes on at 3.
      next = last + (match->end == match->start);
      // Leaves out the empty match that would stand behind the last line feed.
      if (next >= text.size()) break;
    }
    EXPECT_EQ(found, expected[i]) << cases[i].options << " " << cases[i].pattern;
  }
}

// To know whether the 17th letter from the end is an a, an automaton that reads each letter once
// has to remember which of the last 17 were: 2 to the power of 17, or 131072 combinations.
TEST(Matcher, TakesLinearTimeWhenItCannotRememberEverySituation) {
  // A hundred thousand situations: more than the table holds.
  Matcher matcher("a[ab]{16}$");
  std::string text;
  std::uint32_t random = 1;
  for (int i = 0; i < 200'000; ++i) {
    // Wraps at 32 bits on purpose. The highest bit picks the letter because the low bits of such a
    // generator repeat after a few steps.
    random = random * 1664525 + 1013904223;
    // Makes 200 lines of 999 letters and a line feed, so a line starts at every multiple of 1000.
    text += i % 1000 == 999 ? '\n' : random >> 31 ? 'a' : 'b';
  }
  for (std::size_t at = 0; at < text.size(); at += 1000) {
    const auto lines = matcher.next_line(text, at);
    const std::size_t found = lines ? lines->start : text.size();
    // The line feed is at at + 999 and the 17th letter before it at at + 982. It must be b in all
    // the lines passed over. Afterwards `at` is the line found, whose letter must be a, or the end
    // of the text.
    for (; at < found; at += 1000) ASSERT_EQ(text[at + 999 - 17], 'b') << at;
    if (lines) {
      ASSERT_EQ(text[at + 999 - 17], 'a') << at;
    }
  }
}

// Compares the whole message. Places are counted in characters and not in bytes: in é\q the q is
// the third character, but the fourth byte.
TEST(Matcher, ExplainsWhatItRefuses) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {"a(b", "unclosed group, at character 3 of the pattern"},
      {"(?<!a)b",
       "look-around, including look-ahead and look-behind, is not supported, at "
       "character 3 of the pattern"},
      {"é\\q", "unrecognized escape sequence, at character 3 of the pattern"},
      {"a\\x00|\\x00", "the pattern asks for a NUL byte"},
      {std::string(1'000'000, 'a'), "the pattern has 1000000 bytes, and may have 100000"},
  };
  for (const auto& [pattern, text] : cases) {
    try {
      Matcher matcher(pattern);
      // Reached if the constructor didn't throw, which would otherwise pass unnoticed.
      ADD_FAILURE() << pattern;
    } catch (const BadPattern& error) {
      EXPECT_EQ(error.what(), text);
    }
  }
}

}  // namespace
}  // namespace brask::search
