/*
 * Drives the notebook tool through JSON calls, as a model would, and compares the texts, details
 * and files that come out. The calls of one test share a notebook that is saved in the session
 * directory, so their order matters: each expectation builds on the calls before it. The last test
 * takes `report_slug` by itself.
 */
#include "agent/tools/research_notebook.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/test_workspace.h"
#include "base/failure_of.h"

namespace brask {
namespace {

using testing::HasSubstr;

struct ResearchNotebookTest : testing::Test, ToolBench {
  const std::shared_ptr<const KernelTool> tool = research_notebook_tool();

  // `more` is pasted in behind the action, so it has to bring its own leading comma.
  std::string call(const std::string& action, const std::string& more = "") {
    return run(*tool, R"({"action":")" + action + "\"" + more + "}").text;
  }
};

TEST_F(ResearchNotebookTest, LeadsAResearchToItsReport) {
  // The spaces around the action are trimmed. The title shows up in the answer although reading
  // saves nothing, which the next check confirms by the missing file.
  EXPECT_EQ(call(" status ", R"(,"title":"Tea")"),
            "ResearchNotebook `Tea`: round 0/8, 0 evidence cards, 0 counter-checks, 0 exported "
            "reports.");
  EXPECT_FALSE(workspace.stat("session/research_notebook.json").exists);
  // A budget of 1 is raised to 2, so the second fold below is already round 2/2 with nothing
  // remaining.
  call("fold_draft", R"(,"title":"Tea & Time","max_rounds":1,"thesis":" Hot. ")");
  // Without a new thesis the old one stays. Of the questions, the blank one and the number are
  // dropped, which leaves 1.
  EXPECT_THAT(call("fold_draft", R"(,"open_questions":["Why?"," ",5])"),
              testing::AllOf(HasSubstr("(round 2/2, remaining=0,"), HasSubstr("Thesis: Hot.\n"),
                             HasSubstr("Open questions: 1\nReminder: run at least one"),
                             HasSubstr("\nBudget nearly exhausted")));
  // The second card repeats the first but for upper and lower case. The 7 and the card without a
  // source are passed over without being counted. The last card becomes E2, since ids count
  // recorded cards.
  EXPECT_EQ(
      call("add_evidence", R"(,"cards":[
                {"claim":"Green needs 80 C","url":"https://a","entity":"Green","metric":"80|C"},
                {"claim":"green NEEDS 80 c","source_url":"https://a"}, 7, {"claim":"x"},
                {"claim":"Black is bitter","source_url":"https://b","stance":" Against ",
                 "quote":"a\nb"}])"),
      "Recorded 2 evidence card(s) (E1, E2), skipped 1 duplicate(s). Total evidence cards: 2.");
  // The second card has neither entity nor source title, so its row is called `Finding`, which
  // sorts before `Green`.
  EXPECT_EQ(call("comparison_table"),
            "| Subject / Entity | General |\n| --- | --- |\n"
            "| Finding | ⚠ Black is bitter [E2] |\n| Green | 80\\|C [E1] |\n");

  // The slug drops the dots and slashes of the file name, and the blank summary gives way to the
  // thesis.
  EXPECT_THAT(call("export_report", R"(,"filename":"../../Q3 Report!","summary":" ")"),
              HasSubstr(".brask/reports/q3-report.md`."));
  EXPECT_EQ(workspace.read_file(".brask/reports/q3-report.md"),
            "# Tea & Time\n\n## Executive Summary\n\nHot.\n\n"
            "## Counter-Evidence, Risks & Caveats\n\n- [E2] Black is bitter\n\n"
            "## Structured Comparison Matrix\n\n" +
                call("comparison_table") +
                "\n## Open Questions\n\n- Why?\n\n## References & Evidence Cards\n\n"
                "- **[E1]** [https://a](https://a) — *supporting / medium*: Green needs 80 C\n"
                "- **[E2]** [https://b](https://b) — *contradicting / medium*: Black is bitter\n"
                "  > a b\n");
  // Actions are trimmed but not matched across upper and lower case.
  EXPECT_EQ(failure_of([&] { call("Status"); }),
            "invalid tool arguments: Unknown ResearchNotebook action `Status`");
}

// A title is a name only, until there is a report. Then the notebook stays under its names.
TEST_F(ResearchNotebookTest, HasANotebookForEachQuestion) {
  // Adds one card and returns the total, which tells which notebook the card has landed in.
  const auto note = [&](const std::string& title, const std::string& claim) {
    const ToolOutput output =
        run(*research_notebook_tool(),
            write_json({{"action", "add_evidence"},
                        {"title", title},
                        {"cards", JsonArray{{{"claim", claim}, {"source_url", "u"}}}}}));
    return (*output.structured)["total"];
  };
  note("Pumps", "They work");
  // There is no report yet, so the new title renames the notebook and the first card still counts.
  EXPECT_EQ(note("Heat pumps", "They are quiet"), 2);
  run(*research_notebook_tool(), R"({"action":"export_report","title":"Heat pumps, a summary"})");
  // After the export an earlier title, in whatever case, still leads to the same notebook.
  EXPECT_EQ(note("heat pumps", "They are green"), 3);
  // This title is unknown and a report exists, so a new notebook begins at 1. The next title
  // merely renames that one, as it has no report yet.
  EXPECT_EQ(note("Cat food", "Cats eat it"), 1);
  EXPECT_EQ(note("Food for cats", "It smells"), 2);
  // Reading under another title shows that notebook without turning to it for good: the status
  // below still names `Food for cats`.
  EXPECT_THAT(call("list_evidence", R"(,"title":"Pumps")"), HasSubstr("They are green"));
  EXPECT_THAT(call("status"), HasSubstr("`Food for cats`"));
  EXPECT_EQ(note("Heat Pumps", "They are cheap"), 4);
  EXPECT_THAT(call("export_report", R"(,"title":"Cat food")"), HasSubstr(" 2 evidence cards)"));
  EXPECT_THAT(call("fold_draft", R"(,"title":"Cats and food")"),
              HasSubstr("`Cat food` with its 2 evidence cards is set aside"));
}

TEST_F(ResearchNotebookTest, SetsABrokenNotebookAside) {
  // The JSON lacks its closing brace, so it can't be read as a notebook.
  workspace.write_file("session/research_notebook.json", R"({"title":"Years of work")");
  call("fold_draft");
  bool is_kept = false;
  for (const auto& entry : workspace.read_dir("session")) {
    // The name under which the old text is kept is left open, so each file of the session is
    // looked at.
    is_kept |=
        entry.size_bytes > 0 &&
        workspace.read_file("session/" + entry.name).starts_with(R"({"title":"Years of work")");
  }
  EXPECT_TRUE(is_kept);
}

// The cases cover runs of punctuation, a title without a usable letter, dashes at the ends, and
// the cut from 60 to 48 characters.
TEST(ReportSlug, IsAPlainName) {
  for (const auto& [title, slug] : std::vector<std::pair<std::string, std::string>>{
           {"Q3 Market Report: EU/US (Draft)", "q3-market-report-eu-us-draft"},
           {"数据分析", "research-report"},
           {"--Hello--", "hello"},
           {std::string(60, 'A'), std::string(48, 'a')}}) {
    EXPECT_EQ(report_slug(title), slug);
  }
}

}  // namespace
}  // namespace brask
