/*
 * Checks the text that seeded_history makes of stored turns: which turns it keeps, how it shortens
 * them, and what it says of a turn that broke off. The helpers build turns and tool calls in
 * memory, and the text between introduction and closing tag is compared, mostly letter by letter,
 * so a change of wording in the seed has to be made here too.
 */
#include "external_agents/sessions/history_seed.h"

#include <gtest/gtest.h>

#include "base/json/record.h"

namespace brask {
namespace {

DialogTurnData turn(const std::string& said, const std::string& answer,
                    TurnStatus status = TurnStatus::completed) {
  // Even an empty answer makes one round with one text item, so tests can add thoughts and tools
  // to model_rounds[0].
  DialogTurnData it{.status = status};
  it.user_message.content = said;
  it.model_rounds.push_back({});
  it.model_rounds[0].text_items.push_back({.content = answer});
  return it;
}

ToolItemData tool(const std::string& name, const char* input, const char* result) {
  ToolItemData item{.tool_name = name};
  item.tool_call.input = parse_json(input);
  item.tool_result = from_json<ToolResultData>(parse_json(result));
  return item;
}

// What stands between the tags, behind the introduction.
std::string told(const std::vector<DialogTurnData>& turns) {
  const std::string all = seeded_history(turns).value_or("");
  const std::size_t start = all.find("\n\n");
  const std::size_t end = all.rfind("\n</brask_prior_conversation_history>");
  return start == all.npos ? "" : all.substr(start + 2, end - start - 2);
}

TEST(HistorySeed, TellsTheLastTurns) {
  // A turn still in progress isn't told: alone it gives no history, and behind a finished one it
  // is left out.
  EXPECT_EQ(seeded_history({turn("Hi", "", TurnStatus::inprogress)}), std::nullopt);
  EXPECT_EQ(told({turn("Hi", "Hello"), turn("And now?", "", TurnStatus::inprogress)}),
            "User: Hi\nAssistant: Hello");
  const std::string three = told({turn("1", std::string(2000, 'a')), turn("2", "b"),
                                  turn("3", "c" + std::string(2000, 'd'), TurnStatus::cancelled)});
  // An answer of 2000 letters is cut to 1600. A completed turn keeps the beginning, a cancelled
  // one the end, so its leading "c" is gone.
  EXPECT_EQ(three, "User: 1\nAssistant: " + std::string(1600, 'a') +
                       "…\n\n---\n\nUser: 2\nAssistant: b\n\n---\n\nUser: 3\nAssistant: …" +
                       std::string(1600, 'd') + "\n[Previous attempt cancelled mid-turn]");
  // At most twelve turns are told, so 15 short ones leave out 3.
  EXPECT_TRUE(told(std::vector(15, turn("x", "y"))).starts_with("(Earlier 3 turn(s) omitted;"));
  const auto full = std::vector(12, turn(std::string(800, 'x'), std::string(1600, 'y')));
  // Here the length decides: each turn has 2400 letters besides its labels, so six fit into 16,000
  // and a seventh doesn't.
  EXPECT_TRUE(told(full).starts_with("(Earlier 6 turn(s) omitted;"));
}

TEST(HistorySeed, SaysHowFarABrokenTurnHadCome) {
  DialogTurnData broken = turn("Go", "", TurnStatus::error);
  broken.error = "No line";
  ModelRoundData& round = broken.model_rounds[0];
  round.thinking_items.push_back({.content = "First\n\n  this"});
  const char* good = R"({"result":null,"success":true})";
  // Offset 10 with limit 5 becomes L10-14, while a limit alone gives no range. The second edit of
  // the same file failed, so the file is listed once, as failed.
  round.tool_items = {
      tool("todo_write", R"({"todos":[{"content":"A","status":"completed"},{"title":"B"}]})", good),
      tool("read_file", R"({"path":"C:\\a\\b\\c\\d.txt","offset":10,"limit":5})", good),
      tool("read_file", R"({"path":"src/main.rs/","limit":5})", good),
      tool("edit", R"({"file_path":"src/x.cpp"})", good),
      tool("edit", R"({"file_path":"src/x.cpp"})", R"({"success":false,"error":"busy"})"),
      tool("grep", R"({"pattern":"a  b"})",
           R"({"result":{"total_matches":3,"file_count":2},"success":true})"),
      tool("bash", R"({"command":"make"})", R"({"result":{"stdout":"all\ngood"},"success":true})")};
  EXPECT_EQ(told({broken}), R"(User: Go
Assistant: [Previous attempt ran 7 tool call(s) (todo_write, read_file, edit, grep, bash); stopped before answering due to error: No line]
Checkpoint from interrupted turn:
- Plan progress: [completed] A; [pending] B
- Files modified: edited src/x.cpp (failed)
- Files inspected (2): …/b/c/d.txt (L10-14), src/main.rs
- Recent tool calls & results:
  * grep `a b` => 3 match(es) in 2 file(s)
  * bash `make` => all good
- Last analysis before interruption: First
this)");
}

}  // namespace
}  // namespace brask
