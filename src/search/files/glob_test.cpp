/*
 * Runs Glob through its constructor and matches() alone. One test walks a table of globs, paths
 * and expected answers, in which a row may name options of its own. The other gives the
 * constructor globs that are malformed or stand for too much, and wants BadGlob for each.
 */
#include "search/files/glob.h"

#include <gtest/gtest.h>

#include <string>

namespace brask::search {
namespace {

using namespace std::string_literals;

// Holds views, so the text of a row has to outlive the table. A row that leaves out the options
// gets the defaults, where `*` and `?` stop at a slash and case counts.
struct Case {
  std::string_view glob, path;
  bool matches;
  GlobOptions options = {};
};

TEST(Glob, Matches) {
  constexpr GlobOptions kSearch{.wildcards_match_slash = true};
  constexpr GlobOptions kAnyCase{.ignore_case = true};
  // Has no "b" at all, so a glob that ends in "b" can only fail, and does so after its stars have
  // had 2000 places to try. Declared before the table, which keeps a view of it.
  const std::string many(2000, 'a');
  const Case cases[] = {
      {"*.rs", "main.rs", true},
      {"*.rs", "src/main.rs", false},
      {"*.rs", "src/main.rs", true, kSearch},
      {"main.rs", "src/main.rs", false, kSearch},
      {"a?c", "a/c", false},
      {"a?c", "a/c", true, kSearch},
      {"a[!b]c", "a/c", false},
      {"a[!b]c", "axc", true},
      {"[]-a]", "_", true},
      {"[a-]", "-", true},
      {"[\\]x]", "]", true},
      {"[[:digit:][:upper:]]", "X", true},
      {"[[:digit:]]", "d", false},
      {"[[:nothing]", ":", true},
      {"**/b", "b", true},
      {"**/b", "ab", false},
      {"a/**/b", "a/b", true},
      {"a/**/b", "a/x/y/b", true},
      {"a/**/b", "a/xb", false},
      {"a/**/b/*c", "a/b/x/b/bc", true},
      {"a/**", "a", false},
      {"a/**", "a/b/c", true},
      {"a**b", "a/b", false},
      {"*a*b/c", "xaxb/b/c", false},
      {"{a,b{c,d},}e", "bde", true},
      {"{a,b{c,d},}e", "e", true},
      {"{a,b{c,d},}e", "be", false},
      {"{**/x,[,}]y}", "a/x", true},
      {"{**/x,[,}]y}", "}y", true},
      {"a}", "a}", true},
      {"a\\{b\\}", "a{b}", true},
      {"*??", "€", false},
      {"[!a]", "A", false, kAnyCase},
      {"[A-C]x*É", "bXyÉ", true, kAnyCase},
      {"a,b", "a,b", true},
      {"é?", "é\xFF", true},
      {"?", "é", true},
      {"[à-é]", "è", true},
      {"[à-é]", "ê", false},
      {"[!e]*", "é", true},
      // These would take years if every star tried everything.
      {"*a*a*a*a*a*a*a*a*a*a*a*a*b", many, false},
      {"**/*a*a*a*a*a*a*a*a*a*a*a*a*b", many, false, kSearch},
  };
  for (const Case& it : cases) {
    // All rows fail on this same line, so the message has to tell which glob and path it was.
    EXPECT_EQ(Glob(it.glob, it.options).matches(it.path), it.matches) << it.glob << " " << it.path;
  }
}

TEST(Glob, RefusesWhatIsBroken) {
  // A hundred pairs in a row stand for 2^100 globs, far more than memory holds, so the constructor
  // has to give up before it has spelled them out.
  std::string bomb;
  for (int i = 0; i < 100; ++i) bomb += "{a,b}";
  // The suffix `s` makes every element a std::string, without which the list would have no single
  // type. The last one nests 100,000 braces that never close, which tests depth where the one
  // before it tests number.
  for (const std::string& glob : {"a[b"s, "[!]"s, "[z-a]"s, "{a,b"s, "{a,{b}"s, "a\\"s, "[a\\"s,
                                  bomb, std::string(100'000, '{')}) {
    // Cut to 100 characters, or a failure on the longest glob would print all of it.
    EXPECT_THROW(Glob{glob}, BadGlob) << glob.substr(0, 100);
  }
}

}  // namespace
}  // namespace brask::search
