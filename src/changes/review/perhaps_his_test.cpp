#include "changes/review/perhaps_his.h"

#include <gtest/gtest.h>

#include "base/text/joined.h"

namespace brask {
namespace {

TEST(PerhapsHis, LeavesOutWhatACommandNames) {
  const std::vector<std::string> files = {"notes.md", "src/test.sh", "test/a.js"};
  for (const auto& [line, left] : std::map<std::string, std::string>{
           {"npm test", "notes.md src/test.sh test/a.js"},
           {"cd /home/jo/project && npm run test", "notes.md src/test.sh test/a.js"},
           {"./subtest.sh; cat old-notes.md", "notes.md src/test.sh test/a.js"},
           {"git add notes.md", "src/test.sh test/a.js"},
           {"echo 1 >notes.md", "src/test.sh test/a.js"},
           {"python3 -c 'open(\"src/test.sh\", \"w\")'", "notes.md test/a.js"},
           {"prettier --write test", "notes.md src/test.sh test/a.js"},  // he works in there
           {"ls src", "notes.md src/test.sh test/a.js"}}) {
    NamedByCommands named;
    const Json input = {{"cmd", line}};
    named.add(DialogTurnData{.model_rounds = {{.tool_items = {{.tool_name = "ExecCommand",
                                                               .tool_call = {.input = input}}}}}});
    EXPECT_EQ(joined(named.leave_out(files), " "), left) << line;
  }
}

TEST(PerhapsHis, LeavesOutWhatChangesByTheHundred) {
  std::vector<std::string> files = {"src/his.css", "notes.md"};
  for (int number = 0; number < 100; ++number) {
    files.push_back("src/" + std::to_string(number) + ".ts");
    files.push_back("packages/" + std::to_string(number) + "/LICENSE");
  }
  EXPECT_EQ(NamedByCommands().leave_out(files), (std::vector<std::string>{"notes.md"}));
}

}  // namespace
}  // namespace brask
