#include "terminals/shell_integration.h"

#include <gtest/gtest.h>

#include "base/json/text_of.h"

namespace brask {
namespace {

std::string told(const ShellIntegration::Event& event) {
  const Json& it = event.payload;
  if (event.type == "TitleChanged") return "title=" + text_or(it["title"]);
  if (event.type == "CwdChanged") return "cwd=" + text_or(it["cwd"]);
  if (event.type == "CommandStarted") return "start=" + text_or(it["command"]);
  if (event.type == "CommandFinished") return "end=" + write_json(it["exit_code"]);
  return "shell";
}

// What a piece of output tells, given in pieces of a length.
std::string told(std::string_view output, std::size_t length) {
  ShellIntegration shell;
  std::string all;
  for (; !output.empty(); output.remove_prefix(std::min(length, output.size()))) {
    for (const auto& event : shell.feed(output.substr(0, length))) all += told(event) + "|";
  }
  return all;
}

TEST(ShellIntegration, ReadsWhatShellsSay) {
  const std::string longest(16384 - 2, 't');
  const std::pair<std::string, std::string> cases[] = {
      {"\x1B]0;  build  \x07", "title=build|"},
      {"text\x1B[0m\x1B\x1B]2;a;b\x1B\\more", "title=a;b|"},
      {"\x1B]0;  \x07\x1B]1;x\x07\x1B]133;A\x07\x1B]0\x07", ""},
      {"\x1B]0;" + longest + "\x07", "title=" + longest + "|"},
      {"\x1B]0;" + longest + "t\x07\x1B]0;next\x07", "title=next|"},
      {"\x1B]0;lost\x1BX\x07\x1B]0;next\x07", "title=next|"},
      {"\x1B]0;a\x1B\x1B\\", "title=a|"},
      {"\x1B]7;file://host/Users/me%20x\x07", "cwd=/Users/me x|"},
      {"\x1B]7;FILE:///tmp/%zz%4\x07", "cwd=/tmp/%zz%4|"},
      {"\x1B]7;file:///C:/Users\x07", "cwd=C:/Users|"},
      {"\x1B]7;file://host\x07\x1B]7;/tmp\x07", ""},
      {"\x1B]633;E;ls\\x20-la\\\\\\xzz\x07\x1B]633;C\x07\x1B]633;D;2\x07",
       "shell|shell|start=ls -la\\|shell|end=2|"},
      {"\x1B]633;C\x07\x1B]633;D;x\x07\x1B]633;D;1\x07", "shell|shell|end=0|shell|"},
      {"\x1B]633;P;Cwd=/srv/\\xe9;x\x07\x1B]633;P;cwd=/a\x07\x1B]633;P;Cwd=\x07",
       "shell|cwd=/srv/é|shell|shell|"},
      {"\x1B]633\x07\x1B]633;EE;x\x07", "shell|"},
  };
  for (const auto& [output, expected] : cases) {
    EXPECT_EQ(told(output, output.size()), expected) << output.substr(0, 100);
    EXPECT_EQ(told(output, 1), expected) << output.substr(0, 100);
  }
}

}  // namespace
}  // namespace brask
