/*
 * Checks the grep and glob tools against a test workspace. Some tests hand it ready-made results
 * through `found_lines`, others add files and let it search them. `asked` holds the query that
 * reached the workspace, so the tests see both how arguments are turned into a query and how the
 * results become text and details. Further tests cover kept-back files, size limits, permission
 * intents and refusals.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/test_workspace.h"
#include "base/failure_of.h"

namespace brask {
namespace {

using testing::EndsWith;

// All the matches have the same path and line number, so they count as one file.
std::vector<GrepMatch> matches(std::size_t count, const std::string& line) {
  return std::vector<GrepMatch>(count, {.path = "f", .line_number = 7, .line_text = line});
}

TEST(GrepTool, ShowsWhatItFinds) {
  ToolBench bench;
  // `asked` reads as pattern, place and limit, with `all` for a search without a path.
  struct Case {
    std::string arguments;
    std::string asked;
    std::vector<GrepMatch> found;
    std::string text;
    bool truncated;
  };
  // The tool asks for one match more than it may show, as the extra one tells that the list was
  // capped: 2 becomes 3, and the default is 101. A limit of 0 is raised to 1, 2.5 falls back to
  // the default, and 10000 is lowered to 500. The line of 501 characters is cut to 482 plus a mark
  // of 18, which makes 500. The last match is too long for the output by its path alone, so none
  // is shown.
  for (const auto& it : std::vector<Case>{
           {R"({"pattern":" ","path":" "})", "  in all, 101", {}, "No matches for ` `.", false},
           {R"({"pattern":"x","path":" d ","max_matches":2})", "x in d, 3", matches(2, "x"),
            "f:7: x\nf:7: x", false},
           {R"({"pattern":"x","max_matches":0})", "x in all, 2", matches(2, "x"),
            "f:7: x\n... (capped at 1 matches)", true},
           {R"({"pattern":"x","max_matches":2.5})", "x in all, 101",
            matches(1, std::string(501, 'x')),
            "f:7: " + std::string(482, 'x') + "… [line truncated]", true},
           {R"({"pattern":"x","max_matches":10000})",
            "x in all, 501",
            {{.path = std::string(50'000, 'x')}},
            "... (output byte limit; showing 0 of 1 matches)",
            true}}) {
    bench.workspace.found_lines = {.matches = it.found};
    const ToolOutput output = bench.run(*grep_tool(), it.arguments);
    EXPECT_EQ(output.text, it.text);
    EXPECT_EQ((*output.structured)["truncated"], it.truncated) << it.text;
    EXPECT_EQ(bench.workspace.asked, it.asked);
  }
  // The notice has to appear even without a match, since "no matches" would otherwise sound like
  // an answer for the whole project.
  bench.workspace.found_lines = {.has_given_up = true};
  EXPECT_EQ(bench.run(*grep_tool(), R"({"pattern":"x"})").text,
            "No matches for `x`.\n... (the project has too many files: not all were looked at. "
            "Search in one `path`)");
}

TEST(GrepTool, LeavesOutWhatTheUserKeepsBack) {
  struct : PermissionPort {
    ApprovalDecision authorize(const PermissionRequest&) override { return {}; }
    // Stands in for the user's settings: the returned test is true for `private/a` alone.
    FileTest kept_files(std::string_view, const std::string&, const std::string&) const override {
      return [](const auto& file) { return file == "private/a"; };
    }
  } permissions;
  ToolBench bench;
  bench.permissions = &permissions;
  bench.workspace.add({{"private/a", "key 1\nkey 2\nkey 3"}, {"b", "key 4"}});
  // Who guesses what stands there hears the same as one who guesses wrong.
  const std::string shown = "b:1: key 4", none = "No matches for `key 1`.",
                    note = "\n... (files that the user keeps back aren't searched)";
  // The limit of 1 is the point: if the three kept-back lines counted, `key [1-4]` would be
  // reported as capped. The note is the same for each pattern, including `key 1`, which stands in
  // the kept-back file alone.
  for (const auto& [pattern, expected] :
       {std::pair("key 4", shown), {"key [1-4]", shown}, {"key [4-9]", shown}, {"key 1", none}}) {
    const Json arguments = {{"pattern", pattern}, {"max_matches", 1}};
    EXPECT_EQ(bench.run(*grep_tool(), write_json(arguments)).text, expected + note);
  }
}

TEST(GrepTool, PassesOverFilesThatAreCalledLikeSecrets) {
  ToolBench bench;
  // Both files hold the word, so what sets them apart is the file name: `login.tsx` is shown with
  // its line, while `zugang.txt` is merely mentioned.
  bench.workspace.add({{"login.tsx", "<b>Password</b>"}, {"zugang.txt", "Password: tr0ub4dor"}});
  const auto found = [&](const char* path) {
    return bench.run(*grep_tool(), write_json({{"pattern", "Password"}, {"path", path}})).text;
  };
  EXPECT_EQ(found("."),
            "login.tsx:1: <b>Password</b>\n... (matches in files that are called like secrets "
            "aren't shown, such as zugang.txt: if the user means one, read it by its name)");
  // Giving the file itself as `path` counts as asking for it, and its line is shown.
  EXPECT_EQ(found("zugang.txt"), "zugang.txt:1: Password: tr0ub4dor");
}

TEST(GrepTool, KeepsWithinItsBudget) {
  ToolBench bench;
  // In JSON each quote is escaped, so a line of 400 takes 800 bytes there. The 50 lines shown make
  // 40,000 bytes, which fits under the bound of 42,496 + 3,000 below.
  bench.workspace.found_lines = {.matches = matches(500, std::string(400, '"'))};
  const ToolOutput output = bench.run(*grep_tool(), R"({"pattern":"x","max_matches":500})");
  // Quotes take two bytes among the details.
  EXPECT_THAT(output.text, EndsWith("\n... (output byte limit; showing 50 of 500 matches)"));
  EXPECT_LT(write_json(*output.structured).size(), 84'992u / 2 + 3000);
  // The totals count what was found, not what was shown: 500 matches, of which the text has 50.
  EXPECT_EQ((*output.structured)["total_matches"], 500);
  EXPECT_EQ((*output.structured)["file_count"], 1);
}

TEST(GrepTool, ShortensLongPatternsBetweenCharacters) {
  ToolBench bench;
  std::string pattern;
  while (pattern.size() < 700) pattern += "é";
  const std::string arguments = R"({"pattern":")" + pattern + "\"}";
  // Each `é` takes two bytes, so 496 bytes are 248 whole characters; a cut at an odd byte would
  // split one.
  const std::string shown = pattern.substr(0, 496) + "… [truncated]";
  const ToolOutput output = bench.run(*grep_tool(), arguments);
  EXPECT_EQ(output.text, "No matches for `" + shown + "`.");
  EXPECT_EQ((*output.structured)["truncated"], true);
  // The line shown to the user is shortened at the same place as the result.
  EXPECT_EQ(grep_tool()->display_description(parse_json(arguments)), "Search for `" + shown + "`");
}

TEST(GlobTool, ListsWhatItFinds) {
  ToolBench bench;
  const auto glob = [&](const std::string& arguments) {
    return bench.run(*glob_tool(), arguments).text;
  };
  // Glob trims its pattern, unlike grep, which searches for a single space above. Without
  // `max_results` it asks for 200.
  EXPECT_EQ(glob(R"({"pattern":" *.c "})"), "No files matched `*.c`.");
  EXPECT_EQ(bench.workspace.asked, "*.c in all, 200");
  bench.workspace.add({{"d/a.c", ""}, {"d/b.c", ""}});
  EXPECT_EQ(glob(R"({"pattern":"*","path":" d ","max_results":3})"), "d/a.c\nd/b.c");
  EXPECT_EQ(bench.workspace.asked, "* in d, 3");
  // Reaching the limit is enough for the notice: there are just two files, and both are listed.
  // Glob asks for exactly its limit, as the 3 above shows, so it has no extra result to tell by.
  EXPECT_EQ(glob(R"({"pattern":"*","max_results":2})"), "d/a.c\nd/b.c\n... (capped at 2 results)");

  const auto intents = [](const std::string& arguments) {
    return glob_tool()->permission_intents(parse_json(arguments), {});
  };
  EXPECT_EQ(intents(R"({"path":" d "})"),
            std::vector<PermissionIntent>{PermissionIntent(ReadPathIntent{"d"})});
  // A path with a null character yields no intent; the next test shows that running with such a
  // path is refused.
  EXPECT_TRUE(intents(R"({"path":"d\u0000"})").empty());
}

TEST(SearchTools, RefuseWhatCannotBeFound) {
  ToolBench bench;
  const std::string no_path = "Glob `path` must be a non-empty string";
  const std::string absolute =
      "Glob `pattern` must be relative. Put the directory in `path` and use a relative `pattern` "
      "such as `**/*.rs`.";
  struct Case {
    std::shared_ptr<const KernelTool> tool;
    std::string arguments;
    std::string error;
  };
  for (const auto& it :
       std::vector<Case>{{grep_tool(), R"({"pattern":""})", "Grep requires a non-empty `pattern`"},
                         {glob_tool(), R"({"pattern":" "})", "Glob requires a non-empty `pattern`"},
                         {glob_tool(), R"({"pattern":" C:/*.c"})", absolute},
                         {glob_tool(), R"({"pattern":"*","path":" "})", no_path},
                         {glob_tool(), R"({"pattern":"*","path":null})", no_path},
                         {glob_tool(), R"({"pattern":"*","path":"a\u0000b"})", no_path}}) {
    EXPECT_EQ(failure_of([&] { bench.run(*it.tool, it.arguments); }),
              "invalid tool arguments: " + it.error);
  }
}

}  // namespace
}  // namespace brask
