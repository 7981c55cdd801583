/*
 * Checks which differences between two calls change the digest, and which intents count as a
 * change of the workspace. A helper parses the arguments, derives the intents from their members
 * and has the call observed, so each case needs little more than two texts.
 */
#include "agent/turn/batch_observation.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

// Each member adds an intent of its own: "command" one for the shell, "path" one to write, "agent"
// one for a subagent. "{}" gives none.
BatchObservation observe(const std::string& text, const ToolOutput& output,
                         const std::string& name = "Tool") {
  const Json arguments = parse_json(text);
  std::vector<PermissionIntent> intents;
  if (const auto command = arguments["command"].text()) {
    intents.push_back(ExecShellIntent{std::string(*command), ""});
  }
  if (const auto path = arguments["path"].text()) {
    intents.push_back(WritePathIntent{std::string(*path)});
  }
  if (const auto agent = arguments["agent"].text()) {
    intents.push_back(SubagentIntent{std::string(*agent)});
  }
  return observe_call(name, arguments, intents, output);
}

TEST(ObserveCall, KnowsTheSameCallWithTheSameResult) {
  // The result of a command, with its run time and its archive path both in the text and in the
  // details. Two of them have the same digest only when both places are cleared of both.
  const auto ran = [](const std::string& seconds, const std::string& path, int code = 0) {
    const std::string text =
        "saved in " + path + "\n[exit " + std::to_string(code) + ", " + seconds + "s]";
    return ToolOutput{.text = text,
                      .full_output_path = path,
                      .structured = Json{{"exit_code", code},
                                         {"duration_s", std::stod(seconds)},
                                         {"output", text},
                                         {"output_path", path}}};
  };
  struct Case {
    const char* what;
    std::string arguments;
    ToolOutput output;
    std::string other_arguments;
    ToolOutput other_output;
    bool same;
  };
  // Each row holds two calls and whether they shall count as the same. In "command" the time and
  // the path differ, 1.2s in /o/1 against 30s in /o/2, and that doesn't matter; in "exit code"
  // nothing but the code differs, and it does. "exit line within" has the line at the start of the
  // text, where its time is kept.
  const Case kCases[] = {
      {"layout", R"({"a":1,"b":2})", {"x"}, R"({ "b": 2, "a": 1 })", {"x"}, true},
      {"input", R"({"a":1})", {"x"}, R"({"a":2})", {"x"}, false},
      {"text", "{}", {"x"}, "{}", {"y"}, false},
      {"line ends", "{}", {"x\r\ny\n"}, "{}", {"x\ny"}, true},
      {"time", "{}", {R"({"elapsed_ms": 5})"}, "{}", {R"({"elapsed_ms":17})"}, true},
      {"command", "{}", ran("1.2", "/o/1"), "{}", ran("30", "/o/2"), true},
      {"exit code", "{}", ran("1.2", "/o/1"), "{}", ran("1.2", "/o/1", 1), false},
      {"exit line within", "{}", {"[exit 0, 1s]\nx"}, "{}", {"[exit 0, 2s]\nx"}, false},
      {"failure", "{}", {"x"}, "{}", ToolOutput::error("x"), false},
      {"image", "{}", {"x", {"a"}}, "{}", {"x", {"b"}}, false},
      {"description of a command",
       R"({"command":"ls","description":"Look"})",
       {"x"},
       R"({"command":"ls","description":"Look again"})",
       {"x"},
       true},
      {"other description",
       R"({"description":"a"})",
       {"x"},
       R"({"description":"b"})",
       {"x"},
       false},
  };
  for (const Case& it : kCases) {
    // Compares the outcome of the comparison with `same`, so a row can ask for equal as well as
    // for different digests.
    EXPECT_EQ(observe(it.arguments, it.output).digest ==
                  observe(it.other_arguments, it.other_output).digest,
              it.same)
        << it.what;
  }
  // The name of the tool belongs to the digest, even if arguments and output are the same.
  EXPECT_NE(observe("{}", {"x"}).digest, observe("{}", {"x"}, "Other").digest);
}

TEST(ObserveCall, SaysWhetherTheWorkspaceHasChanged) {
  EXPECT_TRUE(observe(R"({"path":"a"})", {"written"}).changed_workspace);
  // The same intent to write as above, but an error means that nothing counts as changed.
  EXPECT_FALSE(observe(R"({"path":"a"})", ToolOutput::error("full")).changed_workspace);
  EXPECT_TRUE(observe(R"({"command":"make"})", {"built"}).changed_workspace);
  // A shell command like "make" above, but one that is known to do no more than read.
  EXPECT_FALSE(observe(R"({"command":"ls"})", {"a"}).changed_workspace);
  EXPECT_TRUE(observe(R"({"agent":"Builder"})", {"built"}).changed_workspace);
  EXPECT_FALSE(observe("{}", {"x"}).changed_workspace);
}

}  // namespace
}  // namespace brask
