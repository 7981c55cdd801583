/*
 * Tests how a question is read from JSON, shown and answered. Each test hands answers in by the
 * question's number and compares the content that comes out, or the text of the fault. The first
 * takes a form, the second a request for a permission that holds a choice.
 */
#include "external_agents/client/agent_question.h"

#include <gtest/gtest.h>

#include "base/rpc/json_rpc.h"

namespace brask {
namespace {

// Gives an empty text when nothing is thrown. Other exceptions pass through to the test.
std::string fault_of(const std::function<void()>& work) {
  try {
    work();
    return "";
  } catch (const JsonRpcError& error) {
    return std::string(error.data->text().value_or(""));
  }
}

TEST(AgentQuestion, AsksWhatAFormAsks) {
  const auto question = AgentQuestion::of_form(parse_json(R"({
    "mode": "form", "message": "Before I begin", "requestedSchema": {
      "required": ["a", "b", "c"],
      "properties": {
        "c": {"type": "string", "title": "Name", "enum": null, "format": null, "minLength": 2,
              "maxLength": 3},
        "a": {"type": "string", "title": "Colour", "description": "Of the wall",
              "oneOf": [{"const": "r", "title": "Red"}, {"const": "o", "title": "Other"}]},
        "b": {"type": "array", "maxItems": 2, "items": {"enum": ["x", "y", "z"]}},
        "d": {"type": "boolean", "description": "Sure?"}}}})"));
  const Json shown = question.shown();
  const JsonArray& questions = *shown.array();
  // "a" comes first though "c" is written before it in the properties, so the answers "0" to "3"
  // below belong to a, b, c and d.
  ASSERT_EQ(questions.size(), 4u);
  EXPECT_EQ(questions[0]["question"], "Colour\n\nBefore I begin\nOf the wall");
  EXPECT_EQ((*questions[0]["options"].array())[1]["label"], "2. Other");
  EXPECT_EQ(questions[1]["multiSelect"], true);
  EXPECT_EQ((*questions[3]["options"].array())[2]["label"], "Skip this question");

  // The number is part of the label: "2. Other" gives "o", but a bare "Red" is refused. Skipping
  // the optional "d" leaves it out of the content, while giving no answer to it is a fault. "a" is
  // shorter than minLength 2, and x, y, z are more than maxItems 2.
  const struct {
    const char* answers;
    const char* content;  // or what is wrong
  } cases[] = {
      {R"({"0": "2. Other", "1": ["z", "x"], "2": "Äb", "3": "No"})",
       R"({"a":"o","b":["z","x"],"c":"Äb","d":false})"},
      {R"({"0": "1. Red", "1": [], "2": "abc", "3": ["Skip this question"]})",
       R"({"a":"r","b":[],"c":"abc"})"},
      {R"({"0": "1. Red", "1": [], "2": "abc"})", "An Antigravity question was not answered"},
      {R"({"0": "1. Red", "1": [], "2": "a", "3": "No"})", "Answer does not match"},
      {R"({"0": "Red", "1": [], "2": "abc", "3": "No"})", "Answer does not match"},
      {R"({"0": "1. Red", "1": ["x", "x"], "2": "abc", "3": "No"})", "Answer does not match"},
      {R"({"0": "1. Red", "1": ["x", "y", "z"], "2": "abc", "3": "No"})", "Answer does not match"},
      {R"({"0": "1. Red", "1": [], "2": "abc", "3": ["No", "Skip this question"]})",
       "Skip cannot be combined"},
  };
  for (const auto& it : cases) {
    std::string content;
    // If answers() throws, content stays empty, otherwise fault does, so the two joined are
    // whichever there is.
    const std::string fault =
        fault_of([&] { content = write_json(question.answers(parse_json(it.answers))); });
    EXPECT_TRUE((fault + content).starts_with(it.content)) << it.answers << fault << content;
  }
}

TEST(AgentQuestion, KnowsAChoiceFromAPermission) {
  const auto request = [](Json call) {
    return Json{{"toolCall", std::move(call)},
                {"options", JsonArray{{{"optionId", "a"}, {"name", "Allow"}},
                                      {{"optionId", "b"},
                                       {"name", "All"},
                                       {"_meta", {{"agy.security.warning", "Careful"}}}}}}};
  };
  EXPECT_FALSE(AgentQuestion::in(request({{"toolCallId", "1"}, {"title", "Run ls"}})));
  // One sign is enough: the call's id, its title, the tool named in its input, or a member of
  // "_meta", even a null one.
  for (const Json& call : std::vector<Json>{
           {{"toolCallId", "interaction_7"}},
           {{"toolCallId", "1"}, {"title", "Running elicitation"}},
           {{"toolCallId", "1"}, {"rawInput", {{"ToolName", "interaction_ask"}}}},
           {{"toolCallId", "1"}, {"_meta", {{"elicitation", nullptr}}}},
       }) {
    const auto question = AgentQuestion::in(request(call));
    ASSERT_TRUE(question) << write_json(call);
    // "All" is the second option, so its id "b" comes back; the warning is no part of the answer.
    EXPECT_EQ(question->answers({{"0", "All"}}), (JsonObject{{"selection", "b"}}));
  }
  // The id marks a choice, so a lack of options throws and isn't taken for an ordinary request.
  EXPECT_EQ(fault_of([&] {
              AgentQuestion::in({{"toolCall", {{"toolCallId", "elicitation"}}}});
            }),
            "Antigravity question offered no choices");
}

}  // namespace
}  // namespace brask
