/*
 * Runs a table of tools and inputs through the normalizer and compares the written JSON as text.
 * The expected strings therefore have their members in the order in which they are written: "args"
 * before "tool_name", though the input has them the other way round.
 */
#include "sessions/records/exec_command_input.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(ExecCommandInput, NamesTheCommandInOneWay) {
  struct Case {
    const char* tool;
    const char* given;
    const char* normalized;
  };
  // With both names given, "ls" beats "cat" but the blank " " doesn't. The last row has its
  // "command" beside "tool_name" instead of within "args", so it stays.
  for (const auto& [tool, given, normalized] : std::vector<Case>{
           {"ExecCommand", R"({"command":"ls","cwd":"/"})", R"({"cmd":"ls","cwd":"/"})"},
           {"ExecCommand", R"({"command":"ls","cmd":"cat"})", R"({"cmd":"ls"})"},
           {"ExecCommand", R"({"command":" ","cmd":"cat"})", R"({"cmd":"cat"})"},
           {"ExecCommand", R"({"command":null})", R"({"cmd":null})"},
           {"ExecCommand", R"(["command"])", R"(["command"])"},
           {"Read", R"({"command":"ls"})", R"({"command":"ls"})"},
           {"CallDeferredTool", R"({"tool_name":"ExecCommand","args":{"command":"ls"}})",
            R"({"args":{"cmd":"ls"},"tool_name":"ExecCommand"})"},
           {"CallDeferredTool", R"({"tool_name":"Read","args":{"command":"ls"}})",
            R"({"args":{"command":"ls"},"tool_name":"Read"})"},
           {"CallDeferredTool", R"({"tool_name":"ExecCommand","command":"ls"})",
            R"({"command":"ls","tool_name":"ExecCommand"})"}}) {
    Json input = parse_json(given);
    normalize_exec_command_input(tool, input);
    EXPECT_EQ(write_json(input), normalized) << tool << " " << given;
  }
}

}  // namespace
}  // namespace brask
