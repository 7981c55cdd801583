#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/test_workspace.h"
#include "base/failure_of.h"

namespace brask {
namespace {

using testing::StartsWith;

// Keeps the questions, and gives the answer it was given.
struct TestUser final : UserInputPort {
  std::string asked;
  UserQuestionResponse response;
  bool is_gone = false;

  UserQuestionResponse ask_user(const std::string& call_id,
                                const std::vector<UserQuestionItem>& questions) override {
    if (is_gone) throw Failure("Nobody is there");
    // The call's id is kept too, so the test sees that it is passed on.
    asked = call_id + ": " + write_json(to_json(questions));
    return response;
  }
};

TEST(AskUserQuestionTool, AsksAndAnswers) {
  ToolBench bench;
  const auto ask = [&](const std::string& questions) {
    return bench.run(*ask_user_question_tool(), R"({"questions":)" + questions + "}");
  };
  // No user is attached to the bench yet, and that is reported before the empty list is.
  EXPECT_EQ(ask("[]").text,
            "Interactive user questions are unavailable in this headless session; ask directly in "
            "your reply.");

  TestUser user;
  bench.user_input = &user;
  user.response.answers = {{"q", JsonArray{"A", 1}}};
  // The first question gives false for `multiSelect`, as "yes" under the other spelling counts and
  // is no boolean, and its options are empty, as "A" is no array. In the second the blank label is
  // dropped, a plain string becomes a label, and only the description keeps its spaces.
  const ToolOutput output = ask(R"([
    {"question": " Q ", "multi_select": "yes", "multiSelect": true, "options": "A"},
    {"question": "R", "multiSelect": true,
     "options": [{"label": "  "}, {"label": " A ", "description": " keep "}, "B", {"label": "C"}]}
  ])");
  EXPECT_EQ(user.asked, R"(call: [{"multiSelect":false,"options":[],"question":"Q"},)"
                        R"({"multiSelect":true,"options":[{"description":" keep ","label":"A"},)"
                        R"({"label":"B"},{"label":"C"}],"question":"R"}])");
  EXPECT_EQ(output.text, "{\n  \"q\": [\n    \"A\",\n    1\n  ]\n}");
  EXPECT_EQ(write_json(*output.structured), R"({"answers":{"q":["A",1]},"cancelled":false})");

  user.response = {.cancelled = true};
  EXPECT_EQ(ask(R"([{"question":"Q"}])").text, "User cancelled the question prompt.");

  // Cleared so that the check below proves that invalid questions never reach the user.
  user.asked = "";
  const std::string invalid = "invalid tool arguments: ";
  EXPECT_EQ(failure_of([&] { ask("\"Q\""); }),
            invalid + "AskUserQuestion requires non-empty `questions`");
  EXPECT_EQ(failure_of([&] { ask(R"([{"question":"Q"},{"question":" "}])"); }),
            invalid + "each question must have non-empty `question`");
  EXPECT_EQ(user.asked, "");
  user.is_gone = true;
  EXPECT_EQ(failure_of([&] { ask(R"([{"question":"Q"}])"); }), "Nobody is there");
}

TEST(TodoWriteTool, TakesTheWholeList) {
  ToolBench bench;
  // Written without spaces and with sorted keys, as `write_json` writes it, so it can be compared
  // as text. Both items have the same id, and both stay.
  const std::string list =
      R"([{"content":"a","id":"1","status":"completed"},{"content":"b","id":"1",)"
      R"("status":"cancelled"}])";
  // The second round passes the list as a JSON string with blanks around it, which must give the
  // same result.
  for (const std::string& todos : {list, write_json(" " + list + "\n")}) {
    const ToolOutput output = bench.run(*todo_write_tool(), R"({"todos":)" + todos + "}");
    // A cancelled item counts in the total but not as completed.
    EXPECT_EQ(output.text, "Updated todo list (1/2 completed).");
    EXPECT_EQ(write_json(*output.structured),
              R"({"completed":1,"success":true,"todos":)" + list + R"(,"total":2})");
  }
  const std::string invalid = "invalid tool arguments: ";
  // A string that begins like an array is parsed and fails at its end; "x" is refused for its
  // type.
  for (const auto& [arguments, error] : std::vector<std::pair<std::string, std::string>>{
           {"[]", "TodoWrite requires `todos` array"},
           {R"({"todos":" [1,"})", "invalid `todos`: failed to parse JSON array string: EOF"},
           {R"({"todos":"x"})", "invalid `todos`: invalid type: string \"x\""},
           {R"({"todos":[{"id":"1","content":"a","status":"done"}]})",
            "invalid `todos`: unknown variant `done`"},
           {R"({"todos":[["1","a","pending"]]})", "invalid `todos`: "}}) {
    EXPECT_THAT(failure_of([&] { bench.run(*todo_write_tool(), arguments); }),
                StartsWith(invalid + error));
  }
}

}  // namespace
}  // namespace brask
